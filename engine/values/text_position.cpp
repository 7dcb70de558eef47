// UTF-16 indexes in WTF-8 texts. In ASCII texts, which nearly all are, index and byte offset are the same number. In
// the others the agent remembers the last place of a few texts, so that a loop over charCodeAt takes linear time. A
// text that is looked at here and there gets marks: the offset of each 32nd unit.

#include "engine/values/string.h"
#include "support/utf.h"

namespace quor {

namespace utf = quillmere::utf;

namespace {

struct Place {
    std::size_t unit = 0, offset = 0;  // the start of a code point
};

std::size_t point_bytes(std::string_view text, std::size_t offset) {
    const auto lead = static_cast<unsigned char>(text[offset]);
    return lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
}
void step(std::string_view text, Place& place) {
    const std::size_t bytes = point_bytes(text, place.offset);
    place.offset += bytes, place.unit += bytes == 4 ? 2 : 1;
}
void step_back(std::string_view text, Place& place) {
    do --place.offset;
    while ((static_cast<unsigned char>(text[place.offset]) & 0xC0) == 0x80);
    place.unit -= point_bytes(text, place.offset) == 4 ? 2 : 1;
}

constexpr std::uint32_t distance = 32;       // of marks
constexpr std::uint32_t in_pair = 1u << 31;  // a mark's unit is the second half of the pair at the offset

std::vector<std::uint32_t> make_marks(std::string_view text) {
    std::vector<std::uint32_t> marks;
    std::size_t wanted = 0;
    for (Place place; place.offset < text.size();) {
        const Place start = place;
        step(text, place);
        for (; wanted < place.unit; wanted += distance)
            marks.push_back(static_cast<std::uint32_t>(start.offset) | (wanted > start.unit ? in_pair : 0));
    }
    return marks;
}

/// The last mark that is not behind the wanted place.
template <std::size_t Place::*by>
Place last_mark(const std::vector<std::uint32_t>& marks, std::size_t wanted) {
    const auto place_of = [&](std::size_t at) {
        return Place{at * distance - (marks[at] & in_pair ? 1 : 0), marks[at] & ~in_pair};
    };
    if constexpr (by == &Place::unit) return place_of(std::min(wanted / distance, marks.size() - 1));
    const auto behind = std::ranges::upper_bound(marks, wanted, {}, [](std::uint32_t mark) { return mark & ~in_pair; });
    return place_of(behind - marks.begin() - 1);
}

/// The last code point start that is not behind the wanted place, walked to from the nearest known one.
template <std::size_t Place::*by>
Place find(const Agent& agent, const String& string, std::string_view text, std::size_t wanted) {
    Place place;
    Agent::KnownPosition* known = nullptr;
    if (!string.is_inline()) {
        known = &agent.known_positions[string.index() % agent.known_positions.size()];
        if (known->string != string.index() || known->collections != agent.heap.collections) {
            *known = {string.index(), 0, 0, agent.heap.collections, 0, {}};
        }
        const Place last{known->unit, known->offset};
        const Place end{agent.heap[Index<StringHeapData>(string)].units, text.size()};
        if (wanted > last.*by / 2) place = last;
        if (wanted > (place.*by + end.*by) / 2) place = end;
        const std::size_t way = wanted > place.*by ? wanted - place.*by : place.*by - wanted;
        if (way > 2 * distance) {
            known->walked += way;
            if (known->marks.empty() && known->walked > text.size()) known->marks = make_marks(text);
            if (!known->marks.empty()) place = last_mark<by>(known->marks, wanted);
        }
    }
    while (place.*by > wanted) step_back(text, place);
    for (Place next = place; next.offset < text.size(); place = next) {
        step(text, next);
        if (next.*by > wanted) break;
    }
    if (known)
        known->unit = static_cast<std::uint32_t>(place.unit), known->offset = static_cast<std::uint32_t>(place.offset);
    return place;
}

bool is_ascii(const Agent& agent, const String& string) {
    return string.is_inline() ? utf::is_ascii(text_of(agent, string))
                              : agent.heap[Index<StringHeapData>(string)].is_ascii();
}

}

std::size_t offset_of(const Agent& agent, const String& string, std::size_t unit) {
    const std::string_view text = text_of(agent, string);
    if (is_ascii(agent, string)) return std::min(unit, text.size());
    const Place place = find<&Place::unit>(agent, string, text, unit);
    return place.unit < unit && place.offset < text.size() ? place.offset + 2 : place.offset;
}

std::size_t unit_of(const Agent& agent, const String& string, std::size_t offset) {
    if (is_ascii(agent, string)) return offset;
    const Place place = find<&Place::offset>(agent, string, text_of(agent, string), offset);
    return place.unit + (place.offset < offset);
}

char16_t unit_at(const Agent& agent, const String& string, std::uint32_t index) {
    const std::string_view text = text_of(agent, string);
    if (is_ascii(agent, string)) return static_cast<unsigned char>(text[index]);
    const Place place = find<&Place::unit>(agent, string, text, index);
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

namespace {

/// Whether a position lies between the halves of a pair.
bool splits_pair(std::string_view text, std::size_t offset) {
    return offset < text.size() && (static_cast<unsigned char>(text[offset]) & 0xC0) == 0x80;
}

}

void TextBuilder::add_part(std::string_view text, std::size_t from, std::size_t to) {
    if (from >= to) return;
    const auto pair_at = [&](std::size_t middle) { return utf::next(text, middle -= 2); };
    if (splits_pair(text, from)) {
        add_unit(static_cast<char16_t>(0xDC00 | (pair_at(from) & 0x3FF)));
        from += 2;
    }
    const bool ends_inside = splits_pair(text, to);
    const std::size_t end = ends_inside ? to - 2 : to;
    if (from < end) add(text.substr(from, end - from));
    if (ends_inside) add_unit(static_cast<char16_t>(0xD7C0 + (pair_at(to) >> 10)));
}

String slice(Agent& agent, const String& string, std::size_t from, std::size_t to) {
    const std::string_view text = text_of(agent, string);
    if (from >= to) return String();
    if (from == 0 && to == text.size()) return string;
    if (!splits_pair(text, from) && !splits_pair(text, to)) return make_part(agent, string, from, to);
    TextBuilder part;
    part.add_part(text, from, to);
    return make_string(agent, part.text());
}

String substring(Agent& agent, const String& string, std::size_t from_unit, std::size_t to_unit) {
    if (from_unit >= to_unit) return String();
    const std::size_t from = offset_of(agent, string, from_unit);
    return slice(agent, string, from, offset_of(agent, string, to_unit));
}

}
