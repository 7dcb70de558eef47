#pragma once

// The parser: one member function a production, in files by grammar chapter. It reads the text once and makes the tree
// at once; what turns out to be a pattern is converted where it stands (`to_pattern`).
//
// The first syntax error stops the lexer: from then on every token is `End`, so all productions come to their end by
// themselves, and nobody has to check whether a part went wrong. A returned node is never null unless its function
// says so. Every loop therefore ends at `End` too (see `more`).

#include <cstring>
#include <unordered_map>
#include <utility>

#include "engine/syntax/lexer.h"
#include "engine/syntax/parse.h"

namespace quor::syntax {

/// Sets a variable until the end of the block.
template <class T>
class Temporarily {
public:
    Temporarily(T& variable, T value) : variable_(variable), old_(std::exchange(variable, value)) {}
    ~Temporarily() { variable_ = old_; }
    Temporarily(const Temporarily&) = delete;

private:
    T& variable_;
    T old_;
};

class Types;

class Parser {
public:
    Parser(ParsedSource& source, const ParseOptions& options);

    /// Fills `source.program`, or `source.diagnostics`. `body_length` counts for Goal::FunctionParts.
    void parse_program(std::size_t body_length);

private:
    void parse_function_parts(std::size_t body_length);

    // --- Tokens (parser.cpp)

    Token token() const { return lexer_.current.token; }
    bool at(Token wanted) const { return token() == wanted; }
    /// At a word that is a keyword only here. Such words are written without escape sequences.
    bool at_word(NameId word) const {
        return at(Token::Identifier) && lexer_.current.name == word && !lexer_.current.escaped;
    }
    bool newline_before() const { return lexer_.current.newline_before; }
    std::uint32_t position() const { return lexer_.current.span.start; }
    void next() { lexer_.next(); }
    bool eat(Token wanted) { return at(wanted) && (next(), true); }
    bool eat_word(NameId word) { return at_word(word) && (next(), true); }
    /// At a word that can be the name of a property: reserved words too.
    bool at_property_word() const {
        return at(Token::Identifier) || at(Token::EscapedWord) || is_reserved_word(token());
    }
    void expect(Token wanted) {
        if (!eat(wanted)) expected(wanted);
    }
    /// Like `expect`; the message names the bracket at `opened` that is not closed, and the comma that a list may have.
    void expect_close(Token wanted, std::uint32_t opened, bool list = false);
    /// A list goes on: neither at its closing token nor at the end of the text.
    bool more(Token close) const { return !at(close) && !at(Token::End); }
    /// A semicolon, or what may stand for one.
    void end_statement();

    // --- Errors (parser.cpp)

    /// Reports a syntax error and stops the lexer. Answers a node, so that productions can return it.
    Expression* fail(Span span, std::string message);
    Expression* fail_misplaced(Span span, std::string message);
    Expression* unexpected(std::string_view wanted = {});  // the current token
    void expected(Token wanted);
    void refuse_await(Span span);
    /// Reports an error behind which parsing can go on.
    void report(Span span, std::string message);
    /// Whether native recursion has come to its limit; then the error is reported.
    bool too_deep() {
        return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) < stack_limit_ && (fail_too_deep(), true);
    }
    void fail_too_deep();

    /// Between brackets a new expression begins: the head of a `for` and the colon of a conditional are out of reach.
    class InBrackets {
    public:
        explicit InBrackets(Parser& parser) : in_(parser.in_allowed_, true), consequents_(parser.consequents_, 0) {}

    private:
        Temporarily<bool> in_;
        Temporarily<int> consequents_;
    };

    // --- Nodes

    /// A node from `start` to the end of the token before the current one.
    template <class T>
    T* make(Kind kind, std::uint32_t start, auto&&... fields) {
        return source_.tree.make<T>(Node{.kind = kind, .span = {start, lexer_.previous_end}},
                                    std::forward<decltype(fields)>(fields)...);
    }

    /// A node that lowering makes.
    template <class T>
    T* make_at(Kind kind, Span span, auto&&... fields) {
        return source_.tree.make<T>(Node{.kind = kind, .span = span}, std::forward<decltype(fields)>(fields)...);
    }

    /// Collects the items of a list, on a stack that all lists share, until the arena takes them.
    template <class T>
    class Items {
    public:
        static_assert(sizeof(T) % 8 == 0 && std::is_trivially_copyable_v<T>);

        explicit Items(Parser& parser) : parser_(parser), start_(parser.items_.size()) {}
        ~Items() { parser_.items_.resize(start_); }
        Items(const Items&) = delete;

        void add(const T& item) {
            std::uint64_t words[sizeof(T) / 8];
            std::memcpy(words, &item, sizeof(T));
            for (const std::uint64_t word : words) parser_.items_.push_back(word);
        }
        std::size_t size() const { return (parser_.items_.size() - start_) * 8 / sizeof(T); }
        bool empty() const { return parser_.items_.size() == start_; }
        List<T> list() const { return parser_.source_.tree.copy(std::span<const T>(view())); }
        std::span<T> view() const { return {reinterpret_cast<T*>(parser_.items_.data() + start_), size()}; }

    private:
        Parser& parser_;
        std::size_t start_;
    };

    // --- Functions: what is allowed where, and what a function uses

    enum Use : std::uint16_t {
        use_arguments = 1,
        use_this = 2,
        use_super_property = 4,
        use_direct_eval = 8,
        passed_by_arrows = 15,
        use_await = 16,
        use_yield = 32,
        use_await_name = 64,  // a reference named `await`: not in the parameters of async arrows
    };

    struct Context {
        Function* function = nullptr;
        std::uint16_t uses = 0;
        bool strict = false;
        bool await_operator = false, yield_operator = false;
        bool await_reserved = false;
        bool can_return = false;
        bool super_property = false, super_call = false, new_target = false, arguments = true;
        bool in_parameters = false, in_loop = false, in_switch = false;
        std::uint32_t first_label = 0, first_binding = 0;
        std::uint32_t body = ~0u, block = ~0u;  // where the function's body and the innermost block begin
    };

    /// The inside of a function, from its parameters on.
    class FunctionScope {
    public:
        FunctionScope(Parser& parser, Function* function);
        ~FunctionScope();
        FunctionScope(const FunctionScope&) = delete;

    private:
        Parser& parser_;
        Context outer_;
    };
    friend class FunctionScope;

    void use(Use bits) { context_.uses |= bits; }

    // --- Names (parser_patterns.cpp)

    /// Reports a name that is reserved where it stands.
    void check_name(NameId name, Span span) {
        if (name <= last_special_name) check_special_name(name, span);
    }
    void check_special_name(NameId name, Span span);
    /// Also reports `eval` and `arguments` in strict code.
    void check_binding_name(NameId name, Span span) {
        if (name <= last_special_name) check_special_binding_name(name, span);
    }
    void check_special_binding_name(NameId name, Span span);
    static constexpr NameId last_special_name = name_eval;

    Identifier* parse_identifier();  // IdentifierReference
    Identifier* make_identifier(Kind kind, NameId name, Span span);
    BindingIdentifier* parse_binding_identifier();  // the name of a function, class, import
    BindingIdentifier* make_binding(NameId name, Span span);

    // --- Patterns (parser_patterns.cpp)

    /// Whether a pattern declares its names or assigns to targets.
    enum class Leaf : bool { Target, Binding };

    Pattern* parse_binding_pattern();  // BindingIdentifier or BindingPattern
    Pattern* parse_binding_element();  // with its type and initialiser
    Pattern* with_initialiser(std::uint32_t start, Pattern* target);
    /// What was parsed as an expression and turns out to be a pattern.
    Pattern* to_pattern(Expression* expression, Leaf leaf);
    Pattern* to_pattern_element(Expression* expression, Leaf leaf);  // may have an initialiser
    Pattern* to_object_pattern(Object& object, Leaf leaf);
    Pattern* to_array_pattern(Array& array, Leaf leaf);
    Pattern* to_binding(Pattern* pattern);
    bool comma_follows(std::uint32_t end);
    /// Of `++`, `+=` and parts of patterns. With `call`, sloppy code may also have a call there, which throws when it
    /// runs.
    void check_simple_target(const Expression* target, bool call);

    // --- Expressions (parser_expressions.cpp)

    Expression* parse_expression();
    Expression* parse_sequence_rest(std::uint32_t start, Expression* first);
    Expression* parse_assignment();
    /// AssignmentExpression that may still become a pattern: the caller looks after `cover_error_`.
    Expression* parse_cover_assignment();
    Expression* parse_conditional();
    Expression* parse_binary(int precedence);
    Expression* parse_private_in(int precedence);
    Expression* parse_unary();
    Expression* parse_yield();
    Expression* parse_await();
    Expression* parse_left_hand_side();
    Expression* parse_links(std::uint32_t start, Expression* object, bool calls);  // `.x`, `[x]`, `(x)`, templates
    Expression* parse_member(std::uint32_t start, Expression* object, bool optional);
    Expression* parse_call(std::uint32_t start, Expression* callee, bool optional);
    Expression* parse_new();
    Expression* parse_import_expression();
    Expression* parse_super();
    List<Expression*> parse_arguments();
    Expression* parse_spread();

    // --- Literals and other primary expressions (parser_literals.cpp)

    Expression* parse_primary();
    Expression* parse_name_or_arrow();
    Expression* parse_parenthesised();
    Expression* parse_async(std::uint32_t start);
    struct CoverList {
        List<Expression*> items;  // Spread among them
        std::uint16_t uses = 0;
        bool arrow = false;  // `=>` follows
        bool trailing_comma = false;
        bool has_types = false;  // so it must be an arrow function (TypeScript)
    };
    CoverList parse_cover_list(bool arrow_allowed);
    Expression* parse_async_call_or_arrow(std::uint32_t start, Identifier* async);
    Expression* parse_array();
    Expression* parse_object();
    Property parse_property();
    StringLiteral* parse_string();
    Expression* parse_number();
    Expression* parse_regular_expression();
    Template* parse_template(bool tagged);

    /// The name of a property, method or field. A BigInt is a computed key: `{1n: a}` is `{[1n]: a}`.
    Expression* parse_property_name(bool& computed);
    /// Eats a word such as `get`, `async` or `static` when it is a modifier, not itself the name of the element.
    bool eat_modifier(NameId word);

    // --- Functions (parser_functions.cpp)

    Function* new_function(FunctionKind kind, std::uint32_t start);
    FunctionExpression* parse_function_expression(std::uint32_t start, bool async);  // at `function`
    /// At `function`. An overload without a body gives an Empty statement (TypeScript).
    Statement* parse_function_declaration(std::uint32_t start, bool async, bool name_is_optional = false);
    FunctionExpression* parse_method(FunctionKind kind, std::uint32_t start, bool async, bool generator);
    /// From `(` to the end of the body. False when there is no body (TypeScript).
    bool parse_function_rest(Function* function, BindingIdentifier* name);
    void parse_parameters(Function* function);
    void finish_parameters(Function* function, std::size_t first_binding);
    void parse_function_body(Function* function);
    /// At `=>`, with its parameters read as expressions and what was used in them.
    Expression* parse_arrow(std::uint32_t start, List<Expression*> parameters, bool async, std::uint16_t uses);
    /// Statements with the directives before them.
    List<Statement*> parse_body(Token close);
    void use_strict(Span directive);

    // --- Classes (parser_classes.cpp)

    ClassExpression* parse_class_expression();
    Statement* parse_class_declaration(std::uint32_t start, bool name_is_optional = false);
    Class* parse_class_rest(std::uint32_t start, BindingIdentifier* name);
    void parse_class_element(Class& definition, Items<ClassElement*>& elements);
    void parse_field_initialiser(Class& definition, ClassElement& element);
    void parse_static_block(Class& definition, ClassElement& element);
    Function* initialiser_function(Class& definition, bool is_static);
    void collect_private_names(Class& definition);

    // --- Statements (parser_statements.cpp)

    Statement* parse_statement_item();  // StatementListItem: also declarations
    Statement* parse_statement();       // Statement
    Statement* parse_substatement();
    Statement* parse_if_branch();
    Statement* parse_loop_body();
    Block* parse_block();
    Statement* parse_expression_statement();
    Statement* parse_labelled(std::uint32_t start, Identifier& label);
    Statement* parse_if();
    Statement* parse_do_while();
    Statement* parse_while();
    Statement* parse_for();
    Statement* parse_for_each(std::uint32_t start, std::uint32_t opened, Node* left, bool await);
    Statement* parse_jump(Kind kind);
    Statement* parse_return();
    Statement* parse_with();
    Statement* parse_switch();
    List<Statement*> parse_clause();
    Expression* parse_head();
    Statement* parse_throw();
    Statement* parse_try();
    Statement* parse_variable_statement(Variables::Type type);
    Variables* parse_variables(Variables::Type type, bool in_for);
    bool at_let_declaration();
    bool at_async_function();
    void refuse_using();
    void mark_loop(std::uint32_t start);

    // --- Modules (parser_modules.cpp)

    Statement* parse_module_item();
    Statement* parse_import();
    Statement* parse_export();
    Statement* parse_export_default(std::uint32_t start);
    Statement* parse_export_list(std::uint32_t start);
    Statement* parse_export_all(std::uint32_t start);
    NameId parse_module_name();  // ModuleExportName
    NameId parse_module_source();
    List<Attribute> parse_attributes();

    // --- TypeScript (typescript*.cpp). The JavaScript productions call these only when `typescript_` is set. What they
    // read leaves nothing in the tree but the JavaScript it stands for.

    bool try_types(bool (Types::*read)());
    void skip_types(bool (Types::*read)());
    void skip_type();
    void skip_type_annotation();  // at `:` behind a binding, a parameter or a field's name
    void skip_return_type();      // at `:` behind parameters; also `x is T`, `asserts x`
    void skip_type_parameters();  // at `<` behind the name of a function, method or class
    bool try_type_arguments();    // at `<` or `<<` behind an expression: eats them if they are type arguments
    void skip_heritage_types();   // behind a class's heritage expression: type arguments, `implements ...`
    void skip_type_operator();    // at `as` or `satisfies` behind an operand
    void skip_parameter_modifiers(Function* function);  // before a parameter; refuses parameter properties
    bool try_arrow_return_type();                       // at `:` behind `(...)`: eats the type when `=>` follows it
    bool begins_expression() const;
    bool colons_follow_arrow();
    void skip_balanced();
    /// At `<` where an expression begins: JSX, a generic arrow function or a type assertion.
    Expression* parse_angle_bracket(std::uint32_t start);
    bool at_jsx_tag();
    bool at_generic_arrow();
    /// At `<` behind `async`: the rest of a generic arrow function, or null when it is a comparison.
    Expression* try_generic_async_arrow(std::uint32_t start);
    /// Modifiers before a class element, `static` among them, and whole elements without code.
    struct Modifiers {
        bool is_static = false;
        bool no_code = false;  // `abstract` or `declare`: the element vanishes
    };
    Modifiers parse_class_modifiers();
    bool try_index_signature();  // at `[` in a class body

    /// At a name or `enum` where a statement begins: `type`, `interface`, `declare`, `namespace`, `abstract class`,
    /// enums ... Null when it is JavaScript.
    Statement* try_typescript_statement();
    Statement* erased(std::uint32_t start);
    void declare_type();
    Statement* skip_type_alias(std::uint32_t start);
    Statement* skip_interface(std::uint32_t start);
    Statement* skip_declared(std::uint32_t start);
    Statement* parse_namespace(std::uint32_t start);
    /// Behind `import` or `export`: `import type`, `import x =`, `export =`, `export type` ... Null: JavaScript.
    Statement* try_typescript_import(std::uint32_t start);
    Statement* try_typescript_export(std::uint32_t start);
    Statement* skip_type_import(std::uint32_t start);
    /// In the braces of an import or export: eats `type X` (and its comma stays).
    bool try_type_specifier();

    struct EnumMember {
        NameId owner;
        std::uint32_t block;  // where the enum is declared: the same for all its parts
        NameId name;
        Span span;
        Expression* value;
        enum Type : std::uint8_t {
            Computed,
            Number,
            String,
            Named,  // made of constants from elsewhere: only the running code knows it
        } type = Computed;
        double number = 0;  // of a constant Number
    };
    Statement* parse_enum(std::uint32_t start);
    bool parse_enum_members(std::vector<EnumMember>& members, NameId owner, std::uint32_t block);
    void evaluate(EnumMember& member, std::span<const EnumMember> others) const;
    List<Statement*> enum_body(const BindingIdentifier& name, std::uint32_t block, std::span<const EnumMember> members,
                               bool named);

    // --- JSX (jsx.cpp)

    enum JsxFunction : std::uint8_t { jsx_one, jsx_many, jsx_fragment, jsx_create_element };
    struct JsxName {
        std::string_view exported, local;
    };
    /// The dot keeps the local names apart from those that people write.
    static constexpr JsxName jsx_names[] = {
        {"jsx", "_jsx·"}, {"jsxs", "_jsxs·"}, {"Fragment", "_Fragment·"}, {"createElement", "_createElement·"}};

    Expression* parse_jsx();
    void read_jsx_pragmas();
    bool at_jsx_close();
    Expression* parse_jsx_element();
    std::string_view parse_jsx_name();
    Expression* parse_jsx_tag();
    Property parse_jsx_attribute();
    List<Property> parse_jsx_attributes();
    List<Expression*> parse_jsx_children(std::string_view tag, std::uint32_t opened);
    Expression* jsx_function(JsxFunction function, Span span);
    Expression* dotted_name(std::string_view text, Span span);
    Expression* classic_jsx(Span span, Expression* type, List<Property> properties, List<Expression*> children,
                            Expression* factory = nullptr);
    Expression* automatic_jsx(Span span, Expression* type, List<Property> properties, List<Expression*> children);
    Statement* jsx_import(bool runtime);
    void add_jsx_imports(Function& program);

    // --- State

    ParsedSource& source_;
    const ParseOptions& options_;
    Lexer lexer_;
    std::uintptr_t stack_limit_;
    const bool typescript_, module_;
    bool failed_ = false;
    bool in_allowed_ = true;  // not in the head of a `for`
    int consequents_ = 0;     // conditionals whose `:` is still to come, so that `(a): b =>` is not clear
    Context context_;

    /// Where an arrow function may begin: at the start of an AssignmentExpression.
    std::uint32_t arrow_start_ = ~0u;
    /// The first thing inside that only a pattern may have, such as `{a = 1}`; `message` null: none.
    struct CoverError {
        Span span;
        const char* message = nullptr;
    } cover_error_;
    void check_cover() {
        if (cover_error_.message) [[unlikely]]
            fail(cover_error_.span, cover_error_.message);
    }
    Span last_await_or_yield_, last_octal_;

    struct Label {
        NameId name;
        std::uint32_t start, body;  // where it begins, and where the statement behind it does
        std::uint32_t hidden;       // the label of the same name in a function around: its place + 1, or 0
        bool loop = false;
    };
    Label* find_label(NameId name);
    struct {
        bool known = false, classic = false;
        std::string source, factory = "React.createElement", fragment = "React.Fragment";
        std::uint8_t used = 0;  // a bit for each JsxFunction
        Span first;             // the element that asked for the first import
    } jsx_;
    std::vector<EnumMember> enum_members_;  // of all enums so far
    std::vector<NameId> exported_enums_;
    std::vector<Label> labels_;
    std::unordered_map<NameId, std::uint32_t> innermost_labels_;  // their places + 1
    std::vector<BindingIdentifier*> bindings_;                    // declared by patterns of the functions being parsed
    std::vector<std::uint64_t> items_;
};

/// An arrow function ends the expression it stands in: nothing can be applied to it without parentheses.
inline bool is_arrow(const Expression* expression) {
    return expression->kind == Kind::FunctionExpression && !expression->parenthesised &&
           expression->as<FunctionExpression>().function->kind == FunctionKind::Arrow;
}

}
