#pragma once

#include <expected>
#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "runtime/op.h"

namespace quillmere {

class HostData;

/// The promise of an op that ends later, by a number that other threads may keep.
using OpId = std::uint32_t;
/// What such an op comes to: a value for its promise, or the text that rejects it.
template <class T = std::monostate>
using Outcome = std::expected<T, std::string>;

/// The ops of a runtime that end later; async_op.h begins most of them. They keep the program alive meanwhile.
class PendingOps {
public:
    explicit PendingOps(HostData& host) : host_(host) {}

    /// A new promise. `start` is given its number and sees to it that end() settles it, unless it throws.
    Value begin(auto&& start) {
        const OpId op = add();
        try {
            start(op);
        } catch (const std::bad_alloc&) {
            remove(op);
            throw;
        }
        return promises_[op];
    }
    /// Settles the promise, in a turn of its own. On the engine's thread only.
    template <class T>
    void end(OpId op, Outcome<T> outcome) {
        settle(op, [&](Agent& agent) -> ThrowOr<> {
            if (!outcome) return agent.throw_value(quor::make_string_from_utf8(agent, outcome.error()));
            if constexpr (std::is_same_v<T, std::monostate>) {
                return quor::undefined;
            } else {
                return to_value(agent, *std::move(outcome));
            }
        });
    }

    void for_each_handle(auto& visitor) {
        for (Value& promise : promises_) visitor(promise);
    }

private:
    OpId add();
    void remove(OpId op);
    void settle(OpId op, const std::function<ThrowOr<>(Agent&)>& outcome);

    HostData& host_;
    std::vector<Value> promises_;  // word 0: free
    std::vector<OpId> free_;
};

}
