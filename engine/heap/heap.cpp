#include "engine/heap/heap.h"

#include <unistd.h>

#include <cstdlib>
#include <sstream>

#include "engine/heap/records.h"
#include "io/files.h"

namespace quor {

namespace {

/// What the system lets this process have: of the machine's memory, or of its container's or service's.
std::int64_t available_memory() {
    std::int64_t bytes = std::int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
    // A line for each group that the process is in: "0::/a/b" or "4:memory:/a/b". What holds for "/a" holds for it, too.
    std::istringstream groups(quillmere::read_file("/proc/self/cgroup").value_or(""));
    for (std::string line; std::getline(groups, line);) {
        const bool unified = line.starts_with("0::");
        if (!unified && !line.contains(":memory:")) continue;
        const std::string folder = unified ? "/sys/fs/cgroup" : "/sys/fs/cgroup/memory";
        const std::string name = unified ? "/memory.max" : "/memory.limit_in_bytes";
        std::string group = line.substr(line.find('/'));
        while (true) {
            const auto text = quillmere::read_file(folder + group + name);
            const std::int64_t allowed = text ? std::atoll(text->c_str()) : 0;  // "max" is no number
            if (allowed > 0) bytes = std::min(bytes, allowed);
            if (group.empty()) break;
            group.resize(group.rfind('/'));
        }
    }
    return bytes;
}

}

std::int64_t Heap::limit_of_machine() {
    static const std::int64_t limit = available_memory() / 3;
    return limit;
}

Heap::Heap() {
#define TAG(number, Name, pool, prototype) by_tag_[number] = &pool;
#include "engine/heap/kinds.def"
    for_each_pool([&](AnyPool& pool) { pool.heap = this; });

    interned_strings.reserve(2000);  // as many as a realm with its ops has
    for (const std::string_view text : builtin_strings) {
        // The collector passes over constants, so their bytes must not lie in the store.
        StringHeapData& string = edit(Index<StringHeapData>(intern(*this, text)));
        if (text.size() > sizeof string.inline_text) string.text = text.data();
    }
    strings.fix_constants();

    constexpr String descriptions[] = {
        builtin("Symbol.asyncIterator"), builtin("Symbol.hasInstance"), builtin("Symbol.isConcatSpreadable"),
        builtin("Symbol.iterator"),      builtin("Symbol.match"),       builtin("Symbol.matchAll"),
        builtin("Symbol.replace"),       builtin("Symbol.search"),      builtin("Symbol.species"),
        builtin("Symbol.split"),         builtin("Symbol.toPrimitive"), builtin("Symbol.toStringTag"),
        builtin("Symbol.unscopables")};
    for (const String& description : descriptions) make(SymbolHeapData{description, next_symbol_hash++});
    symbols.fix_constants();

    make(ObjectShape{});  // shape 1: no prototype, no keys
    shapes.fix_constants();
    budget_ = smallest_budget;
}

void AnyPool::check_room(std::size_t end, std::size_t range) const {
    heap->demand(0);
    // Scripts leave some room in each pool: for the error that tells them, and for what nobody could be told.
    if (end >= (heap->may_refuse ? range - range / 16 : range)) throw std::bad_alloc();
}

Heap::~Heap() {
    for_each_pool([](auto& pool) { pool.reset_all(); });
}

void Heap::rebuild_tables() {
    const auto string_hash = [&](std::uint32_t place) { return strings[Index<StringHeapData>(place)].hash; };
    interned_strings.rebuild(strings.end(), string_hash, [&](std::uint32_t place) {
        return place && strings.marks.test(place) && strings[Index<StringHeapData>(place)].interned == place;
    });
    const auto shape_hash = [&](std::uint32_t place) { return shapes[Index<ObjectShape>(place)].transition_hash; };
    shape_transitions.rebuild(shapes.end(), shape_hash, [&](std::uint32_t place) {
        return place && shapes.marks.test(place) && shape_hash(place) != 0;
    });
}

std::size_t Heap::count_places() {
    std::size_t sum = slots.count_places();
    for_each_pool([&](const auto& pool) { sum += pool.end(); });
    return sum;
}

void Heap::put_off_collection() {
    full_budget_ += smallest_budget - budget_;
    budget_ = smallest_budget;
    runs_out_ = true;
}

void Heap::finish_collection(std::int64_t owned) {
    ++collections;
    last_key = fresh_key = 0;
    std::int64_t survived = owned + owned_bytes;
    for_each_pool([&](auto& pool) { survived += std::int64_t{pool.count_marked()} * pool.record_size; });
    const SlotStore::Use use = slots.marked();
    survived += static_cast<std::int64_t>(use.bytes + interned_strings.owned_bytes() + shape_transitions.owned_bytes());
    // Where it gets narrow, collections come more often. Slot arrays take up to twice what is charged.
    const std::int64_t room = std::max(limit() - survived, limit() / 16);
    budget_ = std::max(smallest_budget, std::min({survived, room, static_cast<std::int64_t>(use.room / 2)}));
    full_budget_ = survived + budget_;
    runs_out_ = use.runs_out;
}

}
