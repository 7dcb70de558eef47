#pragma once

// The elements of typed arrays: their C++ types, and how one becomes another.

#include <algorithm>
#include <atomic>
#include <concepts>

#include "engine/values/number.h"

namespace quor {

/// An element of a Uint8ClampedArray: a byte that numbers are clamped to.
struct Clamped {
    std::uint8_t value;
    constexpr operator std::uint8_t() const { return value; }
};

enum class Element : std::uint8_t {
#define ELEMENT(Name, type) Name,
#include "engine/values/elements.def"
};

constexpr Element element_of(Value typed_array) {
    return static_cast<Element>(std::uint8_t(typed_array.tag()) - std::uint8_t(Tag::Int8Array));
}
constexpr Tag array_tag(Element element) {
    return static_cast<Tag>(std::uint8_t(Tag::Int8Array) + std::uint8_t(element));
}

template <class T>
constexpr bool is_bigint = std::same_as<T, std::int64_t> || std::same_as<T, std::uint64_t>;

/// Calls `visit` with the C++ type of `element`: with_element(element, [&]<class T>() { ... }).
decltype(auto) with_element(Element element, auto&& visit) {
    // clang-format off
    switch (element) {
#define ELEMENT(Name, type) \
    case Element::Name: return visit.template operator()<type>();
#include "engine/values/elements.def"
    }
    // clang-format on
    __builtin_unreachable();
}

/// Bytes of an element.
constexpr std::uint32_t size_of(Element element) {
    constexpr std::uint8_t sizes[] = {
#define ELEMENT(Name, type) sizeof(type),
#include "engine/values/elements.def"
    };
    return sizes[std::size_t(element)];
}
constexpr bool holds_bigints(Element element) { return element == Element::BigInt64 || element == Element::BigUint64; }

/// What a number becomes as an element of type D.
template <class D, class S>
D convert(S x) {
    if constexpr (std::same_as<D, S>) {
        return x;
    } else if constexpr (std::same_as<D, Clamped> && std::floating_point<S>) {
        return {static_cast<std::uint8_t>(x > 0 ? x < 255 ? std::lrint(x) : 255 : 0)};  // halves to even, NaN to 0
    } else if constexpr (std::same_as<D, Clamped>) {
        return {static_cast<std::uint8_t>(std::clamp<std::int64_t>(x, 0, 255))};
    } else if constexpr (std::floating_point<S> && std::integral<D>) {
        return static_cast<D>(wrap(x));
    } else {
        return static_cast<D>(x);
    }
}

/// An element that other threads may touch: each use is one relaxed access of its width.
template <class T>
class Racy {
public:
    Racy(const Racy& other) : value_(T(other)) {}
    operator T() const { return std::atomic_ref(value_).load(std::memory_order_relaxed); }
    Racy& operator=(T x) {
        std::atomic_ref(value_).store(x, std::memory_order_relaxed);
        return *this;
    }
    Racy& operator=(const Racy& other) { return *this = T(other); }

private:
    alignas(sizeof(T)) mutable T value_;
};

}
