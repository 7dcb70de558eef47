#include "engine/values/property_key.h"

#include "engine/values/convert.h"
#include "engine/values/string.h"
#include "support/ascii.h"

namespace quor {

std::optional<std::int64_t> parse_integer_key(std::string_view text) {
    const bool negative = text.starts_with('-');
    const std::string_view digits = text.substr(negative);
    if (digits.empty() || digits.size() > 16 || (digits[0] == '0' && text.size() > 1)) return std::nullopt;
    std::int64_t value = 0;
    for (const char digit : digits) {
        if (!quillmere::is_digit(digit)) return std::nullopt;
        value = value * 10 + (digit - '0');
    }
    if (negative) value = -value;
    return Value::holds(value) ? std::optional(value) : std::nullopt;
}

PropertyKey to_key(Heap& heap, const String& string) {
    const std::string_view text = text_of(heap, string);
    if (!text.empty() && text[0] <= '9' && text[0] >= '-') {
        if (const auto integer = parse_integer_key(text)) return PropertyKey::integer(*integer);
    }
    if (string.is_inline()) return PropertyKey(string);
    StringHeapData& record = heap.edit(Index<StringHeapData>(string));
    if (record.interned) return PropertyKey(Word(Tag::String, record.interned));

    const auto has_text = [&](std::uint32_t place) {
        const StringHeapData& other = heap[Index<StringHeapData>(place)];
        return std::string_view(other.data(), other.bytes) == text;
    };
    // Keys mostly come in the order of earlier ones: a guess that is right spares the search in the large table.
    const std::uint32_t next = heap.last_key + heap.key_step;
    if (heap.strings.holds(next) && heap[Index<StringHeapData>(next)].interned == next && has_text(next)) {
        record.interned = next;
        heap.last_key_hash = heap[Index<StringHeapData>(next)].hash;
    } else {
        // The string itself becomes the interned one, unless there is another with its text.
        const auto hash = static_cast<std::uint32_t>(hash_text(heap, string));
        const std::uint32_t found = heap.interned_strings.find(hash, [&](std::uint32_t place) {
            return heap[Index<StringHeapData>(place)].hash == hash && has_text(place);
        });
        if (found == quillmere::HashIndex::none) {
            record.interned = heap.fresh_key = string.index();
            heap.interned_strings.insert(hash, string.index());
        } else {
            record.interned = found;
        }
        heap.key_step = record.interned - heap.last_key;
        heap.last_key_hash = hash;
    }
    heap.last_key = record.interned;
    return PropertyKey(Word(Tag::String, record.interned));
}

PropertyKey to_key(Heap& heap, std::string_view text) {
    if (const auto integer = parse_integer_key(text)) return PropertyKey::integer(*integer);
    return PropertyKey(intern(heap, text));
}

String key_text(Agent& agent, PropertyKey key) {
    if (key.is_integer()) return number_string(agent, key.value());
    if (key.is_symbol()) {
        const Value description = agent.heap[Index<SymbolHeapData>(key)].description;
        return description.is_string() ? String(description) : String();
    }
    if (key.is_private()) return String(agent.heap[Index<PrivateNameHeapData>(key)].description);
    return String(key);
}

Value make_symbol(Agent& agent, Value description) {
    return Value(agent.heap.make(SymbolHeapData{description, agent.heap.next_symbol_hash++}).word());
}

}
