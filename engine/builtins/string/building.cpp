// Strings made of others: joined, repeated, padded, trimmed

#include "engine/builtins/string/methods.h"

namespace quor::string_builtins {

namespace {

/// Writes the text again and again, until there are so many bytes.
void fill(char* place, std::size_t bytes, std::string_view text) {
    if (text.size() == 1) return (void)std::memset(place, text[0], bytes);
    std::memcpy(place, text.data(), std::min(text.size(), bytes));
    for (std::size_t done = text.size(); done < bytes; done *= 2)
        std::memcpy(place + done, place, std::min(done, bytes - done));
}

/// `count` times the text.
ThrowOr<String> repeat_text(Agent& agent, const String& string, double count) {
    const std::string_view text = text_of(agent, string);
    if (static_cast<double>(text.size()) * count > max_string_bytes) return agent.throw_allocation_exception();
    const auto times = static_cast<std::size_t>(count);
    if (text.starts_with('\xED')) {  // perhaps a trail surrogate that joins with what stands before it
        TextBuilder builder;
        for (std::size_t i = 0; i < times; ++i) builder.add(text);
        return builder.finish(agent);
    }
    const std::size_t bytes = text.size() * times;
    return make_string_of(agent, bytes, utf16_length(agent, string) * times,
                          [&](char* place) { fill(place, bytes, text); });
}

enum class Placement : std::uint8_t { Start, End };

/// 22.1.3.17.1 StringPaddingBuiltinsImpl
ThrowOr<> pad(Agent& agent, Value this_value, Arguments arguments, Placement placement, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const double wanted = TRY(ToLength(agent, arguments[0], gc));
    const double length = utf16_length(agent, *text);
    if (wanted <= length) return *text;
    const String filler = arguments[1].is_undefined() ? String(" ") : TRY(ToString(agent, arguments[1], gc));
    const double filler_length = utf16_length(agent, filler);
    if (filler_length == 0) return *text;
    const double missing = wanted - length;
    const std::string_view given = text_of(agent, *text);
    if (missing + double(given.size()) > max_string_bytes) return agent.throw_allocation_exception();
    if (is_ascii(agent, filler)) {
        const auto bytes = static_cast<std::size_t>(missing);
        const bool first = placement == Placement::Start;
        return make_string_of(agent, bytes + given.size(), static_cast<std::size_t>(wanted), [&](char* place) {
            std::memcpy(place + (first ? bytes : 0), given.data(), given.size());
            fill(place + (first ? 0 : given.size()), bytes, text_of(agent, filler));
        });
    }

    const double times = std::floor(missing / filler_length);
    const auto rest = static_cast<std::size_t>(missing - times * filler_length);
    String padding = times > 0 ? TRY(repeat_text(agent, filler, times)) : String();
    if (rest) padding = TRY(concat(agent, padding, substring(agent, filler, 0, rest)));
    return placement == Placement::Start ? concat(agent, padding, *text) : concat(agent, *text, padding);
}

ThrowOr<> trim_sides(Agent& agent, Value this_value, bool start, bool end, Gc gc) {
    const String string = TRY(this_text(agent, this_value, gc));
    const std::string_view text = text_of(agent, string);
    const std::string_view front = start ? quillmere::utf::trim_start(text) : text;
    const std::string_view rest = end ? quillmere::utf::trim_end(front) : front;
    const std::size_t from = rest.data() - text.data();
    return slice(agent, string, from, from + rest.size());
}

}

/// 22.1.3.5 String.prototype.concat ( ...args )
ThrowOr<> concat(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    for (std::uint32_t i = 0; i < arguments.size(); ++i) {
        const String next = TRY(ToString(agent, arguments[i], gc));
        text = TRY(concat(agent, *text, next));
    }
    return *text;
}

/// 22.1.3.16 String.prototype.padEnd ( maxLength [ , fillString ] )
ThrowOr<> pad_end(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return pad(agent, this_value, arguments, Placement::End, gc);
}

/// 22.1.3.17 String.prototype.padStart ( maxLength [ , fillString ] )
ThrowOr<> pad_start(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return pad(agent, this_value, arguments, Placement::Start, gc);
}

/// 22.1.3.18 String.prototype.repeat ( count )
ThrowOr<> repeat(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const double count = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    if (count == HUGE_VAL) return agent.throw_range_error("count must be less than infinity");
    if (count < 0) return agent.throw_range_error("count must not be negative");
    if (count == 0 || utf16_length(agent, *text) == 0) return String();
    return count == 1 ? ThrowOr<String>(*text) : repeat_text(agent, *text, count);
}

/// 22.1.3.32 String.prototype.trim ( )
ThrowOr<> trim(Agent& agent, Value this_value, Arguments, Gc gc) {
    return trim_sides(agent, this_value, true, true, gc);
}
/// 22.1.3.33 String.prototype.trimEnd ( )
ThrowOr<> trim_end(Agent& agent, Value this_value, Arguments, Gc gc) {
    return trim_sides(agent, this_value, false, true, gc);
}
/// 22.1.3.34 String.prototype.trimStart ( )
ThrowOr<> trim_start(Agent& agent, Value this_value, Arguments, Gc gc) {
    return trim_sides(agent, this_value, true, false, gc);
}

}
