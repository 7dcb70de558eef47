#pragma once

// Writes the instructions of one function: labels, constants, temporaries, and the folding of a result into the
// register that it goes to.

#include "engine/bytecode/operands.h"
#include "support/hash_index.h"

namespace quor {

/// A place in the code that jumps may name before it is known.
struct Label {
    std::uint32_t position = none;
    std::uint32_t jumps = none;  // the last of those that wait for the position

    static constexpr std::uint32_t none = ~0u;
};

class Emitter {
public:
    using Register = std::uint32_t;
    /// As the Into field: only the result register counts, until the result is moved somewhere.
    static constexpr Register nowhere = ~0u;

    Emitter(Agent& agent, Code& code, Register first_temporary, bool far_jumps)
        : agent_(agent), code_(code), next_(first_temporary), highest_(first_temporary), far_jumps_(far_jumps) {}

    // --- Instructions
    void emit(Op op, std::uint32_t a = 0, std::uint32_t b = 0, std::uint32_t c = 0);
    void emit_wide(Op op, std::uint32_t a, std::uint32_t wide);
    /// An instruction whose b and c name a target.
    void jump(Op op, Label& target, std::uint32_t a = 0);
    /// One of the JumpIf... that compare a and b.
    void compare_jump(Op op, std::uint32_t a, std::uint32_t b, Label& target);
    /// IteratorNext: goes to the target with each value.
    void next_value_jump(Register iterator, Register value, Label& target);
    void bind(Label& label);
    /// Errors in the instructions from `start` to here go on at the label.
    void add_handler(std::uint32_t start, Label& target);
    /// The source of what is emitted next, for errors.
    void at(const syntax::Node& node) {
        const std::uint32_t here = position();
        if (!code_.positions.empty() && code_.positions.back().instruction == here) code_.positions.pop_back();
        code_.positions.push_back({here, node.span});
    }
    std::uint32_t position() const { return static_cast<std::uint32_t>(code_.instructions.size()); }

    // --- Results
    /// The result goes to a register; afterwards the result register may hold anything.
    void move_result(Register target);
    /// The same, and the result register keeps it.
    void store_result(Register target);
    /// The register that holds the result, good for the next instruction. The result register keeps it too.
    Register result_register();
    /// The same; the result register may hold anything afterwards.
    Register take_result();
    /// To be called before an arithmetic instruction `op` that takes the result as an operand, when nobody else needs
    /// it: see Passing in opcodes.def.
    void pass_number_to(syntax::Operator op);
    /// Return, in the shortest form for what the result is.
    void emit_return();
    /// Whether control can't come here: the last instruction leaves, and nothing jumps here.
    bool is_unreachable() const;

    // --- Temporaries, in stack order
    Register allocate(std::uint32_t count = 1) {
        const Register first = next_;
        next_ += count;
        if (next_ > highest_) highest_ = next_;
        return first;
    }
    Register next_register() const { return next_; }
    void release_to(Register first) { next_ = first; }

    // --- `var`s hold undefined from the start. It is stored only where control forks before the first assignment, or
    //     where the value is read.
    void begin_undefined(Register variable) { undefined_.push_back(variable); }
    void assigned(Register variable) {
        if (!undefined_.empty()) std::erase(undefined_, variable);
    }
    void before_read(Register variable) {
        if (!undefined_.empty() && std::erase(undefined_, variable)) write_undefined(variable);
    }
    void before_fork() {
        if (!undefined_.empty()) write_all_undefined();
    }

    // --- Constants
    std::uint32_t constant(Value value);
    /// Several in a row, never shared.
    std::uint32_t constant_row(std::span<const Value> values);

    /// Settles the frame's size. False when a jump did not fit: then everything is to be compiled with far jumps.
    bool finish();
    bool too_many_registers() const { return highest_ > max_registers; }

protected:
    Agent& agent_;
    Code& code_;

private:
    static constexpr std::uint32_t max_registers = 0xFF00;
    struct PendingJump {
        std::uint32_t instruction, next;
        bool handler = false;  // `instruction` is a row of the handler table
    };

    bool writes_operand(Register target) const;
    void patch(std::uint32_t instruction, std::uint32_t target);
    void add_jump(Label& target, std::uint32_t instruction);

    void write_undefined(Register variable);
    void write_all_undefined();

    std::vector<PendingJump> jumps_;
    std::vector<Register> undefined_;  // `var`s whose undefined has not been written yet
    quillmere::HashIndex constant_index_;
    Register next_, highest_;
    std::uint32_t last_ = Label::none;   // the last instruction, unless a label lies behind it
    std::uint32_t bound_ = Label::none;  // where a label was bound last
    bool into_nowhere_ = false;          // the last instruction's Into field is free
    const bool far_jumps_;
    bool missed_ = false;
};

/// Gives back the temporaries allocated in a C++ scope.
class Temporaries {
public:
    explicit Temporaries(Emitter& emitter) : emitter_(emitter), first_(emitter.next_register()) {}
    ~Temporaries() { emitter_.release_to(first_); }
    Temporaries(const Temporaries&) = delete;

private:
    Emitter& emitter_;
    Emitter::Register first_;
};

}
