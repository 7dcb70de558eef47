#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "support/hash_index.h"
#include "support/large_vector.h"

namespace quor::syntax {

/// An interned text of one source: identifiers, property names, string literals. 0: none.
using NameId = std::uint32_t;

/// Memory for the nodes and texts of one source, freed as a whole: nothing in it has a destructor.
class Arena {
public:
    Arena() = default;
    Arena(Arena&&) = default;
    Arena& operator=(Arena&&) = default;

    /// Makes room for a source of so many bytes: its nodes take 2 to 12 times as many.
    void expect(std::size_t source) { grow(2 * source, 1); }

    template <class T>
    T* make(auto&&... fields) {
        static_assert(std::is_trivially_destructible_v<T>);
        return new (allocate(sizeof(T), alignof(T))) T{std::forward<decltype(fields)>(fields)...};
    }
    template <class T>
    std::span<T> copy(std::span<const T> items) {
        static_assert(std::is_trivially_copyable_v<T>);
        if (items.empty()) return {};
        T* start = static_cast<T*>(allocate(items.size_bytes(), alignof(T)));
        std::uninitialized_copy(items.begin(), items.end(), start);
        return {start, items.size()};
    }
    template <class T>
    std::span<T> copy(const std::vector<T>& items) {
        return copy(std::span<const T>(items));
    }
    std::string_view copy(std::string_view text);

    std::size_t bytes() const { return bytes_; }

private:
    void* allocate(std::size_t size, std::size_t alignment) {
        std::size_t start = (next_ + alignment - 1) & ~(alignment - 1);
        if (start + size > end_) start = grow(size, alignment);
        next_ = start + size;
        return reinterpret_cast<void*>(start);
    }
    std::size_t grow(std::size_t size, std::size_t alignment);

    struct Free {
        void operator()(std::byte* block) const { std::free(block); }
    };
    std::vector<std::unique_ptr<std::byte, Free>> blocks_;
    std::size_t next_ = 0, end_ = 0, bytes_ = 0;
};

/// Names that the compiler knows, in every source under the same id.
enum KnownName : NameId {
    no_name,
#define NAME(identifier, text) name_##identifier,
#include "engine/syntax/names.def"
};

/// The interned texts (WTF-8) of one source.
class Names {
public:
    explicit Names(Arena& arena) : Names(known()) { arena_ = &arena; }

    NameId intern(std::string_view text);
    std::string_view text(NameId name) const { return texts_[name]; }
    /// No name is added any more: gives back what only intern() needs.
    void close() { index_.clear(), texts_.shrink_to_fit(); }
    std::uint32_t count() const { return static_cast<std::uint32_t>(texts_.size()); }  // ids are 1 ... count() - 1

private:
    Names();
    static const Names& known();  // what every source begins with
    static std::uint64_t hash(std::string_view text);

    Arena* arena_ = nullptr;
    std::vector<std::string_view> texts_;
    quillmere::HashIndex index_;
};

}
