#include "engine/syntax/names.h"

#include <algorithm>
#include <cstring>

#include "support/memory.h"

namespace quor::syntax {

std::size_t Arena::grow(std::size_t size, std::size_t alignment) {
    constexpr std::size_t smallest = 1000;  // malloc() has blocks up to 1,032 bytes at hand
    // A source keeps what its last block has left: little of the whole.
    const std::size_t wanted = std::max({size + alignment, bytes_ / 4, smallest});
    blocks_.emplace_back(static_cast<std::byte*>(std::malloc(wanted)));
    if (!blocks_.back()) throw std::bad_alloc();
    bytes_ += wanted;
    next_ = reinterpret_cast<std::size_t>(blocks_.back().get());
    end_ = next_ + wanted;
    quillmere::expect_filling(blocks_.back().get(), wanted);
    return (next_ + alignment - 1) & ~(alignment - 1);
}

std::string_view Arena::copy(std::string_view text) {
    if (text.empty()) return {"", 0};
    char* start = static_cast<char*>(allocate(text.size(), 1));
    std::memcpy(start, text.data(), text.size());
    return {start, text.size()};
}

namespace {

template <class Word>
std::uint64_t load(const char* position) {
    Word word;
    std::memcpy(&word, position, sizeof word);
    return word;
}

/// The whole of a text of up to 8 bytes, in one word: parts may overlap.
[[gnu::always_inline]] inline std::uint64_t short_text(std::string_view text) {
    const char* start = text.data();
    const std::size_t size = text.size();
    if (size >= 4) return load<std::uint32_t>(start) | load<std::uint32_t>(start + size - 4) << 32;
    if (size == 0) return 0;
    return load<std::uint8_t>(start) | load<std::uint8_t>(start + size / 2) << 8 |
           load<std::uint8_t>(start + size - 1) << 16;
}

/// Most names are short: no call for them.
bool same(std::string_view a, std::string_view b) {
    if (a.size() != b.size()) return false;
    if (a.size() <= 8) return short_text(a) == short_text(b);
    if (a.size() > 16) return std::memcmp(a.data(), b.data(), a.size()) == 0;
    const std::size_t last = a.size() - 8;
    return load<std::uint64_t>(a.data()) == load<std::uint64_t>(b.data()) &&
           load<std::uint64_t>(a.data() + last) == load<std::uint64_t>(b.data() + last);
}

}

std::uint64_t Names::hash(std::string_view text) {
    std::uint64_t result = text.size() * 0x9E3779B97F4A7C15;
    const auto mix = [&](std::uint64_t word) {
        const auto product = static_cast<unsigned __int128>(result ^ word) * 0xD6E8FEB86659FD93;
        result = static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
    };
    if (text.size() <= 8) return mix(short_text(text)), result;
    for (std::size_t position = 0; position + 8 < text.size(); position += 8) {
        mix(load<std::uint64_t>(text.data() + position));
    }
    mix(load<std::uint64_t>(text.data() + text.size() - 8));
    return result;
}

Names::Names() : texts_{{}} {
    static constexpr std::string_view known[] = {
#define NAME(identifier, text) text,
#include "engine/syntax/names.def"
    };
    for (const std::string_view text : known) {
        texts_.push_back(text);
        index_.insert(hash(text), count() - 1);
    }
}

const Names& Names::known() {
    static const Names names;
    return names;
}

NameId Names::intern(std::string_view text) {
    const std::uint64_t code = hash(text);
    const std::uint32_t found = index_.find(code, [&](std::uint32_t name) { return same(texts_[name], text); });
    if (found != quillmere::HashIndex::none) return found;
    texts_.push_back(arena_->copy(text));
    index_.insert(code, count() - 1);
    return count() - 1;
}

}
