#include "extensions/window/input.h"

#include <gtest/gtest.h>

using quillmere::window::Input;

namespace {

SDL_Event key(SDL_EventType type, SDL_Scancode scancode, SDL_Keycode meaning, int modifiers = 0, bool repeat = false) {
    SDL_Event event{.key = {.type = static_cast<Uint32>(type), .repeat = repeat}};
    event.key.keysym = {.scancode = scancode, .sym = meaning, .mod = static_cast<Uint16>(modifiers)};
    return event;
}
SDL_Event button(SDL_EventType type, int number) {
    return {.button = {.type = static_cast<Uint32>(type), .button = static_cast<Uint8>(number)}};
}
SDL_Event move(int x, int y) { return {.motion = {.type = SDL_MOUSEMOTION, .x = x, .y = y}}; }
SDL_Event resize(int width, int height) {
    return {
        .window = {.type = SDL_WINDOWEVENT, .event = SDL_WINDOWEVENT_SIZE_CHANGED, .data1 = width, .data2 = height}};
}

/// The values of an event's details, one behind the other; flags that are false are left out.
std::string brief(const std::string& description) {
    std::string text;
    for (std::size_t at = description.find('{') + 1; at < description.size();) {
        const std::size_t colon = description.find("\":", at), end = description.find_first_of(",}", colon);
        const std::string name = description.substr(at + 1, colon - at - 1);
        const std::string value = description.substr(colon + 2, end - colon - 2);
        if (value == "true") text += ' ' + name;
        if (value != "true" && value != "false") text += (text.empty() ? "" : " ") + value;
        at = end + 1;
    }
    return text;
}

}

TEST(Input, texts) {
    Input input;
    EXPECT_EQ(input.describe(resize(1024, 768), "", 1),
              R"("type":"resize","detail":{"width":1024,"height":768,"scaleFactor":1.0})");
    EXPECT_EQ(
        input.describe(key(SDL_KEYDOWN, SDL_SCANCODE_A, SDLK_a), "a", 1),
        R"("type":"keydown","detail":{"key":"a","code":"KeyA","keyCode":65,"which":65,"location":0,"altKey":false,)"
        R"("ctrlKey":false,"metaKey":false,"shiftKey":false,"repeat":false,"isComposing":false})");
    EXPECT_EQ(input.describe(move(3, 5), "", 1.25),
              R"("type":"mousemove","detail":{"x":3.0,"y":5.0,"button":-1,"buttons":0,"altKey":false,"ctrlKey":false,)"
              R"("metaKey":false,"shiftKey":false})");
    EXPECT_EQ(input.describe({.window = {.type = SDL_WINDOWEVENT, .event = SDL_WINDOWEVENT_CLOSE}}, "", 1),
              R"("type":"close","detail":{})");
    EXPECT_EQ(input.describe({.window = {.type = SDL_WINDOWEVENT, .event = SDL_WINDOWEVENT_MOVED}}, "", 1), "");
    EXPECT_EQ(input.describe({.type = SDL_QUIT}, "", 1), "");
}

TEST(Input, keys) {
    struct Case {
        SDL_Event event;
        const char *typed, *wanted;
    };
    const Case cases[] = {
        {key(SDL_KEYDOWN, SDL_SCANCODE_LSHIFT, SDLK_LSHIFT, KMOD_LSHIFT), "",
         R"("Shift" "ShiftLeft" 16 16 1 shiftKey)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_Q, SDLK_a, KMOD_LSHIFT), "A", R"("A" "KeyQ" 81 81 0 shiftKey)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_Q, SDLK_a, KMOD_LSHIFT, true), "A", R"("A" "KeyQ" 81 81 0 shiftKey repeat)"},
        {key(SDL_KEYUP, SDL_SCANCODE_Q, SDLK_a), "", R"("A" "KeyQ" 81 81 0)"},
        {key(SDL_KEYUP, SDL_SCANCODE_Q, SDLK_a), "", R"("a" "KeyQ" 81 81 0)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_C, SDLK_c, KMOD_RCTRL), "", R"("c" "KeyC" 67 67 0 ctrlKey)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_Z, SDLK_z, KMOD_LCTRL | KMOD_RSHIFT), "",
         R"("Z" "KeyZ" 90 90 0 ctrlKey shiftKey)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_LEFTBRACKET, 0xFC), "ü", R"("ü" "BracketLeft" 219 219 0)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_SPACE, SDLK_SPACE), " ", R"(" " "Space" 32 32 0)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_CAPSLOCK, SDLK_ESCAPE), "", R"("Escape" "CapsLock" 20 20 0)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_KP_ENTER, SDLK_KP_ENTER), "", R"("Enter" "NumpadEnter" 13 13 3)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_KP_7, SDLK_KP_7), "7", R"("7" "Numpad7" 103 103 3)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_KP_4, SDLK_KP_4), "", R"("ArrowLeft" "Numpad4" 100 100 3)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_F13, SDLK_F13), "", R"("F13" "F13" 124 124 0)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_RGUI, SDLK_RGUI, KMOD_RGUI), "", R"("Meta" "MetaRight" 91 91 2 metaKey)"},
        {key(SDL_KEYDOWN, SDL_SCANCODE_UNKNOWN, SDLK_UNKNOWN), "", R"("Unidentified" "Unidentified" 0 0 0)"},
    };
    Input input;
    for (const Case& test : cases) EXPECT_EQ(brief(input.describe(test.event, test.typed, 1)), test.wanted);
}

TEST(Input, buttons) {
    Input input;
    const auto say = [&](const SDL_Event& event) { return brief(input.describe(event, "", 1)); };
    EXPECT_EQ(say(button(SDL_MOUSEBUTTONDOWN, 2)), "0.0 0.0 1 4");
    say(move(10, 20));
    EXPECT_EQ(say(button(SDL_MOUSEBUTTONDOWN, 3)), "10.0 20.0 2 6");
    EXPECT_EQ(say(button(SDL_MOUSEBUTTONDOWN, 1)), "10.0 20.0 0 7");
    EXPECT_EQ(say(button(SDL_MOUSEBUTTONUP, 2)), "10.0 20.0 1 3");
    EXPECT_EQ(say(button(SDL_MOUSEBUTTONDOWN, 4)), "10.0 20.0 3 11");
    EXPECT_EQ(say(button(SDL_MOUSEBUTTONDOWN, 40)), "10.0 20.0 39 2147483659");
    say(key(SDL_KEYDOWN, SDL_SCANCODE_LALT, SDLK_LALT, KMOD_LALT));
    EXPECT_EQ(say(move(-1, 0)), "-1.0 0.0 -1 2147483659 altKey");
}
