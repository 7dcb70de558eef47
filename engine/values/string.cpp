// How texts lie in memory. By their length in bytes:
//   up to 7     in the word that names them: "inline"
//   up to 16    in their record
//   up to 256   in the slot store
//   more        in a block, which several strings may share. It has room at its ends: a loop that adds to a text there
//               takes linear time, and so does one that takes pieces off
// Texts that live as long as the process stay where they are. A text never changes once a string points at it.
//
// Where more than 8 KB would have to be copied to add one text to another, the new text is left in these two parts.
// text_of() joins them when somebody reads it. Many are never read: they are steps on the way to the next.
//
// Bytes are WTF-8: UTF-8 in which half a surrogate pair may stand alone. It takes three bytes then, a pair four.

#include "engine/values/string.h"

#include <sys/random.h>

#include <cstdlib>

#include "engine/values/hash.h"
#include "support/memory.h"
#include "support/utf.h"

namespace quor {

namespace utf = quillmere::utf;

// --- Making

namespace {

constexpr std::size_t stored_bytes = 256;   // what is longer lies in a block
constexpr std::size_t joined_bytes = 8192;  // up to here parts are joined at once: that takes hardly longer

TextBlock* make_block(Heap& heap, std::uint32_t capacity) {
    heap.demand(capacity);
    auto* block = static_cast<TextBlock*>(std::malloc(sizeof(TextBlock) + capacity));
    if (!block) throw std::bad_alloc();
    quillmere::expect_filling(block, capacity);
    *block = {reinterpret_cast<char*>(block + 1), 0, 0, capacity, 0, &heap.owned_bytes};
    heap.own(capacity);
    return block;
}

/// In a record that is made first and gets its size last: until then it is empty, should there be no memory for the text.
Index<StringHeapData> make_blank(Heap& heap, std::size_t bytes, std::size_t units, char*& data) {
    const auto made = heap.make_empty<StringHeapData>();
    StringHeapData& record = heap.edit(made);
    if (bytes <= sizeof record.inline_text) {
        data = record.inline_text;
    } else if (bytes <= stored_bytes) {
        record.text = data = reinterpret_cast<char*>(heap.slots[heap.make_slots((bytes + 7) / 8)]);
    } else {
        TextBlock* const block = make_block(heap, static_cast<std::uint32_t>(bytes));
        block->end = block->capacity;
        block->owners = 1;
        record.text = data = block->data, record.block = block;
    }
    record.bytes = static_cast<std::uint32_t>(bytes), record.units = static_cast<std::uint32_t>(units);
    return made;
}

}

String make_blank_string(Agent& agent, std::size_t bytes, std::size_t units, char*& place) {
    return String(make_blank(agent.heap, bytes, units, place).word());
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

// --- Joining

namespace {

/// Whether a text ends with the first half of a surrogate pair, or begins with the second one.
bool ends_in_half(std::string_view text) {
    return text.size() >= 3 && text[text.size() - 3] == '\xED' &&
           static_cast<unsigned char>(text[text.size() - 2]) - 0xA0u < 0x10;
}
bool begins_in_half(std::string_view text) {
    return text.size() >= 3 && text[0] == '\xED' && static_cast<unsigned char>(text[1]) >= 0xB0;
}

/// Whether a pair of surrogates comes together at the seam.
bool joins_surrogates(std::string_view left, std::string_view right) {
    return ends_in_half(left) && begins_in_half(right);
}

TextBlock* block_of(const Heap& heap, const String& string) {
    return string.is_inline() ? nullptr : heap[Index<StringHeapData>(string)].shared_block();
}

/// A new block with left + right, and room for as much again.
TextBlock* join(Heap& heap, const String& left, const String& right) {
    const std::string_view a = text_of(heap, left), b = text_of(heap, right);
    const std::size_t bytes = a.size() + b.size();
    TextBlock* const block =
        make_block(heap, static_cast<std::uint32_t>(std::min<std::size_t>(bytes * 2, max_string_bytes)));
    const auto room = static_cast<std::uint32_t>(block->capacity - bytes);
    // The room is where the shorter part came from: more of it will follow there. A text that has room on the other side
    // grows at both ends.
    const bool prepends = a.size() < b.size();
    const TextBlock* const old = block_of(heap, prepends ? right : left);
    const bool grows_at_both = old && (prepends ? old->end < old->capacity : old->begin > 0);
    block->begin = grows_at_both ? room / 2 : prepends ? room : 0;
    block->end = block->begin + static_cast<std::uint32_t>(bytes);
    std::memcpy(block->data + block->begin, a.data(), a.size());
    std::memcpy(block->data + block->begin + a.size(), b.data(), b.size());
    return block;
}

/// left + right, longer than stored_bytes. `a` and `b`: their texts.
String concat_long(Agent& agent, const String& left, const String& right, std::string_view a, std::string_view b) {
    Heap& heap = agent.heap;
    const auto made = heap.make_empty<StringHeapData>();  // as in make_blank()
    StringHeapData& record = heap.edit(made);
    const auto bytes = static_cast<std::uint32_t>(a.size() + b.size());
    // Half a pair leaves the place beside a long text free, since the other half may follow: there the whole one will go.
    const bool may_wait = bytes > joined_bytes;
    if (TextBlock* const front = block_of(heap, left);
        front && front->room_behind(a) >= b.size() && !(may_wait && ends_in_half(b))) {
        std::memcpy(front->data + front->end, b.data(), b.size());
        front->end += static_cast<std::uint32_t>(b.size());
        record.text = a.data(), record.block = front;
    } else if (TextBlock* const back = block_of(heap, right);
               back && back->room_before(b) >= a.size() && !(may_wait && begins_in_half(a))) {
        back->begin -= static_cast<std::uint32_t>(a.size());
        std::memcpy(back->data + back->begin, a.data(), a.size());
        record.text = back->data + back->begin, record.block = back;
    } else if (may_wait) {
        record.parts = heap.slots[heap.make_slots(2)];
        record.parts[0] = left, record.parts[1] = right;
    } else {
        record.block = join(heap, left, right);
        record.text = record.block->data + record.block->begin;
    }
    record.bytes = bytes, record.units = utf16_length(agent, left) + utf16_length(agent, right);
    if (record.text) ++record.block->owners;
    return String(made.word());
}

/// left + right, where one of them is in parts. Short ones are joined first: (a + b) + c = a + (b + c).
[[gnu::noinline]] ThrowOr<String> concat_parts(Agent& agent, const String& left, const String& right) {
    const Heap& heap = agent.heap;
    const bool left_in_parts = !whole_text(heap, left).data();
    const Value* const parts = heap[Index<StringHeapData>(left_in_parts ? left : right)].parts;
    const String front(parts[0]), back(parts[1]);
    if (left_in_parts) {
        if (text_size(heap, back) + text_size(heap, right) <= stored_bytes)
            return concat(agent, front, TRY(concat(agent, back, right)));
    } else {
        if (text_size(heap, left) + text_size(heap, front) <= stored_bytes)
            return concat(agent, TRY(concat(agent, left, front)), back);
    }
    (void)text_of(heap, left), (void)text_of(heap, right);  // joins them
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
    const std::string_view a = whole_text(agent.heap, left), b = whole_text(agent.heap, right);
    if (a.empty()) return right;
    if (b.empty()) return left;
    if (!a.data() || !b.data()) [[unlikely]]
        return concat_parts(agent, left, right);
    const std::size_t total = a.size() + b.size();
    if (total > max_string_bytes) [[unlikely]]
        return agent.throw_allocation_exception();
    if (joins_surrogates(a, b)) [[unlikely]]
        return join_pair(agent, left, right);
    if (total > stored_bytes) return concat_long(agent, left, right, a, b);
    // Making the record moves no other one, and the bytes of inline strings lie in `left` and `right` themselves.
    const std::size_t units =
        total <= String::max_inline_bytes ? 0 : utf16_length(agent, left) + utf16_length(agent, right);
    return make_string_of(agent, total, units, [&](char* place) {
        std::memcpy(place, a.data(), a.size());
        std::memcpy(place + a.size(), b.data(), b.size());
    });
}

std::string_view join_parts(const Heap& heap, const String& string) {
    Heap& changed = const_cast<Heap&>(heap);  // the text stays the same
    StringHeapData& record = changed.edit(Index<StringHeapData>(string));
    record.block = join(changed, String(record.parts[0]), String(record.parts[1]));
    ++record.block->owners;
    record.text = record.block->data + record.block->begin;
    return {record.text, record.bytes};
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

// --- Comparing and interning

const std::uint64_t hash_seed = [] {
    std::uint64_t seed = 0x9E3779B97F4A7C15;
    if (getrandom(&seed, sizeof seed, GRND_NONBLOCK) != sizeof seed) seed ^= reinterpret_cast<std::uintptr_t>(&seed);
    return seed;
}();

namespace {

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

}
