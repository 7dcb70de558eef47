#pragma once

#include <algorithm>
#include <new>
#include <type_traits>
#include <vector>

#include "engine/heap/bitmap.h"
#include "engine/heap/index.h"

namespace quor {

struct Heap;

/// What can be said of a pool without knowing its records.
struct AnyPool {
    const Heap* heap = nullptr;
    std::byte* bytes = nullptr;  // of place 0
    std::uint32_t record_size;
    Bitmap marks;                      // of the records that the last collection found alive; made by the first one
    std::uint32_t constants = 0;       // records up to this one never move and never die
    std::vector<std::uint32_t> ranks;  // of the first place of each word of marks; empty: nothing moves

    void* address(std::uint32_t place) const { return bytes + std::size_t{place} * record_size; }
    /// Throws std::bad_alloc when the heap is full, for builtins that make records without end, or the pool, which is to
    /// grow to `end` bytes of `range`.
    void check_room(std::size_t end, std::size_t range) const;
    /// The place after the planned compaction; the same place when none is planned.
    std::uint32_t renumber(std::uint32_t place) const {
        if (ranks.empty() || place <= constants) return place;
        const std::uint64_t below = marks.word(place / 64) & ((std::uint64_t{1} << place % 64) - 1);
        return ranks[place / 64] + std::popcount(below) + 1;
    }
};

/// The records of one kind, side by side in an address range reserved once. A record keeps its place between two
/// collections. A collection marks what lives; new records then fill the gaps, run by run, in ascending order. Only a
/// pool that is mostly dead is compacted, and every pool in stress mode (collector.cpp decides).
///
/// Every place below `end()` holds a record: a dead one is reset to the empty record, which frees what it owned. (The
/// collector leaves dead strings that own nothing as they are.)
template <class Record>
class Pool : public AnyPool {
public:
    using record = Record;
    Pool() : AnyPool{nullptr, nullptr, sizeof(Record), {}, 0, {}} {}

    Record& operator[](Index<Record> index) { return records_[index.number()]; }
    const Record& operator[](Index<Record> index) const { return records_[index.number()]; }

    Index<Record> add(Record&& record) {
        if (next_ == limit_) [[unlikely]]
            next_run();
        records_[next_] = std::move(record);
        return Index<Record>(next_++);
    }
    /// An empty record, to be filled in its place: to copy one that was just written in parts takes much longer.
    Index<Record> add_empty() {
        if (next_ == limit_) [[unlikely]]
            next_run();
        reset(records_[next_]);
        return Index<Record>(next_++);
    }

    /// Whether a record lives at a place, or did at the last collection.
    bool holds(std::uint32_t place) const { return place < next_ || (place < end_ && marks && marks.test(place)); }
    /// One past the highest place in use. Place 0 is no record.
    std::uint32_t end() const { return end_; }
    /// Records up to this place are constants: they never move and never die.
    void fix_constants() { constants = next_ - 1; }
    /// All records free what they own. It takes no memory, not even for marks.
    void reset_all() {
        if constexpr (!std::is_trivially_destructible_v<Record>)
            for (std::uint32_t place = 1; place < end_; ++place) reset(records_[place]);
    }

    // --- For the collector, in this order

    /// Clears the marks.
    void begin_marking() {
        if (!records_) return;
        if (!marks) {
            marks.open(range_bytes / sizeof(Record));
            marks.grow(0, end_);
        }
        marks.clear(end_);
        for (std::uint32_t place = 1; place <= constants; ++place) marks.set(place);
    }
    std::uint32_t count_marked() const { return records_ ? marks.count(end_) : 0; }

    /// Calls `visit(Index, Record&)` for each marked record.
    void for_each_marked(auto&& visit) {
        for (std::uint32_t place = 1; (place = marks.find(true, place, end_)) < end_; ++place) {
            visit(Index<Record>(place), records_[place]);
        }
    }
    /// Calls `visit(place, Record&)` for each dead record, and for free places.
    void for_each_dead(auto&& visit) {
        for (std::uint32_t place = 1; (place = marks.find(false, place, end_)) < end_; ++place)
            visit(place, records_[place]);
    }
    /// Settles where each marked record will go: to the front, behind `gap` places that stay free. renumber() then
    /// tells.
    void plan_compaction(std::uint32_t gap) {
        if (!records_) return;
        ranks.resize(end_ / 64 + 1);
        std::uint32_t rank = gap;
        for (std::size_t word = 0; word < ranks.size(); ++word) {
            ranks[word] = rank;
            rank += std::popcount(marks.word(word));
        }
        moved_end_ = rank + 1;
    }
    void reset_dead() {
        if constexpr (!std::is_trivially_destructible_v<Record>)
            for_each_dead([](std::uint32_t, Record& record) { reset(record); });
    }
    /// Moves the living records as planned, and lets new ones fill the gaps. The pool then ends behind its last living
    /// record.
    void sweep() {
        if (!records_) return;
        if (!ranks.empty()) move();
        end_ = marks.end_of_set(end_);  // so that a pool that was large once costs later collections nothing
        next_ = limit_ = 1;
    }

    /// Not by assignment: a string keeps its memory when it is given a short one.
    static void reset(Record& record) {
        std::destroy_at(&record);
        std::construct_at(&record);
    }

private:
    /// Records that something refers to by address, if only a std::string or a std::unordered_map within to itself,
    /// can't be seen at two places at once: see GrowingRange.
    static constexpr bool is_fixed = requires { Record::knows_its_address; };
    static constexpr std::size_t range_bytes =
        is_fixed ? std::size_t{64} << 20
                 : std::min<std::size_t>(std::size_t{64} << 30, (std::size_t{1} << 32) * sizeof(Record));

    /// Finds the next run of free places behind `limit_`, or opens one at the end.
    [[gnu::noinline]] void next_run() {  // so that add() is short
        if (!records_) {
            range_.open(range_bytes, is_fixed);
            next_ = limit_ = end_ = 1;
        }
        next_ = marks.find(false, limit_, end_);
        limit_ = marks.find(true, next_, end_);
        if (next_ < limit_) return;
        next_ = limit_ = end_;
        const std::size_t bytes = (end_ + std::size_t{run}) * sizeof(Record);
        check_room(bytes, range_.room(bytes));
        make_room(end_ + run);
        limit_ = end_ += run;
        if constexpr (!std::is_trivially_copyable_v<Record>) {
            for (std::uint32_t place = next_; place < limit_; ++place) new (&records_[place]) Record();
        }
    }

    /// Makes memory for the places below `end`. After that all may lie elsewhere.
    void make_room(std::uint32_t end) {
        range_.grow((end_ - 1) * sizeof(Record), end * sizeof(Record));
        bytes = range_.data();
        records_ = reinterpret_cast<Record*>(bytes);
        if (marks) marks.grow(end_, end);
    }

    /// Records that move up go first, from the last one; then those that move down, from the first one. Their order
    /// stays, and the distances only shrink, so none lands on one that has not moved yet.
    void move() {
        const std::uint32_t needed = std::max(moved_end_, end_);
        make_room(needed);
        if constexpr (!std::is_trivially_copyable_v<Record>) {
            for (std::uint32_t place = end_; place < needed; ++place) new (&records_[place]) Record();
        }
        std::vector<std::uint32_t> upward;
        std::uint32_t place = constants + 1;
        for (; (place = marks.find(true, place, end_)) < end_ && renumber(place) > place; ++place)
            upward.push_back(place);
        const auto move_one = [&](std::uint32_t from) {
            const std::uint32_t to = renumber(from);
            if (to == from) return;
            records_[to] = std::move(records_[from]);
            if constexpr (!std::is_trivially_destructible_v<Record>) reset(records_[from]);
        };
        for (auto from = upward.rbegin(); from != upward.rend(); ++from) move_one(*from);
        for (; (place = marks.find(true, place, end_)) < end_; ++place) move_one(place);

        const std::uint32_t first = constants + (ranks[0] + 1);  // behind the gap
        marks.clear(needed);
        for (std::uint32_t at = 1; at <= constants; ++at) marks.set(at);
        for (std::uint32_t at = first; at < moved_end_; ++at) marks.set(at);
        end_ = needed;
        ranks.clear();
    }

    /// Places opened at the end at a time.
    static constexpr std::uint32_t run = std::clamp<std::size_t>(4096 / sizeof(Record), 1, 64);

    Record* records_ = nullptr;
    std::uint32_t next_ = 1, limit_ = 1;  // the run that new records fill
    std::uint32_t end_ = 1;
    std::uint32_t moved_end_ = 0;
    GrowingRange range_;
};

}
