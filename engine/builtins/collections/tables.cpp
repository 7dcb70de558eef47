// The hash tables of Map, Set and the weak collections.

#include "engine/execution/host_hooks.h"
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

/// The same as hash_value; words without a record need no look at the heap.
inline std::uint64_t hash_key(Heap& heap, Value key) {
    return key.is_record() ? hash_value(heap, key) : hash_word(key);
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
std::uint32_t OrderedTable<Entry>::find(Heap& heap, Value key, std::uint64_t hash) {
    if (stale) [[unlikely]]
        refresh(heap);
    return index.find(hash, [&](std::uint32_t place) {
        return entries[place].key == key || same_content(heap, entries[place].key, key);
    });
}

template <class Entry>
std::uint32_t OrderedTable<Entry>::find(Heap& heap, Value key) {
    return find(heap, key, hash_key(heap, key));
}

template <class Entry>
std::uint32_t OrderedTable<Entry>::find_or_insert(Heap& heap, Value key) {
    const std::uint64_t hash = hash_key(heap, key);
    std::uint32_t place = find(heap, key, hash);
    if (place != none) return place;
    place = static_cast<std::uint32_t>(entries.size());
    if (entries.size() == entries.capacity()) heap.charge((place + 4) * sizeof(Entry));
    entries.emplace_back().key = key;
    index.insert(hash, place);
    ++live;
    return place;
}

template <class Entry>
bool OrderedTable<Entry>::erase(Heap& heap, Value key) {
    const std::uint64_t hash = hash_key(heap, key);
    const std::uint32_t place = find(heap, key, hash);
    if (place == none) return false;
    index.erase(hash, place);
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
    if (!worth_packing()) return;
    std::erase_if(entries, [](const Entry& entry) { return !entry.key; });
    entries.shrink_to_fit();
    first = 0;
    stale = true;
}

void CollectionIteratorHeapData::after_collection(Agent& agent) {
    const auto follow = [&](const auto& table) {
        if (!table.worth_packing()) return;
        const std::uint64_t end = std::min<std::uint64_t>(next, table.entries.size());
        for (std::uint64_t place = 0; place < end; ++place) next -= !table.entries[place].key;
    };
    if (target.tag() == Tag::Map) follow(agent.heap[Index<MapHeapData>(target)].table);
    if (target.tag() == Tag::Set) follow(agent.heap[Index<SetHeapData>(target)].table);
}

template <class Entry>
std::uint32_t WeakTable<Entry>::find(Heap& heap, Value key) {
    if (stale) {
        index.rebuild(static_cast<std::uint32_t>(entries.size()), hash_at(heap, entries),
                      [](std::uint32_t) { return true; });
        stale = false;
    }
    return index.find(hash_key(heap, key), [&](std::uint32_t place) { return entries[place].key == key; });
}

template <class Entry>
std::uint32_t WeakTable<Entry>::find_or_insert(Heap& heap, Value key) {
    std::uint32_t place = find(heap, key);
    if (place != none) return place;
    place = static_cast<std::uint32_t>(entries.size());
    if (entries.size() == entries.capacity()) heap.charge((place + 4) * sizeof(Entry));
    entries.emplace_back().key = key;
    index.insert(hash_key(heap, key), place);
    return place;
}

template <class Entry>
bool WeakTable<Entry>::erase(Heap& heap, Value key) {
    const std::uint32_t place = find(heap, key);
    if (place == none) return false;
    // The last entry takes the place.
    const auto last = static_cast<std::uint32_t>(entries.size()) - 1;
    index.erase(hash_key(heap, key), place);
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
    if (std::erase_if(entries, [](const Entry& entry) { return !entry.key; })) stale = true;
}

template struct OrderedTable<MapEntry>;
template struct OrderedTable<SetEntry>;
template struct WeakTable<MapEntry>;
template struct WeakTable<SetEntry>;

}
