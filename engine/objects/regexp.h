#pragma once

#include <memory>

#include "engine/objects/object.h"
#include "support/regex/regex.h"

namespace quor {

/// A compiled regular expression, shared by the literals and objects with the same source and flags.
struct PatternHeapData {
    String source;
    std::uint8_t flags = 0;
    std::unique_ptr<quillmere::regex::Program> program;  // null until the first match
    Index<ObjectShape> groups_shape;                     // of the objects `groups`; 0: not made yet

    void for_each_handle(auto&& visit) { visit(source), visit(groups_shape); }
};

struct RegExpHeapData {
    Index<ObjectRecord> backing_object;
    Index<PatternHeapData> pattern;
    Value last_index = Value::integer(0);  // the property, always virtual
    bool last_index_writable = true;

    void for_each_handle(auto&& visit) { visit(backing_object), visit(pattern), visit(last_index); }
};
struct RegExpStringIteratorHeapData {
    Index<ObjectRecord> backing_object;
    Value matcher, text;  // word 0: finished
    bool global = false, unicode = false;

    void for_each_handle(auto&& visit) { visit(backing_object), visit(matcher), visit(text); }
};

/// What an agent keeps for its regular expressions.
struct RegExpMemory {
    quillmere::regex::Matcher matcher;

    /// Living patterns by source and flags. Made anew after a collection.
    quillmere::HashIndex patterns;
    std::uint64_t collections = 0;

    /// %RegExp.prototype% of this realm was as at its start when the agent's `prototype_epoch` was this.
    const RealmRecord* unchanged_realm = nullptr;
    std::uint32_t unchanged_epoch = 0;
};

}
