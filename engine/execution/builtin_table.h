#pragma once

// Builtins are constant tables, at the end of the file that defines their functions:
//
//     constexpr BuiltinProperty map_prototype_properties[] = {
//         {"clear", 0, clear},                                         // a method
//         link("constructor", Intrinsic::Map),
//         {"entries", 0, entries, Intrinsic::MapPrototypeEntries},     // with a handle of its own in the realm
//         {"get", 1, get, get_quickly},                                // one that mostly needs no frame
//         getter("size", size),
//         same_as("[Symbol.iterator]", Intrinsic::MapPrototypeEntries),
//         tag("Map"),
//     };
//     }
//     const BuiltinObject builtins::map_prototype{Intrinsic::MapPrototype, map_prototype_properties};
//
// The order of the rows is the order of the properties. engine/builtins/builtins.def lists the objects.

#include "engine/execution/realm.h"
#include "engine/objects/function.h"
#include "engine/values/string.h"

namespace quor {

/// Whether a value is the builtin function with this code, of any realm.
inline bool is_builtin(const Heap& heap, Value value, NativeFunction code) {
    return value.tag() == Tag::BuiltinFunction && heap[Index<BuiltinFunctionHeapData>(value)].function == code;
}
inline bool is_builtin(const Heap& heap, Value value, QuickFunction code) {
    return value.tag() == Tag::BuiltinFunction && heap[Index<BuiltinFunctionHeapData>(value)].quick == code;
}

/// A property's name in a table: a text, or "[Symbol.iterator]" and its like.
struct BuiltinKey {
    consteval BuiltinKey(const char* text) : text(text) {
        if (!this->text.starts_with("[Symbol.")) return;
        constexpr std::string_view symbols[] = {"asyncIterator", "hasInstance", "isConcatSpreadable",
                                                "iterator",      "match",       "matchAll",
                                                "replace",       "search",      "species",
                                                "split",         "toPrimitive", "toStringTag",
                                                "unscopables"};
        const auto found = std::ranges::find(symbols, this->text.substr(8, this->text.size() - 9));
        if (found == std::end(symbols)) no_such_builtin_string();
        symbol = static_cast<std::uint8_t>(found - symbols + 1);
    }
    std::string_view text;
    std::uint8_t symbol = 0;  // a WellKnownSymbol
};

struct BuiltinProperty {
    enum Kind : std::uint8_t {
        Method,
        Accessor,
        Link,
        AccessorLink,
        NumberValue,
        TextValue,
        SymbolValue,
        TrueValue
    } kind = Method;
    BuiltinKey key;
    std::uint8_t length = 0;
    Attributes attributes = HiddenAttributes;
    Intrinsic intrinsic = Intrinsic::None;  // Link, AccessorLink: what it refers to; Method: where the function is kept
    NativeFunction function = nullptr, setter = nullptr;
    QuickFunction quick = nullptr;
    double number = 0;
    std::string_view text = {};

    /// A method.
    consteval BuiltinProperty(BuiltinKey key, std::uint8_t length, NativeFunction function,
                              Intrinsic kept_as = Intrinsic::None)
        : key(key), length(length), intrinsic(kept_as), function(function) {}
    consteval BuiltinProperty(BuiltinKey key, std::uint8_t length, NativeFunction function, QuickFunction quick)
        : key(key), length(length), function(function), quick(quick) {}
    /// Anything else: see the functions below.
    consteval BuiltinProperty(Kind kind, BuiltinKey key, Attributes attributes)
        : kind(kind), key(key), attributes(attributes) {}
};

consteval BuiltinProperty link(BuiltinKey key, Intrinsic to, Attributes attributes = HiddenAttributes) {
    BuiltinProperty row(BuiltinProperty::Link, key, attributes);
    row.intrinsic = to;
    return row;
}
consteval BuiltinProperty same_as(BuiltinKey key, Intrinsic to) { return link(key, to); }
consteval BuiltinProperty accessor(BuiltinKey key, NativeFunction getter, NativeFunction setter) {
    BuiltinProperty row(BuiltinProperty::Accessor, key, Attributes(Configurable | IsAccessor));
    row.function = getter, row.setter = setter;
    return row;
}
consteval BuiltinProperty getter(BuiltinKey key, NativeFunction getter) { return accessor(key, getter, nullptr); }
consteval BuiltinProperty constant(BuiltinKey key, double value) {
    BuiltinProperty row(BuiltinProperty::NumberValue, key, Attributes(0));
    row.number = value;
    return row;
}
consteval BuiltinProperty text(BuiltinKey key, std::string_view value, Attributes attributes = HiddenAttributes) {
    BuiltinProperty row(BuiltinProperty::TextValue, key, attributes);
    row.text = value;
    return row;
}
consteval BuiltinProperty symbol_constant(BuiltinKey key, WellKnownSymbol value) {
    BuiltinProperty row(BuiltinProperty::SymbolValue, key, Attributes(0));
    row.number = static_cast<double>(value);
    return row;
}
/// An accessor whose getter and setter are one function that the realm keeps.
consteval BuiltinProperty accessor_link(BuiltinKey key, Intrinsic function) {
    BuiltinProperty row(BuiltinProperty::AccessorLink, key, Attributes(Configurable | IsAccessor));
    row.intrinsic = function;
    return row;
}
/// A property that a script could have made by assigning true.
consteval BuiltinProperty marker(BuiltinKey key) { return {BuiltinProperty::TrueValue, key, AllAttributes}; }
/// A function that answers its this value: iterators are their own iterators, constructors their own species.
ThrowOr<> return_this(Agent& agent, Value this_value, Arguments arguments, Gc gc);
/// [Symbol.species]
consteval BuiltinProperty species() { return getter("[Symbol.species]", return_this); }
/// [Symbol.toStringTag]
consteval BuiltinProperty tag(std::string_view value) { return text("[Symbol.toStringTag]", value, Configurable); }
/// A method with other attributes than usual.
consteval BuiltinProperty with_attributes(BuiltinProperty row, Attributes attributes) {
    row.attributes = attributes;
    return row;
}

/// A prototype or namespace object.
struct BuiltinObject {
    Intrinsic object;
    std::span<const BuiltinProperty> properties;
    Intrinsic prototype = Intrinsic::ObjectPrototype;
};
/// A constructor; its property `prototype` comes where the table has link("prototype", ...).
struct BuiltinConstructor {
    Intrinsic function;
    std::string_view name;
    std::uint8_t length;
    NativeConstructor construct;
    std::span<const BuiltinProperty> properties;
    Intrinsic prototype = Intrinsic::FunctionPrototype;
};

/// The tables of all builtins.
namespace builtins {
#define OBJECT(name) extern const BuiltinObject name;
#define CONSTRUCTOR(name) extern const BuiltinConstructor name;
#include "engine/builtins/builtins.def"
}

/// Defines the properties on an object that no script has seen yet.
void define_builtins(Agent& agent, Object object, std::span<const BuiltinProperty> properties);

}
