#pragma once

// The test data of the URL and URLPattern Standards, which lies beside the project where it is present at all.

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

#include "support/json.h"

/// The parsed file, or null when it is not there.
inline quillmere::JsonValue standard_data(const std::string& name) {
    for (const std::string folder : {"../shared/data/url/", "../../shared/data/url/"}) {
        if (std::ifstream file(folder + name); file) {
            auto value = quillmere::parse_json(std::string(std::istreambuf_iterator<char>(file), {}));
            EXPECT_TRUE(value) << value.error();
            return value.value_or(quillmere::JsonValue());
        }
    }
    return {};
}

/// The member's text, or nothing when it is no string.
inline const std::string* text_member(const quillmere::JsonValue& object, std::string_view name) {
    const quillmere::JsonValue* const member = object.find(name);
    return member != nullptr ? member->as<std::string>() : nullptr;
}

#define STANDARD_DATA(variable, name)                          \
    const quillmere::JsonValue variable = standard_data(name); \
    if (variable.as<std::nullptr_t>() != nullptr) GTEST_SKIP() << name " is not here"
