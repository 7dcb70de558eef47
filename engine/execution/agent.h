#pragma once

#include <array>

#include "engine/heap/heap.h"
#include "engine/heap/scoped.h"
#include "engine/values/property_key.h"
#include "engine/values/throw_or.h"

namespace quor {

struct Frame;
class HostHooks;
struct RegExpMemory;

enum class ErrorType : std::uint8_t {
    Error,
    AggregateError,
    EvalError,
    RangeError,
    ReferenceError,
    SyntaxError,
    TypeError,
    URIError,
};

/// One thread of script: a heap, the value stack, the running frames. Nothing of it is used on another thread.
class Agent {
public:
    explicit Agent(HostHooks& host);
    ~Agent();
    Agent(const Agent&) = delete;

    Heap heap;
    HostHooks& host;

    /// The value of a throw that is on its way. A root, since the collector may run meanwhile (IteratorClose).
    Value thrown;
    /// The last throw, for reports: its value, and where it was.
    Value last_thrown;
    SourcePlace thrown_place;

    // --- Frames and the value stack. Both lie in ranges reserved once and never move.
    static constexpr std::uint32_t max_frames = 3501;
    Frame* frame;  // the running one; frames[0] is the bottom, which runs nothing
    Frame* frames;
    const Frame* last_frame;
    Value* stack;
    Value* stack_end;
    /// Raised in steps up to stack_end; from here on the stack is all zero.
    Value* stack_limit;
    /// The first free value behind a builtin's arguments, see top_of_stack().
    Value* stack_top;

    // --- Lookup caches, see engine/objects/inline_cache.h
    struct CachedLookup {
        std::uint32_t shape = 0, epoch = 0;
        PropertyKey key;
        std::uint32_t slot = 0;
        Object holder;  // word 0: absent
    };
    std::array<CachedLookup, 1024> lookup_cache;
    /// Moves on when an object that is a prototype changes: what is remembered about prototypes counts only while it
    /// stays.
    std::uint32_t prototype_epoch = 1;

    const std::unique_ptr<RegExpMemory> regexps;

    /// Objects that a WeakRef answered in this job: kept alive until its end.
    std::vector<Value> kept_alive;
    std::vector<Index<RealmRecord>> realms;
    std::uint32_t async_modules = 0;                 // how many have begun to evaluate asynchronously
    std::shared_ptr<struct AsyncWaits> async_waits;  // see waiting.cpp; null: there has been none

    // --- Errors
    Threw throw_error(ErrorType type, std::string_view message);
    Threw throw_error(std::string_view message) { return throw_error(ErrorType::Error, message); }
    Threw throw_type_error(std::string_view message) { return throw_error(ErrorType::TypeError, message); }
    Threw throw_range_error(std::string_view message) { return throw_error(ErrorType::RangeError, message); }
    Threw throw_value(Value value);
    /// The RangeError for a request of more memory than there is.
    Threw throw_allocation_exception();
    /// The same after a std::bad_alloc: there is room for the error, and a collection comes next.
    Threw throw_out_of_memory();
    bool has_lacked_memory = false;  // ever; requests that no machine could meet don't count
    /// What `work` answers, or that error: for those who have to tidy up behind a throw.
    auto or_out_of_memory(auto&& work) -> decltype(work()) {
        try {
            return work();
        } catch (const std::bad_alloc&) { return throw_out_of_memory(); }
    }

    /// RangeError "Maximum call stack size exceeded" when the native stack runs low. At every native recursion.
    ThrowOr<void> check_stack() {
        if (__builtin_frame_address(0) < native_stack_limit) [[unlikely]]
            return throw_stack_overflow();
        return {};
    }
    Threw throw_stack_overflow();
    const void* native_stack_limit;

    /// The realm of the running function.
    RealmRecord& realm() const;
    /// The running function; word 0 at the bottom.
    Object running_function() const;

    /// Where the running script stands, for errors and reports; if asked, outside of all derived constructors.
    SourcePlace place(bool outside_constructors = false) const;
    /// Shows the error that is on its way at a place of its own.
    void blame(SourcePlace place);

    /// Runs `work(gc)` as the outermost script of a realm: the runtime's way into the engine.
    decltype(auto) run_in_realm(Index<RealmRecord> realm, auto&& work) {
        const EnterRealm entered(*this, realm);
        return work(Gc());
    }

    /// Collect before every instruction and move all records: finds missing roots.
    bool stress = false;
    std::uint32_t steps = 0;  // counted in stress mode
    /// Set while all that runs is shown on standard error, see engine/bytecode/trace.h.
    std::unique_ptr<struct Trace> trace;
    /// Marks, sweeps, and moves what is worth moving. Only between two instructions, or on the REPL's command.
    void collect() noexcept;
    /// Calls `visitor` with every root.
    void for_each_root(HandleVisitor& visitor);

private:
    friend class Root;
    template <class T>
    friend class Global;

    struct EnterRealm {
        EnterRealm(Agent& agent, Index<RealmRecord> realm);
        ~EnterRealm();
        Agent& agent;
    };

    Root* roots_ = nullptr;
    std::vector<Value> globals_;  // word 0: free
    std::vector<std::uint32_t> free_globals_;
    AddressRange stack_range_, frame_range_;
};

inline Root::Root(Agent& agent, Visit visit) : agent_(agent), previous_(agent.roots_), visit_(visit) {
    agent.roots_ = this;
}
inline Root::~Root() {
    QUOR_DEBUG_CHECK(agent_.roots_ == this);
    agent_.roots_ = previous_;
}

template <class T>
void ScopedList<T>::own(std::size_t count) {
    if (count != owned_) agent().heap.own(static_cast<std::int64_t>((count - owned_) * sizeof(T)));
    owned_ = count;
}

template <class T>
Global<T>::Global(Agent& agent, T value) : agent_(&agent) {
    if (agent.free_globals_.empty()) {
        agent.globals_.emplace_back();
        agent.free_globals_.push_back(static_cast<std::uint32_t>(agent.globals_.size()) - 1);
    }
    place_ = agent.free_globals_.back();
    agent.free_globals_.pop_back();
    if constexpr (requires { value.word(); }) {
        agent.globals_[place_] = Value(value.word());
    } else {
        agent.globals_[place_] = Value(value);
    }
}
template <class T>
Global<T>::~Global() {
    if (!agent_) return;
    agent_->globals_[place_] = {};
    agent_->free_globals_.push_back(place_);
}
template <class T>
T Global<T>::operator*() const {
    return T(Word(agent_->globals_[place_]));
}

/// Keeps the throw that is on its way while other script runs.
class KeepThrown {
public:
    explicit KeepThrown(Agent& agent)
        : agent_(agent), thrown_(agent, agent.thrown), place_(agent, agent.thrown_place) {}
    ~KeepThrown() { agent_.thrown = agent_.last_thrown = *thrown_, agent_.thrown_place = *place_; }

private:
    Agent& agent_;
    Scoped<Value> thrown_;
    Scoped<SourcePlace> place_;
};

}
