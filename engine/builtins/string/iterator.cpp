// 22.1.5 String Iterator Objects

#include "engine/builtins/string/methods.h"
#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"
#include "engine/objects/collection.h"
#include "engine/objects/object.h"

namespace quor {

/// 22.1.3.36 String.prototype [ %Symbol.iterator% ] ( )
ThrowOr<> string_builtins::iterate(Agent& agent, Value this_value, Arguments, Gc gc) {
    StringIteratorHeapData record;
    record.text = TRY(this_text(agent, this_value, gc));
    return Value(agent.heap.make(record).word());
}

ThrowOr<> step_string_iterator(Agent& agent, Object iterator, Gc) {
    StringIteratorHeapData& record = agent.heap.edit(Index<StringIteratorHeapData>(iterator));
    const String string(record.text);
    const std::string_view text = text_of(agent, string);
    if (record.next >= text.size()) return finished;
    const std::size_t start = record.next;
    quillmere::utf::next(text, record.next);
    return String(text.substr(start, record.next - start));
}

/// 22.1.5.1.1 %StringIteratorPrototype%.next ( )
ThrowOr<> string_iterator_next(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (this_value.tag() != Tag::StringIterator) return agent.throw_type_error("not a string iterator");
    return result_of_step(agent, TRY(step_string_iterator(agent, Object(this_value), gc)));
}

namespace {

constexpr BuiltinProperty properties[] = {{"next", 0, string_iterator_next}, tag("String Iterator")};

}

const BuiltinObject builtins::string_iterator_prototype{Intrinsic::StringIteratorPrototype, properties,
                                                        Intrinsic::IteratorPrototype};

}
