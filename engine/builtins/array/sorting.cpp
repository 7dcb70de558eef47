// Array.prototype.sort and toSorted: the values are read first, sorted aside, and then written.

#include <numeric>

#include "engine/builtins/array/array.h"
#include "engine/bytecode/interpreter.h"
#include "support/stable_sort.h"

namespace quor {

namespace {

/// 23.1.3.30.2 CompareArrayElements as a predicate for the sort: undefined comes last without being compared. Once
/// `compare(a, b)` (ThrowOr<bool>: whether a comes first) threw, it is called no more.
template <class T>
ThrowOr<void> sort_latched(Agent& agent, std::span<T> records, auto&& value_of, auto&& compare) {
    bool threw = false;
    const auto is_less = [&](const T& a, const T& b) {
        if (threw || value_of(a).is_undefined()) return false;
        if (value_of(b).is_undefined()) return true;
        ThrowOr<bool> less = compare(value_of(a), value_of(b));
        threw = less.threw();
        return !threw && less.take();
    };
    if (!quillmere::stable_sort(records, is_less)) return agent.throw_allocation_exception();
    if (threw) return Threw{};
    return {};
}

/// Sorts by a comparison that may run script. The collector may then move what the values name, so their positions are
/// sorted; values that name no record need no such care.
ThrowOr<void> sort_with_script(Agent& agent, ScopedList<>& values, auto&& compare) {
    std::vector<Value> sorted;
    if (std::ranges::none_of(values.span(), &Value::is_record)) {
        sorted = values.items();
        TRY(sort_latched(
            agent, std::span(sorted), [](Value value) { return value; }, compare));
    } else {
        std::vector<std::uint64_t> positions(values.size());
        std::iota(positions.begin(), positions.end(), 0);
        TRY(sort_latched(
            agent, std::span(positions), [&](std::uint64_t position) { return values[position]; }, compare));
        sorted.reserve(positions.size());
        for (const std::uint64_t position : positions) sorted.push_back(values[position]);
    }
    values.items() = std::move(sorted);
    return {};
}

/// A text to sort by: most comparisons end at its first sixteen bytes.
struct SortKey {
    std::array<std::uint64_t, 2> beginning{};  // compares as the bytes do
    std::uint32_t position, size;

    SortKey(std::string_view text, std::size_t position)
        : position(static_cast<std::uint32_t>(position)), size(static_cast<std::uint32_t>(text.size())) {
        std::memcpy(&beginning, text.data(), std::min(text.size(), sizeof beginning));
        for (std::uint64_t& part : beginning) part = __builtin_bswap64(part);
    }
};

/// Whether the bytes of a text are in another order than its UTF-16 units: that begins with U+D800.
bool has_other_order(std::string_view text) {
    return std::ranges::any_of(text, [](char each) { return static_cast<unsigned char>(each) >= 0xED; });
}

/// Sorts primitives by their texts. Nobody sees when those are made, so that happens once.
ThrowOr<void> sort_primitives_by_text(Agent& agent, ScopedList<>& values, Gc gc) {
    const std::size_t count = values.size();
    std::erase_if(values.items(), [](Value value) { return value.is_undefined(); });
    std::vector<String> texts;  // nothing collects here
    texts.reserve(values.size());
    std::vector<SortKey> keys;
    keys.reserve(values.size());
    bool by_bytes = true;
    for (const Value& value : values.span()) {
        const String text = TRY(ToString(agent, value, gc));
        by_bytes = by_bytes && !has_other_order(text_of(agent, text).substr(0, sizeof SortKey::beginning));
        keys.emplace_back(text_of(agent, text), texts.size());
        texts.push_back(text);
    }
    std::ranges::sort(keys, [&](const SortKey& a, const SortKey& b) {
        if (by_bytes) {
            if (a.beginning != b.beginning) return a.beginning < b.beginning;
            if (std::min(a.size, b.size) <= sizeof SortKey::beginning)  // one is the beginning of the other
                return a.size == b.size ? a.position < b.position : a.size < b.size;
        }
        const std::strong_ordering order = compare_text(agent.heap, texts[a.position], texts[b.position]);
        return order == 0 ? a.position < b.position : order < 0;
    });
    std::vector<Value> sorted;
    sorted.reserve(keys.size());
    for (const SortKey& key : keys) sorted.push_back(values[key.position]);
    sorted.resize(count, undefined);
    values.items() = std::move(sorted);
    return {};
}

/// Sorts by 23.1.3.30.2 CompareArrayElements. `comparator`: a function, or undefined.
ThrowOr<void> sort_values(Agent& agent, ScopedList<>& values, Value comparator_, Gc gc) {
    if (!comparator_.is_undefined()) {
        const Scoped comparator(agent, comparator_);
        const std::optional<Difference> difference = difference_of(agent, comparator_);
        return sort_with_script(agent, values, [&](Value a, Value b) -> ThrowOr<bool> {
            if (difference && a.is_number() && b.is_number()) {
                const double x = number_of(agent.heap, a), y = number_of(agent.heap, b);
                return (difference == Difference::Ascending ? x - y : y - x) < 0;
            }
            const Value answer = TRY(Call(agent, *comparator, undefined, {a, b}, gc));
            if (answer.is_integer()) return answer.as_integer() < 0;
            return TRY(ToNumber(agent, answer, gc)) < 0;
        });
    }
    const auto is_plain = [](Value value) { return !value.is_object() && !value.is_symbol(); };
    if (std::ranges::all_of(values.span(), is_plain)) return sort_primitives_by_text(agent, values, gc);
    // Objects are asked for their texts at each comparison, since scripts see that.
    return sort_with_script(agent, values, [&](Value a, Value b) -> ThrowOr<bool> {
        const Scoped other(agent, b);
        const Scoped left(agent, TRY(ToString(agent, a, gc)));
        const String right = TRY(ToString(agent, *other, gc));
        return compare_text(agent.heap, *left, right) < 0;
    });
}

}

namespace array_builtins {

/// 23.1.3.30 Array.prototype.sort ( comparator )
ThrowOr<> sort(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!arguments[0].is_undefined() && !is_callable(agent, arguments[0])) return agent.throw_type_error("");
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    ScopedList<> values(agent);
    if (const std::span<Value> elements = plain_slots(agent, *object); !elements.empty()) {
        values.items().assign(elements.begin(), elements.end());
    } else {
        for (std::int64_t k = 0;; ++k) {
            const Value element = TRY(next_element(agent, object, k, length, gc));
            if (element == absent) break;
            values.push_back(element);
        }
    }
    TRY(sort_values(agent, values, arguments[0], gc));
    const auto count = static_cast<std::int64_t>(values.size());
    if (const std::span<Value> elements = plain_slots(agent, *object);
        count == length && std::int64_t(elements.size()) >= length) {
        std::ranges::copy(values.span(), elements.begin());
        return *object;
    }
    for (std::int64_t k = 0; k < count; ++k)
        TRY(Set(agent, *object, index_key(k), values[std::size_t(k)], OnRefusal::Throw, gc));
    for (std::int64_t k = count; k < length; ++k) {
        k = skip_holes(agent, *object, k, length);
        if (k < length) TRY(DeletePropertyOrThrow(agent, *object, index_key(k), gc));
    }
    return *object;
}

/// 23.1.3.34 Array.prototype.toSorted ( comparator )
ThrowOr<> to_sorted(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!arguments[0].is_undefined() && !is_callable(agent, arguments[0]))
        return agent.throw_type_error("The comparison function must be either a function or undefined");
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (length > 0xFFFFFFFF) return agent.throw_range_error("invalid array length");
    agent.heap.demand(static_cast<std::uint64_t>(length) * sizeof(Value));
    ScopedList<> values(agent);
    for (std::int64_t k = 0; k < length; ++k) values.push_back(TRY(read_element(agent, *object, k, gc)));
    TRY(sort_values(agent, values, arguments[0], gc));
    return create_array(agent, values.span());
}

}

}
