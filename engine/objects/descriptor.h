#pragma once

// 6.2.6 The Property Descriptor Specification Type.

#include <optional>

#include "engine/heap/scoped.h"
#include "engine/objects/shape.h"
#include "engine/values/throw_or.h"

namespace quor {

struct PropertySlot;

struct PropertyDescriptor {
    std::optional<bool> writable{}, enumerable{}, configurable{};
    Value value{};             // word 0: absent
    Value getter{}, setter{};  // word 0: absent; undefined: present and undefined

    bool is_accessor() const { return getter || setter; }
    bool is_data() const { return value || writable; }
    static PropertyDescriptor data(Value value, std::uint8_t attributes = AllAttributes) {
        return {bool(attributes & Writable), bool(attributes & Enumerable), bool(attributes & Configurable), value};
    }
    void for_each_handle(auto&& visit) { visit(value), visit(getter), visit(setter); }
};
/// 6.2.6.4 and 6.2.6.5
Value FromPropertyDescriptor(Agent& agent, const std::optional<PropertyDescriptor>& descriptor);
ThrowOr<PropertyDescriptor> ToPropertyDescriptor(Agent& agent, Value value, Gc gc);

/// The complete descriptor of a property that was found.
PropertyDescriptor descriptor_of(const Heap& heap, const PropertySlot& slot);
/// 10.1.6.3 ValidateAndApplyPropertyDescriptor, without applying
bool IsCompatiblePropertyDescriptor(const Heap& heap, bool extensible, const PropertyDescriptor& descriptor,
                                    const std::optional<PropertyDescriptor>& current);
/// `current` with the fields of `descriptor` over it; complete.
PropertyDescriptor merge(const std::optional<PropertyDescriptor>& current, const PropertyDescriptor& descriptor);
/// What a complete descriptor is stored as: its attributes, and the value or the AccessorHeapData.
std::uint8_t attributes_of(const PropertyDescriptor& descriptor);
Value stored_value(Agent& agent, const PropertyDescriptor& descriptor);

}
