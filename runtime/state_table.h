#pragma once

#include <atomic>
#include <memory>
#include <vector>

namespace quillmere {

class HostData;

/// What the extensions of a runtime keep: one object for each type. Ops reach them through storage<State>(agent).
class StateTable {
public:
    explicit StateTable(HostData& host) : host_(host) {}

    /// Makes the state when it is first asked for, of the runtime if it has a constructor for that.
    template <class State>
    State& get() {
        static const std::size_t number = next_number();
        if (states_.size() <= number) states_.resize(number + 1);
        if (!states_[number]) [[unlikely]] {  // its constructor may ask for other states
            if constexpr (std::is_constructible_v<State, HostData&>) {
                states_[number] = std::make_shared<State>(host_);
            } else {
                states_[number] = std::make_shared<State>();
            }
        }
        return *static_cast<State*>(states_[number].get());
    }
    void clear() { states_.clear(); }

private:
    static std::size_t next_number() {
        static std::atomic<std::size_t> count = 0;
        return count++;
    }

    HostData& host_;
    std::vector<std::shared_ptr<void>> states_;
};

}
