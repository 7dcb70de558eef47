#include "support/regex/code_points.h"

#include <algorithm>

namespace quillmere::regex {

namespace {

/// The first range that ends at `point` or behind it.
auto range_at(const std::vector<Range>& ranges, char32_t point) {
    return std::ranges::lower_bound(ranges, point, {}, &Range::last);
}

}

bool CodePoints::contains(char32_t point) const { return contains_any(point, point); }

bool CodePoints::contains_all(char32_t first, char32_t last) const {
    const auto range = range_at(ranges_, first);
    return range != ranges_.end() && range->first <= first && range->last >= last;
}

bool CodePoints::contains_any(char32_t first, char32_t last) const {
    const auto range = range_at(ranges_, first);
    return range != ranges_.end() && range->first <= last;
}

void CodePoints::add(char32_t first, char32_t last) {
    const auto from = ranges_.begin() + (range_at(ranges_, first == 0 ? 0 : first - 1) - ranges_.begin());
    auto to = from;
    while (to != ranges_.end() && to->first <= last + 1) ++to;
    if (from == to) {
        ranges_.insert(from, {first, last});
    } else {
        *from = {std::min(first, from->first), std::max(last, to[-1].last)};
        ranges_.erase(from + 1, to);
    }
}

void CodePoints::add(const CodePoints& other) {
    if (other.ranges_.size() <= 8) {
        for (const auto [first, last] : other.ranges_) add(first, last);
        return;
    }
    std::vector<Range> all(ranges_.size() + other.ranges_.size());
    std::ranges::merge(ranges_, other.ranges_, all.begin(), {}, &Range::first, &Range::first);
    ranges_.clear();
    for (const Range range : all) {
        if (!ranges_.empty() && range.first <= ranges_.back().last + 1) {
            ranges_.back().last = std::max(ranges_.back().last, range.last);
        } else {
            ranges_.push_back(range);
        }
    }
}

CodePoints CodePoints::complement(char32_t last) const {
    CodePoints result;
    char32_t next = 0;
    for (const Range range : ranges_) {
        if (range.first > last) break;
        if (range.first > next) result.ranges_.push_back({next, range.first - 1});
        next = range.last + 1;
    }
    if (next <= last) result.ranges_.push_back({next, last});
    return result;
}

CodePoints CodePoints::intersection(const CodePoints& other) const {
    CodePoints result;
    for (auto a = ranges_.begin(), b = other.ranges_.begin(); a != ranges_.end() && b != other.ranges_.end();) {
        const char32_t first = std::max(a->first, b->first), last = std::min(a->last, b->last);
        if (first <= last) result.ranges_.push_back({first, last});
        a->last < b->last ? ++a : ++b;
    }
    return result;
}

}
