// Running patterns: RegExpExec and what it answers

#include "engine/builtins/regexp/regexp.h"
#include "engine/bytecode/operations.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/array.h"
#include "engine/objects/operations.h"

namespace quor {

namespace {

// In bytes: 1 << 20 is 1048576, the number that the error message shows.
constexpr std::size_t largest_program = 1 << 20;

/// Compiles at the first match; errors of the pattern were found when the RegExp was made.
ThrowOr<void> compile(Agent& agent, PatternHeapData& pattern) {
    // A failed compilation and a program over the limit give the same SyntaxError;
    // `pattern.program` stays empty in both cases, so the next match tries again.
    auto program = regex::compile(text_of(agent, pattern.source), pattern.flags);
    if (!program || program->size_in_bytes() > largest_program) {
        return agent.throw_error(ErrorType::SyntaxError,
                                 "Compiled regex exceeds size limit of " + std::to_string(largest_program) + " bytes.");
    }
    // The program is owned through a unique_ptr and not made with heap.make, so its size is
    // charged to the heap separately.
    agent.heap.charge(program->size_in_bytes());
    pattern.program = std::make_unique<regex::Program>(std::move(*program));
    return {};
}

/// Whether all properties of %RegExp.prototype% are what they were at the start.
bool is_prototype_unchanged(Agent& agent) {
    RegExpMemory& memory = *agent.regexps;
    const RealmRecord& realm = agent.realm();
    // A positive answer holds as long as both the epoch and the realm are the same. A negative one
    // is not stored, so after a change the rows are compared again at each call.
    if (memory.unchanged_epoch == agent.prototype_epoch && memory.unchanged_realm == &realm) [[likely]]
        return true;
    for (const BuiltinProperty& row : builtins::regexp_prototype.properties) {
        const PropertyKey key = row.key.symbol ? PropertyKey(static_cast<WellKnownSymbol>(row.key.symbol))
                                               : to_key(agent.heap, row.key.text);
        const PropertySlot slot = lookup_own(agent, realm[Intrinsic::RegExpPrototype], key);
        bool unchanged = slot.kind != PropertySlot::Absent;
        if (row.kind == BuiltinProperty::Link) {
            unchanged = slot.value == realm[row.intrinsic];
        } else if (row.kind == BuiltinProperty::Accessor) {
            // Compares the native function behind the getter, so a getter that a script defined
            // under the same name counts as a change.
            unchanged = slot.kind == PropertySlot::Accessor &&
                        is_builtin(agent.heap, agent.heap[Index<AccessorHeapData>(slot.value)].getter, row.function);
        } else {
            unchanged = is_builtin(agent.heap, slot.value, row.function);
        }
        if (!unchanged) return false;
    }
    // Stored only after every row has passed, since these two fields alone let the next call skip
    // the loop.
    memory.unchanged_realm = &realm;
    memory.unchanged_epoch = agent.prototype_epoch;
    return true;
}

// Writes the field of the record directly, so no script runs. A lastIndex that is not writable
// gives the TypeError that a strict assignment would give.
ThrowOr<void> set_last_index(Agent& agent, Object regexp, std::size_t index) {
    RegExpHeapData& record = agent.heap.edit(Index<RegExpHeapData>(regexp));
    if (!record.last_index_writable) return agent.throw_type_error("Could not set property 'lastIndex'.");
    record.last_index = Value::integer(static_cast<std::int64_t>(index));
    return {};
}

/// The second half of 22.2.7.2 RegExpBuiltinExec ( R, S ): the Array of a match
Object create_match(Agent& agent, Index<PatternHeapData> pattern, const String& text) {
    // The places are start and end offsets in pairs, with the whole match first: a pattern with
    // two groups has 6 places and gives 3 elements. They belong to the last run of the shared
    // matcher, so they must be read before another pattern runs.
    const auto places = captures(agent);
    const Object match(create_array_for(agent, static_cast<std::uint32_t>(places.size() / 2)));
    for (std::size_t group = 0; group < places.size() / 2; ++group)
        push_element(agent, match, captured_text(agent, text, group));
    // Places count bytes of the stored text, while scripts count UTF-16 units. If "a" is found in
    // "éa", the place is 2 and the index is 1.
    const Value index = Value::integer(static_cast<std::int64_t>(unit_of(agent, text, places[0])));

    RealmRecord& realm = agent.realm();
    // Built once per realm; later matches take the finished shape and fill its slots instead of
    // adding three properties one by one.
    if (!realm.match_shape) {
        realm.match_shape = root_shape(agent, realm[Intrinsic::ArrayPrototype], Tag::Array);
        for (const PropertyKey key : {PropertyKey("index"), PropertyKey("input"), PropertyKey("groups")})
            realm.match_shape = child_shape(agent, realm.match_shape, key, AllAttributes);
    }
    const Value groups = create_groups(agent, pattern, text);
    const Index<ObjectRecord> properties = make_object(agent, realm.match_shape);
    // Filled by position, so the order must be that of the keys in the shape: index, input,
    // groups.
    std::ranges::copy(std::initializer_list<Value>{index, text, groups},
                      agent.heap.slots[agent.heap[properties].slots]);
    agent.heap.edit(Index<ArrayHeapData>(match)).backing_object = properties;
    return match;
}

/// The method `exec` that a script put in the place of the builtin one; undefined: the builtin one holds.
ThrowOr<> find_own_exec(Agent& agent, const Scoped<Object>& regexp, Gc gc) {
    const Value method = TRY(Get(agent, *regexp, "exec", gc));
    const bool is_regexp = regexp->tag() == Tag::RegExp;
    // Undefined tells the caller to run the builtin matching directly, without a call through the
    // function object.
    if (is_regexp && method == agent.realm()[Intrinsic::RegExpPrototypeExec]) return undefined;
    if (is_callable(agent, method)) return method;
    // A RegExp whose `exec` is not callable still uses the builtin matching; another kind of
    // object has nothing to fall back on.
    return is_regexp ? ThrowOr<>(undefined) : agent.throw_type_error("Expected this to be RegExp");
}

ThrowOr<> call_exec(Agent& agent, Value method, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc) {
    const Value result = TRY(Call(agent, method, *regexp, {*text}, gc));
    if (result.is_object() || result.is_null()) return result;
    return agent.throw_type_error("'exec' function result was not object or null");
}

}

ThrowOr<bool> IsRegExp(Agent& agent, Value value, Gc gc) {
    if (!value.is_object()) return false;
    const Scoped object(agent, Object(value));
    const Value matcher = TRY(Get(agent, *object, WellKnownSymbol::Match, gc));
    // Symbol.match takes precedence over the kind of object: a RegExp that sets it to false is not
    // one here, and a plain object that sets it to true is.
    return matcher.is_undefined() ? object->tag() == Tag::RegExp : ToBoolean(agent, matcher);
}

// True when a script cannot notice that lookups are skipped: the RegExp has no backing object,
// lastIndex converts without calling anything and can be written, and the prototype is as it was.
// The prototype comes last because checking it can mean a walk over all its rows.
bool matches_plainly(Agent& agent, Value value) {
    if (value.tag() != Tag::RegExp) return false;
    const RegExpHeapData& record = agent.heap[Index<RegExpHeapData>(value)];
    return !record.backing_object && record.last_index.is_integer() && record.last_index.as_integer() >= 0 &&
           record.last_index_writable && is_prototype_unchanged(agent);
}

// `from` is a byte offset, not a UTF-16 index. After a match the places stay in the shared
// matcher, where captures reads them.
ThrowOr<bool> run_pattern(Agent& agent, Index<PatternHeapData> index, const String& text, std::size_t from,
                          bool anchored) {
    PatternHeapData& pattern = agent.heap.edit(index);
    if (!pattern.program) TRY(compile(agent, pattern));
    const auto outcome = agent.regexps->matcher.run(*pattern.program, text_of(agent, text), from, anchored);
    if (outcome == regex::Matcher::Outcome::OutOfMemory) return agent.throw_allocation_exception();
    return outcome == regex::Matcher::Outcome::Match;
}

ThrowOr<bool> find_next(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc) {
    // Looks the record up anew at each use, because ToLength can run a script's valueOf in
    // between.
    const auto record = [&]() -> const RegExpHeapData& { return agent.heap[Index<RegExpHeapData>(*regexp)]; };
    // Converted even when the flags make no use of it, since the conversion can be observed and
    // can throw.
    double last_index = TRY(ToLength(agent, record().last_index, gc));
    PatternHeapData& pattern = agent.heap.edit(record().pattern);
    if (!pattern.program) TRY(compile(agent, pattern));
    const bool moves = pattern.flags & (regex::global | regex::sticky);
    if (!moves) last_index = 0;
    bool found = false;
    // A lastIndex beyond the end is a miss without a run; one equal to the length still runs, as
    // an empty match is possible there.
    if (last_index <= utf16_length(agent, *text)) {
        const std::size_t start = last_index == 0 ? 0 : offset_of(agent, *text, static_cast<std::size_t>(last_index));
        found = TRY(run_pattern(agent, record().pattern, *text, start, pattern.flags & regex::sticky));
    }
    // With /a/g on "banana", lastIndex goes 2, 4, 6 and then, on the miss, back to 0. If it is not
    // writable, this throws even though a match was found.
    if (moves) TRY(set_last_index(agent, *regexp, found ? unit_of(agent, *text, captures(agent)[1]) : 0));
    return found;
}

Value captured_text(Agent& agent, const String& text, std::size_t group) {
    const auto places = captures(agent);
    // A group that took no part gives undefined; one that matched nothing has equal start and end
    // and gives an empty string.
    if (places[group * 2] == regex::Matcher::none) return undefined;
    return slice(agent, text, places[group * 2], places[group * 2 + 1]);
}

// Needs a compiled program and the places of its last match, so it may only be called after
// run_pattern has found one.
Value create_groups(Agent& agent, Index<PatternHeapData> index, const String& text) {
    const std::vector<regex::GroupName>& names = agent.heap[index].program->names();
    if (names.empty()) return undefined;
    // One name can stand for groups in several alternatives, as in (?<y>a)|(?<y>b); the value is
    // that of the first group that took part.
    const auto value_of = [&](const regex::GroupName& name) {
        for (const std::uint32_t group : name.groups) {
            if (const Value value = captured_text(agent, text, group); !value.is_undefined()) return value;
        }
        return undefined;
    };
    // Uses the shape kept from an earlier match. Values go in by position, which works because the
    // first object got its properties in the order of `names`.
    if (const Index<ObjectShape> shape = agent.heap[index].groups_shape) {
        const Index<ObjectRecord> groups = make_object(agent, shape);
        Value* slot = agent.heap.slots[agent.heap[groups].slots];
        for (const regex::GroupName& name : names) *slot++ = value_of(name);
        return Value(groups.word());
    }
    // No prototype, so a lookup in `groups` finds only the names of the pattern.
    const Index<ObjectRecord> groups(create_object_with_prototype(agent, null));
    for (const regex::GroupName& name : names)
        add_property(agent, groups, to_key(agent.heap, name.name), value_of(name), AllAttributes);
    const Index<ObjectShape> shape = agent.heap[groups].shape;
    // A shape marked `own` is not kept; such a pattern builds its object property by property at
    // each match.
    if (!agent.heap[shape].own) agent.heap.edit(index).groups_shape = shape;
    return Value(groups.word());
}

ThrowOr<> RegExpBuiltinExec(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc) {
    if (!TRY(find_next(agent, regexp, text, gc))) return null;
    return create_match(agent, agent.heap[Index<RegExpHeapData>(*regexp)].pattern, *text);
}

ThrowOr<> RegExpExec(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc) {
    // Skips the lookup of `exec` when its result is known to be the builtin one.
    if (!matches_plainly(agent, *regexp)) {
        const Value method = TRY(find_own_exec(agent, regexp, gc));
        if (!method.is_undefined()) return call_exec(agent, method, regexp, text, gc);
    }
    return RegExpBuiltinExec(agent, regexp, text, gc);
}

// Decides like RegExpExec but builds no match array on the builtin path. lastIndex still moves, as
// find_next does that.
ThrowOr<bool> has_match(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc) {
    if (!matches_plainly(agent, *regexp)) {
        const Value method = TRY(find_own_exec(agent, regexp, gc));
        if (!method.is_undefined()) return !TRY(call_exec(agent, method, regexp, text, gc)).is_null();
    }
    return find_next(agent, regexp, text, gc);
}

// Steps over UTF-8 by its lead byte. Without `unicode`, a character of four bytes counts as two
// units: from 0 the position goes to 2 and then to 4. At the end the result lies past the text,
// which lets a loop over positions stop.
std::size_t next_position(std::string_view text, std::size_t position, bool unicode) {
    if (position >= text.size()) return position + 1;
    const auto lead = static_cast<unsigned char>(text[position]);
    if (lead < 0x80) return position + 1;
    if (lead < 0xE0) return position + 2;  // the second half of a pair, too
    if (lead < 0xF0) return position + 3;
    return position + (unicode ? 4 : 2);
}

double AdvanceStringIndex(const Agent& agent, const String& text, double index, bool unicode) {
    // Comes before the cast: past this line index + 1 is below the length, so the index fits and a
    // second unit exists to look at.
    if (!unicode || index + 1 >= utf16_length(agent, text)) return index + 1;
    const auto unit = static_cast<std::uint32_t>(index);
    const bool pair = quillmere::utf::is_lead_surrogate(unit_at(agent, text, unit)) &&
                      quillmere::utf::is_trail_surrogate(unit_at(agent, text, unit + 1));
    return index + (pair ? 2 : 1);
}

// Reads and writes lastIndex as an ordinary property, so accessors and other objects work too; a
// refused write throws.
ThrowOr<void> advance_last_index(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, bool unicode,
                                 Gc gc) {
    const double index = TRY(ToLength(agent, TRY(Get(agent, *regexp, "lastIndex", gc)), gc));
    const Value next = make_number(agent.heap, AdvanceStringIndex(agent, *text, index, unicode));
    return Set(agent, *regexp, "lastIndex", next, OnRefusal::Throw, gc);
}

}
