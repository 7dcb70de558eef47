// 22.2.9 RegExp String Iterator Objects

#include "engine/builtins/regexp/regexp.h"
#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"

namespace quor {

// Makes and steps the iterators that matchAll returns. Creation stores the matcher, the text and
// the two flags in a heap record; each `next` checks the tag of its receiver, lets the step run
// RegExpExec once, and wraps the answer with result_of_step. The state between steps is the
// matcher's lastIndex and the record's matcher, which is empty once the iterator is finished.
Value CreateRegExpStringIterator(Agent& agent, Object matcher, const String& text, bool global, bool unicode) {
    RegExpStringIteratorHeapData record;
    record.matcher = matcher, record.text = text, record.global = global, record.unicode = unicode;
    return Value(agent.heap.make(record).word());
}

ThrowOr<> step_regexp_string_iterator(Agent& agent, Object iterator_, Gc gc) {
    const Scoped iterator(agent, Index<RegExpStringIteratorHeapData>(iterator_));
    // A copy, so the flags read below stay as they are while RegExpExec runs script.
    const RegExpStringIteratorHeapData record = agent.heap[*iterator];
    if (!record.matcher) return finished;
    const Scoped matcher(agent, Object(record.matcher));
    const Scoped text(agent, String(record.text));

    const Scoped match(agent, TRY(RegExpExec(agent, matcher, text, gc)));
    // Clearing the matcher ends the iteration for good. Without the global flag the first match is
    // also the last: it is still returned, and the next step finishes.
    if (match->is_null() || !record.global) agent.heap.edit(*iterator).matcher = {};
    if (match->is_null()) return finished;
    if (record.global) {
        const Value matched = TRY(Get(agent, Object(*match), PropertyKey::integer(0), gc));
        const String matched_text = TRY(ToString(agent, matched, gc));
        // Without this move the next step would find the same empty match again.
        if (utf16_length(agent, matched_text) == 0) TRY(advance_last_index(agent, matcher, text, record.unicode, gc));
    }
    return *match;
}

/// 22.2.9.2.1 %RegExpStringIteratorPrototype%.next ( )
ThrowOr<> regexp_string_iterator_next(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("O is not an object");
    if (this_value.tag() != Tag::RegExpStringIterator)
        return agent.throw_type_error("O is not an RegExp String Iterator object");
    return result_of_step(agent, TRY(step_regexp_string_iterator(agent, Object(this_value), gc)));
}

namespace {

constexpr BuiltinProperty properties[] = {
    {"next", 0, regexp_string_iterator_next},
    tag("RegExp String Iterator"),
};

}

const BuiltinObject builtins::regexp_string_iterator_prototype{Intrinsic::RegExpStringIteratorPrototype, properties,
                                                               Intrinsic::IteratorPrototype};

}
