#pragma once

// Marking: finds every record and slot array that can be reached.
//
// A marker keeps all that it finds in one list, and follows it from front to end; so afterwards the lists tell which
// records live. The engine's thread begins alone. When it has found many, others may join in: whoever has much to follow
// while others have nothing gives a part of it away, and threads start as there is work for them. So a small heap or a
// long chain is marked by one thread: on a busy machine, others might begin when it alone would be done.

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "engine/heap/records.h"
#include "engine/objects/inline_cache.h"

namespace quor {

class Marker;

/// One marking, and what its markers share.
class Marking {
public:
    /// `threads`: that many may mark, the caller's included. `worth_giving`: words; to follow fewer takes less time
    /// than to wake up another thread. `many`: records; when that many are found, others may join in. Throws
    /// std::bad_alloc where no address space is left for the list.
    Marking(Heap& heap, std::size_t threads, std::size_t worth_giving = 256, std::size_t many = 1 << 16);
    ~Marking();

    /// The marker of the engine's thread, which begins with the roots.
    Marker& first() { return *markers_[0]; }
    /// Follows what the first marker has found until nothing new turns up, entries of weak maps included.
    void finish();
    /// Clears what is held weakly and was not reached.
    void clear_weak();
    /// Calls `visit` with each record and environment that was reached.
    void for_each_reached(auto&& visit) const;
    std::size_t count_reached() const;
    /// Bytes that the living records own.
    std::int64_t owned_bytes() const;

    // --- For the markers

    /// A part of the work that anybody may do. `marked`: the words are marked already, and only to be followed.
    struct Work {
        std::span<const Value> words;
        bool marked;
    };
    /// Whether somebody has nothing to do.
    bool wants_work() const { return open_.load(std::memory_order_relaxed) < threads_.load(std::memory_order_relaxed); }
    /// Whether nobody but the caller marks. That stays so until it gives work away.
    bool is_alone() const { return open_.load(std::memory_order_acquire) == 1; }
    void give(Work work);
    const std::size_t worth_giving, many;
    void let_others_join() { threads_ = most_threads_; }
    /// Waits for the next piece of work. False: all is done.
    bool take(Work& work);
    /// Marks the values of weak maps that waited for this record.
    void reach_key(Marker& marker, const void* record) const;

private:
    /// With a list that can hold all that there is.
    void add_marker();
    void follow_all();
    void start_thread();

    Heap& heap_;
    std::vector<std::unique_ptr<Marker>> markers_;
    std::vector<std::pair<Value*, Value*>> pairs_;
    std::unordered_multimap<const void*, Value*> waiting_;  // values of weak maps by keys that weren't reached yet

    std::mutex mutex_;
    std::condition_variable news_;
    std::vector<Work> work_;
    std::vector<std::jthread> helpers_;
    std::size_t idle_ = 0;               // helpers that wait
    std::atomic<std::size_t> open_ = 1;  // pieces of work that wait, and markers that do one
    std::atomic<std::size_t> threads_ = 1;
    const std::size_t most_threads_;
};

/// The visitor that marks, see visitor.h. One for each thread, on cache lines of its own.
class alignas(64) Marker {
public:
    /// `memory`: of the list; kept from one collection to the next, since fresh pages cost much.
    Marker(Marking& marking, Heap& heap, AddressRange& memory)
        : marking_(marking), heap_(heap), memory_(memory), list_(reinterpret_cast<Value*>(memory.data())) {}
    Marker(const Marker&) = delete;

    void operator()(const Word& handle) { add(Value(handle)); }
    template <class Record>
    void operator()(Index<Record>& index) {
        add(Value(index.word()));
    }
    void weak(Word& handle) {
        if (handle) weak_.push_back(&handle);
    }
    void pair(Value& key, Value& value) {
        if (key) pairs_.push_back({&key, &value});
    }
    void slots(Slots slots, const Value* end = nullptr) {
        if (!slots) return;
        heap_.slots.mark(slots, !alone_);
        const Value* const values = heap_.slots[slots];
        add({values, end ? end : values + heap_.slots.capacity(slots)});
    }
    void environment(Slots environment) {
        if (environment) add(Value(Tag::Environment, environment.number()));
    }
    void text(StringHeapData& string) {
        if (const Slots slots = text_slots(heap_, string)) heap_.slots.mark(slots, !alone_);
        if (string.interned && &heap_.edit(Index<StringHeapData>(string.interned)) != &string)
            twins_.push_back(&string);
    }
    void sites(Code& code) { codes_.push_back(&code); }
    void table(bool&) {}

    /// Follows all that it has found.
    void follow();
    /// The same, and what others give it, until all is done.
    void follow_with_others();

    std::span<const Value> reached() const { return {list_, size_}; }
    std::int64_t owned_bytes() const { return owned_; }
    std::vector<std::pair<Value*, Value*>> take_pairs() { return std::exchange(pairs_, {}); }
    void clear_weak();

private:
    friend class Marking;
    void add(Value word) {
        if (!word.is_record()) return;
        if (word.tag() == Tag::Environment) {
            if (!word.index() || !heap_.slots.mark(Slots(word.index()), !alone_)) return;  // 0: the outermost's outer
        } else {
            if (!heap_.pool_of(word.tag()).marks.set(word.index(), !alone_)) return;
        }
        if (size_ % piece == 0) [[unlikely]]
            make_room();
        list_[size_++] = word;
    }
    void add(std::span<const Value> values) {
        if (values.size() > long_array) [[unlikely]]
            return add_long(values);
        for (const Value value : values) add(value);
    }
    void add_long(std::span<const Value> values);
    void make_room();

    void follow(std::span<const Value> words);
    void follow(Value word);
    bool give_found();
    void share(std::span<const Value>& words, bool marked);
    void give(std::span<const Value> words, bool marked);

    static constexpr std::size_t piece = 2048;          // words of the list
    static constexpr std::size_t long_array = 1 << 16;  // one thread would be busy with it while others wait

    Marking& marking_;
    Heap& heap_;
    AddressRange& memory_;
    Value* list_;
    std::size_t size_ = 0;
    std::size_t next_ = 0;  // what stands before it was followed or given away
    bool alone_ = true;     // nobody else marks: bits are set without care for others, in half the time
    std::int64_t owned_ = 0;
    std::vector<Word*> weak_;
    std::vector<std::pair<Value*, Value*>> pairs_;
    std::vector<StringHeapData*> twins_;
    std::vector<Code*> codes_;
};

void Marking::for_each_reached(auto&& visit) const {
    for (const auto& marker : markers_) std::ranges::for_each(marker->reached(), visit);
}

/// Whether the last marking reached what a word names.
inline bool is_alive(const Heap& heap, Word word) {
    if (!Value(word).is_record()) return true;
    if (word.tag() == Tag::Environment) return heap.slots.is_marked(Slots(word.index()));
    return heap.pool_of(word.tag()).marks.test(word.index());
}

}
