// The collector: marks what can be reached, clears weak handles, and lets new records take the places of dead ones.
//
// marker.h tells how they are marked. Only when a pool is mostly dead (always in stress mode) records move: their new
// places follow from the ranks of their mark bits, all handles are rewritten, then the records go there. Slot arrays
// never move.

#include <sched.h>

#include <cmath>
#include <fstream>

#include "engine/execution/host_hooks.h"
#include "engine/heap/marker.h"
#include "support/reserve.h"

namespace quor {

namespace {

/// Gives every handle the new number of its record.
class Rewriter {
public:
    explicit Rewriter(Heap& heap) : heap_(heap) {}

    void operator()(Word& handle) {
        if (!Value(handle).is_record() || handle.tag() == Tag::Environment) return;
        const std::uint32_t moved = heap_.pool_of(handle.tag()).renumber(handle.index());
        handle = Word::from_bits(std::uint64_t{moved} << 32 | std::uint32_t(handle.bits()));  // see scope_info()
    }
    template <class Record>
    void operator()(Index<Record>& index) {
        if (index) index = Index<Record>(heap_.pool<Record>().renumber(index.number()));
    }
    void weak(Word& handle) { (*this)(handle); }
    void pair(Value& key, Value& value) { (*this)(key), (*this)(value); }
    void slots(Slots& slots, const Value* end = nullptr) {
        if (!slots) return;
        Value* value = heap_.slots[slots];
        if (!end) end = value + heap_.slots.capacity(slots);
        for (; value < end; ++value) (*this)(*value);
    }
    void environment(Slots&) {}
    void text(StringHeapData& string) {
        string.interned = string.interned ? heap_.strings.renumber(string.interned) : 0;
    }
    void table(bool& stale) { stale = true; }
    void sites(Code& code) {
        // Sites are only hints. To forget them is simpler than to rewrite them, and moves are rare.
        for (const std::uint32_t at : code.sites) {
            Instruction& instruction = code.instructions[at];
            for (std::uint32_t unit = 1; unit <= site_units(static_cast<Op>(instruction.opcode)); ++unit)
                (&instruction)[unit] = {};
        }
    }

private:
    Heap& heap_;
};

template <class Visitor>
class RootVisitor final : public HandleVisitor {
public:
    explicit RootVisitor(Visitor& visitor) : visitor_(visitor) {}
    void word(Word& handle) override { visitor_(handle); }

private:
    Visitor& visitor_;
};

constexpr std::size_t most_markers = 8;

/// The processors that this process may use, within its container's share of their time.
std::size_t count_processors() {
    cpu_set_t allowed;
    double count = sched_getaffinity(0, sizeof allowed, &allowed) == 0 ? CPU_COUNT(&allowed) : most_markers;
    double use = 0, period = 0;  // microseconds of use in a period; without a limit the use is no positive number
    if (std::ifstream limit("/sys/fs/cgroup/cpu.max"); limit) {
        limit >> use >> period;
    } else {
        std::ifstream("/sys/fs/cgroup/cpu/cpu.cfs_quota_us") >> use;
        std::ifstream("/sys/fs/cgroup/cpu/cpu.cfs_period_us") >> period;
    }
    if (use > 0 && period > 0) count = std::min(count, std::ceil(use / period));
    return std::min(static_cast<std::size_t>(count), most_markers);
}

/// Null: no address space is left for the list of what it finds.
std::unique_ptr<Marking> begin_marking(const Agent& agent, Heap& heap) try {
    // Stress mode shares the little that there is now and then.
    if (agent.stress && heap.collections % 64 == 0) return std::make_unique<Marking>(heap, 3, 8, 0);
    constexpr std::int64_t small = 8 << 20;
    if (agent.stress || heap.used() < small) return std::make_unique<Marking>(heap, 1);
    static const std::size_t processors = count_processors();
    return std::make_unique<Marking>(heap, processors);
} catch (const std::bad_alloc&) { return nullptr; }

/// A pool moves when it is large and so empty that to pass over it takes longer than to rewrite the handles of all that
/// lives.
template <class Record>
bool worth_moving(const Pool<Record>& pool, std::size_t living) {
    constexpr std::uint32_t large = 1 << 18;
    return pool.end() > large && living < pool.end() / 8;
}

/// Tables that find records by their hash forget the dead ones.
void forget_dead_hashes(Heap& heap) {
    heap.strings.for_each_dead([&](std::uint32_t place, StringHeapData& string) {
        if (string.interned == place) heap.interned_strings.erase(string.hash, place);
        if (string.interned == place || string.shared_block()) heap.strings.reset(string);
    });
    heap.shapes.for_each_dead([&](std::uint32_t place, ObjectShape& shape) {
        if (shape.transition_hash) heap.shape_transitions.erase(shape.transition_hash, place);
        shape.transition_hash = 0;
    });
}

/// Finds new places for the records of the pools that move. False: none does.
bool plan_moves(Agent& agent, const Marking& marking) {
    bool moving = false;
    agent.heap.for_each_pool([&]<class Record>(Pool<Record>& pool) {
        if constexpr (!std::is_same_v<Record, RealmRecord>) {  // frames point at realms
            if (!agent.stress && !worth_moving(pool, marking.count_reached())) return;
            pool.plan_compaction(agent.stress ? agent.heap.collections % 3 : 0);
            moving = true;
        }
    });
    return moving;
}

void rewrite_handles(Agent& agent, const Marking& marking) {
    Rewriter rewriter(agent.heap);
    marking.for_each_reached([&](Value word) {
        if (word.tag() == Tag::Environment) {
            Slots environment(word.index());
            rewriter.slots(environment);
        } else {
            with_record(agent.heap, word, [&](auto& record) { record.for_each_handle(rewriter); });
        }
    });
    RootVisitor<Rewriter> root_rewriter(rewriter);
    agent.for_each_root(root_rewriter);
    agent.lookup_cache.fill({});
}

void forget_dead_lookups(Agent& agent) {
    const Heap& heap = agent.heap;
    for (auto& cached : agent.lookup_cache) {
        if (cached.shape &&
            !(heap.shapes.marks.test(cached.shape) && is_alive(heap, cached.key) && is_alive(heap, cached.holder)))
            cached = {};
    }
}

/// Tells the records that want to know. Answers how many bytes more they own then.
std::int64_t tell_records(Agent& agent) {
    std::int64_t more = 0;
    agent.heap.for_each_pool([&]<class Record>(Pool<Record>& pool) {
        if constexpr (requires(Record & record) { record.after_collection(agent); }) {
            pool.for_each_marked([&](Index<Record>, Record& record) {
                constexpr bool owns = requires { record.owned_bytes(); };
                if constexpr (owns) more -= std::int64_t(record.owned_bytes());
                record.after_collection(agent);
                if constexpr (owns) more += std::int64_t(record.owned_bytes());
            });
        }
    });
    return more;
}

}

void Agent::collect() noexcept {
    const quillmere::WholeReserve reserve;  // the lists of what is found may be long
    const std::unique_ptr<Marking> begun = begin_marking(*this, heap);
    if (!begun) return heap.put_off_collection();
    Marking& marking = *begun;
    heap.for_each_pool([](auto& pool) { pool.begin_marking(); });
    heap.slots.begin_marking();
    RootVisitor<Marker> root_marker(marking.first());
    for_each_root(root_marker);
    marking.finish();
    marking.clear_weak();

    forget_dead_hashes(heap);
    const bool moving = plan_moves(*this, marking);
    moving ? rewrite_handles(*this, marking) : forget_dead_lookups(*this);
    heap.for_each_pool([&](auto& pool) {
        if (static_cast<AnyPool*>(&pool) != &heap.strings) pool.reset_dead();
        pool.sweep();
    });
    heap.slots.sweep();
    if (moving) heap.rebuild_tables();
    heap.finish_collection(marking.owned_bytes() + tell_records(*this));
}

}
