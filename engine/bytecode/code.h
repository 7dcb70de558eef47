#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/objects/function.h"
#include "engine/syntax/parse.h"

namespace quor {

enum class Op : std::uint16_t {
#define OP(name, ...) name,
#include "engine/bytecode/opcodes.def"
    Count
};

/// What DefinePrivate adds to an object.
enum class PrivateElement : std::uint16_t {
    Field,
    Method,      // or an accessor
    OfInstances  // the same, but all instances of the constructor get it
};

/// The site units behind an instruction.
constexpr std::uint32_t site_units(Op op) {
    constexpr auto units = [] {
        std::array<std::uint8_t, std::size_t(Op::Count)> counts{};
#define SITES(name, count) counts[std::size_t(Op::name)] = count;
#include "engine/bytecode/opcodes.def"
        return counts;
    }();
    return units[std::size_t(op)];
}

/// One instruction: three fields, or one of 16 bits and one of 32.
struct Instruction {
    std::uint16_t opcode, a, b, c;

    std::uint32_t wide() const { return b | std::uint32_t{c} << 16; }
    /// How far a jump goes on from the next instruction.
    std::int32_t distance() const { return static_cast<std::int32_t>(wide()); }
    void set_wide(std::uint32_t value) { b = static_cast<std::uint16_t>(value), c = value >> 16; }
};

static_assert(sizeof(Instruction) == 8);

/// Where an error thrown between two instructions is caught. Inner ones come first.
struct Handler {
    std::uint32_t start, end;  // the instructions that it covers
    std::uint32_t target;      // continues there with the thrown value as the result
};

/// The compiled body of one function, shared by all its closures. What every call reads comes first.
struct alignas(64) Code {
    std::vector<Instruction> instructions;
    std::vector<Value> constants;
    std::uint32_t registers = 0;   // of a frame, temporaries included
    std::uint32_t parameters = 0;  // registers 1 to `parameters`
    // From the function's node, set when the code is first needed (see ready_code()).
    bool calls_plainly = false;  // no class constructor, and surplus arguments may be lost
    bool constructs = false;     // `new` may call it
    bool news_plainly = false;   // likewise, and surplus arguments may be lost
    bool derived = false;        // a derived class's constructor: makes no object itself
    bool strict = false;
    bool keeps_arguments = false;  // `arguments` or a rest parameter: surplus arguments must survive
    RealmRecord* realm = nullptr;  // realms never move
    std::vector<Index<FunctionCode>> closures;
    std::vector<Handler> handlers;
    std::vector<std::uint32_t> sites;  // positions of the instructions that have site units behind them
    struct Position {
        std::uint32_t instruction;
        syntax::Span span;
    };
    struct Range {
        std::uint32_t start, end;
    };
    std::vector<Range> strict_parts;      // the classes of a sloppy function: always strict code
    std::vector<std::uint32_t> patterns;  // ascending: the reads of object patterns, which make their source an object
    std::vector<Position> positions;      // ascending: the source of each instruction that may throw

    syntax::Span position_of(std::uint32_t instruction) const;
    bool is_strict_at(std::uint32_t instruction) const;
};

/// A function's node with its code, which is made at the first call.
struct FunctionCode {
    Index<SourceCodeHeapData> source;
    const syntax::Function* node = nullptr;
    std::unique_ptr<Code> code;  // null: not compiled yet
    Value name;                  // as the syntax gives it; word 0: ""

    void for_each_handle(auto&& visit) {
        visit(source), visit(name);
        if (!code) return;
        for (Value& constant : code->constants) visit(constant);
        for (Index<FunctionCode>& closure : code->closures) visit(closure);
        visit.sites(*code);
    }
};

/// A parsed source as one heap runs it.
struct SourceCodeHeapData {
    static constexpr bool knows_its_address = true;  // see Pool
    std::shared_ptr<const syntax::ParsedSource> parsed;
    std::string name;          // as reports show it
    std::vector<Value> names;  // by NameId: engine strings, made at first use
    Index<RealmRecord> realm;
    Word module;            // the SourceTextModule, or word 0 for a script
    Word maker;             // of a script that a module made from a text: that module, since import() means the same
    bool embedded = false;  // the program's own: errors in it are shown where the user's code called it

    void for_each_handle(auto&& visit) {
        for (Value& text : names) visit(text);
        visit(realm), visit(module), visit(maker);
    }
    std::size_t owned_bytes() const {
        constexpr std::size_t names = 10 << 10;  // each source has a table of the names that all know
        return parsed ? parsed->tree.bytes() + parsed->text.size() + names : 0;
    }
};

/// Whether `new` may call the function.
bool constructs(const syntax::Function& function);
/// Compiles a function's body. Throws the RangeError of too deep nesting.
ThrowOr<void> compile(Agent& agent, Index<FunctionCode> function);
/// The engine's string for a name of the source, interned.
String name_string(Agent& agent, Index<SourceCodeHeapData> source, syntax::NameId name);

const char* name_of(Op op);
/// A constant as listings show it.
std::string constant_text(const Agent& agent, Value value);
/// A listing of the instructions, one a line.
std::string listing(const Agent& agent, const Code& code);

}
