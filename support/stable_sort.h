#pragma once

// A stable merge sort for comparisons that are slow and may contradict each other, since script functions make them.
// Stretches that are sorted already become runs, short ones are filled up by binary insertion, and neighbouring runs
// are merged in the order of a balanced tree. Where one run wins again and again, the merge looks for the end of its
// stretch in growing steps.
//
// Whatever the predicate answers, the sort ends and leaves a permutation of its input.

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <type_traits>

namespace quillmere {

namespace stable_sort_steps {

template <class T, class Less>
class Sorter {
public:
    Sorter(std::span<T> records, T* scratch, Less& is_less) : records_(records), scratch_(scratch), is_less_(is_less) {}

    void sort() {
        struct Waiting {
            std::size_t begin;
            int depth;  // of the merge with the run that follows
        } stack[66];
        std::size_t height = 0;
        const std::size_t count = records_.size(), shortest = shortest_run(count);
        const std::uint64_t scale = ((std::uint64_t{1} << 62) + count - 1) / count;
        std::size_t begin = 0, end = sort_run(0, shortest);  // of the last run, which waits for its neighbour
        const auto merge_waiting = [&](int depth) {
            while (height > 0 && stack[height - 1].depth >= depth) {
                const std::size_t left = stack[--height].begin;
                merge(left, begin, end);
                begin = left;
            }
        };
        while (end < count) {
            const std::size_t next_end = sort_run(end, std::min(end + shortest, count));
            const int depth = std::countl_zero((begin + end) * scale ^ (end + next_end) * scale);
            merge_waiting(depth);
            stack[height++] = {begin, depth};
            begin = end, end = next_end;
        }
        merge_waiting(0);
    }

private:
    /// Between 32 and 64, so that the runs of random records are as many as a power of two or hardly fewer.
    static std::size_t shortest_run(std::size_t count) {
        const int shift = std::max(static_cast<int>(std::bit_width(count)) - 6, 0);
        return (count >> shift) + (count & ((std::size_t{1} << shift) - 1) ? 1 : 0);
    }

    /// Sorts the records from `begin` to `end`, or further where they are sorted already. Answers the end of the run.
    std::size_t sort_run(std::size_t begin, std::size_t end) {
        if (end - begin < 2) return end;
        std::size_t sorted = begin + 2;
        const bool descending = is_less_(records_[begin + 1], records_[begin]);
        while (sorted < records_.size() && bool(is_less_(records_[sorted], records_[sorted - 1])) == descending)
            ++sorted;
        if (descending) std::reverse(&records_[begin], &records_[begin] + (sorted - begin));
        for (; sorted < end; ++sorted) {
            const T record = records_[sorted];
            T* const place = &records_[begin] + partition_point(&records_[begin], sorted - begin, [&](const T& other) {
                return !is_less_(record, other);
            });
            std::copy_backward(place, &records_[sorted], &records_[sorted] + 1);
            *place = record;
        }
        return sorted;
    }

    /// How many records stand before the first that `goes_before` refuses.
    static std::size_t partition_point(const T* records, std::size_t count, auto&& goes_before) {
        std::size_t low = 0;
        while (low < count) {
            const std::size_t middle = low + (count - low) / 2;
            goes_before(records[middle]) ? low = middle + 1 : count = middle;
        }
        return low;
    }

    /// The same, where it is likely to be near.
    static std::size_t near_partition_point(const T* records, std::size_t count, auto&& goes_before) {
        std::size_t low = 0;
        for (std::size_t step = 1; low < count; step *= 2) {
            const std::size_t next = std::min(low + step, count);
            if (!goes_before(records[next - 1]))
                return low + partition_point(records + low, next - 1 - low, goes_before);
            low = next;
        }
        return low;
    }

    /// Merges the sorted ranges before and behind `middle`. The first one waits in the scratch memory.
    void merge(std::size_t begin, std::size_t middle, std::size_t end) {
        T *out = &records_[begin], *right = &records_[middle], *const right_end = right + (end - middle);
        T *left = scratch_, *const left_end = std::copy(out, right, scratch_);
        const auto from_left = [&](const T& record) { return !is_less_(*right, record); };
        const auto from_right = [&](const T& record) { return is_less_(record, *left); };
        int wins = 0;  // in a row, of the side that `right_wins` says
        bool right_wins = false;
        while (left != left_end && right != right_end) {
            if (wins < patience_) {
                const bool right_is_next = is_less_(*right, *left);
                wins = right_is_next == right_wins ? wins + 1 : 1;
                right_wins = right_is_next;
                *out++ = right_is_next ? *right++ : *left++;
                continue;
            }
            T*& winner = right_wins ? right : left;
            const std::size_t stretch = right_wins ? near_partition_point(right, right_end - right, from_right)
                                                   : near_partition_point(left, left_end - left, from_left);
            out = std::copy(winner, winner + stretch, out);
            winner += stretch;
            // Where stretches are long, the other side has one, too.
            const bool worth = stretch >= 7;
            patience_ = std::max(worth ? patience_ - 1 : patience_ + 1, 1);
            right_wins = !right_wins;
            wins = worth ? patience_ : 0;
        }
        std::copy(left, left_end, out);
    }

    const std::span<T> records_;
    T* const scratch_;
    Less& is_less_;
    int patience_ = 7;  // wins in a row before a merge looks for the end of a stretch
};

}

/// Sorts `records` by `is_less(a, b)`, which may keep state and run script, but must not reach the records. Answers
/// false when the scratch memory cannot be had: nothing was compared or moved then.
template <class T, class Less>
[[nodiscard]] bool stable_sort(std::span<T> records, Less&& is_less) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (records.size() < 2) return true;
    std::unique_ptr<T[]> scratch;
    if (records.size() >= 64) {  // otherwise there is one run
        scratch.reset(new (std::nothrow) T[records.size()]);
        if (!scratch) return false;
    }
    stable_sort_steps::Sorter(records, scratch.get(), is_less).sort();
    return true;
}

}
