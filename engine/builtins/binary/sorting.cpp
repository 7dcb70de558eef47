// %TypedArray%.prototype.sort and toSorted. With a comparison function a private copy is sorted, since script may
// change or take away the elements meanwhile.

#include "engine/builtins/binary/binary.h"
#include "support/stable_sort.h"

namespace quor {

namespace {

/// Ascending, -0 before +0, NaNs last.
template <class T>
void sort_numbers(std::span<T> run) {
    if constexpr (std::floating_point<T>) {
        using Bits = std::conditional_t<sizeof(T) == 4, std::int32_t, std::int64_t>;
        // NaNs go to the back first, as their bit patterns would otherwise be ordered by the key
        // like numbers.
        const auto numbers_end = std::stable_partition(run.begin(), run.end(), [](T x) { return x == x; });
        // Positive floats already order like their bits read as signed integers; negative ones
        // order backwards, so all their bits but the sign are flipped. For 32 bits, -0 is
        // 0x80000000 and becomes -1, just below the 0 of +0.
        const auto key = [](T x) {
            const auto bits = std::bit_cast<Bits>(x);
            return bits ^ (bits >> (sizeof(T) * 8 - 1) & std::numeric_limits<Bits>::max());
        };
        std::sort(run.begin(), numbers_end, [&](T a, T b) { return key(a) < key(b); });
    } else if constexpr (sizeof(T) == 1) {
        // Bytes have just 256 values, so counting them and writing them out in order replaces
        // comparisons.
        std::array<std::size_t, 256> counts{};
        constexpr std::uint8_t first = std::is_signed_v<T> ? 0x80 : 0;  // the least one
        for (const T x : run) ++counts[static_cast<std::uint8_t>(x)];
        auto place = run.begin();
        for (unsigned i = 0; i < 256; ++i) {
            // For signed bytes the walk starts at 0x80, which is -128, wraps to 0 at `i` = 128 and
            // ends at 0x7F, which is 127.
            const auto byte = static_cast<std::uint8_t>(first + i);
            place = std::fill_n(place, counts[byte], std::bit_cast<T>(byte));
        }
    } else {
        std::sort(run.begin(), run.end());
    }
}

template <class T>
ThrowOr<void> sort_by_script(Agent& agent, std::span<T> run, Value comparator, Gc gc) {
    const Scoped function(agent, comparator);
    // After an exception `is_less` keeps answering false without calling script again, so that the
    // sort can run to its end. The exception is passed on afterwards.
    bool threw = false;
    const auto compare = [&](T a, T b) -> ThrowOr<bool> {
        const Value left = element_value<T>(agent, a), right = element_value<T>(agent, b);
        const Value answer = TRY(Call(agent, *function, undefined, {left, right}, gc));
        if (answer.is_integer()) return answer.as_integer() < 0;
        // A NaN answer compares as not less, the same as 0.
        return TRY(ToNumber(agent, answer, gc)) < 0;
    };
    const auto is_less = [&](T a, T b) {
        if (threw) return false;
        ThrowOr<bool> less = compare(a, b);
        threw = less.threw();
        return !threw && less.take();
    };
    if (!quillmere::stable_sort(run, is_less)) return agent.throw_allocation_exception();
    if (threw) return Threw{};
    return {};
}

/// Sorts the first `length` elements. Nothing is written when the comparison throws.
ThrowOr<void> sort_array(Agent& agent, const Scoped<Object>& array, std::uint64_t length, Value comparator, Gc gc) {
    const View elements = view(agent, *array);
    return with_element(elements.type, [&]<class T>() -> ThrowOr<void> {
        // `length` must not exceed the view, which holds as both callers have just read it.
        // Without a comparator no script runs, so unshared memory is sorted in place. Shared
        // memory can change under the sort through other threads, so it takes the detour through a
        // copy.
        if (comparator.is_undefined() && !elements.shared) {
            sort_numbers(std::span(reinterpret_cast<T*>(elements.data), length));
            return {};
        }
        const BlockPointer aside = BlockPointer::allocate(0, length * sizeof(T), false);
        if (!aside) return agent.throw_allocation_exception();
        const View copy{aside.get()->data(), length * sizeof(T), elements.type, false, true};
        copy_elements(copy, elements, length);
        const std::span run(reinterpret_cast<T*>(copy.data), length);
        if (comparator.is_undefined()) {
            sort_numbers(run);
        } else {
            TRY(sort_by_script(agent, run, comparator, gc));
        }
        // The comparator may have shrunk the array. If 5 of 8 elements are left, the first 5 of
        // the sorted copy are written back.
        const View now = view(agent, *array);
        copy_elements(now, copy, std::min(length, now.length()));
        return {};
    });
}

ThrowOr<void> check_comparator(Agent& agent, Value comparator) {
    if (comparator.is_undefined() || is_callable(agent, comparator)) return {};
    return agent.throw_type_error("The comparison function must be either a function or undefined");
}

}

namespace typed_array_builtins {

/// 23.2.3.29 %TypedArray%.prototype.sort ( comparator )
ThrowOr<> sort(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    // The comparator is checked before the array, so a wrong comparator is reported first.
    TRY(check_comparator(agent, arguments[0]));
    const std::uint64_t length = TRY(ValidateTypedArray(agent, this_value)).length();
    const Scoped array(agent, Object(this_value));
    TRY(sort_array(agent, array, length, arguments[0], gc));
    return *array;
}

/// 23.2.3.33 %TypedArray%.prototype.toSorted ( comparator )
ThrowOr<> to_sorted(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(check_comparator(agent, arguments[0]));
    const View elements = TRY(ValidateTypedArray(agent, this_value));
    const Scoped made(agent, TRY(create_typed_array(agent, elements.type, elements.length())));
    copy_elements(view(agent, *made), elements, elements.length());
    // The comparator is handed only element values, so script can't reach the new array while it
    // is being sorted.
    TRY(sort_array(agent, made, elements.length(), arguments[0], gc));
    return *made;
}

}

}
