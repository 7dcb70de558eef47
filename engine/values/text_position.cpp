// UTF-16 indexes in WTF-8 texts. In ASCII texts, which nearly all are, index and byte offset are the same number. In
// the others units are counted, eight bytes at a time. The block of a long text remembers how many there are before
// each 64th byte, and the last place that was looked up; a text that grows there keeps what is known.

#include "engine/values/string.h"
#include "support/utf.h"

namespace quor {

namespace utf = quillmere::utf;

struct TextMarks {
    std::uint32_t first = 1, last = 0;  // the marks that are made; none at the start
    std::uint32_t text = 0;             // where in the block the string begins that `offset` and `unit` are counted in
    std::uint32_t offset = 0, unit = 0;
    std::uint32_t units[];  // before the byte at mark * distance, from any beginning on: only differences count
};

namespace {

constexpr std::uint32_t distance = 64;  // of marks, in bytes

struct Place {
    std::size_t unit = 0, offset = 0;
};

bool is_continuation(std::string_view text, std::size_t offset) {
    return offset < text.size() && (static_cast<unsigned char>(text[offset]) & 0xC0) == 0x80;
}

std::size_t marks_bytes(const TextBlock& block) {
    return sizeof(TextMarks) + (block.capacity / distance + 1) * sizeof(std::uint32_t);
}

/// The marks of a long text; null for others.
TextMarks* marks_of(const Agent& agent, const String& string, std::string_view text) {
    if (text.size() <= 4 * distance) return nullptr;
    TextBlock* const block = agent.heap[Index<StringHeapData>(string)].block;
    if (!block) return nullptr;
    if (!block->marks) {
        void* const memory = std::malloc(marks_bytes(*block));
        if (!memory) throw std::bad_alloc();
        block->marks = new (memory) TextMarks;
        *block->owned_bytes += static_cast<std::int64_t>(marks_bytes(*block));
    }
    return block->marks;
}

/// The units before a mark in the text in use.
std::uint32_t units_before(const TextBlock& block, std::uint32_t mark) {
    TextMarks& marks = *block.marks;
    const auto behind = [&](std::uint32_t each) {
        return static_cast<std::uint32_t>(utf::utf16_length({block.data + each * distance, distance}));
    };
    if (marks.first > marks.last) marks.first = marks.last = mark, marks.units[mark] = 0;
    for (; marks.last < mark; ++marks.last) marks.units[marks.last + 1] = marks.units[marks.last] + behind(marks.last);
    for (; marks.first > mark; --marks.first)
        marks.units[marks.first - 1] = marks.units[marks.first] - behind(marks.first - 1);
    return marks.units[mark];
}

/// The marks that lie in a text, and the units before the first one.
struct Marked {
    Marked(const TextBlock& block, std::string_view text)
        : block(block),
          start(static_cast<std::uint32_t>(text.data() - block.data)),
          first((start + distance - 1) / distance),
          last((start + static_cast<std::uint32_t>(text.size())) / distance),
          units_at_first(utf::utf16_length(text.substr(0, offset(first)))) {}

    std::size_t offset(std::uint32_t mark) const { return std::size_t{mark} * distance - start; }
    std::size_t unit(std::uint32_t mark) const {
        return units_at_first + (units_before(block, mark) - units_before(block, first));
    }

    const TextBlock& block;
    std::uint32_t start, first, last;
    std::size_t units_at_first;
};

/// The last mark that isn't behind a unit. A unit takes at least a byte, so that is where the search begins.
Place nearest_mark(const Marked& marked, std::size_t unit) {
    if (unit < marked.units_at_first) return {};
    const auto is_before = [&](std::size_t mark) {
        return mark <= marked.last && marked.unit(static_cast<std::uint32_t>(mark)) <= unit;
    };
    std::size_t found = marked.first + (unit - marked.units_at_first) / distance, step = 1;
    for (; is_before(found + step); step *= 2) found += step;
    while (step /= 2) found += is_before(found + step) ? step : 0;
    const auto mark = static_cast<std::uint32_t>(found);
    return {marked.unit(mark), marked.offset(mark)};
}

/// Moves back to the start of the nearest code point that doesn't begin behind a unit.
void walk_back(std::string_view text, Place& place, std::size_t unit) {
    while (place.unit > unit) {
        do --place.offset;
        while (is_continuation(text, place.offset));
        place.unit -= static_cast<unsigned char>(text[place.offset]) >= 0xF0 ? 2 : 1;
    }
}

/// Moves on to the start of the code point that holds a unit, or to the end of the text.
void walk(std::string_view text, Place& place, std::size_t unit) {
    while (place.unit + 8 <= unit && place.offset + 8 <= text.size()) {
        place.unit += utf::utf16_length_of_8(text.data() + place.offset);
        place.offset += 8;
    }
    const auto point_units = [&] { return static_cast<unsigned char>(text[place.offset]) >= 0xF0 ? 2 : 1; };
    if (is_continuation(text, place.offset)) {
        do --place.offset;
        while (is_continuation(text, place.offset));
        place.unit -= point_units();
    }
    while (place.offset < text.size() && place.unit + point_units() <= unit) {
        place.unit += point_units();
        do ++place.offset;
        while (is_continuation(text, place.offset));
    }
}

/// The code point that holds a unit; behind the text its end.
Place find(const Agent& agent, const String& string, std::string_view text, std::size_t unit) {
    Place place;
    TextMarks* const marks = marks_of(agent, string, text);
    if (!marks) {
        walk(text, place, unit);
        return place;
    }
    const TextBlock& block = *agent.heap[Index<StringHeapData>(string)].block;
    const auto start = static_cast<std::uint32_t>(text.data() - block.data);
    const bool is_near = marks->text == start && marks->offset <= text.size() && unit + distance / 4 > marks->unit &&
                         unit < marks->unit + distance;
    place = is_near ? Place{marks->unit, marks->offset} : nearest_mark(Marked(block, text), unit);
    walk_back(text, place, unit);
    walk(text, place, unit);
    marks->text = start;
    marks->unit = static_cast<std::uint32_t>(place.unit), marks->offset = static_cast<std::uint32_t>(place.offset);
    return place;
}

}

void release_block(TextBlock* block) {
    *block->owned_bytes -= block->capacity;
    if (block->marks) *block->owned_bytes -= static_cast<std::int64_t>(marks_bytes(*block));
    std::free(block->marks);
    std::free(block);
}

std::size_t wide_offset_of(const Agent& agent, const String& string, std::size_t unit) {
    const std::string_view text = text_of(agent, string);
    const Place place = find(agent, string, text, unit);
    return place.unit < unit && place.offset < text.size() ? place.offset + 2 : place.offset;
}

std::size_t unit_of(const Agent& agent, const String& string, std::size_t offset) {
    if (is_ascii(agent, string)) return offset;
    const std::string_view text = text_of(agent, string);
    const std::size_t half = is_continuation(text, offset);  // of a pair
    if (!marks_of(agent, string, text)) return utf::utf16_length(text.substr(0, offset)) - half;
    const Marked marked(*agent.heap[Index<StringHeapData>(string)].block, text);
    const auto mark = static_cast<std::uint32_t>((marked.start + offset) / distance);
    if (mark <= marked.first) return utf::utf16_length(text.substr(0, offset)) - half;
    return marked.unit(mark) + utf::utf16_length(text.substr(marked.offset(mark), offset - marked.offset(mark))) - half;
}

namespace {

// A loop that takes characters off a text cuts emoji in half, and leaves the text in parts each time: half a pair, and all
// the rest. What lies in one of them is read there, or each emoji would have the whole text joined.

bool is_in_parts(const Agent& agent, const String& string) { return !whole_text(agent.heap, string).data(); }

struct Parts {
    String front, back;
    std::uint32_t middle;  // the units before `back`
};
Parts parts_of(const Agent& agent, const String& string) {
    const Value* const parts = agent.heap[Index<StringHeapData>(string)].parts;
    const String front(parts[0]);
    return {front, String(parts[1]), utf16_length(agent, front)};
}

}

char16_t any_unit_at(const Agent& agent, const String& string, std::uint32_t index) {
    if (is_ascii(agent, string)) return static_cast<unsigned char>(text_of(agent, string)[index]);
    if (is_in_parts(agent, string)) [[unlikely]] {
        const auto [front, back, middle] = parts_of(agent, string);
        return index < middle ? unit_at(agent, front, index) : unit_at(agent, back, index - middle);
    }
    const std::string_view text = text_of(agent, string);
    const Place place = find(agent, string, text, index);
    std::size_t offset = place.offset;
    const char32_t point = utf::next(text, offset);
    if (point < 0x10000) return static_cast<char16_t>(point);
    return static_cast<char16_t>(place.unit < index ? 0xDC00 | (point & 0x3FF) : 0xD7C0 + (point >> 10));
}

String unit_string(char16_t unit) {
    if (const char byte = static_cast<char>(unit); unit < 0x80) return String(std::string_view(&byte, 1));
    std::string text;
    utf::append(text, unit);
    return String(std::string_view(text));
}

void TextBuilder::add_part(std::string_view text, std::size_t from, std::size_t to) {
    if (from >= to) return;
    const auto pair_at = [&](std::size_t middle) { return utf::next(text, middle -= 2); };
    if (is_continuation(text, from)) {
        add_unit(static_cast<char16_t>(0xDC00 | (pair_at(from) & 0x3FF)));
        from += 2;
    }
    const bool ends_inside = is_continuation(text, to);
    const std::size_t end = ends_inside ? to - 2 : to;
    if (from < end) add(text.substr(from, end - from));
    if (ends_inside) add_unit(static_cast<char16_t>(0xD7C0 + (pair_at(to) >> 10)));
}

namespace {

/// slice() where one end or both cut a pair.
String slice_pairs(Agent& agent, const String& string, std::size_t from, std::size_t to,
                   std::optional<std::size_t> units) {
    const std::string_view text = text_of(agent, string);
    const bool cuts_first = is_continuation(text, from), cuts_last = is_continuation(text, to);
    const std::size_t first = from + 2 * cuts_first, last = to - 2 * cuts_last;
    if (units) *units -= cuts_first + cuts_last;
    const String inner = make_part(agent, string, first, last, units);
    const auto half = [&](std::size_t start, std::size_t end) {
        TextBuilder unit;
        unit.add_part(text, start, end);
        return String(std::string_view(unit.text()));
    };
    return MUST(concat(agent, MUST(concat(agent, half(from, first), inner)), half(last, to)));
}

}

String slice(Agent& agent, const String& string, std::size_t from, std::size_t to, std::optional<std::size_t> units) {
    const std::string_view text = text_of(agent, string);
    if (from >= to) return String();
    if (from == 0 && to == text.size()) return string;
    if (is_continuation(text, from) || is_continuation(text, to)) [[unlikely]]
        return slice_pairs(agent, string, from, to, units);
    return make_part(agent, string, from, to, units);
}

String substring(Agent& agent, const String& string, std::size_t from_unit, std::size_t to_unit) {
    if (from_unit >= to_unit) return String();
    if (is_ascii(agent, string)) return slice(agent, string, from_unit, to_unit);
    if (is_in_parts(agent, string)) [[unlikely]] {
        const auto [front, back, middle] = parts_of(agent, string);
        if (to_unit <= middle) return substring(agent, front, from_unit, to_unit);
        if (from_unit >= middle) return substring(agent, back, from_unit - middle, to_unit - middle);
    }
    const std::size_t from = wide_offset_of(agent, string, from_unit);
    return slice(agent, string, from, wide_offset_of(agent, string, to_unit), to_unit - from_unit);
}

}
