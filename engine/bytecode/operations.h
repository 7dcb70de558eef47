#pragma once

// What the interpreter's rare handlers do, by family. Values are taken as they are: nobody holds them across the call.
// `record` and `place` point at registers of the running frame, which are roots.

#include "engine/bytecode/interpreter.h"
#include "engine/execution/environment.h"
#include "engine/execution/iteration.h"
#include "engine/objects/array.h"
#include "engine/objects/inline_cache.h"
#include "engine/values/compare.h"

namespace quor {

/// Whether the running instruction is strict code.
inline bool is_strict(const Frame& frame) {
    const Code& code = *frame.code;
    return code.strict_parts.empty()
               ? code.strict
               : code.is_strict_at(static_cast<std::uint32_t>(frame.ip - 1 - code.instructions.data()));
}

/// See Heap::is_interrupted(). Throws when the heap stays full.
ThrowOr<void> handle_interrupt(Agent& agent);
/// Where the loop stops before each instruction: for the trace, and for stress mode, which collects before every n-th.
void before_step(Agent& agent);

// --- operators.cpp
ThrowOr<> to_number_value(Agent& agent, Value value, Gc gc);
ThrowOr<> unary_minus(Agent& agent, Value value, Gc gc);
ThrowOr<> bitwise_not(Agent& agent, Value value, Gc gc);
ThrowOr<> to_string_value(Agent& agent, Value value, Gc gc);
ThrowOr<> concat_all(Agent& agent, Value* first, std::uint32_t count, Gc gc);
ThrowOr<> loosely_equal(Agent& agent, Value left, Value right, Gc gc);
ThrowOr<> instance_of(Agent& agent, Value value, Value target, Gc gc);
ThrowOr<> has_property_operator(Agent& agent, Value key, Value object, Gc gc);
/// The TypeError of `key in value` for what is no object.
Threw throw_no_object(Agent& agent, Value value);
/// The same as display_text(), but functions with their source.
std::string message_text(Agent& agent, Value value);
/// The source of any function.
std::string function_text(const Agent& agent, Value function);

// --- access.cpp: properties of any value
ThrowOr<> get_value_named(Agent& agent, Value base, PropertyKey key, Site* sites, Gc gc);
ThrowOr<void> put_value_named(Agent& agent, Value base, PropertyKey key, Value value, Site* sites, Gc gc);
ThrowOr<> get_value_method(Agent& agent, Value base, PropertyKey key, Site* sites, Gc gc);
/// The polymorphic cache of a property instruction: the last three shapes that it met, the latest first, with `size`
/// units each.
template <int size>
struct Ways {
    static constexpr int count = 3;
    Site* sites;

    /// Whether more shapes may have come by than there are ways: then the table for all sites is asked, too.
    bool all_taken() const { return sites[(count - 1) * size].shape; }
    /// The first answer of `known(site)` that isn't null, false or word 0.
    [[gnu::always_inline]] auto find(auto&& known) const {
        auto found = known(sites);
        for (int way = 1; !found && way < count; ++way) found = known(sites + way * size);
        return found;
    }
    /// Lets `remember(site)` fill a new site, which comes before the others. It may run script, but only before it
    /// fills the site: so what that says is true here.
    auto add(auto&& remember) const {
        Site made[size];
        auto result = remember(made);
        if (made[0].shape) {
            std::copy_backward(sites, sites + (count - 1) * size, sites + count * size);
            std::copy_n(made, size, sites);
        }
        return result;
    }
};

/// A site that nothing could be remembered in tells by its slot what was found: an accessor whose function is a
/// closure, or something else.
constexpr std::uint32_t found_other = 2, found_closure = 3;
inline bool calls_closure(Site site) { return !site.shape && site.slot == found_closure; }
/// Perhaps an inherited property, or none at all: the table for all sites knows such things.
inline bool found_elsewhere(Site site) { return !site.shape && site.slot == found_other; }
/// The getter or setter of base.key, when it is a closure that the loop can enter; else word 0.
Value plain_accessor(Agent& agent, Value base, PropertyKey key, bool setter);
ThrowOr<> get_length(Agent& agent, Value base, Gc gc);
ThrowOr<> get_value_element(Agent& agent, Value base, Value key, Gc gc);
/// The same; the key that was converted for it goes to `converted`.
ThrowOr<> get_for_update(Agent& agent, Value base, Value key, Value* converted, Gc gc);
ThrowOr<void> put_value_element(Agent& agent, Value base, Value key, Value value, Gc gc);
ThrowOr<> to_key_value(Agent& agent, Value value, Gc gc);
ThrowOr<> delete_element(Agent& agent, Value base, Value key, bool strict, Gc gc);
ThrowOr<void> find_super(Agent& agent, Value* function, Gc gc);
ThrowOr<> get_super(Agent& agent, Value this_value, Value key, Value base, Gc gc);
ThrowOr<void> put_super(Agent& agent, Value this_value, Value key, Value base, Value value, Gc gc);

/// Private elements are properties under their private name. Their sites hold {shape, slot} {name}.
inline Value* private_place(const Heap& heap, Value base, Value name, const Site* sites) {
    if (!base.is_ordinary_object()) return nullptr;
    const ObjectRecord& object = heap[Index<ObjectRecord>(base)];
    if (object.shape.number() != sites[0].shape || name.index() != sites[1].shape) return nullptr;
    return heap.slots.small(object.slots) + sites[0].slot;
}
inline Value remembered_private(const Agent& agent, Value base, Value name, const Site* sites) {
    const Value* place = private_place(agent.heap, base, name, sites);
    return place ? *place : Value();
}
inline bool put_remembered_private(Agent& agent, Value base, Value name, Value value, const Site* sites) {
    Value* place = private_place(agent.heap, base, name, sites);
    if (place) *place = value;
    return place;
}
ThrowOr<> get_private(Agent& agent, Value base, PropertyKey name, Site* sites, Gc gc);
ThrowOr<void> put_private(Agent& agent, Value base, PropertyKey name, Value value, Site* sites, Gc gc);
ThrowOr<> has_private(Agent& agent, PropertyKey name, Value object);

// --- calls.cpp
ThrowOr<void> make_this(Agent& agent, Value* base, Object new_target, Gc gc);
ThrowOr<> construct_value(Agent& agent, Value* base, std::uint32_t count, Gc gc);
Threw throw_not_constructor(Agent& agent, Value value);
/// Turns f.call(x, a) and f.apply(x, [a]) of a closure f, which both lie at `base`, into its own call, so that the loop can
/// enter it. Returns the count of its arguments; nothing: call the builtin.
std::optional<std::uint32_t> pass_on(Agent& agent, Value* base, std::uint32_t count) noexcept;
/// Calls with the elements of the Array in base[2] as the arguments.
enum class Spread : std::uint8_t { Call, New, Super };
ThrowOr<> call_spread(Agent& agent, Value* base, Spread how, Gc gc);
/// The frame of the closure at `base` for such a call. Null: threw.
Frame* push_spread(Agent& agent, Value* base);

// --- arguments.cpp
Value coerce_this(Agent& agent, Value this_value);
Value create_arguments(Agent& agent);
/// What a list of arguments holds, be it an Array or an object `arguments`; nothing: reading it might run script.
std::optional<std::span<const Value>> listed_arguments(Agent& agent, Value list);
Value create_rest_array(Agent& agent, std::uint32_t first);

// --- literals.cpp
Value create_object_of(Agent& agent, Value shape, const Value* values);
Value create_array_for(Agent& agent, std::uint32_t count);
void push_hole(Agent& agent, Object array);
/// Whether a value is an Array that would be copied as it is.
bool spreads_plainly(Agent& agent, Value value);
/// A new RegExp of a literal; `constants`: its pattern and flags. The first becomes the compiled pattern.
Value create_regexp(Agent& agent, Value* constants);
ThrowOr<> create_template_object(Agent& agent, Value* constants, std::uint32_t count, Gc gc);
ThrowOr<void> array_append(Agent& agent, Value* array, Value iterable, Gc gc);
ThrowOr<void> define_element(Agent& agent, Value object, Value key, Value value, Gc gc);
ThrowOr<void> define_method(Agent& agent, Value object, Value key, Value function, bool enumerable, Gc gc);
void set_literal_prototype(Agent& agent, Object object, Value prototype);
ThrowOr<> copy_rest(Agent& agent, Value* source, std::uint32_t count, Gc gc);
/// Names a function by the key of its property.
void name_function(Agent& agent, Value function, Value key);

// --- classes.cpp
ThrowOr<void> create_class(Agent& agent, Value* place, Index<FunctionCode> constructor, Gc gc);
void set_fields(Agent& agent, Value constructor, Value function);
ThrowOr<void> run_statics(Agent& agent, Value constructor, Value function, Gc gc);
Value create_private_name(Agent& agent, Value description);
/// Gives an object a field as the sites say; false when they don't know. The key may be another one each time.
inline bool gain_remembered(Agent& agent, Value object, Value key, Value value, const Site* sites) {
    return sites[1].shape && agent.heap[Index<ObjectShape>(sites[1].shape)].last_key == PropertyKey(key) &&
           put_remembered(agent, object, value, sites);
}
ThrowOr<void> define_field(Agent& agent, Value object, Value key, Value value, Site* sites, Gc gc);
ThrowOr<void> define_private(Agent& agent, Value object, Value name, Value value, PrivateElement kind, Site* sites);
ThrowOr<void> initialise_fields(Agent& agent, Value object, Value constructor, Gc gc);
/// Names a function that no script has seen yet.
void give_name(Agent& agent, Value function, Value name);
/// The parts of a function, made when it has none yet.
ClassParts& parts_of(Agent& agent, Value function);
/// The parent of a derived constructor, when it is a closure that the loop can enter; else word 0.
Value plain_parent(const Agent& agent, Value constructor);
ThrowOr<> super_call(Agent& agent, Value* base, std::uint32_t count, Gc gc);
ThrowOr<> super_call_forward(Agent& agent, Gc gc);
void throw_super_called_twice(Agent& agent);
/// What a derived constructor answers for a result that is no object.
ThrowOr<> derived_result(Agent& agent, Value result, Value this_value);

// --- names.cpp
inline Slots environment_at(const Heap& heap, Slots environment, std::uint32_t hops) {
    while (hops--) environment = outer_environment(heap, environment);
    return environment;
}
/// Sites of globals hold {epoch, slot}; the slot's first bit tells the global object from the top-level let and const.
inline Value* global_place(const Agent& agent, const RealmRecord& realm, Site site) {
    if (site.shape != realm.global_epoch) return nullptr;
    const Index<ObjectRecord> holder = site.slot & 1 ? realm.global_lexicals : Index<ObjectRecord>(realm.global_object);
    return agent.heap.slots[agent.heap[holder].slots] + (site.slot >> 1);
}
inline Value remembered_global(const Agent& agent, const RealmRecord& realm, Site site) {
    const Value* place = global_place(agent, realm, site);
    return place ? *place : Value();
}
inline bool put_remembered_global(const Agent& agent, const RealmRecord& realm, Value value, Site site) {
    Value* place = global_place(agent, realm, site);
    if (!place || !*place) return false;
    *place = value;
    return true;
}
ThrowOr<> get_global_at(Agent& agent, PropertyKey name, bool or_undefined, Site& site, Gc gc);
ThrowOr<void> put_global_at(Agent& agent, PropertyKey name, Value value, bool strict, Site& site, Gc gc);
void initialise_global(Agent& agent, PropertyKey name, Value value);
void enter_named_scope(Agent& agent, std::uint32_t variables, Value info);
ThrowOr<void> enter_with(Agent& agent, Value object);
void copy_scope(Agent& agent);
/// The variable of this name in one environment of a kind that knows its names; null: none.
const syntax::Symbol* find_symbol(const Agent& agent, Slots environment, std::string_view name);
/// Looks through all environments: for what a `with` or a sloppy direct eval may bind. `or_undefined`: for typeof. The
/// site remembers where it was.
ThrowOr<> get_name(Agent& agent, PropertyKey name, bool or_undefined, Site& site, Gc gc);
ThrowOr<void> put_name(Agent& agent, Slots environment, PropertyKey name, Value value, bool strict, Gc gc);
ThrowOr<void> get_name_and_this(Agent& agent, Value* place, PropertyKey name, Site& site, Gc gc);
ThrowOr<void> resolve_name(Agent& agent, Value* place, PropertyKey name, Site& site, Gc gc);
ThrowOr<> get_resolved(Agent& agent, Value where, PropertyKey name, Site& site, Gc gc);
ThrowOr<void> put_resolved(Agent& agent, Value where, PropertyKey name, Value value, Site& site, Gc gc);
ThrowOr<> delete_name(Agent& agent, Slots environment, PropertyKey name, Gc gc);
Threw throw_uninitialised_name(Agent& agent);
Threw throw_assigned_too_early(Agent& agent, PropertyKey name);
void throw_constant_assignment(Agent& agent, PropertyKey name);
void throw_constant_error(Agent& agent, ErrorType type, Value message);

// --- declarations.cpp
ThrowOr<void> declare_names(Agent& agent, Gc gc);
ThrowOr<void> declare_function(Agent& agent, PropertyKey name, Value function, Gc gc);
ThrowOr<void> declare_var(Agent& agent, PropertyKey name, Gc gc);
ThrowOr<void> bind_this(Agent& agent, Value value, Gc gc);
ThrowOr<> direct_eval(Agent& agent, Value* base, std::uint32_t count, bool strict, Gc gc);
ThrowOr<> direct_eval_spread(Agent& agent, Value* base, bool strict, Gc gc);

// --- iteration.cpp. An iterator record is three registers, and most loops need no iterator object:
//
//         walks over                record[0]   record[1]             record[2]
//         any iterator              iterator    its method next       undefined
//         an Array                  the Array   word 0                the next index
//         an Array in registers     -           where they end        the next register
//         the keys of for-in        the object  the Array of keys     the next index
//
//     record[2] is null once the record is spent. `for await` has a few more states, see iteration.cpp.
inline bool is_plain_iteration(const Value* record) {
    return record[2].is_integer() && (!record[1] || record[1].is_integer());
}
/// The next element of an Array or of registers; word 0: ask in full.
inline Value step_plainly(const Heap& heap, const Value* registers, Value* record) {
    if (!is_plain_iteration(record)) return {};
    const std::int64_t index = record[2].as_integer();
    const Value element = !record[1] ? element_at(heap[Index<ArrayHeapData>(record[0])], std::uint64_t(index))
                          : index < record[1].as_integer() ? registers[index]
                                                           : Value();
    if (element) record[2] = Value::integer(index + 1);
    return element;
}
ThrowOr<void> begin_iteration(Agent& agent, Value* record, Value iterable, Gc gc);
/// Over an Array of `count` registers from `first` on.
ThrowOr<void> begin_iteration_of(Agent& agent, Value* record, std::uint32_t first, std::uint32_t count, Gc gc);
ThrowOr<void> begin_async_iteration(Agent& agent, Value* record, Value iterable, Gc gc);
ThrowOr<void> begin_enumeration(Agent& agent, Value* record, Value value, Gc gc);
/// The next value, or `finished`.
ThrowOr<> step_iteration(Agent& agent, Value* record, Gc gc);
ThrowOr<> step_for_pattern(Agent& agent, Value* record, Gc gc);
ThrowOr<> rest_of_iteration(Agent& agent, Value* record, Gc gc);
ThrowOr<void> end_iteration(Agent& agent, Value* record, Gc gc);
ThrowOr<void> end_iteration_quietly(Agent& agent, Value* record, Gc gc);
/// Calls next(), throw() or return() with a value (word 0: none) and answers what it does; `finished` when there is no
/// such method. For a sync iterator in async code it is a promise.
ThrowOr<> call_iterator(Agent& agent, Value* record, Resume how, Value value, Gc gc);
ThrowOr<> call_async_next(Agent& agent, Value* record, Gc gc);
ThrowOr<> read_async_result(Agent& agent, Value* record, Value result, Gc gc);
/// What return() answers, or `finished` when there is none.
ThrowOr<> call_async_return(Agent& agent, Value* record, Gc gc);

// --- suspension.cpp. `place` is the register that belongs to the generator or async function. These take the running
//     frame off and answer what goes to whoever called or resumed it; where the function can go on at once, they leave
//     the frame on, and its ip tells where.
ThrowOr<> suspend_generator(Agent& agent, Value* place, Gc gc);
ThrowOr<> await(Agent& agent, Value* place, Value value, Gc gc);
ThrowOr<> yield(Agent& agent, Value* place, Value value, Gc gc);
ThrowOr<> yield_delegate(Agent& agent, Value* place, Value* record, Value value, Gc gc);
/// Puts the frame of a generator, whose next() is the usual one, on for IteratorNext. Null: take the full way.
Frame* enter_generator(Agent& agent, Value* record);
/// The value that it has given out, or `finished`.
ThrowOr<> leave_generator(Agent& agent, Value* record, Value value, Gc gc);
/// It has returned or thrown.
void end_generator(Agent& agent, Value generator);
ThrowOr<> end_async(Agent& agent, Value* place, Value result, bool rejects, Gc gc);

// --- Modules
ThrowOr<> import_call(Agent& agent, Value specifier, Value options, Gc gc);
ThrowOr<> import_meta(Agent& agent, Gc gc);

}
