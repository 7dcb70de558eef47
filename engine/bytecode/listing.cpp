#include "engine/bytecode/operands.h"
#include "engine/values/bigint.h"
#include "engine/values/number.h"
#include "engine/values/string.h"
#include "support/number_text.h"

namespace quor {

namespace {

constexpr const char* op_names[] = {
#define OP(name, ...) #name,
#include "engine/bytecode/opcodes.def"
};

}

std::string constant_text(const Agent& agent, Value value) {
    if (!value) return "none";
    if (value.is_string()) {
        const String string(value);
        return '"' + std::string(text_of(agent, string)) + '"';
    }
    if (value.is_number()) return quillmere::NumberText::of(number_of(agent.heap, value)).string();
    if (value.is_bigint()) return bigint::to_text(agent, value) + "n";
    if (value.is_undefined()) return "undefined";
    if (value.is_null()) return "null";
    if (value.is_boolean()) return value.as_boolean() ? "true" : "false";
    return (value.tag() == Tag::Shape ? "shape " : "record ") + std::to_string(value.index());
}

namespace {

std::string arguments(const Agent& agent, const Code& code, std::uint32_t at) {
    const Instruction& instruction = code.instructions[at];
    const std::uint16_t fields[] = {instruction.a, instruction.b, instruction.c};
    const Operands& operands = operands_of(Op(instruction.opcode));
    const bool jumps = operands[2] == Operand::Integer;
    std::string text;
    const auto add = [&](const std::string& part) { text += (text.empty() ? "" : ", ") + part; };
    for (int field = 0; field < 3; ++field) {
        switch (operands[std::size_t(field)]) {
            case Operand::None: break;
            case Operand::Register: add("r" + std::to_string(fields[field])); break;
            case Operand::Into: add("-> r" + std::to_string(fields[field])); break;
            case Operand::Integer: {
                const auto number = static_cast<std::int16_t>(fields[field]);
                add(jumps && field == 2 ? "to " + std::to_string(std::int64_t{at} + 1 + number)
                                        : std::to_string(number));
                break;
            }
            case Operand::Count:
            case Operand::Flag: add(std::to_string(fields[field])); break;
            case Operand::Key: add(constant_text(agent, code.constants[fields[field]])); break;
            case Operand::Constant:
            case Operand::Name: add(constant_text(agent, code.constants[instruction.wide()])); break;
            case Operand::Closure: {
                const Value name = agent.heap[code.closures[instruction.wide()]].name;
                add("function " + (name ? constant_text(agent, name) : "anonymous"));
                break;
            }
            case Operand::Target: add("to " + std::to_string(std::int64_t{at} + 1 + instruction.distance())); break;
            case Operand::Wide: add(std::to_string(static_cast<std::int32_t>(instruction.wide()))); break;
        }
    }
    return text;
}

}

const char* name_of(Op op) { return op_names[std::size_t(op)]; }

std::string listing(const Agent& agent, const Code& code) {
    std::string text = "\n=== Executing Executable ===\nConstants: [";
    for (std::size_t i = 0; i < code.constants.size(); ++i) {
        text += (i ? ", " : "") + constant_text(agent, code.constants[i]);
    }
    text += "]\n\nInstructions:\n";
    for (std::uint32_t at = 0; at < code.instructions.size();) {
        const Op op = Op(code.instructions[at].opcode);
        const std::string fields = arguments(agent, code, at);
        text += "  " + std::to_string(at) + ": " + name_of(op) + (fields.empty() ? "" : "(" + fields + ")") + "\n";
        at += 1 + site_units(op);
    }
    for (const Handler& handler : code.handlers) {
        text += "  errors from " + std::to_string(handler.start) + " to " + std::to_string(handler.end) +
                ": go on at " + std::to_string(handler.target) + "\n";
    }
    return text + "\n";
}

}
