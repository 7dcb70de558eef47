// The collector: marks what can be reached, clears weak handles, and lets new records take the places of dead ones.
//
// Marking works off a queue that is never popped: what stands in it is the list of all living records. Only when a pool
// is mostly dead (always in stress mode) records move: their new places follow from the ranks of their mark bits, all
// handles are rewritten, then the records go there. Slot arrays never move.

#include <unordered_map>

#include "engine/execution/host_hooks.h"
#include "engine/heap/records.h"
#include "engine/objects/inline_cache.h"

namespace quor {

namespace {

class Marker {
public:
    explicit Marker(Heap& heap) : heap_(heap) {
        if (!heap.mark_queue) heap.mark_queue = AddressRange((std::size_t{1} << 32) * sizeof(Word));
        queue_ = reinterpret_cast<Word*>(heap.mark_queue.data());
    }
    ~Marker() {
        if (size_ > 1 << 21) heap_.mark_queue = {};
    }

    void operator()(Word& handle) { add(handle); }
    template <class Record>
    void operator()(Index<Record>& index) {
        add(index.word());
    }
    void weak(Word& handle) {
        if (handle) weak_.push_back(&handle);
    }
    void pair(Value& key, Value& value) {
        if (key) pairs_.push_back({&key, &value});
    }
    void slots(Slots& slots, const Value* end = nullptr) {
        if (!slots) return;
        heap_.slots.mark(slots);
        Value* value = heap_.slots[slots];
        if (!end) end = value + heap_.slots.capacity(slots);
        for (; value < end; ++value) add(*value);
    }
    void environment(Slots& environment) {
        if (environment) add(Word(Tag::Environment, environment.number()));
    }
    void text(StringHeapData& string) {
        if (const Slots slots = text_slots(heap_, string)) heap_.slots.mark(slots);
        if (string.interned) twins_.push_back(&string);
    }
    void sites(Code& code) { codes_.push_back(&code); }
    void table(bool&) {}

    /// Follows all handles until nothing new turns up, entries of weak maps included.
    void drain() {
        follow();
        // An entry whose key was reached keeps its value alive. The others wait by key, so that a long chain of entries
        // takes linear time.
        for (std::size_t done = 0; done < pairs_.size(); follow()) {
            for (; done < pairs_.size(); ++done) {
                const auto [key, value] = pairs_[done];
                if (is_alive(*key)) {
                    add(*value);
                } else {
                    waiting_.emplace(heap_.record_address(*key), value);
                }
            }
        }
    }

    bool is_alive(Word word) const {
        if (!Value(word).is_record()) return true;
        if (word.tag() == Tag::Environment) return heap_.slots.is_marked(Slots(word.index()));
        return heap_.pool_of(word.tag()).marks.test(word.index());
    }
    template <class Record>
    bool is_alive(Index<Record> index) const {
        return heap_.pool<Record>().marks.test(index.number());
    }

    void clear_weak() {
        for (Word* handle : weak_) {
            if (!is_alive(*handle)) *handle = Word();
        }
        for (auto [key, value] : pairs_) {
            if (!is_alive(*key)) *key = *value = Value();
        }
        for (StringHeapData* string : twins_) {
            if (!is_alive(Index<StringHeapData>(string->interned))) string->interned = 0;
        }
        for (Code* code : codes_) {
            for (const std::uint32_t at : code->sites) clear_site(code->instructions[at]);
        }
    }

    std::span<const Word> reached() const { return {queue_, size_}; }
    /// Bytes that the living records own.
    std::int64_t owned_bytes() const { return owned_; }

private:
    void add(Word word) {
        if (!Value(word).is_record()) return;
        if (word.tag() == Tag::Environment) {
            if (!word.index() || !heap_.slots.mark(Slots(word.index()))) return;  // 0: the outermost one's outer
        } else {
            if (!heap_.pool_of(word.tag()).marks.set(word.index())) return;
        }
        if (size_ % 2048 == 0)
            heap_.mark_queue.grow(0, heap_.mark_queue.size(), size_ * sizeof(Word), size_ * sizeof(Word) + 1);
        queue_[size_++] = word;
    }

    void follow() {
        for (; next_ < size_; ++next_) {
            if (next_ + ahead < size_) prefetch(queue_[next_ + ahead]);
            const Word word = queue_[next_];
            if (word.tag() == Tag::Environment) {
                const Slots environment(word.index());
                const Value* value = heap_.slots[environment];
                for (const Value* end = value + heap_.slots.capacity(environment); value < end; ++value) add(*value);
            } else {
                with_record(heap_, word, [&](auto& record) {
                    record.for_each_handle(*this);
                    if constexpr (requires { record.owned_bytes(); }) owned_ += record.owned_bytes();
                });
                if (waiting_.empty()) continue;
                const auto [first, last] = waiting_.equal_range(heap_.record_address(word));
                for (auto entry = first; entry != last; ++entry) add(*entry->second);
            }
        }
    }
    void prefetch(Word word) const {
        __builtin_prefetch(word.tag() == Tag::Environment ? heap_.slots.small(Slots(word.index()))
                                                          : heap_.record_address(word));
    }

    /// When one word of a site is dead, the whole site is forgotten.
    void clear_site(Instruction& instruction) {
        const Op op = static_cast<Op>(instruction.opcode);
        Site* const sites = reinterpret_cast<Site*>(&instruction + 1);
        Site* const end = sites + site_units(op);
        const auto dead = [&](std::uint32_t shape) { return shape && !is_alive(Index<ObjectShape>(shape)); };
        const auto clear = [&](int units, auto&& is_dead) {
            for (Site* site = sites; site < end; site += units) {
                if (is_dead(site)) std::fill_n(site, units, Site());
            }
        };
        switch (op) {
            case Op::GetNamed: return clear(1, [&](Site* site) { return dead(site->shape); });
            case Op::GetPrivate:
            case Op::PutPrivate: return clear(2, [&](Site* site) { return dead(site->shape); });
            case Op::PutNamed:
            case Op::DefineNamed:
                return clear(2, [&](Site* site) { return dead(site[0].shape) || dead(site[1].shape); });
            case Op::GetMethod:
                return clear(2,
                             [&](Site* site) { return dead(site->shape) || !is_alive(std::bit_cast<Word>(site[1])); });
            default: break;
        }
    }

    static constexpr std::size_t ahead = 8;
    Heap& heap_;
    Word* queue_;
    std::size_t size_ = 0, next_ = 0;
    std::int64_t owned_ = 0;
    std::vector<Word*> weak_;
    std::vector<std::pair<Value*, Value*>> pairs_;
    std::unordered_multimap<const void*, Value*> waiting_;  // values of weak maps by keys that weren't reached yet
    std::vector<StringHeapData*> twins_;
    std::vector<Code*> codes_;
};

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

/// A pool moves when it is large and mostly dead.
template <class Record>
bool worth_moving(const Pool<Record>& pool) {
    constexpr std::uint32_t large = 1 << 18;
    return pool.end() > large && pool.count_marked() < pool.end() / 8;
}

}

void Agent::collect() noexcept {
    heap.for_each_pool([](auto& pool) { pool.begin_marking(); });
    heap.slots.begin_marking();

    Marker marker(heap);
    RootVisitor<Marker> root_marker(marker);
    for_each_root(root_marker);
    marker.drain();
    marker.clear_weak();

    // Tables that find records by their hash forget the dead ones.
    heap.strings.for_each_dead([&](std::uint32_t place, StringHeapData& string) {
        if (string.interned == place) heap.interned_strings.erase(string.hash, place);
    });
    heap.shapes.for_each_dead([&](std::uint32_t place, ObjectShape& shape) {
        if (shape.transition_hash) heap.shape_transitions.erase(shape.transition_hash, place);
        shape.transition_hash = 0;
    });

    bool moving = false;
    const auto plan = [&]<class Record>(Pool<Record>& pool) {
        if constexpr (!std::is_same_v<Record, RealmRecord>) {  // frames point at realms
            if (!stress && !worth_moving(pool)) return;
            pool.plan_compaction(stress ? heap.collections % 3 : 0);
            moving = true;
        }
    };
    heap.for_each_pool(plan);
    if (moving) {
        Rewriter rewriter(heap);
        for (const Word word : marker.reached()) {
            if (word.tag() == Tag::Environment) {
                Slots environment(word.index());
                rewriter.slots(environment);
            } else {
                with_record(heap, word, [&](auto& record) { record.for_each_handle(rewriter); });
            }
        }
        RootVisitor<Rewriter> root_rewriter(rewriter);
        for_each_root(root_rewriter);
        lookup_cache.fill({});
    } else {
        for (CachedLookup& cached : lookup_cache) {
            if (cached.shape && !(marker.is_alive(Index<ObjectShape>(cached.shape)) && marker.is_alive(cached.key) &&
                                  marker.is_alive(cached.holder))) {
                cached = {};
            }
        }
    }
    heap.for_each_pool([](auto& pool) { pool.sweep(); });
    heap.slots.sweep();
    if (moving) heap.rebuild_tables();

    heap.for_each_pool([&]<class Record>(Pool<Record>& pool) {
        if constexpr (requires(Record & record) { record.after_collection(*this); }) {
            pool.for_each_marked([&](Index<Record>, Record& record) { record.after_collection(*this); });
        }
    });
    heap.finish_collection(marker.owned_bytes());
}

}
