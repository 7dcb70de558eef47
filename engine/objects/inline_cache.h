#pragma once

// Inline caches: what the interpreter remembers about properties, in the *sites* behind its instructions.
//
// The shape that stands for a value (site_shape) says all about its properties but their values: the kind of object,
// its keys in order, their slots and attributes, its prototype. So an answer found once holds for every value of that
// shape:
//
// 1. What an object has itself, (shape, key) -> slot, holds for ever. An own shape, which changes in place, gets a new
//    number when a remembered slot moves, loses its key or changes its attributes.
// 2. What comes from its prototypes, also that a key is absent there, holds while `agent.prototype_epoch` stays. The
//    epoch moves on when an object that is the prototype of anything
//        gains or loses a key, changes attributes, or gets another prototype,
//        or when a *function* or accessor among its values is overwritten (sites of calls remember the function
//        itself).
//    Objects that become prototypes, new classes and new objects don't move it.
// 3. Nothing is remembered of integer keys, and of names that some kind on the way answers from its record (`length` of
//    Arrays, `message` of Errors ...), nor of proxies and module namespaces.
//
// Two levels: the sites behind an instruction, then one table for all (agent.lookup_cache). Sites are polymorphic: they
// keep several answers, the latest first (see Ways in bytecode/operations.h). One answer:
//
//     GetNamed      {shape, slot}                          an own data property
//     PutNamed,     {shape, slot} {0, 0}                   overwrites an own writable property; never of a prototype
//     DefineNamed   {shape, slot} {next shape, epoch}      the object gains the key and becomes one of the next shape
//     DefineField, DefinePrivate                           the same; the next shape tells which key that was
//     GetMethod     {shape, epoch} the function's word     found on a prototype
//                   {shape, 0}     an Integer: the slot    an own data property
//     GetPrivate,   {shape, slot}  {private name, 0}       a field
//     PutPrivate
//
// The interpreter does this:
//
//     if (const Value found = remembered_value(agent.heap, base, *site)) result = found;
//     else result = TRY(get_named(agent, base, key, *site, gc));      // fills the site
//
//     if (!put_remembered(agent, base, value, site)) TRY(put_named(agent, base, key, value, strict, site, gc));
//
//     if (const Value method = remembered_method(agent, *frame.realm, base, site)) ...
//     else TRY(get_method(agent, base, key, site, gc));

#include "engine/execution/realm.h"
#include "engine/objects/exotic.h"

namespace quor {

/// One unit of an inline cache, behind its instruction. Cleared by the collector when the shape dies.
struct Site {
    std::uint32_t shape = 0;  // 0: nothing yet
    std::uint32_t slot = 0;
};
static_assert(sizeof(Site) == 8);

/// The number of the shape that stands for a value, primitives included; 0: nothing may be remembered of it (yet).
inline std::uint32_t site_shape(const Heap& heap, const RealmRecord& realm, Value base) {
    if (base.is_ordinary_object()) [[likely]]
        return heap[Index<ObjectRecord>(base)].shape.number();
    const Index<ObjectShape> bare = realm.bare_shapes[std::uint8_t(base.tag())];
    if (!bare || !base.is_object()) return bare.number();
    const auto backing = *static_cast<const Index<ObjectRecord>*>(heap.record_address(base));
    return backing ? heap[backing].shape.number() : bare.number();
}

/// The value of GetNamed's site; word 0 when it doesn't know.
inline Value remembered_value(const Heap& heap, Value base, Site site) {
    Index<ObjectRecord> record;
    if (base.is_ordinary_object()) [[likely]] {
        record = Index<ObjectRecord>(base);
    } else {
        if (!base.is_function_kind()) return {};
        record = existing_backing_object(heap, Object(base));
        if (!record) return {};
    }
    const ObjectRecord& object = heap[record];
    return object.shape.number() == site.shape ? heap.slots.small(object.slots)[site.slot] : Value();
}

/// The element of an ordinary object that has elements from 0 on; word 0: ask in full.
inline Value indexed_value(const Heap& heap, Value base, std::int64_t index) {
    if (!base.is_ordinary_object()) return {};
    const ObjectRecord& object = heap[Index<ObjectRecord>(base)];
    const ObjectShape& shape = heap[object.shape];
    if (static_cast<std::uint64_t>(index) >= shape.indexes) return {};
    return heap.slots.small(object.slots)[shape.first_index + index];
}

/// Writes as the sites of PutNamed and DefineNamed say; false when they don't know.
inline bool put_remembered(Agent& agent, Value base, Value value, const Site* sites) {
    if (!base.is_ordinary_object()) return false;
    ObjectRecord& object = agent.heap.edit(Index<ObjectRecord>(base));
    if (object.shape.number() != sites[0].shape) return false;
    if (sites[1].shape) {
        if (sites[1].slot != agent.prototype_epoch || sites[0].slot >= agent.heap.slots.capacity(object.slots))
            return false;
        object.shape = Index<ObjectShape>(sites[1].shape);
    }
    agent.heap.slots.small(object.slots)[sites[0].slot] = value;
    return true;
}

/// The function of GetMethod's sites; word 0 when they don't know.
inline Value remembered_method(const Agent& agent, const RealmRecord& realm, Value base, const Site* sites) {
    const std::uint32_t shape = site_shape(agent.heap, realm, base);
    if (!shape || shape != sites[0].shape) return {};
    const Value method = std::bit_cast<Value>(sites[1]);
    if (method.is_integer()) {
        const ObjectRecord& object = agent.heap[existing_backing_object(agent.heap, Object(base))];
        return agent.heap.slots.small(object.slots)[method.as_integer()];
    }
    return sites[0].slot == agent.prototype_epoch ? method : Value();
}

/// What the table alone tells, for sites that meet more shapes than they can remember. Word 0: it doesn't know, or
/// reading runs script.
Value value_in_table(const Agent& agent, Value base, PropertyKey key);
/// Overwrites a property that the table knows; false when it doesn't.
bool put_by_table(Agent& agent, Value base, PropertyKey key, Value value);

// The full operations, which also fill the site. `base` is neither undefined nor null.

/// What base.key is, found by way of the table.
PropertySlot find_named(Agent& agent, Value base, PropertyKey key);
/// base.key
ThrowOr<> get_named(Agent& agent, Value base, PropertyKey key, Site& site, Gc gc);
/// base.key = value. `strict`: a refusal throws.
ThrowOr<void> put_named(Agent& agent, Value base, PropertyKey key, Value value, bool strict, Site* sites, Gc gc);
/// The TypeError of an assignment that strict code made in vain.
Threw throw_not_set(Agent& agent, PropertyKey key, Value base);
/// Overwrites a writable property that an ordinary object or a function has itself. False: take the full way.
bool overwrite(Agent& agent, Value base, PropertyKey key, Value value);
/// {key: value}: an own property of an object literal.
void define_named(Agent& agent, Object object, PropertyKey key, Value value, Site* sites);
/// base.key, to be called. Any value: the caller finds out whether it is a function.
ThrowOr<> get_method(Agent& agent, Value base, PropertyKey key, Site* sites, Gc gc);

/// The same as lookup(), by way of the table. `attributes` aren't set.
PropertySlot lookup_known(Agent& agent, Object object, PropertyKey key);
/// The place of a private field in an ordinary object; null for anything else.
Value* private_field(Agent& agent, Value base, PropertyKey name, Site* sites);

/// The same as get() without a site: for computed keys.
ThrowOr<> get_element(Agent& agent, Value base, PropertyKey key, Gc gc);

/// The object's names are global names: their changes move `global_epoch` on in all realms (a name appears, disappears
/// or changes its attributes; its value doesn't count).
void hold_globals(Agent& agent, Index<ObjectRecord> object);

}
