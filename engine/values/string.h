#pragma once

// Strings: WTF-8 text, read by scripts as UTF-16 units. string.cpp tells in which forms a text lies in memory; text_of()
// answers its bytes, whatever the form.

#include <cstring>

#include "engine/execution/agent.h"
#include "support/utf.h"

namespace quor {

struct TextMarks;
/// A long text with room on both sides. The strings that lie in it own it together.
struct TextBlock {
    char* data = nullptr;
    std::uint32_t begin = 0, end = 0, capacity = 0;  // the text in use is [begin, end)
    std::uint32_t owners = 0;
    std::int64_t* owned_bytes = nullptr;  // the heap's count
    TextMarks* marks = nullptr;           // where its UTF-16 units lie, once somebody has asked: see text_position.cpp

    /// What fits behind a text that ends the text in use, or before one that begins it.
    std::size_t room_behind(std::string_view text) const {
        return text.data() + text.size() == data + end ? capacity - end : 0;
    }
    std::size_t room_before(std::string_view text) const { return text.data() == data + begin ? begin : 0; }
};
void release_block(TextBlock* block);

struct StringHeapData {
    std::uint32_t bytes = 0;
    std::uint32_t units = 0;     // UTF-16 length; equal to `bytes` for ASCII
    std::uint32_t hash = 0;      // 0: not asked yet
    std::uint32_t interned = 0;  // the interned string of the same text (itself when it is one); 0: not asked yet
    union {
        char inline_text[16] = {};  // up to 16 bytes
        struct {
            const char* text;  // in the slot store, in `block`, or static; null: still in parts
            union {
                TextBlock* block;  // null: it lies elsewhere
                Value* parts;      // in the slot store: two strings, which join_parts() joins
            };
        };
    };

    StringHeapData() {}
    StringHeapData(StringHeapData&& other) noexcept : StringHeapData() { *this = std::move(other); }
    StringHeapData& operator=(StringHeapData&& other) noexcept {
        this->~StringHeapData();
        // Member by member, since most records come here right after their members were written: the compiler then
        // writes those to the new place, while a copy as a whole would wait until they have reached memory.
        bytes = other.bytes, units = other.units, hash = other.hash, interned = other.interned;
        text = other.text, block = other.block;
        other.bytes = other.units = other.hash = other.interned = 0;
        return *this;
    }
    ~StringHeapData() {
        if (TextBlock* const shared = shared_block(); shared && --shared->owners == 0) release_block(shared);
    }

    /// Null while the text is in parts.
    const char* data() const { return bytes <= sizeof inline_text ? inline_text : text; }
    TextBlock* shared_block() const { return bytes > sizeof inline_text && text ? block : nullptr; }
    bool is_ascii() const { return bytes == units; }
    void for_each_handle(auto&& visit) {
        visit.text(*this);
        if (!data()) visit(parts[0]), visit(parts[1]);
    }
};

struct SymbolHeapData {
    Value description;        // a String, or undefined
    std::uint64_t hash = 0;   // its own: nothing hashes a record by its number
    bool registered = false;  // made by Symbol.for

    void for_each_handle(auto&& visit) { visit(description); }
};
struct PrivateNameHeapData {
    Value description;  // with "#"
    std::uint64_t hash = 0;

    void for_each_handle(auto&& visit) { visit(description); }
};

/// The slot array that holds the string's bytes or parts; word 0 when they lie elsewhere.
inline Slots text_slots(const Heap& heap, const StringHeapData& string) {
    if (!string.data()) return heap.slots.slots_at(string.parts);
    return string.bytes <= sizeof string.inline_text || string.block ? Slots() : heap.slots.slots_at(string.text);
}

constexpr std::uint32_t max_string_bytes = (1u << 30) - 1;

/// The same as text_of() below, but for a text in parts, which has no place yet (null).
inline std::string_view whole_text(const Heap& heap, const String& string) {
    if (string.is_inline()) return {reinterpret_cast<const char*>(&string) + 1, string.inline_size()};
    const StringHeapData& record = heap[Index<StringHeapData>(string)];
    return {record.data(), record.bytes};
}
std::string_view join_parts(const Heap& heap, const String& string);

/// The bytes of a string, good until the next call that takes `gc`. An inline string's bytes lie in `string` itself. Where
/// parts have to be joined and there is no memory for it, this throws std::bad_alloc.
inline std::string_view text_of(const Heap& heap, const String& string) {
    const std::string_view text = whole_text(heap, string);
    if (!text.data()) [[unlikely]]
        return join_parts(heap, string);
    return text;
}
std::string_view text_of(const Heap& heap, String&& string) = delete;  // name it first
inline std::string_view text_of(const Agent& agent, const String& string) { return text_of(agent.heap, string); }
std::string_view text_of(const Agent& agent, String&& string) = delete;
/// How many bytes there are, without a look at them.
inline std::size_t text_size(const Heap& heap, const String& string) { return whole_text(heap, string).size(); }
/// A copy as UTF-8, with U+FFFD for lone surrogates: for what leaves the engine.
std::string to_utf8(const Agent& agent, const String& string);

/// A string of WTF-8 text. The text has at most max_string_bytes: who makes script-sized ones checks first, see
/// TextBuilder.
String make_string(Agent& agent, std::string_view text);
/// A string of known size, longer than inline ones; its text is to be written to `place` at once.
String make_blank_string(Agent& agent, std::size_t bytes, std::size_t units, char*& place);
/// A string of known size, whose WTF-8 text `write(char*)` puts down.
String make_string_of(Agent& agent, std::size_t bytes, std::size_t units, auto&& write) {
    if (bytes <= String::max_inline_bytes) {
        char text[String::max_inline_bytes];
        write(text);
        return String(std::string_view(text, bytes));
    }
    char* place;
    const String string = make_blank_string(agent, bytes, units, place);
    write(place);
    return string;
}
/// A string in the form that property keys have: equal texts give equal words.
String intern(Heap& heap, std::string_view text);
/// A string over text that lives as long as the process. ASCII only.
String make_static_string(Agent& agent, std::string_view text);
/// A new text; bytes that aren't UTF-8 are replaced.
String make_string_from_utf8(Agent& agent, std::string_view bytes);

/// Whether UTF-16 units and bytes are the same, as in nearly all texts.
inline bool is_ascii(const Agent& agent, const String& string) {
    return string.is_inline() ? string.is_inline_ascii() : agent.heap[Index<StringHeapData>(string)].is_ascii();
}
inline std::uint32_t utf16_length(const Agent& agent, const String& string) {
    if (!string.is_inline()) return agent.heap[Index<StringHeapData>(string)].units;
    return string.is_inline_ascii() ? string.inline_size()
                                    : static_cast<std::uint32_t>(quillmere::utf::utf16_length(text_of(agent, string)));
}
char16_t any_unit_at(const Agent& agent, const String& string, std::uint32_t index);
/// The unit at an index below the length.
inline char16_t unit_at(const Agent& agent, const String& string, std::uint32_t index) {
    const char* const text = whole_text(agent.heap, string).data();
    return text && is_ascii(agent, string) ? static_cast<unsigned char>(text[index])
                                           : any_unit_at(agent, string, index);
}
/// The string of one UTF-16 unit.
String unit_string(char16_t unit);

/// The order of UTF-16 units, as `<` and sorting have it.
std::strong_ordering compare_text(const Heap& heap, const String& left, const String& right);
/// Whether two strings have the same text.
inline bool same_text(const Heap& heap, const String& left, const String& right) {
    if (left.bits() == right.bits()) return true;
    if (left.is_inline() || right.is_inline()) return false;
    const StringHeapData& a = heap[Index<StringHeapData>(left)];
    const StringHeapData& b = heap[Index<StringHeapData>(right)];
    if (a.bytes != b.bytes || (a.interned && b.interned && a.interned != b.interned)) return false;
    if (!a.data() || !b.data()) [[unlikely]]
        return compare_text(heap, left, right) == 0;
    return std::memcmp(a.data(), b.data(), a.bytes) == 0;
}
/// The hash of the text; equal for equal texts.
std::uint64_t hash_text(Heap& heap, const String& string);

/// left + right. Throws the allocation RangeError past the limit.
ThrowOr<String> concat(Agent& agent, const String& left, const String& right);

/// The property key of a text: an Integer for canonical integers below 2^53, else the interned string.
PropertyKey to_key(Heap& heap, const String& string);
PropertyKey to_key(Heap& heap, std::string_view text);
/// The integer that a text is the canonical form of ("5", "-3", not "05" nor "5.0").
std::optional<std::int64_t> parse_integer_key(std::string_view text);
/// The text of a key that is no symbol; symbols: their description.
String key_text(Agent& agent, PropertyKey key);

/// Puts a long text together. Surrogates that meet are joined; finish() throws past the limit.
class TextBuilder {
public:
    void add(std::string_view wtf8);
    void add_unit(char16_t unit);
    /// The part of a text between two positions; half a pair becomes a lone surrogate.
    void add_part(std::string_view text, std::size_t from, std::size_t to);
    void reserve(std::size_t bytes) { text_.reserve(std::min<std::size_t>(bytes, max_string_bytes)); }
    std::size_t size() const { return text_.size(); }
    bool too_long() const { return text_.size() > max_string_bytes; }
    std::string& text() { return text_; }
    ThrowOr<String> finish(Agent& agent);

private:
    std::string text_;
};

// --- Positions. A position is a byte offset in the text; the place between the halves of a surrogate pair is its start
//     + 2. So every UTF-16 index has one. In ASCII text index and position are the same number.
std::size_t wide_offset_of(const Agent& agent, const String& string, std::size_t unit);
inline std::size_t offset_of(const Agent& agent, const String& string, std::size_t unit) {
    return is_ascii(agent, string) ? std::min(unit, text_size(agent.heap, string))
                                   : wide_offset_of(agent, string, unit);
}
std::size_t unit_of(const Agent& agent, const String& string, std::size_t offset);
/// A part of a string that begins and ends between code points. It may lie in the memory of the whole. `units`: how
/// many there are, for who knows it.
String make_part(Agent& agent, const String& string, std::size_t from, std::size_t to,
                 std::optional<std::size_t> units = {});
/// The text between two positions; half a pair comes out as a lone surrogate.
String slice(Agent& agent, const String& string, std::size_t from, std::size_t to,
             std::optional<std::size_t> units = {});
/// substring by UTF-16 indexes, which are at most the length.
String substring(Agent& agent, const String& string, std::size_t from_unit, std::size_t to_unit);

/// A new Symbol. `description`: a String or undefined.
Value make_symbol(Agent& agent, Value description);
/// 20.4.3.3.1 SymbolDescriptiveString ( sym )
ThrowOr<String> SymbolDescriptiveString(Agent& agent, Value symbol);

}
