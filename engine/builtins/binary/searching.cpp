// %TypedArray%.prototype.at, includes, indexOf, lastIndexOf, join and toLocaleString.

#include "engine/builtins/binary/binary.h"
#include "support/number_text.h"

namespace quor {

namespace {

// Looks up elements by index or value and turns whole arrays into text. `includes` and `indexOf`
// share `find_from`, which converts the start and lets `search` scan a fresh view. There, as in
// `last_index_of`, `exactly` first turns the wanted value into the element type, so that the scan
// compares plain numbers. `join` and `to_locale_string` collect their text in a TextBuilder, where
// vanished elements count as empty.
bool is_nan(const Agent& agent, Value value) { return value.is_number() && std::isnan(number_of(agent.heap, value)); }

/// The element that equals a value; nothing when none can.
template <class T>
std::optional<T> exactly(Agent& agent, Value value) {
    if constexpr (is_bigint<T>) {
        if (!value.is_bigint()) return {};
        // The conversion keeps only 64 bits, so the result is compared with the original: 2^64 + 1
        // would become 1, which isn't equal, and nothing is returned.
        const T x = element_from<T>(agent, value);
        return bigint::equal(agent.heap, value, element_value<T>(agent, x)) ? std::optional(x) : std::nullopt;
    } else {
        if (!value.is_number()) return {};
        const double number = number_of(agent.heap, value);
        // The round trip rejects what the type can't hold. For unsigned bytes 300 wraps to 44, and
        // 44 is not 300. NaN fails as well, since it equals nothing, which is why `indexOf` never
        // finds it.
        const T x = convert<T>(number);
        return static_cast<double>(x) == number ? std::optional(x) : std::nullopt;
    }
}

/// The first element that `matches`, or the size. Blocks of elements are looked at as one.
template <class T>
std::size_t find_first(auto run, auto matches) {
    // Within a block there is no early exit, which lets the compiler compare many elements at
    // once. A block with a match is left with `i` at its start, and the plain loop below finds the
    // exact place. That loop also handles the tail: with 100 elements and a match at 70, it starts
    // at 64.
    constexpr std::size_t block = 64;
    std::size_t i = 0;
    for (; i + block <= run.size(); i += block) {
        unsigned found = 0;
        for (std::size_t j = 0; j < block; ++j) found |= matches(T(run[i + j]));
        if (found) break;
    }
    while (i < run.size() && !matches(T(run[i]))) ++i;
    return i;
}

/// Where `value` first stands from `start` on, below `length` and the present length; -1: nowhere.
std::int64_t search(Agent& agent, Object array, Value value, std::int64_t start, std::int64_t length, bool nan_counts) {
    const View elements = view(agent, array);
    length = std::min(length, static_cast<std::int64_t>(elements.length()));
    // Also covers an array that shrank below `start`; the unsigned size of the subspan would
    // otherwise wrap.
    if (start >= length) return -1;
    return with_run(elements, [&]<class T>(auto run) -> std::int64_t {
        const auto part = run.subspan(std::size_t(start), std::size_t(length - start));
        const auto answer = [&](std::size_t place) {
            return place == part.size() ? -1 : start + static_cast<std::int64_t>(place);
        };
        if constexpr (std::floating_point<T>) {
            // `includes` treats NaN as equal to NaN, `indexOf` doesn't. `exactly` gives nothing
            // for NaN, so it needs its own scan.
            if (nan_counts && is_nan(agent, value)) return answer(find_first<T>(part, [](T x) { return x != x; }));
        }
        const std::optional<T> wanted = exactly<T>(agent, value);
        if (!wanted) return -1;
        // memchr needs ordinary contiguous memory, so it is used only when the run is a plain
        // span. The cast keeps the bits, so a signed -1 is sought as byte 0xFF.
        if constexpr (sizeof(T) == 1 && std::same_as<decltype(run), std::span<T>>) {
            const void* found = std::memchr(part.data(), static_cast<unsigned char>(*wanted), part.size());
            return found ? start + (static_cast<const T*>(found) - part.data()) : -1;
        } else {
            return answer(find_first<T>(part, [x = *wanted](T each) { return each == x; }));
        }
    });
}

ThrowOr<> find_from(Agent& agent, Value this_value, Arguments arguments, bool includes, Gc gc) {
    const auto length = static_cast<std::int64_t>(TRY(ValidateTypedArray(agent, this_value)).length());
    const auto answer = [&](std::int64_t place) { return includes ? boolean(place >= 0) : Value::integer(place); };
    // An empty array answers before the start is converted, so the valueOf of that argument isn't
    // called.
    if (length == 0) return answer(-1);
    const Scoped array(agent, Object(this_value));
    const std::int64_t start = TRY(relative_index(agent, arguments[1], length, gc));
    const Value wanted = arguments[0];
    if (includes && wanted.is_undefined()) {  // vanished elements read as undefined
        // If the conversion shrank the array from 8 to 5, places 5 to 7 read as undefined. A start
        // of 6 gives max(6, 5) = 6 < 8, so undefined is found. Without a shrink `now` is at least
        // `length`, and the answer is false.
        const auto now = static_cast<std::int64_t>(view(agent, *array).length());
        return boolean(std::max(start, now) < length);
    }
    return answer(search(agent, *array, wanted, start, length, includes));
}

template <class T>
void add_number(std::string& text, T x) {
    if constexpr (std::floating_point<T>) {
        text += quillmere::NumberText::of(static_cast<double>(x));
    } else if constexpr (std::same_as<T, std::uint64_t>) {
        // Unsigned 64-bit values have their own branch because those from 2^63 on would turn
        // negative in the cast below.
        text += std::to_string(x);
    } else {
        text += quillmere::NumberText::of(static_cast<std::int64_t>(x));
    }
}

}

namespace typed_array_builtins {

/// 23.2.3.1 %TypedArray%.prototype.at ( index )
ThrowOr<> at(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const auto length = static_cast<double>(TRY(ValidateTypedArray(agent, this_value)).length());
    const Scoped array(agent, Object(this_value));
    const double relative = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    const double k = relative >= 0 ? relative : length + relative;
    if (k < 0 || k >= length) return undefined;
    const Value element = typed_element(agent, *array, static_cast<std::int64_t>(k));
    // The index was checked against the first length, but the element may have vanished during the
    // conversion and then reads as undefined.
    return element ? element : undefined;
}

/// 23.2.3.16 %TypedArray%.prototype.includes ( searchElement [ , fromIndex ] )
ThrowOr<> includes(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return find_from(agent, this_value, arguments, true, gc);
}

/// 23.2.3.17 %TypedArray%.prototype.indexOf ( searchElement [ , fromIndex ] )
ThrowOr<> index_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return find_from(agent, this_value, arguments, false, gc);
}

/// 23.2.3.20 %TypedArray%.prototype.lastIndexOf ( searchElement [ , fromIndex ] )
ThrowOr<> last_index_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const auto length = static_cast<double>(TRY(ValidateTypedArray(agent, this_value)).length());
    if (length == 0) return Value::integer(-1);
    const Scoped array(agent, Object(this_value));
    // The number of arguments matters here: an explicit undefined converts to 0 and searches only
    // the first element, while a missing one starts at the last.
    const double from = arguments.size() > 1 ? TRY(ToIntegerOrInfinity(agent, arguments[1], gc)) : length - 1;
    // With length 5, -2 gives 3, so four elements are searched. -9 is raised from -4 to -1, which
    // makes the count below 0.
    const double start = from >= 0 ? std::min(from, length - 1) : std::max(length + from, -1.0);
    const View elements = view(agent, *array);
    const auto count = std::min(std::uint64_t(start + 1), elements.length());
    return with_run(elements, [&]<class T>(auto run) -> Value {
        const std::optional<T> wanted = exactly<T>(agent, arguments[0]);
        std::int64_t place = wanted ? static_cast<std::int64_t>(count) - 1 : -1;
        while (place >= 0 && T(run[std::size_t(place)]) != *wanted) --place;
        return Value::integer(place);
    });
}

/// 23.2.3.18 %TypedArray%.prototype.join ( separator )
ThrowOr<> join(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::uint64_t length = TRY(ValidateTypedArray(agent, this_value)).length();
    const Scoped array(agent, Object(this_value));
    // The separator is converted even for an empty array, because script can observe the call.
    const String separator = arguments[0].is_undefined() ? String(",") : TRY(ToString(agent, arguments[0], gc));
    if (length == 0) return String();
    const std::string_view between = text_of(agent, separator);
    // Dividing the limit avoids an overflow in the product of count and separator size. `length -
    // 1` can't wrap, as the empty array has returned already.
    if (!between.empty() && length - 1 > max_string_bytes / between.size()) return agent.throw_allocation_exception();
    const View elements = view(agent, *array);
    const std::uint64_t present = std::min(length, elements.length());  // the others have vanished, and are empty
    TextBuilder result;
    result.reserve(present * 3 + (length - 1) * between.size());
    std::string& text = result.text();
    with_run(elements, [&]<class T>(auto run) {
        // Runs to the first length, not the present one, as vanished elements still get
        // separators: 1 and 2 left out of four give "1,2,,".
        for (std::uint64_t k = 0; k < length && !result.too_long(); ++k) {
            if (k > 0) text += between;
            if (k < present) add_number(text, T(run[k]));
        }
    });
    return result.finish(agent);
}

/// 23.2.3.31 %TypedArray%.prototype.toLocaleString ( )
ThrowOr<> to_locale_string(Agent& agent, Value this_value, Arguments, Gc gc) {
    const std::uint64_t length = TRY(ValidateTypedArray(agent, this_value)).length();
    const Scoped array(agent, Object(this_value));
    TextBuilder result;
    for (std::uint64_t k = 0; k < length && !result.too_long(); ++k) {
        if (k > 0) result.add(", ");
        // Fetched anew on each turn, because the toLocaleString call of an earlier element can run
        // script that shrinks the array.
        const Value element = typed_element(agent, *array, static_cast<std::int64_t>(k));
        if (!element) continue;
        const Value localised = TRY(Invoke(agent, element, "toLocaleString", {}, gc));
        const String text = TRY(ToString(agent, localised, gc));
        result.add(text_of(agent, text));
    }
    return result.finish(agent);
}

}

}
