#include "engine/bytecode/compiler/emitter.h"

#include <algorithm>
#include <limits>

namespace quor {

// --- Instructions

namespace {

/// site_units() of each instruction. The function itself is for those that are known when it is compiled.
constexpr auto sites_of = [] {
    std::array<std::uint8_t, std::size_t(Op::Count)> counts{};
    for (std::size_t op = 0; op < counts.size(); ++op) counts[op] = site_units(Op(op));
    return counts;
}();

}

void Emitter::emit(Op op, std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    last_ = position();
    into_nowhere_ = a == nowhere || b == nowhere || c == nowhere;
    if (into_nowhere_) {
        const Register scratch = next_;
        highest_ = std::max(highest_, scratch + 1);
        (a == nowhere ? a : b == nowhere ? b : c) = scratch;
    }
    code_.instructions.push_back({static_cast<std::uint16_t>(op), static_cast<std::uint16_t>(a),
                                  static_cast<std::uint16_t>(b), static_cast<std::uint16_t>(c)});
    if (const std::uint32_t sites = sites_of[std::size_t(op)]) {
        code_.sites.push_back(last_);
        code_.instructions.resize(code_.instructions.size() + sites);
    }
}

void Emitter::emit_wide(Op op, std::uint32_t a, std::uint32_t wide) { emit(op, a, wide & 0xFFFF, wide >> 16); }

void Emitter::add_jump(Label& target, std::uint32_t instruction) {
    if (target.position != Label::none) return patch(instruction, target.position);
    jumps_.push_back({instruction, target.jumps});
    target.jumps = static_cast<std::uint32_t>(jumps_.size() - 1);
}

void Emitter::jump(Op op, Label& target, std::uint32_t a) {
    before_fork();
    emit(op, a);
    add_jump(target, last_);
}

namespace {

/// The jump that is taken exactly when `op` is not.
Op opposite(Op op) {
    const auto swap = [&](Op first, Op second, int count) {
        const int distance = int(op) - int(first), other = int(op) - int(second);
        if (distance >= 0 && distance < count) return Op(int(second) + distance);
        if (other >= 0 && other < count) return Op(int(first) + other);
        return op;
    };
    for (const Op found :
         {swap(Op::JumpIfLess, Op::JumpIfNotLess, 4), swap(Op::JumpIfLessInteger, Op::JumpIfNotLessInteger, 4),
          swap(Op::JumpIfStrictlyEqual, Op::JumpIfNotStrictlyEqual, 1),
          swap(Op::JumpIfStrictlyEqualInteger, Op::JumpIfNotStrictlyEqualInteger, 1)}) {
        if (found != op) return found;
    }
    std::unreachable();
}

}

void Emitter::compare_jump(Op op, std::uint32_t a, std::uint32_t b, Label& target) {
    before_fork();
    if (far_jumps_) {
        emit(opposite(op), a, b, 1);
        return jump(Op::Jump, target);
    }
    emit(op, a, b);
    add_jump(target, last_);
}

void Emitter::next_value_jump(Register iterator, Register value, Label& target) {
    before_fork();
    if (!far_jumps_) {
        emit(Op::IteratorNext, iterator, value);
        return add_jump(target, last_);
    }
    Label done;
    emit(Op::IteratorNext, iterator, value, 1);
    jump(Op::Jump, done);
    jump(Op::Jump, target);
    bind(done);
}

void Emitter::patch(std::uint32_t instruction, std::uint32_t target) {
    Instruction& jump = code_.instructions[instruction];
    const std::int64_t distance = std::int64_t{target} - instruction - 1;
    if (operands_of(Op(jump.opcode))[2] != Operand::Integer) return jump.set_wide(static_cast<std::uint32_t>(distance));
    missed_ |= distance != static_cast<std::int16_t>(distance);
    jump.c = static_cast<std::uint16_t>(distance);
}

void Emitter::bind(Label& label) {
    before_fork();
    label.position = position();
    for (std::uint32_t jump = label.jumps; jump != Label::none; jump = jumps_[jump].next) {
        if (jumps_[jump].handler) {
            code_.handlers[jumps_[jump].instruction].target = label.position;
        } else {
            patch(jumps_[jump].instruction, label.position);
        }
    }
    label.jumps = Label::none;
    last_ = Label::none;
    bound_ = label.position;
}

void Emitter::add_handler(std::uint32_t start, Label& target) {
    code_.handlers.push_back({start, position(), 0});
    jumps_.push_back({static_cast<std::uint32_t>(code_.handlers.size() - 1), target.jumps, true});
    target.jumps = static_cast<std::uint32_t>(jumps_.size() - 1);
}

void Emitter::emit_return() {
    if (last_ != Label::none) {
        Instruction& last = code_.instructions[last_];
        const bool is_undefined = Op(last.opcode) == Op::LoadConstant && code_.constants[last.wide()].is_undefined();
        if (is_undefined) last = {static_cast<std::uint16_t>(Op::ReturnUndefined), 0, 0, 0};
        if (Op(last.opcode) == Op::Load) last.opcode = static_cast<std::uint16_t>(Op::ReturnRegister);
        if (Op(last.opcode) == Op::ReturnRegister || is_undefined) return;
    }
    emit(Op::Return);
}

bool Emitter::is_unreachable() const {
    if (last_ == Label::none || bound_ == position()) return false;
    switch (Op(code_.instructions[last_].opcode)) {
        case Op::Jump:
        case Op::Loop:
        case Op::Return:
        case Op::ReturnRegister:
        case Op::ReturnUndefined:
        case Op::ReturnDerived:
        case Op::ReturnAsync:
        case Op::ThrowAsync:
        case Op::Throw:
        case Op::ThrowError: return true;
        default: return false;
    }
}

// --- Results

/// x = x++: the operand gets its new value after the old one went out.
bool Emitter::writes_operand(Register target) const {
    const Instruction& last = code_.instructions[last_];
    return (Op(last.opcode) == Op::PostfixIncrement || Op(last.opcode) == Op::PostfixDecrement) && last.a == target;
}

void Emitter::store_result(Register target) {
    assigned(target);
    if (last_ != Label::none && into_nowhere_ && !writes_operand(target)) {
        Instruction& last = code_.instructions[last_];
        const int field = into_field(Op(last.opcode));
        (field == 0 ? last.a : field == 1 ? last.b : last.c) = static_cast<std::uint16_t>(target);
        into_nowhere_ = false;
        return;
    }
    emit(Op::Store, target);
}

void Emitter::pass_number_to(syntax::Operator op) {
    if (last_ == Label::none || !into_nowhere_ || op > syntax::Operator::Divide) return;
    std::uint16_t& opcode = code_.instructions[last_].opcode;
    if (opcode >= std::uint16_t(Op::AddRR) && opcode <= std::uint16_t(Op::DivideAI))
        opcode -= std::uint16_t(Op::AddRR) - std::uint16_t(Op::AddRRPassing);
}

void Emitter::move_result(Register target) {
    assigned(target);
    if (last_ != Label::none) {
        Instruction& last = code_.instructions[last_];
        const auto become = [&](Op op) {
            last.opcode = static_cast<std::uint16_t>(op);
            last.a = static_cast<std::uint16_t>(target);
        };
        switch (Op(last.opcode)) {
            case Op::Load:
                if (last.a == target) {  // where it already is
                    code_.instructions.pop_back();
                    last_ = Label::none;
                    return;
                }
                last.b = last.a;
                return become(Op::Move);
            case Op::LoadConstant: return become(Op::LoadConstantTo);
            case Op::LoadInteger: return become(Op::LoadIntegerTo);
            default: break;
        }
    }
    store_result(target);
}

Emitter::Register Emitter::result_register() {
    if (last_ != Label::none) {
        const Instruction& last = code_.instructions[last_];
        const int field = into_field(Op(last.opcode));
        if (field >= 0) return field == 0 ? last.a : field == 1 ? last.b : last.c;
        if (Op(last.opcode) == Op::Load) return last.a;
    }
    emit(Op::Store, nowhere);
    return next_;
}

Emitter::Register Emitter::take_result() {
    if (last_ != Label::none) {
        const Instruction last = code_.instructions[last_];
        if (Op(last.opcode) == Op::Load) {
            code_.instructions.pop_back();
            last_ = Label::none;
            return last.a;
        }
        if (Op(last.opcode) == Op::LoadConstant || Op(last.opcode) == Op::LoadInteger) {
            highest_ = std::max(highest_, next_ + 1);
            move_result(next_);
            return next_;
        }
    }
    return result_register();
}

void Emitter::write_undefined(Register variable) { emit_wide(Op::LoadConstantTo, variable, constant(undefined)); }

void Emitter::write_all_undefined() {
    for (const Register variable : std::exchange(undefined_, {})) write_undefined(variable);
}

// --- Constants

std::uint32_t Emitter::constant(Value value) {
    const std::uint32_t next = static_cast<std::uint32_t>(code_.constants.size());
    code_.constants.push_back(value);
    const std::uint64_t hash = (value.bits() ^ value.bits() >> 32) * 0x9E3779B97F4A7C15;
    const std::uint32_t found =
        constant_index_.find(hash, [&](std::uint32_t position) { return code_.constants[position] == value; });
    if (found != quillmere::HashIndex::none) {
        code_.constants.pop_back();
        return found;
    }
    constant_index_.insert(hash, next);
    return next;
}

std::uint32_t Emitter::constant_row(std::span<const Value> values) {
    const auto first = static_cast<std::uint32_t>(code_.constants.size());
    code_.constants.insert(code_.constants.end(), values.begin(), values.end());
    return first;
}

bool Emitter::finish() {
    code_.registers = highest_;  // one that nobody writes would keep alive what an earlier frame left there
    return !missed_;
}

}
