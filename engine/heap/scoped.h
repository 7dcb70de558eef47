#pragma once

#include <concepts>
#include <span>
#include <vector>

#include "engine/heap/visitor.h"

namespace quor {

class Agent;

/// The permission to run script and to collect. Only the engine's entry points make one. A function that takes it as
/// its last parameter may do both; one without it can do neither.
class Gc {
    Gc() = default;
    friend class Agent;
};

/// A link in the agent's list of roots. Links are made and unmade in stack order.
class Root {
public:
    Root(const Root&) = delete;

protected:
    Agent& agent() const { return agent_; }
    using Visit = void (*)(Root&, HandleVisitor&);
    inline Root(Agent& agent, Visit visit);
    inline ~Root();

private:
    friend class Agent;
    Agent& agent_;
    Root* previous_;
    Visit visit_;
};

/// Keeps a value current across calls that take `gc`. T is a word, an Index, or a struct with for_each_handle().
template <class T>
class Scoped : Root {
public:
    Scoped(Agent& agent, T value) : Root(agent, visit), value_(value) {}

    /// The value now. A reference on purpose: a copy among a call's arguments would be stale when the call reads it.
    const T& operator*() const { return value_; }
    const T* operator->() const { return &value_; }
    operator const T&() const { return value_; }
    T& edit() { return value_; }
    Scoped& operator=(T value) {
        value_ = value;
        return *this;
    }

private:
    static void visit(Root& root, HandleVisitor& visitor) {
        T& value = static_cast<Scoped&>(root).value_;
        if constexpr (requires { visitor(value); }) {
            visitor(value);
        } else {
            value.for_each_handle(visitor);
        }
    }
    mutable T value_;  // the collector rewrites it, also in a const Scoped
};

/// A growing list of values that the collector walks.
template <class T = Value>
class ScopedList : Root {
public:
    explicit ScopedList(Agent& agent) : Root(agent, visit) {}
    ScopedList(Agent& agent, std::vector<T> items) : Root(agent, visit), items_(std::move(items)) {}
    ~ScopedList() { own(0); }

    std::size_t size() const { return items_.size(); }
    const T& operator[](std::size_t index) const { return items_[index]; }
    T& edit(std::size_t index) { return items_[index]; }
    void push_back(T item) {
        items_.push_back(item);
        if (items_.capacity() > owned_) [[unlikely]]
            own(items_.capacity());
    }
    void pop_back() { items_.pop_back(); }
    void reserve(std::size_t count) { items_.reserve(count); }
    void clear() { items_.clear(); }
    /// Good until the next call that takes `gc`.
    std::span<const T> span() const { return items_; }
    std::vector<T>& items() { return items_; }

private:
    static void visit(Root& root, HandleVisitor& visitor) {
        for (T& item : static_cast<ScopedList&>(root).items_) {
            if constexpr (requires { visitor(item); }) {
                visitor(item);
            } else {
                item.for_each_handle(visitor);
            }
        }
    }
    /// Tells the heap how many items there is memory for.
    inline void own(std::size_t count);

    mutable std::vector<T> items_;
    std::size_t owned_ = 0;
};

/// A root that outlives C++ scopes: it may be moved, and is released on the engine's thread.
template <class T = Value>
class Global {
public:
    Global() = default;
    inline Global(Agent& agent, T value);
    Global(Global&& other) noexcept : agent_(std::exchange(other.agent_, nullptr)), place_(other.place_) {}
    Global& operator=(Global&& other) noexcept {
        std::swap(agent_, other.agent_);
        std::swap(place_, other.place_);
        return *this;
    }
    inline ~Global();

    inline T operator*() const;

private:
    Agent* agent_ = nullptr;
    std::uint32_t place_ = 0;
};

/// The arguments of a native function: a window on the value stack, always current. Missing ones read as undefined.
class Arguments {
public:
    constexpr Arguments() = default;
    constexpr Arguments(Value* values, std::uint32_t count) : values_(values), count_(count) {}

    constexpr std::uint32_t size() const { return count_; }
    constexpr Value operator[](std::uint32_t index) const { return index < count_ ? values_[index] : undefined; }
    constexpr Arguments from(std::uint32_t first) const {
        return first < count_ ? Arguments(values_ + first, count_ - first) : Arguments();
    }
    constexpr std::span<const Value> span() const { return {values_, count_}; }

private:
    Value* values_ = nullptr;
    std::uint32_t count_ = 0;
};

}
