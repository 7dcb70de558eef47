#include "engine/syntax/names.h"

#include <algorithm>
#include <cstring>

namespace quor::syntax {

std::size_t Arena::grow(std::size_t size, std::size_t alignment) {
    // Blocks grow with the source, so that small sources stay small.
    const std::size_t wanted = std::max(size + alignment, std::clamp<std::size_t>(bytes_, 4 << 10, 256 << 10));
    blocks_.push_back(std::make_unique_for_overwrite<std::byte[]>(wanted));
    bytes_ += wanted;
    next_ = reinterpret_cast<std::size_t>(blocks_.back().get());
    end_ = next_ + wanted;
    return (next_ + alignment - 1) & ~(alignment - 1);
}

std::string_view Arena::copy(std::string_view text) {
    if (text.empty()) return {"", 0};
    char* start = static_cast<char*>(allocate(text.size(), 1));
    std::memcpy(start, text.data(), text.size());
    return {start, text.size()};
}

std::uint64_t Names::hash(std::string_view text) {
    std::uint64_t result = text.size() * 0x9E3779B97F4A7C15;
    std::size_t position = 0;
    const auto mix = [&](std::uint64_t word) {
        const auto product = static_cast<unsigned __int128>(result ^ word) * 0xD6E8FEB86659FD93;
        result = static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
    };
    for (std::uint64_t word; position + 8 <= text.size(); position += 8) {
        std::memcpy(&word, text.data() + position, 8);
        mix(word);
    }
    std::uint64_t rest = 0;
    std::memcpy(&rest, text.data() + position, text.size() - position);
    mix(rest);
    return result;
}

Names::Names(Arena& arena) : arena_(&arena), texts_{{}} {
    static constexpr std::string_view known[] = {
#define NAME(identifier, text) text,
#include "engine/syntax/names.def"
    };
    for (const std::string_view text : known) {
        texts_.push_back(text);
        index_.insert(hash(text), count() - 1, [&](std::uint32_t name) { return hash(texts_[name]); });
    }
}

NameId Names::intern(std::string_view text) {
    const std::uint64_t code = hash(text);
    const std::uint32_t found = index_.find(code, [&](std::uint32_t name) { return texts_[name] == text; });
    if (found != quillmere::HashIndex::none) return found;
    texts_.push_back(arena_->copy(text));
    index_.insert(code, count() - 1, [&](std::uint32_t name) { return hash(texts_[name]); });
    return count() - 1;
}

}
