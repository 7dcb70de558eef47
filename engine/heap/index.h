#pragma once

#include <array>
#include <cstdint>

#include "engine/values/value.h"

namespace quor {

#define POOL(name, Record) struct Record;
#include "engine/heap/kinds.def"

/// The first tag of a record's pool: what Index<Record>::word() carries.
#define POOL(name, Record)                              \
    template <>                                         \
    struct TagOf<Record> {                              \
        static constexpr std::string_view pool = #name; \
    };
#include "engine/heap/kinds.def"

consteval Tag first_tag_of(std::string_view pool) {
    struct Row {
        Tag tag;
        std::string_view pool;
    };
    constexpr Row rows[] = {
#define TAG(number, Name, pool, prototype) {Tag::Name, #pool},
#include "engine/heap/kinds.def"
    };
    for (const Row& row : rows) {
        if (row.pool == pool) return row.tag;
    }
    return Tag::None;
}

/// The same for each tag; None for words that name no record.
inline constexpr auto first_tags = [] {
    std::array<Tag, 256> tags{};
#define TAG(number, Name, pool, prototype) tags[number] = first_tag_of(#pool);
#include "engine/heap/kinds.def"
    return tags;
}();

/// A typed 1-based index into the pool of `Record`. 0: none. Good until the next collection.
template <class Record>
class Index {
public:
    constexpr Index() = default;
    constexpr explicit Index(std::uint32_t index) : index_(index) {}
    /// The word must name a record of this pool, or none.
    constexpr explicit Index(Word word) : index_(word.index()) {
        QUOR_DEBUG_CHECK(!index_ || first_tags[std::uint8_t(word.tag())] == first_tag_of(TagOf<Record>::pool));
    }

    constexpr std::uint32_t number() const { return index_; }
    constexpr explicit operator bool() const { return index_ != 0; }
    constexpr Word word() const { return index_ ? Word(first_tag_of(TagOf<Record>::pool), index_) : Word(); }
    friend constexpr bool operator==(Index, Index) = default;

private:
    std::uint32_t index_ = 0;
};

/// A run of bytes in a program's source: where errors are shown.
struct SourcePlace {
    Index<SourceCodeHeapData> source;  // 0: unknown
    std::uint32_t start = 0, end = 0;

    void for_each_handle(auto&& visit) { visit(source); }
};

}
