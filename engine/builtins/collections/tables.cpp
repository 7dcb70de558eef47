// The hash tables of Map, Set and the weak collections.

#include "engine/objects/collection.h"
#include "engine/values/bigint.h"
#include "engine/values/compare.h"
#include "engine/values/hash.h"

namespace quor {

namespace {

/// SameValueZero of keys that are different words: only records may have equal content.
[[gnu::noinline]] bool same_content(const Heap& heap, Value left, Value right) {
    if (left.tag() != right.tag()) return false;
    switch (left.tag()) {
        case Tag::String: return same_text(heap, String(left), String(right));
        case Tag::Number: return number_of(heap, left) == number_of(heap, right);
        case Tag::BigInt: return bigint::equal(heap, left, right);
        default: return false;
    }
}

/// The same as hash_value; objects, and words without a record, need no look at the heap.
inline std::uint64_t hash_key(Heap& heap, Value key) {
    return key.is_object() || !key.is_record() ? hash_word(key) : hash_value(heap, key);
}

/// Makes room for one more entry, and asks for what the index will take when it grows. Nothing changes when that can't
/// be had.
void make_room(Heap& heap, auto& entries, const quillmere::HashIndex& index) {
    if (entries.size() == entries.capacity()) {
        const std::size_t count = std::max<std::size_t>(entries.size() * 2, 4), bytes = count * sizeof entries[0];
        heap.demand(bytes);
        heap.charge(bytes);
        entries.reserve(count);
    }
    if (const std::size_t bytes = index.owned_bytes(); entries.size() * 16 >= bytes) heap.demand(bytes * 4);
}

template <class Entry>
auto is_key(const Heap& heap, const std::vector<Entry>& entries, Value key) {
    return [&heap, entries = entries.data(), key](std::uint32_t place) {
        return entries[place].key == key || same_content(heap, entries[place].key, key);
    };
}
template <class Entry>
auto hash_at(Heap& heap, const std::vector<Entry>& entries) {
    return [&](std::uint32_t place) { return hash_key(heap, entries[place].key); };
}

}

template <class Entry>
void OrderedTable<Entry>::refresh(Heap& heap) {
    index.rebuild(static_cast<std::uint32_t>(entries.size()), hash_at(heap, entries),
                  [&](std::uint32_t place) { return bool(entries[place].key); });
    stale = false;
}

template <class Entry>
std::uint32_t OrderedTable<Entry>::find(Heap& heap, Value key) {
    if (stale) [[unlikely]]
        refresh(heap);
    return index.find(hash_key(heap, key), is_key(heap, entries, key));
}

template <class Entry>
std::uint32_t OrderedTable<Entry>::find_or_insert(Heap& heap, Value key) {
    if (entries.size() == entries.capacity() && worth_packing() && !walked) pack();
    make_room(heap, entries, index);
    if (stale) [[unlikely]]
        refresh(heap);
    const auto next = static_cast<std::uint32_t>(entries.size());
    const std::uint32_t place = index.find_or_insert(hash_key(heap, key), next, is_key(heap, entries, key));
    if (place == next) entries.emplace_back().key = key, ++live;
    return place;
}

template <class Entry>
bool OrderedTable<Entry>::erase(Heap& heap, Value key) {
    if (stale) [[unlikely]]
        refresh(heap);
    const std::uint32_t place = index.take(hash_key(heap, key), is_key(heap, entries, key));
    if (place == none) return false;
    entries[place] = {};
    --live;
    if (place == first) first = next_live(first);
    return true;
}

template <class Entry>
void OrderedTable<Entry>::clear() {
    // The places stay, for iterators that stand among them; the next collection packs them.
    for (Entry& entry : entries) entry = {};
    index.clear();
    live = 0, first = static_cast<std::uint32_t>(entries.size());
}

template <class Entry>
void OrderedTable<Entry>::pack() {
    std::erase_if(entries, [](const Entry& entry) { return !entry.key; });
    first = 0;
    stale = true;
}

template <class Entry>
void OrderedTable<Entry>::after_collection() {
    if (worth_packing()) pack(), entries.shrink_to_fit(), index.clear();
    walked = std::exchange(still_walked, false);
}

void CollectionIteratorHeapData::after_collection(Agent& agent) {
    const auto follow = [&](auto& table) {
        table.still_walked = true;
        if (!table.worth_packing()) return;
        const std::uint64_t end = std::min<std::uint64_t>(next, table.entries.size());
        for (std::uint64_t place = 0; place < end; ++place) next -= !table.entries[place].key;
    };
    if (target.tag() == Tag::Map) follow(agent.heap.edit(Index<MapHeapData>(target)).table);
    if (target.tag() == Tag::Set) follow(agent.heap.edit(Index<SetHeapData>(target)).table);
}

template <class Entry>
void WeakTable<Entry>::refresh(Heap& heap) {
    if (!stale) return;
    index.rebuild(static_cast<std::uint32_t>(entries.size()), hash_at(heap, entries),
                  [](std::uint32_t) { return true; });
    stale = false;
}

template <class Entry>
std::uint32_t WeakTable<Entry>::find(Heap& heap, Value key) {
    refresh(heap);
    return index.find(hash_key(heap, key), [&](std::uint32_t place) { return entries[place].key == key; });
}

template <class Entry>
std::uint32_t WeakTable<Entry>::find_or_insert(Heap& heap, Value key) {
    refresh(heap);
    make_room(heap, entries, index);
    const auto next = static_cast<std::uint32_t>(entries.size());
    const std::uint32_t place =
        index.find_or_insert(hash_key(heap, key), next, [&](std::uint32_t other) { return entries[other].key == key; });
    if (place != next) return place;
    entries.emplace_back().key = key;
    return place;
}

template <class Entry>
bool WeakTable<Entry>::erase(Heap& heap, Value key) {
    refresh(heap);
    const std::uint32_t place =
        index.take(hash_key(heap, key), [&](std::uint32_t other) { return entries[other].key == key; });
    if (place == none) return false;
    // The last entry takes the place.
    const auto last = static_cast<std::uint32_t>(entries.size()) - 1;
    if (place != last) {
        const std::uint64_t hash = hash_key(heap, entries[last].key);
        index.erase(hash, last);
        entries[place] = entries[last];
        index.insert(hash, place);
    }
    entries.pop_back();
    return true;
}

template <class Entry>
void WeakTable<Entry>::sweep() {
    if (!std::erase_if(entries, [](const Entry& entry) { return !entry.key; })) return;
    stale = true;
    if (entries.size() < entries.capacity() / 4) entries.shrink_to_fit(), index.clear();
}

template struct OrderedTable<MapEntry>;
template struct OrderedTable<SetEntry>;
template struct WeakTable<MapEntry>;
template struct WeakTable<SetEntry>;

}
