#include "engine/values/string.h"

#include <sys/random.h>

#include <cstdlib>

#include "engine/values/convert.h"
#include "engine/values/hash.h"
#include "support/memory.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quor {

namespace utf = quillmere::utf;

namespace {

// Texts of 17 to 256 bytes lie in the slot store; longer ones in blocks.
constexpr std::size_t stored_bytes = 256;
// Up to here parts are joined at once: to copy them takes hardly longer than to put it off.
constexpr std::size_t joined_bytes = 8192;

/// Not of an empty text. Never 0, which means "not asked yet".
std::uint32_t hash_bytes(std::string_view text) {
    std::uint64_t hash = hash_seed ^ text.size();
    std::uint64_t word;
    while (text.size() > 8) {
        std::memcpy(&word, text.data(), 8);
        hash = mix(hash ^ word, 0xD6E8FEB86659FD93);
        text.remove_prefix(8);
    }
    word = 0;
    std::memcpy(&word, text.data(), text.size());
    const std::uint64_t low = text.back() & 7;  // see hash_word()
    word ^= low << 8 * (text.size() - 1);
    hash = mix(hash ^ word, 0xA0761D6478BD642F);
    const auto folded = static_cast<std::uint32_t>(hash ^ hash >> 32 ^ low);
    return folded ? folded : 1;
}

/// Whether a pair of surrogates comes together at the seam.
bool joins_surrogates(std::string_view left, std::string_view right) {
    return left.size() >= 3 && right.size() >= 3 && left[left.size() - 3] == '\xED' && right[0] == '\xED' &&
           static_cast<unsigned char>(left[left.size() - 2]) - 0xA0u < 0x10 &&
           static_cast<unsigned char>(right[1]) >= 0xB0;
}

TextBlock* make_block(Heap& heap, std::uint32_t capacity) {
    auto* block = static_cast<TextBlock*>(std::malloc(sizeof(TextBlock) + capacity));
    if (!block) throw std::bad_alloc();
    quillmere::expect_filling(block, capacity);
    *block = {reinterpret_cast<char*>(block + 1), 0, 0, capacity, 0, &heap.owned_bytes};
    heap.own(capacity);
    return block;
}

}

const std::uint64_t hash_seed = [] {
    std::uint64_t seed = 0x9E3779B97F4A7C15;
    if (getrandom(&seed, sizeof seed, GRND_NONBLOCK) != sizeof seed) seed ^= reinterpret_cast<std::uintptr_t>(&seed);
    return seed;
}();

namespace {

Index<StringHeapData> make_blank(Heap& heap, std::size_t bytes, std::size_t units, char*& data) {
    StringHeapData record;
    record.bytes = static_cast<std::uint32_t>(bytes);
    record.units = static_cast<std::uint32_t>(units);
    if (bytes <= sizeof record.inline_text) {
        const Index<StringHeapData> index = heap.make(std::move(record));
        data = heap.edit(index).inline_text;
        return index;
    }
    if (bytes <= stored_bytes) {
        data = reinterpret_cast<char*>(heap.slots[heap.make_slots((bytes + 7) / 8)]);
        record.block = nullptr;
    } else {
        heap.demand(bytes);
        record.block = make_block(heap, static_cast<std::uint32_t>(bytes));
        record.block->end = record.block->capacity;
        record.block->owners = 1;
        data = record.block->data;
    }
    record.text = data;
    return heap.make(std::move(record));
}

}

String make_blank_string(Agent& agent, std::size_t bytes, std::size_t units, char*& data) {
    return String(make_blank(agent.heap, bytes, units, data).word());
}

String make_string(Agent& agent, std::string_view text) {
    if (text.size() <= String::max_inline_bytes) return String(text);
    char* data;
    const String string =
        make_blank_string(agent, text.size(), utf::is_ascii(text) ? text.size() : utf::utf16_length(text), data);
    std::memcpy(data, text.data(), text.size());
    return string;
}

String make_part(Agent& agent, const String& string, std::size_t from, std::size_t to,
                 std::optional<std::size_t> known_units) {
    const std::string_view text = text_of(agent, string), part = text.substr(from, to - from);
    if (part.size() <= String::max_inline_bytes) return String(part);
    const StringHeapData& whole = agent.heap[Index<StringHeapData>(string)];
    const std::size_t units = whole.is_ascii()             ? part.size()
                              : known_units                ? *known_units
                              : part.size() < stored_bytes ? utf::utf16_length(part)
                                                           : unit_of(agent, string, to) - unit_of(agent, string, from);
    // Much of a long text stays where it is: taking pieces off its front or end in a loop is linear.
    if (part.size() > stored_bytes && whole.block && part.size() * 2 >= whole.block->capacity) {
        StringHeapData record;
        record.bytes = static_cast<std::uint32_t>(part.size());
        record.units = static_cast<std::uint32_t>(units);
        record.text = part.data();
        record.block = whole.block;
        ++record.block->owners;
        return String(agent.heap.make(std::move(record)).word());
    }
    char* place;
    const String made = make_blank_string(agent, part.size(), units, place);
    std::memcpy(place, part.data(), part.size());
    return made;
}

String make_static_string(Agent& agent, std::string_view text) {
    if (text.size() <= sizeof StringHeapData::inline_text) return make_string(agent, text);
    StringHeapData record;
    record.bytes = record.units = static_cast<std::uint32_t>(text.size());
    record.text = text.data();
    record.block = nullptr;
    return String(agent.heap.make(std::move(record)).word());
}

String make_string_from_utf8(Agent& agent, std::string_view bytes) {
    if (utf::is_ascii(bytes) || utf::is_valid_utf8(bytes)) return make_string(agent, bytes);
    return make_string(agent, utf::to_valid_utf8(bytes));
}

std::string to_utf8(const Agent& agent, const String& string) {
    const std::string_view text = text_of(agent, string);
    return utf::is_ascii(text) ? std::string(text) : utf::to_well_formed(text);
}

String intern(Heap& heap, std::string_view text) {
    if (text.size() <= String::max_inline_bytes) return String(text);
    const std::uint32_t hash = hash_bytes(text);
    const auto same = [&](std::uint32_t place) {
        const StringHeapData& record = heap[Index<StringHeapData>(place)];
        return record.hash == hash && std::string_view(record.data(), record.bytes) == text;
    };
    const std::uint32_t found = heap.interned_strings.find(hash, same);
    if (found != quillmere::HashIndex::none) return String(Index<StringHeapData>(found).word());
    char* data;
    const Index<StringHeapData> index = make_blank(heap, text.size(), utf::utf16_length(text), data);
    std::memcpy(data, text.data(), text.size());
    heap.edit(index).hash = hash, heap.edit(index).interned = index.number();
    heap.interned_strings.insert(hash, index.number());
    return String(index.word());
}

std::uint64_t hash_text(Heap& heap, const String& string) {
    if (string.is_inline()) return hash_word(string);
    StringHeapData& record = heap.edit(Index<StringHeapData>(string));
    if (!record.hash) record.hash = hash_bytes(text_of(heap, string));
    return record.hash;
}

std::strong_ordering compare_text(const Heap& heap, const String& left, const String& right) {
    const std::string_view a = text_of(heap, left), b = text_of(heap, right);
    const std::size_t common = std::min(a.size(), b.size());
    std::size_t at = 0;
    for (std::uint64_t x, y; at + sizeof x <= common; at += sizeof x) {
        std::memcpy(&x, a.data() + at, sizeof x);
        std::memcpy(&y, b.data() + at, sizeof y);
        if (x != y) {
            at += std::countr_zero(x ^ y) / 8;
            break;
        }
    }
    while (at < common && a[at] == b[at]) ++at;
    if (at == common) return a.size() <=> b.size();
    // Bytes are in the order of code points. That is the order of UTF-16 units too, up to U+D7FF.
    const auto x = static_cast<unsigned char>(a[at]), y = static_cast<unsigned char>(b[at]);
    while ((static_cast<unsigned char>(a[at]) & 0xC0) == 0x80) --at;
    if (static_cast<unsigned char>(a[at]) < 0xED && static_cast<unsigned char>(b[at]) < 0xED) return x <=> y;
    const auto two_points = [at](std::string_view text) {
        std::size_t end = at;
        for (int count = 0; count < 2 && end < text.size(); ++count) utf::next(text, end);
        return utf::to_utf16(text.substr(at, end - at));
    };
    return two_points(a) <=> two_points(b);
}

namespace {

TextBlock* block_of(const Heap& heap, const String& string) {
    if (string.is_inline()) return nullptr;
    const StringHeapData& record = heap[Index<StringHeapData>(string)];
    return record.bytes <= stored_bytes ? nullptr : record.block;
}

/// With room for a text to grow.
std::uint32_t capacity_for(std::uint32_t bytes) { return std::min(bytes * 2, max_string_bytes); }

/// A new block with left + right.
TextBlock* join(Heap& heap, const String& left, const String& right) {
    const std::string_view a = text_of(heap, left), b = text_of(heap, right);
    // It has its room where the shorter part came from: more of it will follow there. A text that has room on the other
    // side grows at both ends.
    const bool prepends = a.size() < b.size();
    const TextBlock* const old = block_of(heap, prepends ? right : left);
    const bool grows_at_both = old && (prepends ? old->end < old->capacity : old->begin > 0);
    const auto bytes = static_cast<std::uint32_t>(a.size() + b.size());
    TextBlock* const block = make_block(heap, capacity_for(bytes));
    const std::uint32_t room = block->capacity - bytes;
    block->begin = grows_at_both ? room / 2 : prepends ? room : 0;
    block->end = block->begin + bytes;
    std::memcpy(block->data + block->begin, a.data(), a.size());
    std::memcpy(block->data + block->begin + a.size(), b.data(), b.size());
    return block;
}

/// A record of its own for a part, which may be short.
Index<StringHeapData> make_part_record(Heap& heap, const String& part) {
    if (!part.is_inline()) return Index<StringHeapData>(part);
    const std::string_view text = text_of(heap, part);
    char* data;
    const Index<StringHeapData> made = make_blank(heap, text.size(), utf::utf16_length(text), data);
    std::memcpy(data, text.data(), text.size());
    return made;
}

/// left + right in a block. Where one side ends (or begins) the text in use of its own, the other side is written behind
/// (or before) it. A long text whose place is taken is not copied yet, nor one that gets half a pair: the other half will
/// want that place.
String concat_in_block(Agent& agent, const String& left, const String& right) {
    Heap& heap = agent.heap;
    const std::string_view a = text_of(heap, left), b = text_of(heap, right);
    StringHeapData record;
    record.bytes = static_cast<std::uint32_t>(a.size() + b.size());
    record.units = utf16_length(agent, left) + utf16_length(agent, right);
    TextBlock* block = block_of(heap, left);
    const bool is_half = joins_surrogates(b, "\xED\xB0\x80");
    const bool appends = block && a.data() + a.size() == block->data + block->end && !is_half;
    if (appends && block->capacity - block->end >= b.size()) {
        std::memcpy(block->data + block->end, b.data(), b.size());
        block->end += static_cast<std::uint32_t>(b.size());
        record.text = a.data();
    } else {
        const bool may_append_later = block && !appends && b.size() <= stored_bytes;
        block = block_of(heap, right);
        const bool prepends = block && b.data() == block->data + block->begin;
        if (prepends && block->begin >= a.size()) {
            block->begin -= static_cast<std::uint32_t>(a.size());
            std::memcpy(block->data + block->begin, a.data(), a.size());
        } else {
            heap.demand(capacity_for(record.bytes));  // not when parts are joined: `===` can't throw
            const bool may_prepend_later = block && !prepends && a.size() <= stored_bytes;
            if (record.bytes > joined_bytes && (may_append_later || may_prepend_later)) {
                record.parts = {nullptr, make_part_record(heap, left), make_part_record(heap, right)};
                heap.charge_later(record.owned_bytes());
                return String(heap.make(std::move(record)).word());
            }
            block = join(heap, left, right);
        }
        record.text = block->data + block->begin;
    }
    record.block = block;
    ++block->owners;
    return String(heap.make(std::move(record)).word());
}

}

const char* join_parts(const Heap& heap, const StringHeapData& string) {
    auto& record = const_cast<StringHeapData&>(string);
    const String front(string.parts.front.word()), back(string.parts.back.word());
    record.block = join(const_cast<Heap&>(heap), front, back);
    ++record.block->owners;
    return record.text = record.block->data + record.block->begin;
}

namespace {

String part_of(const Heap& heap, Index<StringHeapData> index) {
    const String part(index.word());
    const std::string_view text = text_of(heap, part);
    return text.size() <= String::max_inline_bytes ? String(text) : part;
}

}

String part_with(const Heap& heap, const String& string, std::size_t& from, std::size_t& to) {
    const auto& parts = heap[Index<StringHeapData>(string)].parts;
    const std::size_t middle = heap[parts.front].units;
    if (to <= middle) return part_of(heap, parts.front);
    if (from < middle) return string;
    from -= middle, to -= middle;
    return part_of(heap, parts.back);
}

namespace {

// Two rare cases, apart from concat() so that it is short.

/// (front + back) + right = front + (back + right)
[[gnu::noinline]] ThrowOr<String> concat_parts(Agent& agent, const String& left, const String& right) {
    const auto& parts = agent.heap[Index<StringHeapData>(left)].parts;
    const String front = part_of(agent.heap, parts.front), back = part_of(agent.heap, parts.back);
    const std::string_view added = text_of(agent, right);
    if (added.empty()) return left;
    if (text_of(agent, back).size() + added.size() <= stored_bytes)
        return concat(agent, front, TRY(concat(agent, back, right)));
    (void)text_of(agent, left);  // joins them
    return concat(agent, left, right);
}
/// left + right, where the halves of a surrogate pair meet.
[[gnu::noinline]] ThrowOr<String> join_pair(Agent& agent, const String& left, const String& right) {
    const std::string_view a = text_of(agent, left), b = text_of(agent, right);
    std::string pair(a.substr(a.size() - 3));
    utf::append_text(pair, b.substr(0, 3));
    const String front = make_part(agent, left, 0, a.size() - 3, utf16_length(agent, left) - 1);
    const String back = make_part(agent, right, 3, b.size(), utf16_length(agent, right) - 1);
    return concat(agent, TRY(concat(agent, front, String(std::string_view(pair)))), back);
}

}

ThrowOr<String> concat(Agent& agent, const String& left, const String& right) {
    if (is_in_parts(agent.heap, left)) [[unlikely]]
        return concat_parts(agent, left, right);
    const std::string_view a = text_of(agent, left), b = text_of(agent, right);
    if (a.empty()) return right;
    if (b.empty()) return left;
    const std::size_t total = a.size() + b.size();
    if (total > max_string_bytes) [[unlikely]]
        return agent.throw_allocation_exception();
    if (joins_surrogates(a, b)) [[unlikely]]
        return join_pair(agent, left, right);
    if (total > stored_bytes) return concat_in_block(agent, left, right);
    // Making the record moves no other one, and the bytes of inline strings lie in `left` and `right` themselves.
    const std::size_t units =
        total <= String::max_inline_bytes ? 0 : utf16_length(agent, left) + utf16_length(agent, right);
    return make_string_of(agent, total, units, [&](char* place) {
        std::memcpy(place, a.data(), a.size());
        std::memcpy(place + a.size(), b.data(), b.size());
    });
}

std::optional<std::int64_t> parse_integer_key(std::string_view text) {
    const bool negative = text.starts_with('-');
    const std::string_view digits = text.substr(negative);
    if (digits.empty() || digits.size() > 16 || (digits[0] == '0' && text.size() > 1)) return std::nullopt;
    std::int64_t value = 0;
    for (const char digit : digits) {
        if (digit < '0' || digit > '9') return std::nullopt;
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

void TextBuilder::add(std::string_view wtf8) {
    if (too_long()) return;
    if (joins_surrogates(text_, wtf8)) {
        utf::append_text(text_, wtf8);
    } else {
        text_ += wtf8;
    }
}

void TextBuilder::add_unit(char16_t unit) {
    if (unit < 0x80) {
        text_ += static_cast<char>(unit);
    } else {
        utf::append_unit(text_, unit);
    }
}

ThrowOr<String> TextBuilder::finish(Agent& agent) {
    if (too_long()) return agent.throw_allocation_exception();
    return make_string(agent, text_);
}

}
