#include "runtime/errors.h"

#include <filesystem>

#include "engine/bytecode/code.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"

namespace quillmere {

namespace {

/// ToString, but for what cannot be converted.
std::string text_of_thrown(Agent& agent, Value value, Gc gc) {
    const quor::Scoped kept(agent, value);
    if (!value.is_symbol()) {
        const ThrowOr<quor::String> text = quor::ToString(agent, value, gc);
        if (!text.threw()) return quor::to_utf8(agent, text.take());
        agent.thrown = {};
    }
    return quor::display_text(agent, *kept);
}

/// Adds what led to an error: its cause with that one's causes, or what an AggregateError gathers.
void add_causes(Agent& agent, Value error, std::vector<std::string>& causes, Gc gc) {
    constexpr std::size_t most = 8;  // for a report that can be read
    const quor::Scoped kept(agent, error);
    const auto add = [&](Value holder, std::string_view name) {
        const ThrowOr<> cause = quor::Get(agent, quor::Object(holder), quor::to_key(agent.heap, name), gc);
        if (cause.threw()) return agent.thrown = {}, false;
        if (cause.take().is_undefined() || causes.size() == most) return false;
        const quor::Scoped value(agent, cause.take());
        causes.push_back(text_of_thrown(agent, *value, gc));
        add_causes(agent, *value, causes, gc);
        return true;
    };
    if (error.tag() != quor::Tag::Error) return;
    add(error, "cause");
    const ThrowOr<> errors = quor::Get(agent, quor::Object(*kept), "errors", gc);
    if (errors.threw()) agent.thrown = {};
    if (errors.threw() || errors.take().tag() != quor::Tag::Array) return;
    const quor::Scoped list(agent, errors.take());
    for (std::size_t i = 0; add(*list, std::to_string(i)); ++i) {}
}

/// Files below the current folder are shown as a user would type them.
std::string shown_name(const std::string& name) {
    std::error_code error;
    const std::string folder = std::filesystem::current_path(error).string() + "/";
    return !error && name.starts_with(folder) ? name.substr(folder.size()) : name;
}

quor::SourcePlace find_place(const Agent& agent, Value value) {
    if (value.tag() == quor::Tag::Error) {  // where it was made says more than where it was thrown last
        const quor::SourcePlace made = agent.heap[quor::Index<quor::ErrorHeapData>(value)].place;
        if (made.source) return made;
    }
    return value == agent.last_thrown ? agent.thrown_place : quor::SourcePlace();
}

}

CoreError describe_thrown(Agent& agent, Value value, ErrorKind kind, Gc gc) {
    const quor::SourcePlace place = find_place(agent, value);
    std::optional<NamedSource> source;
    if (place.source) {
        const quor::SourceCodeHeapData& record = agent.heap[place.source];
        source = {shown_name(record.name), record.parsed->text};
    }
    const quor::Scoped kept(agent, value);
    CoreError error = make_error(kind, {text_of_thrown(agent, value, gc)});
    add_causes(agent, *kept, error.causes, gc);
    error.source = std::move(source);
    if (error.source) error.span = {place.start, place.end};
    return error;
}

CoreError take_thrown(Agent& agent, ErrorKind kind, Gc gc) {
    return describe_thrown(agent, std::exchange(agent.thrown, {}), kind, gc);
}

std::string place_of(Agent& agent, Value value) {
    const quor::SourcePlace place = find_place(agent, value);
    if (!place.source) return "";
    const quor::SourceCodeHeapData& source = agent.heap[place.source];
    const auto [line, column] = position_in(source.parsed->text, place.start);
    return shown_name(source.name) + ":" + std::to_string(line) + ":" + std::to_string(column);
}

}
