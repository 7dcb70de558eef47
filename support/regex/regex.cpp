#include "support/regex/regex.h"

#include <pthread.h>

#include <algorithm>
#include <exception>

#include "support/check.h"
#include "support/regex/code.h"
#include "support/regex/parser.h"

namespace quillmere::regex {

namespace {

/// Parser and generator recurse, up to a limit that needs some megabytes, and the caller's stack may be nearly full. So
/// a pattern that could nest deeply gets a thread.
void with_enough_stack(std::string_view pattern, auto work) {
    const auto openings = std::ranges::count_if(pattern, [](char c) { return c == '(' || c == '['; });
    if (openings <= 50 && pattern.size() <= 10'000) return work();
    pthread_attr_t attributes;
    pthread_t thread;
    QUOR_CHECK(pthread_attr_init(&attributes) == 0);
    QUOR_CHECK(pthread_attr_setstacksize(&attributes, 64 << 20) == 0);
    std::exception_ptr failure;  // there may be too little memory for the pattern
    auto run = [&] {
        try {
            work();
        } catch (...) { failure = std::current_exception(); }
    };
    const auto start = [](void* argument) -> void* { return (*static_cast<decltype(run)*>(argument))(), nullptr; };
    if (pthread_create(&thread, &attributes, start, &run) == 0)
        pthread_join(thread, nullptr);
    else
        run();
    pthread_attr_destroy(&attributes);
    if (failure) std::rethrow_exception(failure);
}

}

std::optional<Flags> parse_flags(std::string_view letters) {
    constexpr std::string_view known = "gimsuydv";  // in the order of the bits
    Flags flags = 0;
    for (const char letter : letters) {
        const std::size_t bit = known.find(letter);
        if (bit == known.npos || flags >> bit & 1) return std::nullopt;
        flags |= 1 << bit;
    }
    if (flags & unicode && flags & unicode_sets) return std::nullopt;
    return flags;
}

std::optional<Error> check(std::string_view pattern, Flags flags) {
    std::optional<Error> error;
    with_enough_stack(pattern, [&] {
        auto tree = Parser(pattern, flags, false).parse();
        if (!tree) error = std::move(tree.error());
    });
    return error;
}

std::expected<Program, Error> compile(std::string_view pattern, Flags flags) {
    std::expected<Program, Error> result;
    with_enough_stack(pattern, [&] {
        auto tree = Parser(pattern, flags, true).parse();
        if (!tree) {
            result = std::unexpected(std::move(tree.error()));
        } else if (!(result->code_ = generate(std::move(*tree), flags))) {
            result = std::unexpected(Error{"Regular expression too large", 0});
        }
    });
    return result;
}

std::size_t Program::capture_count() const { return code_->captures; }

const std::vector<GroupName>& Program::names() const { return code_->names; }

/// What only makes matching faster doesn't count.
std::size_t Program::size_in_bytes() const {
    std::size_t size = code_->instructions.size() * sizeof(Instruction) + code_->masks.size() * 8;
    for (const auto& ranges : code_->sets) size += sizeof(ranges) + ranges.size() * sizeof(Range);
    return size;
}

}
