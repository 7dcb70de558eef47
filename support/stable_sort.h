#pragma once

// A stable sort whose sequence of comparisons is fixed, because scripts see it: a comparison function may log, throw or
// answer nonsense. Up to 20 records are sorted by insertion. Longer sequences are walked once: stretches that are
// sorted already become runs, the stretches between them are only marked, and neighbouring runs are merged in the order
// of a balanced tree. What is left unsorted goes through a stable quicksort, whose smallest ranges are sorted by
// networks.
//
// Whatever the predicate answers, the sort ends and leaves a permutation of its input.

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <optional>
#include <span>
#include <type_traits>

#include "support/check.h"

namespace quillmere {

namespace stable_sort_steps {

/// The steps that return a bool answer false when the predicate contradicted itself: the whole sort then ends.
template <class T, class Less>
class Sorter {
public:
    Sorter(T* scratch, std::size_t capacity, Less& is_less)
        : scratch_(scratch), capacity_(capacity), is_less_(is_less) {}

    static void sort_by_insertion(T* records, std::size_t count, Less& is_less, std::size_t sorted = 1) {
        for (std::size_t i = sorted; i < count; ++i) insert(records, i, is_less);
    }

    /// Merges the runs of the range. An eager sort sorts short runs at once, a lazy one leaves them to the quicksort.
    bool merge_runs(T* records, std::size_t count, bool eager) {
        struct Waiting {
            Run run;
            int depth;  // of the merge with the run that follows
        } stack[66];
        std::size_t height = 0;
        const std::uint64_t scale = ((std::uint64_t{1} << 62) + count - 1) / count;
        const std::size_t shortest = shortest_run(count);
        Run previous{0, true};
        for (std::size_t position = 0;;) {
            Run next{0, true};
            int depth = 0;
            if (position < count) {
                const auto found = next_run(records + position, count - position, shortest, eager);
                if (!found) return false;
                next = *found;
                const std::uint64_t left = 2 * position - previous.length, right = 2 * position + next.length;
                depth = std::countl_zero(left * scale ^ right * scale);
            }
            while (height > 1 && stack[height - 1].depth >= depth) {
                const Run left = stack[--height].run;
                const auto merged =
                    merge_neighbours(records + position - previous.length - left.length, left, previous);
                if (!merged) return false;
                previous = *merged;
            }
            stack[height++] = {previous, depth};
            if (position >= count) break;
            position += next.length;
            previous = next;
        }
        return previous.sorted || quicksort(records, count);
    }

private:
    struct Run {
        std::size_t length;
        bool sorted;  // otherwise only marked: to be sorted when it has to be merged
    };

    static int log2(std::size_t count) { return std::bit_width(count | 1) - 1; }

    static std::size_t shortest_run(std::size_t count) {
        if (count <= 4096) return std::min(count - count / 2, std::size_t{64});
        const int shift = log2(count) - log2(count) / 2;  // about the square root
        return ((std::size_t{1} << shift) + (count >> shift)) / 2;
    }

    /// Moves records[i] to its place among the sorted records before it.
    static void insert(T* records, std::size_t i, Less& is_less) {
        if (!is_less(records[i], records[i - 1])) return;
        const T record = records[i];
        do records[i] = records[i - 1];
        while (--i > 0 && is_less(record, records[i - 1]));
        records[i] = record;
    }

    std::optional<Run> next_run(T* records, std::size_t rest, std::size_t shortest, bool eager) {
        if (rest >= shortest) {
            std::size_t length = 2;  // `shortest` is more than that
            const bool descending = is_less_(records[1], records[0]);
            while (length < rest && bool(is_less_(records[length], records[length - 1])) == descending) ++length;
            if (length >= shortest) {
                if (descending) std::reverse(records, records + length);
                return Run{length, true};
            }
        }
        if (!eager) return Run{std::min(shortest, rest), false};
        const std::size_t length = std::min(std::size_t{32}, rest);
        if (!sort_small(records, length)) return std::nullopt;
        return Run{length, true};
    }

    std::optional<Run> merge_neighbours(T* records, Run left, Run right) {
        const std::size_t length = left.length + right.length;
        if (length <= capacity_ && !left.sorted && !right.sorted) return Run{length, false};
        if (!left.sorted && !quicksort(records, left.length)) return std::nullopt;
        if (!right.sorted && !quicksort(records + left.length, right.length)) return std::nullopt;
        merge(records, left.length, length);
        return Run{length, true};
    }

    /// Merges the sorted ranges before and behind `middle`; the shorter one waits in the scratch memory.
    void merge(T* records, std::size_t middle, std::size_t count) {
        if (middle == 0 || middle == count) return;
        if (middle <= count - middle) {
            T *left = scratch_, *const left_end = std::copy(records, records + middle, scratch_);
            T *right = records + middle, *const right_end = records + count, *out = records;
            while (left != left_end && right != right_end) *out++ = is_less_(*right, *left) ? *right++ : *left++;
            std::copy(left, left_end, out);
        } else {
            T *left_end = records + middle, *out = records + count;
            T* right_end = std::copy(records + middle, records + count, scratch_);
            while (left_end != records && right_end != scratch_)
                *--out = is_less_(right_end[-1], left_end[-1]) ? *--left_end : *--right_end;
            std::copy(scratch_, right_end, out - (right_end - scratch_));
        }
    }

    bool quicksort(T* records, std::size_t count) { return quicksort(records, count, 2 * log2(count), std::nullopt); }

    /// `ancestor` is the pivot that every record of the range is known not to precede.
    bool quicksort(T* records, std::size_t count, int limit, std::optional<T> ancestor) {
        for (;;) {
            if (count <= 32) return sort_small(records, count);
            if (limit-- == 0) return merge_runs(records, count, true);
            const std::size_t at = choose_pivot(records, count);
            const T pivot = records[at];
            std::size_t left = 0;
            if (!ancestor || is_less_(*ancestor, pivot))
                left = partition(records, count, at, false, [&](const T& record) { return is_less_(record, pivot); });
            if (left > 0) {
                if (!quicksort(records + left, count - left, limit, pivot)) return false;
                count = left;
            } else {
                // Nothing precedes the pivot: its equals are finished in one pass.
                left = partition(records, count, at, true, [&](const T& record) { return !is_less_(pivot, record); });
                records += left;
                count -= left;
                ancestor = std::nullopt;
            }
        }
    }

    std::size_t choose_pivot(const T* records, std::size_t count) {
        const std::size_t step = count / 8;
        const T *a = records, *b = records + 4 * step, *c = records + 7 * step;
        return (count < 64 ? median(a, b, c) : pseudo_median(a, b, c, step)) - records;
    }

    const T* pseudo_median(const T* a, const T* b, const T* c, std::size_t step) {
        if (const std::size_t u = step / 8; u > 0) {
            a = pseudo_median(a, a + 4 * u, a + 7 * u, u);
            b = pseudo_median(b, b + 4 * u, b + 7 * u, u);
            c = pseudo_median(c, c + 4 * u, c + 7 * u, u);
        }
        return median(a, b, c);
    }

    const T* median(const T* a, const T* b, const T* c) {
        const bool before_b = is_less_(*a, *b), before_c = is_less_(*a, *c);
        if (before_b != before_c) return a;
        return bool(is_less_(*b, *c)) != before_b ? c : b;
    }

    /// Moves the records that `goes_left` picks before the others, both in their old order; returns how many.
    std::size_t partition(T* records, std::size_t count, std::size_t pivot, bool pivot_goes_left, auto&& goes_left) {
        QUOR_CHECK(count <= capacity_);
        std::size_t left = 0;
        T* right = scratch_ + count;  // filled from the back
        const auto place = [&](const T& record, bool to_left) {
            --right;  // scratch_ + left + (records still to come), so that one addition finds the slot of either side
            *(to_left ? scratch_ + left : right + left) = record;
            left += to_left;
        };
        for (std::size_t i = 0; i < pivot; ++i) place(records[i], goes_left(records[i]));
        place(records[pivot], pivot_goes_left);
        for (std::size_t i = pivot + 1; i < count; ++i) place(records[i], goes_left(records[i]));
        std::copy(scratch_, scratch_ + left, records);
        std::reverse_copy(scratch_ + left, scratch_ + count, records + left);
        return left;
    }

    /// Sorts both halves into the scratch memory and merges them back.
    bool sort_small(T* records, std::size_t count) {
        if (count < 2) return true;
        QUOR_CHECK(count + 16 <= capacity_);
        const std::size_t half = count / 2;
        std::size_t sorted = 1;
        if (sizeof(T) <= 16 && count >= 16) {
            if (!sort_8(records, scratch_ + count, scratch_)) return false;
            if (!sort_8(records + half, scratch_ + count + 8, scratch_ + half)) return false;
            sorted = 8;
        } else if (count >= 8) {
            sort_4(records, scratch_);
            sort_4(records + half, scratch_ + half);
            sorted = 4;
        } else {
            scratch_[0] = records[0];
            scratch_[half] = records[half];
        }
        std::copy(records + sorted, records + half, scratch_ + sorted);
        sort_by_insertion(scratch_, half, is_less_, sorted);
        std::copy(records + half + sorted, records + count, scratch_ + half + sorted);
        sort_by_insertion(scratch_ + half, count - half, is_less_, sorted);
        return merge_from_both_ends(scratch_, count, records);
    }

    void sort_4(const T* records, T* out) {
        const bool swap_low = is_less_(records[1], records[0]), swap_high = is_less_(records[3], records[2]);
        const T *a = records + swap_low, *b = records + !swap_low, *c = records + 2 + swap_high,
                *d = records + 2 + !swap_high;
        const bool c_first = is_less_(*c, *a), b_last = is_less_(*d, *b);
        const T* left = c_first ? a : b_last ? c : b;
        const T* right = b_last ? d : c_first ? b : c;
        const bool swap_middle = is_less_(*right, *left);
        out[0] = c_first ? *c : *a;
        out[1] = swap_middle ? *right : *left;
        out[2] = swap_middle ? *left : *right;
        out[3] = b_last ? *b : *d;
    }

    bool sort_8(const T* records, T* work, T* out) {
        sort_4(records, work);
        sort_4(records + 4, work + 4);
        return merge_from_both_ends(work, 8, out);
    }

    /// Merges the sorted halves of `from`. Only a predicate that contradicts itself makes the ends miss each other.
    bool merge_from_both_ends(const T* from, std::size_t count, T* out) {
        const std::size_t half = count / 2;
        const T *left = from, *right = from + half;                  // the next ones from the front
        const T *left_end = from + half, *right_end = from + count;  // behind the next ones from the back
        T *front = out, *back = out + count;
        for (std::size_t i = 0; i < half; ++i) {
            *front++ = is_less_(*right, *left) ? *right++ : *left++;
            *--back = is_less_(right_end[-1], left_end[-1]) ? *--left_end : *--right_end;
        }
        if (count % 2) *front = left < left_end ? *left++ : *right++;
        if (left == left_end && right == right_end) return true;
        std::copy(from, from + count, out);
        return false;
    }

    T* const scratch_;
    const std::size_t capacity_;
    Less& is_less_;
};

}

/// Sorts `records` by `is_less(a, b)`, which may keep state and run script, but must not reach the records. Answers
/// false when the scratch memory cannot be had: nothing was compared or moved then.
template <class T, class Less>
[[nodiscard]] bool stable_sort(std::span<T> records, Less&& is_less) {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= 64);
    using Sorter = stable_sort_steps::Sorter<T, std::remove_reference_t<Less>>;
    constexpr std::size_t bytes_in_place = 4096, most_bytes = 8'000'000;
    const std::size_t count = records.size();
    if (count <= 20) {
        Sorter::sort_by_insertion(records.data(), count, is_less);
        return true;
    }
    const auto sort = [&](T* scratch, std::size_t capacity) {
        Sorter(scratch, capacity, is_less).merge_runs(records.data(), count, count <= 64);
    };
    const std::size_t needed = std::max(count - count / 2, std::min(count, most_bytes / sizeof(T)));
    if (needed <= bytes_in_place / sizeof(T)) {
        alignas(T) std::byte area[bytes_in_place];
        sort(reinterpret_cast<T*>(area), bytes_in_place / sizeof(T));
        return true;
    }
    struct Release {
        void operator()(void* memory) const { ::operator delete(memory, std::align_val_t(alignof(T))); }
    };
    const std::unique_ptr<void, Release> memory(
        ::operator new(needed * sizeof(T), std::align_val_t(alignof(T)), std::nothrow));
    if (!memory) return false;
    sort(static_cast<T*>(memory.get()), needed);
    return true;
}

}
