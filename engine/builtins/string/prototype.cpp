// 22.1.3 Properties of the String Prototype Object

#include "engine/builtins/string/methods.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/primitive_object.h"

namespace quor {

namespace {

using namespace string_builtins;

/// 22.1.3.35.1 ThisStringValue: toString and valueOf
ThrowOr<> this_string_value(Agent& agent, Value this_value, Arguments, Gc) {
    // A primitive passes straight through, and a wrapper object is opened to get at the primitive
    // inside. A wrapper of another kind, such as one around a number, falls through to the
    // TypeError. Nothing is converted here, so an object's own toString is never called.
    if (this_value.is_string()) return this_value;
    if (this_value.tag() == Tag::PrimitiveObject) {
        const Value primitive = agent.heap[Index<PrimitiveObjectHeapData>(this_value)].primitive;
        if (primitive.is_string()) return primitive;
    }
    return agent.throw_type_error("Not a string value");
}

// Serves as a template argument by value. The characters therefore sit in arrays inside the
// struct, since a pointer to a string literal can't be a template argument. Each array has room
// for seven characters and the closing null, so a longer name would not compile.
struct Element {
    char tag[8];
    char attribute[8] = "";
};

/// B.2.2.2.1 CreateHTML
template <Element element>
ThrowOr<> html(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    // The this value is converted before the argument, an order that a script can see. The text
    // stays in a Scoped because the ToString below may run script code.
    const Scoped content(agent, TRY(this_text(agent, this_value, gc)));
    TextBuilder result;
    result.add("<");
    result.add(element.tag);
    // Elements without an attribute never touch the argument, so big(x) doesn't convert x. With an
    // attribute, an undefined argument is converted like any other and appears as the text
    // undefined.
    if (*element.attribute) {
        const String value = TRY(ToString(agent, arguments[0], gc));
        std::string escaped(text_of(agent, value));
        // After a replacement the search resumes at the new ampersand. That ends, because the
        // inserted text holds no quote itself: a"b becomes a&quot;b, and the next find runs to the
        // end.
        for (std::size_t at = 0; (at = escaped.find('"', at)) != escaped.npos;) escaped.replace(at, 1, "&quot;");
        for (const std::string_view part : {std::string_view(" "), std::string_view(element.attribute),
                                            std::string_view("=\""), std::string_view(escaped), std::string_view("\"")})
            result.add(part);
    }
    result.add(">");
    result.add(text_of(agent, *content));
    result.add("</");
    result.add(element.tag);
    result.add(">");
    return result.finish(agent);
}

/// A method whose operands are mostly ready: then it needs no frame.
template <class Operands, typename Operands::Answer& answer>
consteval BuiltinProperty quick(BuiltinKey key, std::uint8_t length) {
    // The general path: read may convert operands, run script code and throw, and TRY passes the
    // exception on before answer is reached.
    const NativeFunction function = [](Agent& agent, Value this_value, Arguments arguments, Gc gc) -> ThrowOr<> {
        return answer(agent, TRY(Operands::read(agent, this_value, arguments, gc)));
    };
    // The short path gets no Gc and uses operands that need no conversion. An empty Value, which
    // is not undefined, reports that they weren't ready. Both paths end in the same answer
    // function, so a method can't behave differently between them.
    const QuickFunction at_once = [](Agent& agent, Value this_value, Arguments arguments) {
        const auto operands = Operands::ready(this_value, arguments);
        return operands ? answer(agent, *operands) : Value();
    };
    return {key, length, function, at_once};
}

// The operand type carries what differs between the quick methods: endsWith counts from the_end
// where the others start at 0, and indexOf asks for RegExps::Convert, so that a RegExp is searched
// for as text. The trim entries name an intrinsic that trimLeft and trimRight refer to, which
// makes each pair one and the same function object. The locale variants of the case methods share
// their function with the plain ones.
constexpr BuiltinProperty properties[] = {
    quick<Place, at>("at", 1),
    quick<Place, char_at>("charAt", 1),
    quick<Place, char_code_at>("charCodeAt", 1),
    quick<Place, code_point_at>("codePointAt", 1),
    {"concat", 1, concat},
    link("constructor", Intrinsic::String),
    quick<SearchFrom<the_end>, ends_with>("endsWith", 1),
    quick<SearchFrom<0>, includes>("includes", 1),
    quick<SearchFrom<0, RegExps::Convert>, index_of>("indexOf", 1),
    {"isWellFormed", 0, is_well_formed},
    {"lastIndexOf", 1, last_index_of},
    {"localeCompare", 1, locale_compare},
    {"match", 1, match},
    {"matchAll", 1, match_all},
    {"normalize", 0, normalize},
    {"padEnd", 1, pad_end},
    {"padStart", 1, pad_start},
    {"repeat", 1, repeat},
    {"replace", 2, replace},
    {"replaceAll", 2, replace_all},
    {"search", 1, search},
    quick<Part, slice>("slice", 2),
    {"split", 2, split},
    quick<SearchFrom<0>, starts_with>("startsWith", 1),
    quick<Part, substring>("substring", 2),
    {"toLocaleLowerCase", 0, to_lower_case},
    {"toLocaleUpperCase", 0, to_upper_case},
    {"toLowerCase", 0, to_lower_case},
    {"toString", 0, this_string_value},
    {"toUpperCase", 0, to_upper_case},
    {"toWellFormed", 0, to_well_formed},
    {"trim", 0, trim},
    {"trimEnd", 0, trim_end, Intrinsic::StringPrototypeTrimEnd},
    {"trimStart", 0, trim_start, Intrinsic::StringPrototypeTrimStart},
    {"valueOf", 0, this_string_value},
    {"[Symbol.iterator]", 0, iterate},
    quick<Part, substr>("substr", 2),
    {"anchor", 1, html<Element{"a", "name"}>},
    {"big", 0, html<Element{"big"}>},
    {"blink", 0, html<Element{"blink"}>},
    {"bold", 0, html<Element{"b"}>},
    {"fixed", 0, html<Element{"tt"}>},
    {"fontcolor", 1, html<Element{"font", "color"}>},
    {"fontsize", 1, html<Element{"font", "size"}>},
    {"italics", 0, html<Element{"i"}>},
    {"link", 1, html<Element{"a", "href"}>},
    {"small", 0, html<Element{"small"}>},
    {"strike", 0, html<Element{"strike"}>},
    {"sub", 0, html<Element{"sub"}>},
    {"sup", 0, html<Element{"sup"}>},
    same_as("trimLeft", Intrinsic::StringPrototypeTrimStart),
    same_as("trimRight", Intrinsic::StringPrototypeTrimEnd),
};

}

const BuiltinObject builtins::string_prototype{Intrinsic::StringPrototype, properties};

}
