// 27.2.3 The Promise Constructor and 27.2.4 its properties. There is no subclassing: all of them work on %Promise%
// only.

#include "engine/execution/builtin_table.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/iteration.h"
#include "engine/execution/promise.h"
#include "engine/objects/array.h"
#include "engine/objects/primitive_object.h"

namespace quor {

namespace {

// Compares by identity with the %Promise% of the current realm, so a class that extends Promise is
// refused with a plain Error rather than a TypeError.
ThrowOr<void> require_promise(Agent& agent, Value constructor) {
    if (constructor == agent.realm()[Intrinsic::Promise]) return {};
    return agent.throw_error("Promise subclassing is not supported");
}
// Called before require_promise, so that a this value that is no constructor gets a TypeError and
// only real constructors reach the subclassing error.
ThrowOr<void> require_constructor(Agent& agent, Value value) {
    if (is_constructor(agent, value)) return {};
    return agent.throw_type_error("Expected the this value to be a constructor.");
}

// Writes state and result straight into a new record, without resolving functions. No reaction can
// be waiting on a promise that was just made, so there is nothing to schedule. The result is
// stored as it is: a promise passed here would not be followed.
Object settled_promise(Agent& agent, PromiseHeapData::State state, Value result) {
    const Object promise = create_promise(agent);
    PromiseHeapData& record = agent.heap.edit(Index<PromiseHeapData>(promise));
    record.state = state, record.result = result;
    // The promise is new and has no handler yet, so a rejection is reported to the host at once.
    if (state == PromiseHeapData::Rejected)
        agent.host.promise_rejection_tracker(agent, promise, HostHooks::Rejection::Reject);
    return promise;
}
/// Turns the throw that is on its way into a rejected promise.
Object rejected_promise(Agent& agent) {
    // The exchange empties agent.thrown, so the throw is no longer pending once its value has
    // become the rejection reason.
    return settled_promise(agent, PromiseHeapData::Rejected, std::exchange(agent.thrown, {}));
}
// The counterpart of rejected_promise for a promise that scripts or reactions may already hold: it
// goes through the capability instead of writing the record.
void reject_thrown(Agent& agent, Object promise) {
    reject_promise(agent, capability_of(promise), std::exchange(agent.thrown, {}));
}

/// 27.2.3.1 Promise ( executor )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("Promise Constructor requires 'new'");
    TRY(require_promise(agent, new_target));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Not a callable value");
    const Scoped promise(agent, create_promise(agent));
    // Both functions work on the same promise; the last argument tells the rejecting one from the
    // resolving one.
    const Object resolve = create_resolving_function(agent, capability_of(*promise), false);
    const Object reject = create_resolving_function(agent, capability_of(*promise), true);
    // The executor runs before the constructor returns. What it returns is dropped, and what it
    // throws rejects the promise instead of reaching the caller of new.
    if (Call(agent, arguments[0], undefined, {resolve, reject}, gc).threw()) reject_thrown(agent, *promise);
    return *promise;
}

/// 27.2.4.7 Promise.resolve ( x )
ThrowOr<> resolve(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(require_promise(agent, this_value));
    return TRY(PromiseResolve(agent, arguments[0], gc));
}

/// 27.2.4.6 Promise.reject ( r )
ThrowOr<> reject(Agent& agent, Value this_value, Arguments arguments, Gc) {
    TRY(require_promise(agent, this_value));
    // The reason is not unwrapped: rejecting with a promise gives a promise whose reason is that
    // promise.
    return settled_promise(agent, PromiseHeapData::Rejected, arguments[0]);
}

/// 27.2.4.9 Promise.withResolvers ( )
ThrowOr<> with_resolvers(Agent& agent, Value this_value, Arguments, Gc) {
    TRY(require_constructor(agent, this_value));
    TRY(require_promise(agent, this_value));
    const Object promise = create_promise(agent);
    const Object resolve = create_resolving_function(agent, capability_of(promise), false);
    const Object reject = create_resolving_function(agent, capability_of(promise), true);
    return create_object(agent, {{"promise", promise}, {"resolve", resolve}, {"reject", reject}});
}

/// 27.2.4.8 Promise.try ( callback, ...args )
ThrowOr<> try_(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(require_constructor(agent, this_value));
    TRY(require_promise(agent, this_value));
    // The callback runs at once, not in a later job, and gets the arguments after the first:
    // try(f, 1, 2) calls f(1, 2). A throw becomes a rejected promise, so the caller sees one kind
    // of failure.
    const ThrowOr<> result = Call(agent, arguments[0], undefined, arguments.from(1).span(), gc);
    if (result.threw()) return rejected_promise(agent);
    return TRY(PromiseResolve(agent, result.take(), gc));
}

// --- all, allSettled, any, race

/// Takes the elements of the iterable, each made a promise by `resolve`, to `step(promise)`. Answers the promise of the
/// result, which is rejected when something throws on the way; `end` runs after the last element.
ThrowOr<> for_each_promise(Agent& agent, Value this_value, Value iterable, auto&& begin, auto&& step, auto&& end,
                           Gc gc) {
    // A wrong this value throws directly, because there is no result promise yet that could be
    // rejected.
    TRY(require_promise(agent, this_value));
    const Scoped items(agent, iterable);
    const Scoped result(agent, create_promise(agent));
    // Hands over the result promise before an element is read, since `step` and `end` need what
    // `begin` sets up from it.
    begin(*result);
    const Scoped constructor(agent, Object(this_value));
    // Read once, before the iterator is made, and used for all elements. Scripts can observe this
    // order, and replacing Promise.resolve during the walk has no effect on it.
    const ThrowOr<> method = Get(agent, *constructor, "resolve", gc);
    if (method.threw() || !is_callable(agent, method.take())) {
        // Puts a TypeError into agent.thrown, so that a failed lookup and a value that is not
        // callable leave through the same reject_thrown.
        if (!method.threw()) (void)agent.throw_type_error("Resolve function is not callable");
        return reject_thrown(agent, *result), *result;
    }
    const Scoped promise_resolve(agent, method.take());
    const ThrowOr<IteratorRecord> made = GetIterator(agent, *items, gc);
    if (made.threw()) return reject_thrown(agent, *result), *result;
    Scoped record(agent, ThrowOr<IteratorRecord>(made).take());
    if (!record->next.is_integer() && !is_callable(agent, record->next))
        return agent.throw_type_error("Iterator is not iterable");

    // A lambda, so that TRY can leave the loop from each of its calls and still end in the one
    // handler below, which closes the iterator and rejects the result.
    const auto walk = [&]() -> ThrowOr<void> {
        for (;;) {
            const std::optional<Value> next = TRY(IteratorStepValue(agent, record, gc));
            if (!next) return end(gc);
            const Value promise = TRY(Call(agent, *promise_resolve, *constructor, {*next}, gc));
            // A script may have replaced resolve with a function that returns something else. Such
            // a value is wrapped in a fulfilled promise, because `step` takes only promises.
            step(promise.tag() == Tag::Promise ? Object(promise)
                                               : settled_promise(agent, PromiseHeapData::Fulfilled, promise));
        }
    };
    if (walk().threw()) {
        (void)close_after_throw(agent, record, gc);
        // Comes after the iterator is closed: the thrown value stays in agent.thrown until then,
        // and this takes it out as the reason.
        reject_thrown(agent, *result);
    }
    return *result;
}

/// 27.2.4.5 Promise.race ( iterable )
ThrowOr<> race(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Scoped<Object> result(agent, {});
    const auto begin = [&](Object promise) { result = promise; };
    // The reaction has no handlers, only the capability of the shared result, so each element
    // passes its outcome on and the first to settle decides.
    const auto step = [&](Object promise) {
        PromiseReactionRecord reaction;
        reaction.capability = capability_of(*result);
        perform_then(agent, promise, reaction);
    };
    // Nothing to do at the end: with an empty iterable no reaction exists and the result stays
    // pending forever.
    const auto end = [](Gc) -> ThrowOr<void> { return {}; };
    return for_each_promise(agent, this_value, arguments[0], begin, step, end, gc);
}

/// One element less to wait for; the last one settles the promise.
void count_down(Agent& agent, Index<PromiseGroupRecord> index, Gc gc) {
    // `remaining` is the number of unsettled elements plus one for the walk itself, so zero means
    // that the walk is over and all elements have been counted.
    PromiseGroupRecord& group = agent.heap.edit(index);
    if (--group.remaining) return;
    if (group.kind != PromiseGroupRecord::Any) return resolve_promise(agent, group.capability, group.results, gc);
    // Copied out of the record first, so that nothing after the allocation below reads through the
    // `group` reference.
    const PromiseCapability capability = group.capability;
    const Object results = group.results;
    // Reached only for Any when no element was fulfilled. `results` then holds the rejection
    // reasons in element order; an empty iterable gives an empty `errors`.
    ErrorHeapData error;
    error.type = ErrorType::AggregateError;
    const Object aggregate(agent.heap.make(error).word());
    add_property(agent, backing_object(agent, aggregate), "errors", results, HiddenAttributes);
    reject_promise(agent, capability, aggregate);
}

/// 27.2.4.1 Promise.all, 27.2.4.2 Promise.allSettled, 27.2.4.3 Promise.any ( iterable )
template <PromiseGroupRecord::Kind kind>
ThrowOr<> group(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Scoped<Index<PromiseGroupRecord>> group(agent, {});
    const auto begin = [&](Object promise) {
        PromiseGroupRecord record;
        // Starts at one so that the count cannot reach zero during the walk. With two elements it
        // goes 1, 2, 3; `end` makes it 2, and the two settlements bring it to 0. If the walk
        // throws, `end` does not run and the count never settles the promise.
        record.kind = kind, record.remaining = 1, record.capability = capability_of(promise);
        record.results = create_array(agent);
        group = agent.heap.make(record);
    };
    const auto step = [&](Object promise) {
        PromiseGroupRecord& record = agent.heap.edit(*group);
        PromiseReactionRecord reaction;
        reaction.handler = PromiseReactionRecord::Group;
        // The length before the push is the index of this element. The undefined pushed below
        // reserves that slot, so results keep the order of the iterable whatever order the
        // promises settle in.
        reaction.number = static_cast<std::uint32_t>(plain_slots(agent, record.results).size());
        // Holds the index of the group record, not a function; the Group handler marks it, and
        // settle_group reads it back.
        reaction.on_fulfilled = Value(group->word());
        push_element(agent, record.results, undefined);
        ++record.remaining;
        perform_then(agent, promise, reaction);
    };
    const auto end = [&](Gc token) -> ThrowOr<void> { return count_down(agent, *group, token), ThrowOr<void>(); };
    return for_each_promise(agent, this_value, arguments[0], begin, step, end, gc);
}

constexpr BuiltinProperty properties[] = {
    {"all", 1, group<PromiseGroupRecord::All>},
    {"allSettled", 1, group<PromiseGroupRecord::AllSettled>},
    {"any", 1, group<PromiseGroupRecord::Any>},
    link("prototype", Intrinsic::PromisePrototype, Attributes(0)),
    {"race", 1, race},
    {"reject", 1, reject},
    {"resolve", 1, resolve},
    {"try", 1, try_},
    {"withResolvers", 0, with_resolvers},
    getter("[Symbol.species]", [](Agent&, Value this_value, Arguments, Gc) -> ThrowOr<> { return this_value; }),
};

}

// Handles one settled element, using the group and slot number that `step` stored in the reaction.
ThrowOr<void> settle_group(Agent& agent, const PromiseReactionRecord& reaction, Value value, bool rejected, Gc gc) {
    const Index<PromiseGroupRecord> index(reaction.on_fulfilled);
    const PromiseGroupRecord& group = agent.heap[index];
    // The first rejection decides Promise.all at once. It is not counted down, so `remaining`
    // cannot reach zero later and resolve the promise as well. Promise.any does the same below
    // with a fulfilment.
    if (rejected && group.kind == PromiseGroupRecord::All)
        return reject_promise(agent, group.capability, value), ThrowOr<void>();
    if (!rejected && group.kind == PromiseGroupRecord::Any)
        return resolve_promise(agent, group.capability, value, gc), ThrowOr<void>();
    if (group.kind == PromiseGroupRecord::AllSettled) {
        value = rejected ? create_object(agent, {{"status", builtin("rejected")}, {"reason", value}})
                         : create_object(agent, {{"status", builtin("fulfilled")}, {"value", value}});
    }
    // Looks the record up again through its index, since create_object may have allocated after
    // `group` was read. The value is a fulfilment for All, a reason for Any and a status object
    // for AllSettled.
    plain_slots(agent, agent.heap[index].results)[reaction.number] = value;
    count_down(agent, index, gc);
    return {};
}

const BuiltinConstructor builtins::promise{Intrinsic::Promise, "Promise", 1, construct, properties};

}
