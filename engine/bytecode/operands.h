#pragma once

#include <array>

#include "engine/bytecode/code.h"

namespace quor {

/// What the fields of an instruction mean: see opcodes.def.
enum class Operand : std::uint8_t {
    None,
    Register,
    Into,
    Integer,
    Count,
    Flag,
    Key,
    // 32 bits in b and c
    Constant,
    Name,
    Closure,
    Target,
    Wide,
};
using Operands = std::array<Operand, 3>;

inline constexpr std::array<Operands, std::size_t(Op::Count)> operand_table = [] {
    using enum Operand;
    return std::array<Operands, std::size_t(Op::Count)>{{
#define OP(name, ...) Operands{__VA_ARGS__},
#include "engine/bytecode/opcodes.def"
    }};
}();
constexpr const Operands& operands_of(Op op) { return operand_table[std::size_t(op)]; }

/// Which field names the register that also gets the result: 0 to 2, or -1.
constexpr int into_field(Op op) {
    for (int field = 0; field < 3; ++field) {
        if (operands_of(op)[std::size_t(field)] == Operand::Into) return field;
    }
    return -1;
}

}
