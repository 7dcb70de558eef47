// Errors of scripts as reports show them.

#include <filesystem>

#include "engine/bytecode/code.h"
#include "engine/objects/object.h"
#include "engine/objects/primitive_object.h"
#include "runtime/host_data.h"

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

/// Files below the current folder are shown as a user would type them.
std::string shown_name(const std::string& name) {
    std::error_code error;
    const std::string folder = std::filesystem::current_path(error).string() + "/";
    return !error && name.starts_with(folder) ? name.substr(folder.size()) : name;
}

struct Place {
    quor::Index<quor::SourceCodeHeapData> source;
    std::uint32_t start = 0, end = 0;
};

CoreError describe(Agent& agent, Value value, Place place, ErrorKind kind, Gc gc) {
    if (value.tag() == quor::Tag::Error) {  // where it was made says more than where it was thrown last
        const quor::ErrorHeapData& record = agent.heap[quor::Index<quor::ErrorHeapData>(value)];
        if (record.source) place = {record.source, record.start, record.end};
    }
    std::optional<NamedSource> source;
    if (place.source) {
        const quor::SourceCodeHeapData& record = agent.heap[place.source];
        source = {shown_name(record.name), record.parsed->text};
    }
    CoreError error = make_error(kind, {text_of_thrown(agent, value, gc)});
    error.source = std::move(source);
    if (error.source) error.span = {place.start, place.end};
    return error;
}

}

CoreError take_thrown(Agent& agent, ErrorKind kind, Gc gc) {
    const Place place{agent.thrown_source, agent.thrown_start, agent.thrown_end};
    agent.thrown_source = {};
    return describe(agent, std::exchange(agent.thrown, {}), place, kind, gc);
}

CoreError describe_rejection(Agent& agent, Value reason, ErrorKind kind, Gc gc) {
    return describe(agent, reason, {}, kind, gc);
}

}
