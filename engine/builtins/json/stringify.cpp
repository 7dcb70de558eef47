// 25.5.2 JSON.stringify

#include <unordered_map>

#include "engine/builtins/json/json.h"
#include "engine/objects/array.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"
#include "support/json.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quor {

namespace {

std::uint64_t hash_identity(Object object) { return object.bits() * 0x9E3779B97F4A7C15; }

/// 25.5.2.1 JSON Serialization Record, with the operations on it.
///
/// Objects of one shape have the same keys in the same places. For a shared shape without accessors, indexes and a
/// toJSON, the texts of the keys are made once, and the values are read from the slots as long as no script runs.
class Serializer {
public:
    Serializer(Agent& agent, Gc gc)
        : agent_(agent), heap_(agent.heap), gc_(gc), stack_(agent), property_list_(agent), replacer_(agent, Value()) {}

    ThrowOr<> run(Value value, Value replacer, Value space);

private:
    struct Layout {
        std::uint32_t epoch = 0;  // of the agent's prototypes
        std::uint64_t collections = ~std::uint64_t{0};
        bool plain = false;
        struct Member {
            std::uint32_t slot, start, end;  // of the key's text in `texts`
        };
        std::vector<Member> members;
        std::string texts;
    };

    ThrowOr<void> read_property_list(Object list);
    ThrowOr<void> read_gap(Value space);

    const Layout* layout_of(Value object);
    bool has_no_to_json(Value value);
    ThrowOr<> prepare(Value value, PropertyKey key, const Scoped<Object>& holder) {
        if (!*replacer_) {
            if (!value.is_object() && !value.is_bigint()) return value.is_symbol() ? undefined : value;
            if (has_no_to_json(value)) return value;
        }
        return transform(value, key, holder);
    }
    ThrowOr<> transform(Value value, PropertyKey key, const Scoped<Object>& holder);

    ThrowOr<void> check_size();
    ThrowOr<void> write(Value value);
    ThrowOr<void> write_array(Object array);
    ThrowOr<void> write_object(Object object);
    ThrowOr<void> write_members(const Scoped<Object>& object, const Layout& layout, bool& empty,
                                ScopedList<PropertyKey>& rest);
    ThrowOr<std::vector<PropertyKey>> enumerable_keys(Object object);

    bool is_open(Object object);
    ThrowOr<void> open(Object object, char bracket);
    void close(bool empty, const std::string& indent, char bracket);
    void start_line(bool first) {
        if (!first) json_ += ',';
        if (!gap_.empty()) json_ += '\n', json_ += indent_;
    }
    void write_key(std::string& json, PropertyKey key) {
        const String text = key_text(agent_, key);
        quillmere::append_json_string(json, text_of(heap_, text));
        json += gap_.empty() ? ":" : ": ";
    }
    /// For all that may run script or collect: what was read from records before no longer counts.
    Gc script() { return ++scripts_, gc_; }

    Agent& agent_;
    Heap& heap_;
    const Gc gc_;
    std::string json_, gap_, indent_;
    std::size_t next_check_ = 1 << 20;
    ScopedList<Object> stack_;  // the objects that are being written
    quillmere::HashIndex deep_stack_;
    std::uint64_t deep_stack_collections_ = 0;  // objects hash by their number
    bool has_property_list_ = false;
    ScopedList<PropertyKey> property_list_;
    Scoped<Value> replacer_;  // word 0: none
    std::uint64_t scripts_ = 0;
    std::unordered_map<std::uint32_t, Layout> layouts_;  // by shape
    std::uint32_t last_shape_ = 0;
    Layout* last_layout_ = nullptr;
    std::uint32_t array_epoch_ = 0;  // plain Arrays have no toJSON while the agent's prototypes stay at this one
};

/// 25.5.2 JSON.stringify from step 4 on
ThrowOr<> Serializer::run(Value value_, Value replacer, Value space_) {
    const Scoped value(agent_, value_), space(agent_, space_);
    if (is_callable(agent_, replacer)) {
        replacer_ = replacer;
    } else if (replacer.is_object() && TRY(IsArray(agent_, replacer))) {
        TRY(read_property_list(Object(replacer)));
    }
    TRY(read_gap(*space));
    const Scoped wrapper(agent_, *replacer_ ? create_object(agent_, {{"", *value}}) : Object());
    const Value prepared = TRY(prepare(*value, "", wrapper));
    if (prepared.is_undefined()) return undefined;
    TRY(write(prepared));
    if (json_.size() > max_string_bytes) return agent_.throw_allocation_exception();
    return make_string(agent_, json_);
}

ThrowOr<void> Serializer::read_property_list(Object list_) {
    has_property_list_ = true;
    const Scoped list(agent_, list_);
    quillmere::HashIndex known;
    const double length = TRY(LengthOfArrayLike(agent_, *list, gc_));
    for (std::int64_t i = 0; i < length; ++i) {
        const Value item = TRY(Get(agent_, *list, PropertyKey::integer(i), gc_));
        const Value primitive =
            item.tag() == Tag::PrimitiveObject ? heap_[Index<PrimitiveObjectHeapData>(item)].primitive : item;
        if (!primitive.is_string() && !primitive.is_number()) continue;
        const PropertyKey key = to_key(heap_, TRY(ToString(agent_, item, gc_)));
        const auto is_key = [&](std::uint32_t position) { return property_list_[position] == key; };
        if (known.find(hash(heap_, key), is_key) != known.none) continue;
        known.insert(hash(heap_, key), static_cast<std::uint32_t>(property_list_.size()));
        property_list_.push_back(key);
    }
    return {};
}

ThrowOr<void> Serializer::read_gap(Value space) {
    if (space.tag() == Tag::PrimitiveObject) {
        const Value primitive = heap_[Index<PrimitiveObjectHeapData>(space)].primitive;
        if (primitive.is_number()) {
            space = make_number(heap_, TRY(ToNumber(agent_, space, gc_)));
        } else if (primitive.is_string()) {
            space = TRY(ToString(agent_, space, gc_));
        }
    }
    if (space.is_number()) {
        const double count = TRY(ToIntegerOrInfinity(agent_, space, gc_));
        gap_.assign(static_cast<std::size_t>(std::clamp(count, 0.0, 10.0)), ' ');
    } else if (space.is_string()) {
        const String text = substring(agent_, String(space), 0, std::min(utf16_length(agent_, String(space)), 10u));
        gap_ = text_of(agent_, text);
    }
    return {};
}

// --- What an object's shape says

/// Null: the object's keys and values must be asked for one by one.
const Serializer::Layout* Serializer::layout_of(Value object) {
    if (object.tag() != Tag::Object) return nullptr;
    const Index<ObjectShape> index = heap_[Index<ObjectRecord>(object)].shape;
    const ObjectShape& shape = heap_[index];
    if (shape.own) return nullptr;
    if (index.number() != last_shape_) last_shape_ = index.number(), last_layout_ = &layouts_[last_shape_];
    Layout& layout = *last_layout_;
    if (layout.epoch == agent_.prototype_epoch && layout.collections == heap_.collections)
        return layout.plain ? &layout : nullptr;

    const PropertySlot to_json = lookup(agent_, Object(object), "toJSON");
    layout = {.epoch = agent_.prototype_epoch, .collections = heap_.collections};
    layout.plain = to_json.kind == PropertySlot::Absent && !shape.has_index_keys;
    for (std::uint32_t slot = 0; layout.plain && slot < shape.length; ++slot) {
        const PropertyKey key = heap_[shape.keys].keys[slot];
        const std::uint8_t attributes = heap_[shape.keys].attributes[slot];
        if (!(attributes & Enumerable) || key.is_symbol() || key.is_private()) continue;
        if (attributes & IsAccessor) layout.plain = false;
        const auto start = static_cast<std::uint32_t>(layout.texts.size());
        write_key(layout.texts, key);
        layout.members.push_back({slot, start, static_cast<std::uint32_t>(layout.texts.size())});
    }
    return layout.plain ? &layout : nullptr;
}

/// False: it may have a toJSON, or isn't written as it stands.
bool Serializer::has_no_to_json(Value value) {
    if (value.tag() == Tag::Object) return layout_of(value) != nullptr;
    if (value.tag() != Tag::Array || heap_[Index<ArrayHeapData>(value)].backing_object) return false;
    if (array_epoch_ == agent_.prototype_epoch) return true;
    if (lookup(agent_, Object(value), "toJSON").kind != PropertySlot::Absent) return false;
    array_epoch_ = agent_.prototype_epoch;
    return true;
}

// --- Values

/// 25.5.2.2 SerializeJSONProperty, steps 2 to 4. Undefined: nothing is written.
ThrowOr<> Serializer::transform(Value value_, PropertyKey key_, const Scoped<Object>& holder) {
    Scoped value(agent_, value_);
    const Scoped key(agent_, key_);
    if (value->is_object() || value->is_bigint()) {
        const Value to_json = TRY(GetV(agent_, *value, "toJSON", script()));
        if (is_callable(agent_, to_json))
            value = TRY(Call(agent_, to_json, *value, {key_text(agent_, *key)}, script()));
    }
    if (*replacer_) value = TRY(Call(agent_, *replacer_, *holder, {key_text(agent_, *key), *value}, script()));
    if (value->tag() == Tag::PrimitiveObject) {
        const Value primitive = heap_[Index<PrimitiveObjectHeapData>(*value)].primitive;
        if (primitive.is_number()) {
            value = make_number(heap_, TRY(ToNumber(agent_, *value, script())));
        } else if (primitive.is_string()) {
            value = TRY(ToString(agent_, *value, script()));
        } else if (!primitive.is_symbol()) {
            value = primitive;
        }
    }
    if (value->is_bigint()) return agent_.throw_type_error("Cannot serialize BigInt to JSON");
    return value->is_symbol() || is_callable(agent_, *value) ? undefined : *value;
}

/// A text that becomes long asks for its memory each time it has doubled.
ThrowOr<void> Serializer::check_size() {
    if (json_.size() > max_string_bytes) return agent_.throw_allocation_exception();
    heap_.demand(json_.size());
    next_check_ = std::min<std::size_t>(json_.size() * 2, max_string_bytes);
    return {};
}

/// 25.5.2.2 SerializeJSONProperty, from step 5 on
ThrowOr<void> Serializer::write(Value value) {
    if (json_.size() >= next_check_) TRY(check_size());
    if (value.is_string()) {
        const String text(value);
        quillmere::append_json_string(json_, text_of(heap_, text));
    } else if (value.is_integer()) {
        json_ += quillmere::NumberText::of(value.as_integer());
    } else if (value.is_number()) {
        const double number = number_of(heap_, value);
        json_ += std::isfinite(number) ? quillmere::NumberText::of(number) : std::string_view("null");
    } else if (value.is_boolean()) {
        json_ += value.as_boolean() ? "true" : "false";
    } else if (value.is_null()) {
        json_ += "null";
    } else if (TRY(IsArray(agent_, value))) {
        return write_array(Object(value));
    } else {
        return write_object(Object(value));
    }
    return {};
}

/// Whether an object is being written already. From some depth on a table knows.
bool Serializer::is_open(Object object) {
    const std::span<const Object> stack = stack_.span();
    if (stack.size() < 32) return std::ranges::find(stack, object) != stack.end();
    const auto hash_of = [&](std::uint32_t position) { return hash_identity(stack[position]); };
    if (deep_stack_.size() + 1 == stack.size() && deep_stack_collections_ == heap_.collections) {
        const auto last = static_cast<std::uint32_t>(stack.size() - 1);
        deep_stack_.insert(hash_of(last), last);
    } else if (deep_stack_.size() != stack.size() || deep_stack_collections_ != heap_.collections) {
        deep_stack_.rebuild(static_cast<std::uint32_t>(stack.size()), hash_of, [](std::uint32_t) { return true; });
        deep_stack_collections_ = heap_.collections;
    }
    return deep_stack_.find(hash_identity(object), [&](std::uint32_t position) { return stack[position] == object; }) !=
           deep_stack_.none;
}

ThrowOr<void> Serializer::open(Object object, char bracket) {
    TRY(agent_.check_stack());
    if (is_open(object)) return agent_.throw_type_error("Cyclical structure in JSON");
    stack_.push_back(object);
    quillmere::utf::append_text(indent_, gap_);
    json_ += bracket;
    return {};
}

void Serializer::close(bool empty, const std::string& indent, char bracket) {
    if (deep_stack_.size() == stack_.size())
        deep_stack_.erase(hash_identity(stack_[stack_.size() - 1]), static_cast<std::uint32_t>(stack_.size()) - 1);
    stack_.pop_back();
    indent_ = indent;
    if (!empty) start_line(true);
    json_ += bracket;
}

/// 25.5.2.5 SerializeJSONArray ( state, value )
ThrowOr<void> Serializer::write_array(Object array_) {
    const std::string indent = indent_;
    TRY(open(array_, '['));
    const Scoped array(agent_, array_);
    const double length = TRY(LengthOfArrayLike(agent_, *array, script()));
    for (std::int64_t i = 0; i < length; ++i) {
        start_line(i == 0);
        Value element;
        if (array->tag() == Tag::Array)
            element = element_at(heap_[Index<ArrayHeapData>(*array)], static_cast<std::uint64_t>(i));
        if (!element) element = TRY(Get(agent_, *array, PropertyKey::integer(i), script()));
        element = TRY(prepare(element, PropertyKey::integer(i), array));
        TRY(write(element.is_undefined() ? null : element));
    }
    close(length == 0, indent, ']');
    return {};
}

/// Writes the members of a plain object until script runs. `rest` gets the keys that are left then.
ThrowOr<void> Serializer::write_members(const Scoped<Object>& object, const Layout& layout, bool& empty,
                                        ScopedList<PropertyKey>& rest) {
    const Scoped shape(agent_, heap_[Index<ObjectRecord>(*object)].shape);
    const std::uint64_t started = scripts_;
    for (const Layout::Member& member : layout.members) {
        const std::uint32_t slot = member.slot;
        const std::size_t before = json_.size();
        start_line(empty);
        json_.append(layout.texts, member.start, member.end - member.start);
        const Value found = heap_.slots[heap_[Index<ObjectRecord>(*object)].slots][slot];
        const Value value = TRY(prepare(found, heap_[heap_[*shape].keys].keys[slot], object));
        if (value.is_undefined()) {
            json_.resize(before);
        } else {
            empty = false;
            TRY(write(value));
        }
        if (scripts_ == started) continue;
        // The object may have changed, and the layout may describe another shape by now.
        const ObjectShape& old = heap_[*shape];
        const KeyList& list = heap_[old.keys];
        for (std::uint32_t next = slot + 1; next < old.length; ++next) {
            const PropertyKey key = list.keys[next];
            if (list.attributes[next] & Enumerable && !key.is_symbol() && !key.is_private()) rest.push_back(key);
        }
        break;
    }
    return {};
}

/// 25.5.2.4 SerializeJSONObject ( state, value )
ThrowOr<void> Serializer::write_object(Object object_) {
    const std::string indent = indent_;
    TRY(open(object_, '{'));
    const Scoped object(agent_, object_);
    bool empty = true;
    ScopedList<PropertyKey> own_keys(agent_);
    if (!has_property_list_) {
        if (const Layout* layout = layout_of(*object)) {
            TRY(write_members(object, *layout, empty, own_keys));
        } else {
            own_keys.items() = TRY(enumerable_keys(*object));
        }
    }
    const ScopedList<PropertyKey>& keys = has_property_list_ ? property_list_ : own_keys;
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const Value found = TRY(Get(agent_, *object, keys[i], script()));
        const Value value = TRY(prepare(found, keys[i], object));
        if (value.is_undefined()) continue;
        start_line(std::exchange(empty, false));
        write_key(json_, keys[i]);
        TRY(write(value));
    }
    close(empty, indent, '}');
    return {};
}

ThrowOr<std::vector<PropertyKey>> Serializer::enumerable_keys(Object object_) {
    const Scoped object(agent_, object_);
    const ScopedList keys(agent_, TRY(own_property_keys(agent_, *object, script())));
    ScopedList<PropertyKey> enumerable(agent_);
    for (std::size_t i = 0; i < keys.size(); ++i) {
        if (keys[i].is_symbol()) continue;
        const auto property = TRY(get_own_property(agent_, *object, keys[i], script()));
        if (property && property->enumerable.value_or(false)) enumerable.push_back(keys[i]);
    }
    return std::move(enumerable.items());
}

}

ThrowOr<> json_stringify(Agent& agent, Value, Arguments arguments, Gc gc) {
    return Serializer(agent, gc).run(arguments[0], arguments[1], arguments[2]);
}

}
