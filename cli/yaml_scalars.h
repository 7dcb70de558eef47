#pragma once

// What the plain scalars of YAML stand for.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quillmere::yaml {

bool is_null_word(std::string_view text);
bool is_true_word(std::string_view text);
bool is_false_word(std::string_view text);
/// Digits that begin with a needless 0 are a text, never a number.
bool is_zero_run(std::string_view text);

struct Integer {
    unsigned __int128 magnitude;
    bool negative;

    bool fits_u64() const { return !negative && magnitude <= UINT64_MAX; }
    /// As messages name it.
    std::string phrase() const;
};
std::optional<Integer> parse_integer(std::string_view text);
std::optional<double> parse_float(std::string_view text);

}
