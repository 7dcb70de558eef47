#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "support/check.h"

namespace quillmere {

/// What the extensions of a runtime keep: one object for each type. Ops reach them through storage<State>(agent).
class StateTable {
public:
    /// Makes the state unless it is there already: a further realm shares it.
    template <class State>
    void make(auto&&... arguments) {
        auto& place = place_of<State>();
        if (!place) place = std::make_shared<State>(std::forward<decltype(arguments)>(arguments)...);
    }
    template <class State>
    State& get() {
        QUOR_CHECK(place_of<State>());
        return *static_cast<State*>(place_of<State>().get());
    }
    void clear() { states_.clear(); }

private:
    template <class State>
    std::shared_ptr<void>& place_of() {
        static const std::size_t number = next_number();
        if (states_.size() <= number) states_.resize(number + 1);
        return states_[number];
    }
    static std::size_t next_number() {
        static std::atomic<std::size_t> count = 0;
        return count++;
    }

    std::vector<std::shared_ptr<void>> states_;
};

}
