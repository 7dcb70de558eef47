#include "engine/bytecode/verifier.h"

#include <algorithm>

#include "engine/bytecode/operands.h"

namespace quor {

std::string verify(const Code& code) {
    const auto size = static_cast<std::uint32_t>(code.instructions.size());
    std::vector<bool> starts(size + 1);
    for (std::uint32_t at = 0; at < size; at += 1 + site_units(Op(code.instructions[at].opcode))) starts[at] = true;
    starts[size] = true;

    const auto fault = [&](std::uint32_t at, const char* what) {
        return "instruction " + std::to_string(at) + ": " + what;
    };
    for (std::uint32_t at = 0; at < size; ++at) {
        if (!starts[at]) continue;
        const Instruction& instruction = code.instructions[at];
        const Op op = Op(instruction.opcode);
        const std::uint16_t fields[] = {instruction.a, instruction.b, instruction.c};
        for (int field = 0; field < 3; ++field) {
            switch (operands_of(op)[std::size_t(field)]) {
                case Operand::Register:
                case Operand::Into:
                    if (fields[field] >= code.registers) return fault(at, "no such register");
                    break;
                case Operand::Key:
                    if (fields[field] >= code.constants.size()) return fault(at, "no such key");
                    break;
                case Operand::Constant:
                case Operand::Name:
                    if (instruction.wide() >= code.constants.size()) return fault(at, "no such constant");
                    break;
                case Operand::Closure:
                    if (instruction.wide() >= code.closures.size()) return fault(at, "no such closure");
                    break;
                case Operand::Target:
                    if (const std::int64_t target = std::int64_t{at} + 1 + instruction.distance();
                        target < 0 || target >= size || !starts[std::size_t(target)])
                        return fault(at, "no such target");
                    break;
                case Operand::Integer:
                    if (field == 2) {
                        const std::int64_t target = std::int64_t{at} + 1 + static_cast<std::int16_t>(fields[2]);
                        if (target < 0 || target >= size || !starts[std::size_t(target)])
                            return fault(at, "no such target");
                    }
                    break;
                default: break;
            }
        }
    }
    for (const Handler& handler : code.handlers) {
        if (handler.start >= handler.end || handler.end > size || !starts[handler.start] || !starts[handler.end] ||
            handler.target >= size || !starts[handler.target]) {
            return "a handler from " + std::to_string(handler.start) + " to " + std::to_string(handler.end);
        }
    }
    const auto bad_site = [&](std::uint32_t at) { return at >= size || !starts[at]; };
    if (std::ranges::any_of(code.sites, bad_site)) return "a site without its instruction";
    return "";
}

}
