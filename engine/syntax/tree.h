#pragma once

// The one syntax tree: plain JavaScript. TypeScript and JSX are lowered while it is built, so nobody behind the parser
// knows them. Nodes lie in the source's arena and do not change once the scope analysis has filled their last fields
// (marked "analysis"). Spans are byte offsets in the original text, also on nodes made by lowering.

#include <cstdint>
#include <span>

#include "engine/syntax/diagnostic.h"
#include "engine/syntax/names.h"

namespace quor::syntax {

// A table of nodes, one a line.
// clang-format off

using SymbolId = std::uint32_t;    // 0: none
using ScopeId = std::uint32_t;     // 0: none
using FunctionId = std::uint32_t;  // 0: none; 1 is the program itself

enum class Kind : std::uint8_t {
#define NODE(name) name,
#include "engine/syntax/nodes.def"
};

struct Node {
    Kind kind;
    bool parenthesised : 1 = false;     // (a) = function () {}; (a?.b).c
    bool optional : 1 = false;          // `?.` before this link of a chain
    bool direct_eval : 1 = false;       // Call: eval(...)
    bool has_expressions : 1 = false;   // patterns: a default, a computed key or a member target somewhere inside
    // names (analysis):
    bool dynamic : 1 = false;           // a `with` or a sloppy direct eval may provide the name at run time. The value of
                                        // a `var` goes there too, when it stands in a `with` or in eval code
    enum Tdz : std::uint8_t { Never, Check, Always } tdz : 2 = Never;  // a read: is the variable initialised there?
    Span span;

    template <class T>
    T& as() {
        return static_cast<T&>(*this);
    }
    template <class T>
    const T& as() const {
        return static_cast<const T&>(*this);
    }
};
using Expression = Node;  // documentation only: what a field admits
using Pattern = Node;     // BindingIdentifier, a target expression (Identifier, Member ...), ObjectPattern, ArrayPattern, Default
using Statement = Node;
template <class T>
using List = std::span<T>;

struct Function;
struct Class;

enum class Operator : std::uint8_t {
    None,  // plain assignment
    Add, Subtract, Multiply, Divide, Remainder, Exponentiate,
    ShiftLeft, ShiftRight, ShiftRightZeroFill, BitwiseAnd, BitwiseOr, BitwiseXor,
    Equal, NotEqual, StrictEqual, StrictNotEqual, Less, LessEqual, Greater, GreaterEqual, In, InstanceOf,
    And, Or, Coalesce,
    Plus, Minus, BitwiseNot, Not, TypeOf, Void, Delete,
};

// --- Literals. Null, This, Super, NewTarget, ImportMeta, Hole, Empty and Debugger have no struct of their own fields.

struct BooleanLiteral : Node { bool value; };
struct NumberLiteral : Node { double value; };
struct BigIntLiteral : Node { NameId digits; std::uint8_t radix; };  // without prefix, "_" and "n"
struct StringLiteral : Node { NameId text; };
struct RegExpLiteral : Node { NameId pattern, flags; };              // syntax checked
struct TemplatePart { NameId cooked; NameId raw; };                  // cooked 0: undefined (bad escape in a tagged template)
struct Template : Node { List<TemplatePart> parts; List<Expression*> expressions; };
struct TaggedTemplate : Node { Expression* tag; Template* quasi; };

// --- Names

/// A name that is read or written. `this`, `new.target` and `super` have these fields too: inside arrows they refer to
/// hidden bindings of the function around, and `symbol` 0 means the frame's own.
struct Identifier : Node {
    NameId name;
    // analysis:
    SymbolId symbol = 0;     // 0: a global, or found by name at run time
    ScopeId scope = 0;       // where it stands
};
struct BindingIdentifier : Node {
    NameId name;
    // analysis:
    SymbolId symbol = 0;
};
using This = Identifier;
using NewTarget = Identifier;
using Super = Identifier;

// --- Expressions

struct Spread : Node { Expression* argument; };
struct Array : Node { List<Expression*> elements; };  // Spread and Hole among them
struct Property {
    enum Type : std::uint8_t { Init, Get, Set, Method, Spread, Prototype /* __proto__: value */ } type;
    bool computed, shorthand;
    Expression* key;          // StringLiteral or NumberLiteral unless computed; null for Spread
    Expression* value;        // FunctionExpression for Get, Set and Method
};
struct Object : Node { List<Property> properties; };
struct FunctionExpression : Node { Function* function; };  // arrows included
struct ClassExpression : Node { Class* definition; };
struct Unary : Node { Operator op; Expression* operand; };
struct Update : Node { bool increment, prefix; Expression* target; };
struct Binary : Node { Operator op; Expression *left, *right; };
struct Logical : Node { Operator op; Expression *left, *right; };
struct PrivateIn : Node { Identifier* name; Expression* right; };   // the name begins with "#"
struct Conditional : Node { Expression *test, *consequent, *alternate; };
struct Assign : Node { Operator op; Pattern* target; Expression* value; };  // in sloppy code the target may be a Call, which throws
struct Sequence : Node { List<Expression*> expressions; };
struct Member : Node { NameId name; Expression* object; };
struct Index : Node { Expression *object, *key; };
struct PrivateMember : Node { Expression* object; Identifier* name; };
struct Call : Node { Expression* callee; List<Expression*> arguments; };
struct New : Node { Expression* callee; List<Expression*> arguments; };
struct Chain : Node { Expression* expression; };     // the whole of an optional chain: a short circuit ends here
struct ImportCall : Node { Expression *specifier, *options; };  // options may be null
struct Await : Node { Expression* argument; };
struct Yield : Node { Expression* argument; bool delegate; };   // argument may be null

// --- Patterns: one type for declarations, parameters and assignments

struct PatternProperty { bool computed; Expression* key; Pattern* target; };
struct ObjectPattern : Node { List<PatternProperty> properties; Pattern* rest; };
struct ArrayPattern : Node { List<Pattern*> elements; Pattern* rest; };  // a null element is a hole
struct Default : Node { Pattern* target; Expression* initialiser; };

// --- Statements

struct Block : Node { List<Statement*> body; ScopeId scope = 0; /* analysis: 0 when it declares nothing */ };
struct ExpressionStatement : Node { Expression* expression; };
struct If : Node { Expression* test; Statement *consequent, *alternate; };
struct While : Node { Expression* test; Statement* body; };  // DoWhile too
struct For : Node { Node* initialiser; Expression *test, *update; Statement* body; ScopeId scope = 0; };  // parts may be null
struct ForEach : Node { Node* left; Expression* right; Statement* body; bool await; ScopeId scope = 0; };  // ForIn, ForOf; left: Variables or a pattern
struct Jump : Node { NameId label; };                 // Break, Continue; 0: no label
struct Return : Node { Expression* argument; };       // may be null
struct With : Node { Expression* object; Statement* body; ScopeId scope = 0; };
struct Case { Expression* test; List<Statement*> body; };  // test null: default
struct Switch : Node { Expression* discriminant; List<Case> cases; ScopeId scope = 0; };
struct Labelled : Node { NameId label; Statement* body; };
struct Throw : Node { Expression* argument; };
struct Try : Node {
    Block* block;
    Pattern* parameter;  // null: `catch {`
    Block* handler;      // null: none
    Block* finaliser;    // null: none
    ScopeId scope = 0;   // of the catch parameter
};
struct Declarator { Pattern* target; Expression* initialiser; };  // initialiser may be null
struct Variables : Node {
    enum Type : std::uint8_t { Var, Let, Const } type;
    List<Declarator> declarators;
};
struct FunctionDeclaration : Node { BindingIdentifier* binding; Function* function; };
struct ClassDeclaration : Node { BindingIdentifier* binding; Class* definition; };

// --- Module items, in source order among the statements

struct Attribute { NameId key, value; };
struct ImportSpecifier { NameId imported; BindingIdentifier* local; };  // imported 0: the namespace
struct Import : Node { NameId source; List<Attribute> attributes; List<ImportSpecifier> specifiers; };
struct ExportSpecifier { NameId local, exported; Span span; };          // with a source: `local` is the name over there
struct ExportList : Node { NameId source; List<Attribute> attributes; List<ExportSpecifier> specifiers; };  // source 0: none
struct ExportDeclaration : Node { Statement* declaration; };            // Variables, FunctionDeclaration, ClassDeclaration
struct ExportDefault : Node { Node* value; BindingIdentifier* binding; };  // an expression, FunctionDeclaration or ClassDeclaration
struct ExportAll : Node { NameId source; List<Attribute> attributes; NameId exported; };  // exported 0: `export * from`

// --- Functions and classes

enum class FunctionKind : std::uint8_t {
    Script, Module, Eval,                       // the program itself
    Declaration, Expression, Arrow,
    Method, Getter, Setter,
    Constructor, DerivedConstructor,
    Fields, Statics,                            // a class's instance fields; its static fields and blocks
};

struct Function {
    FunctionKind kind;
    bool async = false, generator = false;
    bool strict = false;
    bool is_default = false;                    // the constructor that a class has by itself
    bool has_fields = false;                    // a constructor whose class has instance fields or private methods
    bool expression_body = false;               // body[0] is a Return
    bool simple_parameters = true, parameter_expressions = false, duplicate_parameters = false;
    // Set while parsing; arrows pass them outward, functions do not.
    bool uses_arguments = false, uses_this = false, uses_super_property = false;
    bool has_await = false, has_direct_eval = false;  // `for await` is an await
    FunctionId id = 0;
    Span span;                                  // what Function.prototype.toString shows
    BindingIdentifier* self = nullptr;          // the own name of a function expression, bound around its body
    std::uint16_t length = 0;                   // parameters before the first default or rest
    List<Pattern*> parameters;
    Pattern* rest = nullptr;
    List<Statement*> body;
    struct ClassElement* const* fields = nullptr;  // Fields, Statics: the elements that it initialises, in place of a body
    std::uint32_t field_count = 0;
    // analysis:
    ScopeId scope = 0;                          // parameters, and the body's names unless `body_scope`
    ScopeId body_scope = 0;                     // set when parameter expressions call for a scope of their own
    // Bindings that the function's entry fills; 0: nobody uses them. The last three serve arrows and direct evals inside.
    SymbolId self_symbol = 0, arguments_symbol = 0, this_symbol = 0, new_target_symbol = 0, callee_symbol = 0;
    std::uint32_t registers = 0;                // `this`, parameters and locals: temporaries begin here
};

struct ClassElement : Node {
    enum Type : std::uint8_t { Method, Getter, Setter, Field, StaticBlock } type;
    bool is_static, computed;
    Expression* key;                            // StringLiteral, NumberLiteral, an Identifier "#x", or any when computed
    Node* value;                                // FunctionExpression; a field's initialiser or null; a Block
    SymbolId key_symbol = 0;                    // analysis: hidden binding that keeps a computed field's key
};
struct PrivateName { NameId name; enum Type : std::uint8_t { Field, Method, Getter, Setter, Accessor } type; bool is_static; };
struct Class {
    BindingIdentifier* self = nullptr;          // the name inside the class body
    Expression* heritage = nullptr;
    Function* constructor = nullptr;            // the parser makes the one that is left out: Function::is_default
    List<ClassElement*> elements;               // in source order, without the constructor
    Function* fields = nullptr;                 // null: none
    Function* statics = nullptr;                // null: none
    List<PrivateName> private_names;
    Span span;
    ScopeId scope = 0;                          // analysis: own name, private names, computed field keys
};

}
