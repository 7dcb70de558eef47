#include "engine/heap/marker.h"

#include <system_error>

namespace quor {

namespace {

/// When one word of a site is dead, the whole site is forgotten.
void clear_site(const Heap& heap, Instruction& instruction) {
    const Op op = static_cast<Op>(instruction.opcode);
    Site* const sites = reinterpret_cast<Site*>(&instruction + 1);
    Site* const end = sites + site_units(op);
    const auto dead = [&](std::uint32_t shape) { return shape && !heap.shapes.marks.test(shape); };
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
        case Op::DefineField:
        case Op::DefinePrivate:
        case Op::DefineNamed: return clear(2, [&](Site* site) { return dead(site[0].shape) || dead(site[1].shape); });
        case Op::GetMethod:
            return clear(
                2, [&](Site* site) { return dead(site->shape) || !is_alive(heap, std::bit_cast<Word>(site[1])); });
        default: break;
    }
}

}

// --- One marking

Marking::Marking(Heap& heap, std::size_t threads, std::size_t worth_giving, std::size_t many)
    : worth_giving(worth_giving), many(many), heap_(heap), most_threads_(threads) {
    markers_.reserve(threads);
    if (heap.mark_lists.size() < threads) heap.mark_lists.resize(threads);
    add_marker();
}

Marking::~Marking() {
    // The lists stay, since to fill fresh pages takes as long as to mark; but not those of a heap that was large once.
    constexpr std::size_t few = 1 << 19;
    const std::size_t reached = count_reached();
    if (heap_.most_marked > few && reached < heap_.most_marked / 4) {
        heap_.mark_lists.clear();
        heap_.most_marked = 0;
    }
    heap_.most_marked = std::max(heap_.most_marked, reached);
}

void Marking::add_marker() {
    constexpr std::size_t usual_bytes = 64 << 20;
    AddressRange& list = heap_.mark_lists[markers_.size()];
    const std::size_t needed = (heap_.count_places() + Marker::piece) * sizeof(Value);
    if (list.size() < needed) list = AddressRange(std::max(2 * needed, usual_bytes));
    list.claim(needed);
    markers_.push_back(std::make_unique<Marker>(*this, heap_, list));
}

void Marking::finish() {
    follow_all();
    // An entry whose key was reached keeps its value alive. The others wait by key, so that a long chain of entries
    // takes linear time.
    for (std::size_t known = 0;; known = pairs_.size()) {
        for (const auto& marker : markers_) std::ranges::copy(marker->take_pairs(), std::back_inserter(pairs_));
        if (known == pairs_.size()) return;
        std::vector<Value> values;  // marked when all entries are known, since other threads may join in then
        for (const auto& [key, value] : std::span(pairs_).subspan(known)) {
            if (is_alive(heap_, *key)) {
                values.push_back(*value);
            } else {
                waiting_.emplace(heap_.record_address(*key), value);
            }
        }
        for (const Value value : values) first()(value);
        follow_all();
    }
}

void Marking::follow_all() {
    first().follow_with_others();
    helpers_.clear();
    open_ = 1;
}

void Marking::give(Work work) {
    const std::lock_guard lock(mutex_);
    work_.push_back(work);
    ++open_;
    idle_ >= work_.size() ? news_.notify_one() : start_thread();
}

void Marking::start_thread() {
    const std::size_t next = helpers_.size() + 1;
    if (next >= threads_) return;
    try {
        if (markers_.size() == next) add_marker();
        helpers_.emplace_back([&marker = *markers_[next]] { marker.follow_with_others(); });
        ++open_;  // until it asks for work
    } catch (const std::exception&) {
        threads_ = next;  // the system gives no more: fewer do it too
    }
}

bool Marking::take(Work& work) {
    std::unique_lock lock(mutex_);
    if (--open_ == 0) news_.notify_all();
    ++idle_;
    news_.wait(lock, [&] { return !work_.empty() || open_ == 0; });
    --idle_;
    if (work_.empty()) return false;
    work = work_.back();
    work_.pop_back();
    return true;
}

void Marking::reach_key(Marker& marker, const void* record) const {
    if (waiting_.empty()) return;
    const auto [first, last] = waiting_.equal_range(record);
    for (auto entry = first; entry != last; ++entry) marker(*entry->second);
}

void Marking::clear_weak() {
    for (const auto& marker : markers_) marker->clear_weak();
    for (auto [key, value] : pairs_) {
        if (!is_alive(heap_, *key)) *key = *value = Value();
    }
}

std::size_t Marking::count_reached() const {
    std::size_t sum = 0;
    for (const auto& marker : markers_) sum += marker->reached().size();
    return sum;
}

std::int64_t Marking::owned_bytes() const {
    std::int64_t sum = 0;
    for (const auto& marker : markers_) sum += marker->owned_bytes();
    return sum;
}

// --- One marker

void Marker::follow_with_others() {
    follow();
    for (Marking::Work work; marking_.take(work); follow()) {
        alone_ = marking_.is_alone();
        work.marked ? follow(work.words) : add_long(work.words);
    }
}

void Marker::follow() {
    while (next_ < size_) {
        const std::span<const Value> found(list_ + next_, size_ - next_);
        next_ = size_;
        follow(found);
    }
}

void Marker::follow(std::span<const Value> words) {
    constexpr std::size_t batch = 64, ahead = 8;
    while (!words.empty()) {
        alone_ = marking_.is_alone();
        share(words, true);
        const std::size_t count = std::min(words.size(), batch);
        for (std::size_t i = 0; i < count; ++i) {
            if (i + ahead < words.size()) {
                const Value later = words[i + ahead];
                __builtin_prefetch(later.tag() == Tag::Environment ? heap_.slots.small(Slots(later.index()))
                                                                   : heap_.record_address(later));
            }
            follow(words[i]);
        }
        words = words.subspan(count);
    }
}

void Marker::follow(Value word) {
    if (word.tag() == Tag::Environment) {
        const Slots environment(word.index());
        return add({heap_.slots[environment], heap_.slots.capacity(environment)});
    }
    with_record(heap_, word, [&](auto& record) {
        record.for_each_handle(*this);
        if constexpr (requires { record.owned_bytes(); }) owned_ += record.owned_bytes();
        marking_.reach_key(*this, &record);
    });
}

void Marker::add_long(std::span<const Value> values) {
    if (values.size() >= 16 * marking_.many) marking_.let_others_join();  // to pass over numbers takes time, too
    while (!values.empty()) {
        share(values, false);
        const std::size_t count = std::min(values.size(), long_array);
        add(values.first(count));
        values = values.subspan(count);
    }
}

void Marker::make_room() {
    memory_.grow(size_ * sizeof(Value), (size_ + piece) * sizeof(Value));
    if (size_ == marking_.many) marking_.let_others_join();
    if (marking_.wants_work()) give_found();
}

/// Gives away what waits in its list, if that is much.
bool Marker::give_found() {
    if (size_ - next_ < marking_.worth_giving) return false;
    give({list_ + next_, size_ - next_}, true);
    next_ = size_;
    return true;
}

/// When another marker has nothing to do, gives it a part of what is left: of the list, or half of `words`.
void Marker::share(std::span<const Value>& words, bool marked) {
    if (!marking_.wants_work() || give_found() || words.size() < 2 * marking_.worth_giving) return;
    const std::size_t half = words.size() / 2;
    give(words.subspan(half), marked);
    words = words.first(half);
}

void Marker::give(std::span<const Value> words, bool marked) {
    alone_ = false;
    marking_.give({words, marked});
}

void Marker::clear_weak() {
    for (Word* handle : weak_) {
        if (!is_alive(heap_, *handle)) *handle = Word();
    }
    for (StringHeapData* string : twins_) {
        if (!heap_.strings.marks.test(string->interned)) string->interned = 0;
    }
    for (Code* code : codes_) {
        for (const std::uint32_t at : code->sites) clear_site(heap_, code->instructions[at]);
    }
}

}
