// Patterns, and the RegExps that are made of them

#include "engine/builtins/regexp/regexp.h"
#include "engine/bytecode/operations.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/exotic.h"

namespace quor {

namespace {

/// The pattern with this source and these flags, shared by all RegExps that have them.
Index<PatternHeapData> find_pattern(Agent& agent, const String& source, regex::Flags flags) {
    Heap& heap = agent.heap;
    RegExpMemory& memory = *agent.regexps;
    const auto hash = [&](const String& text, regex::Flags letters) {
        // The multiplication binds before the exclusive or, so the flags are spread over the hash
        // and /a/g and /a/i usually land apart.
        return hash_text(heap, text) ^ letters * 0x9E3779B97F4A7C15;
    };
    // The table does not keep patterns alive. After a collection its numbers may name patterns
    // that are gone, so it is rebuilt from the marked ones before it is searched.
    if (memory.collections != heap.collections) {
        memory.patterns.clear();
        heap.patterns.for_each_marked([&](Index<PatternHeapData> index, const PatternHeapData& pattern) {
            memory.patterns.insert(hash(pattern.source, pattern.flags), index.number());
        });
        memory.collections = heap.collections;
    }
    const std::uint64_t own_hash = hash(source, flags);
    // Equal hashes are only a hint; flags and source are compared before a pattern is shared.
    const std::uint32_t found = memory.patterns.find(own_hash, [&](std::uint32_t place) {
        const PatternHeapData& pattern = heap[Index<PatternHeapData>(place)];
        return pattern.flags == flags && same_text(heap, pattern.source, source);
    });
    if (found != quillmere::HashIndex::none) return Index<PatternHeapData>(found);
    PatternHeapData pattern;
    pattern.source = source, pattern.flags = flags;
    const Index<PatternHeapData> made = heap.make(std::move(pattern));
    memory.patterns.insert(own_hash, made.number());
    return made;
}

}

// Each RegExp gets its own record, and with it its own lastIndex, while the pattern and its
// compiled program are shared.
Object create_regexp(Agent& agent, Index<PatternHeapData> pattern) {
    RegExpHeapData record;
    record.pattern = pattern;
    return keep_realm(agent, Object(agent.heap.make(record).word()));
}

Value create_regexp(Agent& agent, Value* constants) {
    // The first evaluation of a literal finds source and flags as strings and overwrites the
    // source with the index of its pattern. Later evaluations skip this block and just make a new
    // RegExp.
    if (constants->is_string()) {
        const String source(constants[0]), letters(constants[1]);
        const auto flags = regex::parse_flags(text_of(agent, letters));
        QUOR_CHECK(flags);  // the parser has seen them
        constants[0] = Value(find_pattern(agent, source, *flags).word());
    }
    return create_regexp(agent, Index<PatternHeapData>(*constants));
}

String flags_text(regex::Flags flags) {
    // The order of the rows is the order of the answer: flags given as "yg" come back as "gy".
    constexpr std::pair<char, regex::Flag> letters[] = {
        {'d', regex::has_indices}, {'g', regex::global},  {'i', regex::ignore_case},  {'m', regex::multiline},
        {'s', regex::dot_all},     {'u', regex::unicode}, {'v', regex::unicode_sets}, {'y', regex::sticky}};
    std::string text;
    for (const auto& [letter, flag] : letters) {
        if (flags & flag) text += letter;
    }
    return String(std::string_view(text));
}

namespace {

/// The checked pattern of what scripts pass: the first half of 22.2.3.3 RegExpInitialize.
ThrowOr<Index<PatternHeapData>> read_pattern(Agent& agent, Value pattern, Value flags, Gc gc) {
    // Kept because converting the pattern can run scripts before the flags are looked at. The
    // pattern is converted first, and scripts can observe that.
    const Scoped kept_flags(agent, flags);
    const Scoped source(agent, pattern.is_undefined() ? String() : TRY(ToString(agent, pattern, gc)));
    const String letters = kept_flags->is_undefined() ? String() : TRY(ToString(agent, *kept_flags, gc));
    const auto bits = regex::parse_flags(text_of(agent, letters));
    if (!bits) return agent.throw_error(ErrorType::SyntaxError, "Invalid regular expression flags");
    const Index<PatternHeapData> found = find_pattern(agent, *source, *bits);
    // A program exists only if the pattern compiled, so the check can be skipped. A pattern that
    // fails the check stays in the table without a program and is checked again the next time.
    if (agent.heap[found].program) return found;
    if (const auto error = regex::check(text_of(agent, *source), *bits))
        return agent.throw_error(ErrorType::SyntaxError, "Invalid regular expression: " + error->message);
    return found;
}

/// 22.2.4.1 RegExp ( pattern, flags )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    // Without new, the running function stands in as target, both for the comparison below and for
    // the prototype.
    const Scoped target(agent, new_target ? Object(new_target) : agent.running_function());
    const bool called = !new_target;
    const bool is_regexp = TRY(IsRegExp(agent, arguments[0], gc));
    const bool has_flags = !arguments[1].is_undefined();
    // RegExp(r) without flags answers r itself if its `constructor` is this function; new
    // RegExp(r) and RegExp(r, flags) make a new one.
    if (called && is_regexp && !has_flags) {
        const Value constructor = TRY(Get(agent, Object(arguments[0]), "constructor", gc));
        if (constructor == *target) return arguments[0];
    }
    Scoped<Value> source(agent, arguments[0]), flags(agent, arguments[1]);
    // For a real RegExp, source and flags come from its pattern, not from properties that a script
    // may have replaced. Objects that only pass IsRegExp are asked through their properties below.
    if (arguments[0].tag() == Tag::RegExp) {
        const PatternHeapData& pattern = pattern_of(agent, arguments[0]);
        source = pattern.source;
        if (!has_flags) flags = flags_text(pattern.flags);
    } else if (is_regexp) {
        source = TRY(Get(agent, Object(arguments[0]), "source", gc));
        if (!has_flags) flags = TRY(Get(agent, Object(arguments[0]), "flags", gc));
    }
    // Fetched before the pattern is read, so an error from the prototype lookup comes before a
    // SyntaxError of the pattern.
    const Scoped prototype(agent, TRY(GetPrototypeFromConstructor(agent, *target, Intrinsic::RegExpPrototype, gc)));
    const Object regexp = create_regexp(agent, TRY(read_pattern(agent, *source, *flags, gc)));
    adopt_prototype(agent, regexp, *prototype);
    return regexp;
}

/// 22.2.5.1.1 EncodeForRegExpEscape ( c )
void append_escaped(std::string& text, char32_t point) {
    // The two strings run in parallel: a tab is at index 0 and gives the letter t, a carriage
    // return is at index 4 and gives r.
    constexpr std::string_view controls = "\t\n\v\f\r", letters = "tnvfr";
    const auto append_hex = [&](const char* format, unsigned unit) {
        char digits[12];
        std::snprintf(digits, sizeof digits, format, unit);
        text += digits;
    };
    const bool ascii = point < 0x80;
    // Only valid for ASCII; the branches that use it test `ascii` first. They test `point` as
    // well, so a NUL character falls through to the end and is copied as it is.
    const char byte = ascii ? static_cast<char>(point) : '\0';
    if (const std::size_t control = ascii && point ? controls.find(byte) : controls.npos; control != controls.npos) {
        text += {'\\', letters[control]};
    } else if (ascii && point && std::string_view("^$\\.*+?()[]{}|/").find(byte) != std::string_view::npos) {
        text += {'\\', byte};
    } else if (ascii && point && std::string_view(" \"@!#%&',-:;<=>`~").find(byte) != std::string_view::npos) {
        // Punctuation for which a backslash alone would not be a valid escape in all modes is
        // written in hex: "-" becomes \x2d.
        append_hex("\\x%02x", point);
    } else if (point == 0x85 || point == 0xA0) {
        append_hex("\\x%02x", point);
    } else if (!ascii && (quillmere::utf::is_surrogate(point) || quillmere::utf::is_white_space(point))) {
        append_hex("\\u%04x", point);
    } else {
        quillmere::utf::append(text, point);
    }
}

/// 22.2.5.1 RegExp.escape ( S )
ThrowOr<> escape(Agent& agent, Value, Arguments arguments, Gc) {
    if (!arguments[0].is_string()) return agent.throw_type_error("expected string");
    const String string(arguments[0]);
    const std::string_view text = text_of(agent, string);
    std::string escaped;
    for (std::size_t position = 0; position < text.size();) {
        // Taken before utf::next, which moves the position on.
        const bool first = position == 0;
        const char32_t point = quillmere::utf::next(text, position);
        // A leading letter or digit is written in hex, so that it cannot extend an escape standing
        // before it when the result is joined to a pattern. "foo" becomes \x66oo.
        if (first && point < 0x80 && std::isalnum(static_cast<int>(point))) {
            char digits[12];
            std::snprintf(digits, sizeof digits, "\\x%02x", static_cast<unsigned>(point));
            escaped += digits;
        } else {
            append_escaped(escaped, point);
        }
    }
    // Escaping can make one byte into four, so a string within the limit can give a result beyond
    // it.
    if (escaped.size() > max_string_bytes) return agent.throw_allocation_exception();
    return make_string(agent, escaped);
}

constexpr BuiltinProperty properties[] = {
    link("prototype", Intrinsic::RegExpPrototype, Attributes(0)),
    {"escape", 1, escape},
    species(),
};

}

// Skips the special treatment of RegExps in the constructor: the pattern is simply converted to a
// string, and the RegExp keeps the prototype it was made with.
ThrowOr<Object> RegExpCreate(Agent& agent, Value pattern, Value flags, Gc gc) {
    return create_regexp(agent, TRY(read_pattern(agent, pattern, flags, gc)));
}

// Looks at the slot without calling the getter, so no script runs. A data property or a getter
// other than return_this gives false.
bool has_plain_species(Agent& agent) {
    const Value accessor = lookup_own(agent, agent.realm()[Intrinsic::RegExp], WellKnownSymbol::Species).value;
    if (accessor.tag() != Tag::Accessor) return false;
    return is_builtin(agent.heap, agent.heap[Index<AccessorHeapData>(accessor)].getter, return_this);
}

const BuiltinConstructor builtins::regexp{Intrinsic::RegExp, "RegExp", 2, construct, properties};

}
