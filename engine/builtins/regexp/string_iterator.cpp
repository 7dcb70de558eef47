// 22.2.9 RegExp String Iterator Objects

#include "engine/builtins/regexp/regexp.h"
#include "engine/execution/builtin_table.h"

namespace quor {

Value CreateRegExpStringIterator(Agent& agent, Object matcher, const String& text, bool global, bool unicode) {
    RegExpStringIteratorHeapData record;
    record.matcher = matcher, record.text = text, record.global = global, record.unicode = unicode;
    return Value(agent.heap.make(record).word());
}

namespace {

/// 22.2.9.2.1 %RegExpStringIteratorPrototype%.next ( )
ThrowOr<> next(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("O is not an object");
    if (this_value.tag() != Tag::RegExpStringIterator)
        return agent.throw_type_error("O is not an RegExp String Iterator object");
    const Scoped iterator(agent, Object(this_value));
    const RegExpStringIteratorHeapData record = agent.heap[Index<RegExpStringIteratorHeapData>(*iterator)];
    if (!record.matcher) return create_iterator_result(agent, undefined, true);
    const Scoped matcher(agent, Object(record.matcher));
    const Scoped text(agent, String(record.text));

    const Scoped match(agent, TRY(RegExpExec(agent, matcher, text, gc)));
    if (match->is_null() || !record.global)
        agent.heap.edit(Index<RegExpStringIteratorHeapData>(*iterator)).matcher = {};
    if (match->is_null()) return create_iterator_result(agent, undefined, true);
    if (record.global) {
        const Value matched = TRY(Get(agent, Object(*match), PropertyKey::integer(0), gc));
        const String matched_text = TRY(ToString(agent, matched, gc));
        if (utf16_length(agent, matched_text) == 0) TRY(advance_last_index(agent, matcher, text, record.unicode, gc));
    }
    return create_iterator_result(agent, *match, false);
}

constexpr BuiltinProperty properties[] = {
    {"next", 0, next},
    tag("RegExp String Iterator"),
};

}

const BuiltinObject builtins::regexp_string_iterator_prototype{Intrinsic::RegExpStringIteratorPrototype, properties,
                                                               Intrinsic::IteratorPrototype};

}
