#pragma once

#include <compare>
#include <initializer_list>
#include <vector>

namespace quillmere::regex {

struct Range {
    char32_t first, last;
    auto operator<=>(const Range&) const = default;
};

/// A set of code points: sorted ranges that neither overlap nor touch.
class CodePoints {
public:
    CodePoints() = default;
    CodePoints(std::initializer_list<Range> ranges) : ranges_(ranges) {}

    const std::vector<Range>& ranges() const { return ranges_; }
    bool contains(char32_t point) const;
    bool contains_all(char32_t first, char32_t last) const;
    bool contains_any(char32_t first, char32_t last) const;

    void add(char32_t first, char32_t last);
    void add(char32_t point) { add(point, point); }
    void add(const CodePoints& other);

    /// The points from 0 to `last` that are not in the set.
    CodePoints complement(char32_t last) const;
    CodePoints intersection(const CodePoints& other) const;
    CodePoints without(const CodePoints& other) const { return intersection(other.complement(0x10FFFF)); }

    bool operator==(const CodePoints&) const = default;

private:
    std::vector<Range> ranges_;
};

}
