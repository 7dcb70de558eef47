#pragma once

// The bytecode compiler: one walk over a function's tree, at the function's first call.
//
// An expression leaves its value in the result register, or goes straight to the register that wants it: a local, an
// argument's place, an operand. Locals are operands where they lie. Temporaries lie above the locals and are handed out
// in stack order, so that a call's arguments are built where the callee's frame will begin.
//
// `Control` entries say what lies between a statement and the function: loops and labels, environments, iterators to
// close, `finally` blocks. Leaving through them is written where the jump stands, except that a `finally` block is
// compiled once: ways out that pass it store their number, and compares behind the block send each on its way.

#include <string_view>

#include "engine/bytecode/compiler/emitter.h"
#include "engine/execution/realm.h"
#include "engine/values/string.h"

namespace quor {

namespace tree = syntax;

class Compiler : Emitter {
public:
    Compiler(Agent& agent, Index<FunctionCode> function, Code& code, bool far_jumps);
    /// False when the code has jumps that need far_jumps.
    bool run();
    bool too_complex() const { return too_deep_; }
    bool too_large() const { return too_many_registers() || too_many_variables_; }

private:
    // --- Functions (functions.cpp)
    void default_constructor();
    void whole_function();
    void begin_function();
    void bind_parameters();
    void take_over_parameters();
    void body();
    void declare_program_names();
    std::uint32_t closure(const tree::Function& function, Value name);
    void create_closure(const tree::Function& function, Value name) {
        emit_wide(Op::CreateClosure, nowhere, closure(function, name));
    }

    // --- Classes (classes.cpp)
    /// Leaves the constructor in the register `target` (target + 1 is used too). The register `key` may name the class.
    void class_definition(const tree::Class& definition, Value name, Register target, Register key = none);
    void class_element(const tree::ClassElement& element, Register target);
    void initialise_fields();
    void fields();
    void field(const tree::ClassElement& element);

    // --- Scopes and ways out (control.cpp)
    struct Finally;
    struct Region {
        Label* handler;
        std::uint32_t start;
    };
    struct Control {
        enum Kind : std::uint8_t { Jumps, Environment, Iterator, AsyncIterator, Finally, Protected } kind;
        bool plain = true;                     // Jumps: `break` without a label ends here
        const tree::Node* labelled = nullptr;  // Jumps: the Labelled statements directly around, the outermost one
        Label* break_target = nullptr;
        Label* continue_target = nullptr;
        Register iterator = 0;
        struct Compiler::Finally* finaliser = nullptr;
        Region* region = nullptr;  // errors inside are caught
        const Control* outer = nullptr;
    };
    struct Exit {
        enum Kind : std::uint8_t { Break, Continue, Return } kind;
        const Control* target;  // null: out of the function
        friend bool operator==(const Exit&, const Exit&) = default;
    };
    struct Finally {
        Register way, value;
        Label entry;
        std::vector<Exit> exits;
        static constexpr std::int32_t normal = 0, thrown = 1, first_exit = 2;
    };
    /// Pushes a Control for a C++ scope.
    class Inside {
    public:
        Inside(Compiler& compiler, Control control) : compiler_(compiler), control_(control) {
            control_.outer = std::exchange(compiler.control_, &control_);
        }
        ~Inside() { compiler_.control_ = control_.outer; }
        Inside(const Inside&) = delete;

    private:
        Compiler& compiler_;
        Control control_;
    };
    /// Enters a scope for a C++ scope.
    class InScope {
    public:
        InScope(Compiler& compiler, tree::ScopeId scope);
        ~InScope();
        InScope(const InScope&) = delete;

    private:
        Compiler& compiler_;
        const tree::ScopeId outer_;
        Control control_;
        bool entered_ = false;
    };
    friend class Inside;
    friend class InScope;

    void begin_region(Region& region, Label& handler);
    void end_region(Region& region);
    void enter_environment(tree::ScopeId scope);
    void begin_names(const tree::Scope& scope);
    void create_functions(const tree::Scope& scope);
    void leave_by(Exit exit);
    void finish_finally(Finally& finaliser);
    void jump_statement(const tree::Jump& jump);
    void return_result();
    void return_statement(const tree::Return& statement);
    bool returns_at_once() const;
    void return_value(const tree::Expression& node);
    void close_async_iterator(Register iterator, bool quietly);
    void close_and_throw(Register iterator, Register scope, bool async);

    // --- Statements (statements.cpp, loops.cpp)
    void statements(tree::List<tree::Statement*> body) {
        for (const tree::Statement* statement : body) this->statement(*statement);
    }
    void statement(const tree::Statement& node);
    void labelled(const tree::Labelled& node, const tree::Node* around);
    void block(const tree::Block& node);
    void if_statement(const tree::If& node);
    void switch_statement(const tree::Switch& node);
    void try_statement(const tree::Try& node);
    void try_catch(const tree::Try& node);
    void with_statement(const tree::With& node);
    void variables(const tree::Variables& node);
    struct KeptLiteral {
        const tree::Expression* node = nullptr;
        Register place = 0;
    };
    KeptLiteral keep_limit(const tree::Expression& test);
    void loop_test(const tree::Expression& test, KeptLiteral limit, Label& body);
    void while_loop(const tree::While& node, const tree::Node* labels);
    void for_loop(const tree::For& node, const tree::Node* labels);
    void for_each(const tree::ForEach& node, const tree::Node* labels);
    void export_default(const tree::ExportDefault& node);
    void reset_completion();
    Value declared_name(const tree::BindingIdentifier& name);
    /// Whether a name is the global `undefined`, which no script can change.
    static bool is_undefined(const tree::Identifier& name) {
        return name.name == tree::name_undefined && name.symbol == 0 && !name.dynamic;
    }
    /// The truth of a literal.
    static std::optional<bool> constant_condition(const tree::Expression& node);

    // --- Expressions (expressions.cpp, operators.cpp, literals.cpp, calls.cpp)
    void value(const tree::Expression& node);                      // to the result register
    void value_to(const tree::Expression& node, Register target);  // the result register may hold anything afterwards
    /// The same for a register that nobody reads before the value is complete.
    void build(const tree::Expression& node, Register target);
    void effect(const tree::Expression& node);
    /// The register that holds the value: a local's own, or a new temporary. `later` is evaluated before the operand is
    /// used.
    Register operand(const tree::Expression& node, const tree::Expression* later = nullptr,
                     const tree::Expression* last = nullptr);
    /// Jumps when the value's truth is `when`, else goes on behind.
    void condition(const tree::Expression& node, bool when, Label& target);
    /// A value that may take a name, as in `let f = () => 1`, or in `{[key]: class {}}` that of the register `key`.
    void named_value(const tree::Expression& node, Value name, Register key = none);
    void named_value_to(const tree::Expression& node, Value name, Register target, bool fresh);
    void load(Value constant);
    void load_undefined() { load(undefined); }

    void binary(const tree::Binary& node);
    struct Operand {
        bool integer;
        std::uint32_t field;
    };
    Operand operand_or_integer(const tree::Expression& node, const tree::Expression* later);
    void arithmetic_after(const tree::Binary& node, Operand left);
    void arithmetic_on_result(const tree::Node& node, tree::Operator op, const tree::Expression& right);
    void comparison(const tree::Binary& node);
    bool comparison_jump(const tree::Binary& node, bool when, Label& target);
    Register tested(const tree::Expression& node);
    static Op short_circuit_jump(tree::Operator op);
    void logical(const tree::Logical& node);
    void unary(const tree::Unary& node);
    void delete_expression(const tree::Expression& operand);
    void update(const tree::Update& node, bool wants_value);
    bool may_write(const tree::Expression& node, Register variable, int& budget) const;

    void array(const tree::Array& node, Register target);
    /// Whether an Array's elements may be built side by side before it is made.
    static bool is_plain(const tree::Array& node);
    /// The first of the registers that hold them.
    Register build_elements(tree::List<tree::Expression*> elements);
    void object(const tree::Object& node, Register target);
    void object_property(const tree::Property& property, Register target);
    Value property_name(Value key);
    /// Whether a property's or binding's name becomes the function's.
    static bool takes_name(const tree::Expression& node);
    void template_literal(const tree::Template& node);
    void template_object(const tree::Template& node);
    void regexp(const tree::RegExpLiteral& node);

    void call(const tree::Call& node);
    void super_call(const tree::Call& node, bool wants_value);
    void new_expression(const tree::New& node);
    void tagged_template(const tree::TaggedTemplate& node);
    /// The function to `base`, its `this` to base + 1. False: `this` is undefined and base + 1 not written.
    bool callee(const tree::Expression& node, Register base);
    Register allocate_call(tree::List<tree::Expression*> arguments);
    static bool wants_array(tree::List<tree::Expression*> arguments);
    void argument_array(tree::List<tree::Expression*> arguments, Register target);
    void arguments(tree::List<tree::Expression*> arguments, Register first);

    /// test ? consequent : alternate, of which `compile(part)` compiles the two last.
    void choose(const tree::Conditional& choice, auto&& compile) {
        Label otherwise, end;
        condition(*choice.test, false, otherwise);
        compile(*choice.consequent);
        jump(Op::Jump, end);
        bind(otherwise);
        compile(*choice.alternate);
        bind(end);
    }
    /// An optional chain: `links()` compiles it, `missing()` what stands for it when an object before a `?.` is
    /// missing.
    void chain(auto&& links, auto&& missing) {
        Label cut, end;
        Label* const outer = std::exchange(short_circuit_, &cut);
        links();
        short_circuit_ = outer;
        jump(Op::Jump, end);
        bind(cut);
        missing();
        bind(end);
    }
    void short_circuit(const tree::Expression& link, Register object);
    void await_result();
    void yield(const tree::Yield& node);

    // --- Names (names.cpp)
    void read(const tree::Identifier& name, bool or_undefined = false);
    void read_symbol(tree::ScopeId from, tree::SymbolId symbol);
    void throw_error(ErrorType type, std::string_view before, tree::NameId name, std::string_view behind);
    void throw_before_declaration(const tree::Identifier& name);
    /// result -> name, as an assignment.
    void write(const tree::Identifier& name, bool keeps_result);
    /// result -> name, which has no value yet.
    void initialise(const tree::BindingIdentifier& name);
    void initialise_symbol(tree::SymbolId symbol);
    /// The register of a name that may be read there without more ado; `none` for all others.
    Register local(const tree::Expression& node) const;
    /// The same for a name that may be assigned there.
    Register assignable_local(const tree::Expression& node) const;
    Register local_to_initialise(const tree::Pattern& target) const;
    void this_value(const tree::This& node);
    void super_this(const tree::Super& node);
    void new_target(const tree::NewTarget& node);
    void private_name(const tree::Identifier& name, Register target);
    void super_function(const tree::Super& node, Register target);
    /// The method or constructor that a `super` belongs to: this function, or one around its arrows.
    const tree::Function& home_of(const tree::Super& node) const;
    static constexpr Register none = ~0u;
    bool is_strict() const { return function_.strict || parsed_.scopes[scope_].strict; }
    bool this_may_be_hole() const {
        return function_.kind == tree::FunctionKind::DerivedConstructor && !this_is_ready_;
    }
    std::uint32_t slot_of(const tree::Symbol& symbol) const;

    // --- Targets of assignments (assignment.cpp)
    /// What stands left of `=`: evaluated first, written after the value is known.
    struct Place {
        enum Kind : std::uint8_t { Name, Resolved, Named, Element, Private, Super, Other } kind = Other;
        const tree::Expression* node = nullptr;
        Register object = 0, key = 0, base = 0;  // base: of `super`
        std::uint32_t name = 0;                  // Named: the key's constant
    };
    Place place(const tree::Expression& node, const tree::Expression* later = nullptr);
    void read_import(const tree::Identifier& name);
    /// `a.b` where `a` is the namespace of another module; false: it is anything else.
    bool read_export(const tree::Member& node);
    void super_place(Place& place, const tree::Super& node);
    void super_base(Place& place, const tree::Super& node);
    void get(const Place& place);  // to the result register
    void get_for_update(Place& place);
    void put(const Place& place, bool keeps_result);  // of the result register
    void assign(const tree::Assign& node, bool wants_value);
    void logical_assign(const tree::Assign& node);

    // --- Patterns (patterns.cpp)
    /// result -> pattern. `declares`: its names have no value yet.
    void destructure(const tree::Pattern& pattern, bool declares);
    /// source -> pattern, when nobody wants the source's value besides.
    void destructure(const tree::Expression& source, const tree::Pattern& pattern, bool declares);
    void default_value(const tree::Default& choice);
    void object_pattern(const tree::ObjectPattern& pattern, Register source, bool declares);
    void array_element(const tree::Pattern& target, Op step, Register iterator, bool declares);
    void array_pattern(const tree::ArrayPattern& pattern, Register iterator, bool declares);

    // --- Constants (constants.cpp)
    Value text(tree::NameId name);
    std::uint32_t text_constant(tree::NameId name) { return constant(text(name)); }
    Value key(tree::NameId name);
    /// The key of a property that isn't computed.
    Value literal_key(const tree::Expression& node);
    std::optional<std::int16_t> small_integer(const tree::Expression& node) const;
    /// The value of a literal; word 0 for anything else.
    Value literal(const tree::Expression& node);
    std::string_view name_text(tree::NameId name) const { return parsed_.names.text(name); }
    bool too_deep();

    const Index<FunctionCode> function_code_;
    const Index<SourceCodeHeapData> source_;
    const tree::ParsedSource& parsed_;
    const tree::Function& function_;
    const Control* control_ = nullptr;
    tree::ScopeId scope_ = 0;             // the one that the walk stands in, for hops
    Label* short_circuit_ = nullptr;      // of the optional chain around
    const tree::Node* labels_ = nullptr;  // the Labelled statements directly around the next statement
    Register suspension_ = none;          // generators and async functions: see opcodes.def
    Register completion_ = none;          // scripts and eval: the value of the last statement
    KeptLiteral kept_literal_;            // of the loop's test that is being compiled
    bool this_is_ready_ = false;          // a derived constructor has called super() for certain
    bool too_deep_ = false;
    bool too_many_variables_ = false;  // in one environment
};

}
