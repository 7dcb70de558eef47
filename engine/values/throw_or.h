#pragma once

#include <concepts>
#include <optional>

#include "engine/values/value.h"

namespace quor {

/// Answered in place of a result when a script error is on its way: the thrown value waits in `agent.thrown`, a root.
struct Threw {};

/// A result of type T, or Threw.
template <class T = Value>
class [[nodiscard]] ThrowOr {
public:
    ThrowOr(T value) : value_(std::move(value)) {}
    template <class U>
    requires(std::convertible_to<U, T> && !std::same_as<std::remove_cvref_t<U>, Threw> &&
             !std::same_as<std::remove_cvref_t<U>, ThrowOr>) ThrowOr(U&& value)
        : value_(T(std::forward<U>(value))) {}
    ThrowOr(Threw) {}

    bool threw() const { return !value_; }
    T take() { return std::move(*value_); }

private:
    std::optional<T> value_;
};

/// Words are answered in one register: word 0 means "threw". So a result is never a hole.
template <std::derived_from<Word> T>
class [[nodiscard]] ThrowOr<T> {
public:
    constexpr ThrowOr(T value) : value_(value) { QUOR_DEBUG_CHECK(bool(value)); }
    template <std::derived_from<T> U>
    requires(!std::same_as<U, T>) constexpr ThrowOr(U value) : value_(value) {}
    template <std::derived_from<T> U>
    requires(!std::same_as<U, T>) constexpr ThrowOr(ThrowOr<U> other) : value_(other.take()) {}
    constexpr ThrowOr(Threw) : value_(T(Word())) {}

    constexpr bool threw() const { return !value_; }
    constexpr T take() const { return value_; }

private:
    T value_;
};

template <>
class [[nodiscard]] ThrowOr<void> {
public:
    constexpr ThrowOr() = default;
    constexpr ThrowOr(Threw) : threw_(true) {}
    constexpr bool threw() const { return threw_; }
    constexpr void take() const {}

private:
    bool threw_ = false;
};

/// The result of an expression of type ThrowOr; returns Threw from the function around when it threw.
/// Not inside the braces of an aggregate: g++ 12 then skips the destructors of members already built.
#define TRY(...)                                                                                                    \
    __extension__({                                                                                                 \
        _Pragma("GCC diagnostic push") _Pragma("GCC diagnostic ignored \"-Wshadow\"") auto result_ = (__VA_ARGS__); \
        _Pragma("GCC diagnostic pop") if (result_.threw()) [[unlikely]] return ::quor::Threw{};                     \
        result_.take();                                                                                             \
    })

/// The result of an operation that cannot throw here: ECMA-262's "!".
#define MUST(...)                     \
    __extension__({                   \
        auto result_ = (__VA_ARGS__); \
        QUOR_CHECK(!result_.threw()); \
        result_.take();               \
    })

}
