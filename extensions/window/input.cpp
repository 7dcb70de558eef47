#include "extensions/window/input.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <concepts>

#include "support/json.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quillmere::window {

namespace {

struct Key {
    SDL_Scancode scancode;
    std::string_view code;
    std::uint32_t key_code;
    int location;
    std::string_view key;
};
constexpr Key keys[] = {
#define KEY(name, code, key_code, location, key) {SDL_SCANCODE_##name, code, key_code, location, key},
#include "extensions/window/keys.def"
};
const Key& find_key(SDL_Scancode scancode) {
    static constexpr Key unknown{SDL_SCANCODE_UNKNOWN, "Unidentified", 0, 0, ""};
    const auto* const found = std::ranges::find(keys, scancode, &Key::scancode);
    return found == std::end(keys) ? unknown : *found;
}

/// The key that usually means what the layout gives this one; none when that is a character.
SDL_Scancode usual_key(SDL_Keycode meaning) {
    switch (meaning) {
        case SDLK_RETURN: return SDL_SCANCODE_RETURN;
        case SDLK_ESCAPE: return SDL_SCANCODE_ESCAPE;
        case SDLK_BACKSPACE: return SDL_SCANCODE_BACKSPACE;
        case SDLK_TAB: return SDL_SCANCODE_TAB;
        case SDLK_DELETE: return SDL_SCANCODE_DELETE;
        default:
            return meaning & SDLK_SCANCODE_MASK ? static_cast<SDL_Scancode>(meaning & ~SDLK_SCANCODE_MASK)
                                                : SDL_SCANCODE_UNKNOWN;
    }
}

/// What a key means that produces no text, as with Control held.
std::string meaning_of(const SDL_Keysym& key) {
    if (const SDL_Scancode usual = usual_key(key.sym)) {
        const std::string_view name = find_key(usual).key;
        return std::string(name.empty() ? "Unidentified" : name);
    }
    if (key.sym <= 0) return "Unidentified";
    if (key.sym == SDLK_SCANCODE_MASK) return "Dead";  // an accent that waits for its letter
    const bool is_upper = bool(key.mod & KMOD_SHIFT) != bool(key.mod & KMOD_CAPS);
    std::string text;
    utf::append(text, static_cast<char32_t>(is_upper ? u_toupper(key.sym) : key.sym));
    return text;
}

/// A JSON object, written member by member.
class Object {
public:
    Object& add(std::string_view name, auto value) {
        text_ += text_.empty() ? "{\"" : ",\"";
        text_.append(name).append("\":");
        if constexpr (std::same_as<decltype(value), bool>) {
            text_ += value ? "true" : "false";
        } else if constexpr (std::integral<decltype(value)>) {
            text_ += std::to_string(value);
        } else if constexpr (std::floating_point<decltype(value)>) {
            const std::string number = positional(value);
            text_ += number.contains('.') ? number : number + ".0";
        } else {
            append_json_string(text_, value);
        }
        return *this;
    }
    Object& add_modifiers(std::uint16_t modifiers) {
        return add("altKey", bool(modifiers & KMOD_ALT))
            .add("ctrlKey", bool(modifiers & KMOD_CTRL))
            .add("metaKey", bool(modifiers & KMOD_GUI))
            .add("shiftKey", bool(modifiers & KMOD_SHIFT));
    }
    std::string text() const { return text_ + "}"; }

private:
    std::string text_;
};

std::string members(std::string_view type, const std::string& detail) {
    return "\"type\":\"" + std::string(type) + "\",\"detail\":" + detail;
}

}

std::string Input::describe(const SDL_Event& event, std::string_view typed, double scale) {
    switch (event.type) {
        case SDL_WINDOWEVENT:
            if (event.window.event == SDL_WINDOWEVENT_CLOSE) return members("close", "{}");
            if (event.window.event != SDL_WINDOWEVENT_SIZE_CHANGED) return "";
            return members("resize", Object()
                                         .add("width", event.window.data1)
                                         .add("height", event.window.data2)
                                         .add("scaleFactor", scale)
                                         .text());
        case SDL_KEYDOWN:
        case SDL_KEYUP: return describe_key(event.key, typed);
        case SDL_MOUSEMOTION: x_ = event.motion.x, y_ = event.motion.y; return describe_mouse("mousemove", -1);
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP: return describe_button(event.button);
        default: return "";
    }
}

std::string Input::describe_key(const SDL_KeyboardEvent& event, std::string_view typed) {
    const bool is_down = event.type == SDL_KEYDOWN;
    const Key& key = find_key(event.keysym.scancode);
    modifiers_ = event.keysym.mod;

    // Text comes with the press only; the release means the same.
    std::string text(typed);
    if (const auto held = typed_.extract(event.keysym.scancode); held && !is_down) text = held.mapped();
    if (is_down && !text.empty()) typed_[event.keysym.scancode] = text;

    return members(is_down ? "keydown" : "keyup", Object()
                                                      .add("key", text.empty() ? meaning_of(event.keysym) : text)
                                                      .add("code", key.code)
                                                      .add("keyCode", key.key_code)
                                                      .add("which", key.key_code)
                                                      .add("location", key.location)
                                                      .add_modifiers(modifiers_)
                                                      .add("repeat", event.repeat != 0)
                                                      .add("isComposing", false)
                                                      .text());
}

std::string Input::describe_button(const SDL_MouseButtonEvent& event) {
    const bool is_down = event.type == SDL_MOUSEBUTTONDOWN;
    const int button = event.button - 1;  // left, middle, right, back, forward
    // The right one has the second bit, the middle one the third.
    const int place = button == 1 ? 2 : button == 2 ? 1 : std::min(button, 31);
    buttons_ = is_down ? buttons_ | 1u << place : buttons_ & ~(1u << place);
    return describe_mouse(is_down ? "mousedown" : "mouseup", button);
}

std::string Input::describe_mouse(std::string_view type, int button) const {
    return members(type, Object()
                             .add("x", x_)
                             .add("y", y_)
                             .add("button", button)
                             .add("buttons", buttons_)
                             .add_modifiers(modifiers_)
                             .text());
}

}
