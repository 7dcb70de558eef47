// The operations behind quillmere:window.

#include "extensions/profile.h"
#include "extensions/window/windows.h"
#include "runtime/host_data.h"
#include "support/json.h"

namespace quillmere {

using namespace window;

namespace {

quor::Threw window_error(Agent& agent, std::string_view operation, std::string_view reason) {
    return agent.throw_error("window." + std::string(operation) + ": " + std::string(reason));
}

ThrowOr<NativeWindow*> find_window(Agent& agent, Windows& windows, std::string_view operation, std::uint32_t id) {
    NativeWindow* const window = windows.find(id);
    if (!window) return window_error(agent, operation, "window has been closed");
    return window;
}

/// Options of a wrong type are ignored.
Options read_options(const JsonValue& json) {
    Options options;
    const auto take = [&]<class T>(std::string_view name, T& option) {
        const JsonValue* const member = json.find(name);
        if (const T* const value = member ? member->as<T>() : nullptr) option = *value;
    };
    const auto take_length = [&](std::string_view name, std::uint32_t& option) {
        double length = -1;
        take(name, length);
        if (length >= 0 && length < 0x1p64 && length == std::trunc(length))
            option = static_cast<std::uint32_t>(static_cast<std::uint64_t>(length));
    };
    take("title", options.title);
    take_length("width", options.width);
    take_length("height", options.height);
    take("resizable", options.resizable);
    take("visible", options.visible);
    return options;
}

constexpr std::string_view no_size = "width and height must be positive";
constexpr std::string_view not_unicode = "a text holds half of a surrogate pair";

/// The new window's number, as text.
ThrowOr<std::string> create(Agent& agent, Windows& windows, canvas::UnicodeText text) {
    const auto fail = [&](std::string_view reason) { return window_error(agent, "createWindow", reason); };
    if (!text) return fail(not_unicode);
    const auto json = parse_json(*text);
    if (!json) return fail("invalid options JSON: " + json.error());
    const Options options = read_options(*json);
    if (options.width == 0 || options.height == 0) return fail(no_size);
    if (!utf::is_valid_utf8(options.title)) return fail(not_unicode);

    if (const Result<> started = windows.start(); !started)
        return fail("failed to initialize event loop: " + started.error());
    host_data(agent).loop.iteration_hook = [&windows] {
        windows.pump();
        return windows.is_any_open();
    };
    const Result<std::uint32_t> id = windows.open(options);
    if (!id) return fail(id.error());
    return std::to_string(*id);
}

void close(Windows& windows, U32 id) { windows.close(id); }

std::string poll_events(Windows& windows) {
    windows.pump();
    return windows.take_events();
}

ThrowOr<std::string> raw_handle(Agent& agent, Windows& windows, U32 id) {
    const NativeWindow* const window = TRY(find_window(agent, windows, "rawHandle", id));
    const Result<NativeHandle> handle = window->handle();
    if (!handle) return window_error(agent, "rawHandle", "window_handle unavailable: " + handle.error());
    const Extent extent = window->extent();
    return to_json({JsonValue::Object{{"system", {std::string(handle->system)}},
                                      {"windowHandle", {std::to_string(handle->window)}},
                                      {"displayHandle", {std::to_string(handle->display)}},
                                      {"width", {double(extent.pixel_width)}},
                                      {"height", {double(extent.pixel_height)}}}});
}

ThrowOr<void> set_title(Agent& agent, Windows& windows, U32 id, canvas::UnicodeText title) {
    if (!title) return window_error(agent, "setTitle", not_unicode);
    TRY(find_window(agent, windows, "setTitle", id))->set_title(*title);
    return {};
}

ThrowOr<std::string> get_size(Agent& agent, Windows& windows, U32 id) {
    const Extent extent = TRY(find_window(agent, windows, "getSize", id))->extent();
    return to_json({JsonValue::Object{
        {"width", {double(extent.width)}}, {"height", {double(extent.height)}}, {"scaleFactor", {extent.scale()}}}});
}

ThrowOr<void> set_size(Agent& agent, Windows& windows, U32 id, U32 width, U32 height) {
    if (width == 0 || height == 0) return window_error(agent, "setSize", no_size);
    TRY(find_window(agent, windows, "setSize", id))->set_size(width, height);
    return {};
}

/// Only what plainly says no hides the window: an empty text shows it.
ThrowOr<void> set_visible(Agent& agent, Windows& windows, U32 id, Value visible) {
    const bool is_no = visible == quor::undefined || visible == quor::null || visible == quor::boolean(false) ||
                       visible == Value::integer(0);
    TRY(find_window(agent, windows, "setVisible", id))->set_visible(!is_no);
    return {};
}

ThrowOr<void> present(Agent& agent, Windows& windows, std::string_view operation, std::uint32_t id, Picture picture) {
    const Result<> shown = TRY(find_window(agent, windows, operation, id))->present(std::move(picture));
    if (!shown) return window_error(agent, operation, "create_surface: " + shown.error());
    return {};
}
/// Windows are opaque, so the last channel says nothing.
ThrowOr<void> present_color(Agent& agent, Windows& windows, U32 id, Real red, Real green, Real blue, Real) {
    return present(agent, windows, "present", id,
                   Picture(static_cast<float>(red), static_cast<float>(green), static_cast<float>(blue)));
}
ThrowOr<void> present_canvas(Agent& agent, Windows& windows, canvas::CanvasStore& store, U32 id, U32 canvas_id) {
    const canvas::Canvas* const canvas = store.canvases.get_mut(canvas_id);
    if (!canvas) return window_error(agent, "presentCanvas", "canvas rid " + std::to_string(canvas_id) + " not found");
    return present(agent, windows, "presentCanvas", id, Picture(*canvas));
}

constexpr Op ops[] = {
    {"internal_window_create", op<create>, 1},
    {"internal_window_close", op<close>, 1},
    {"internal_window_poll_events", op<poll_events>, 0},
    {"internal_window_raw_handle", op<raw_handle>, 1},
    {"internal_window_set_title", op<set_title>, 2},
    {"internal_window_get_size", op<get_size>, 1},
    {"internal_window_set_size", op<set_size>, 3},
    {"internal_window_set_visible", op<set_visible>, 2},
    {"internal_window_present_color", op<present_color>, 5},
    {"internal_window_present_canvas", op<present_canvas>, 2},
};

}

extern const ScriptSource window_modules[];

constinit const Extension window_extension{
    .name = "quillmere:window",
    .ops = ops,
    .modules = window_modules,
    .on_main_thread = true,
};

}
