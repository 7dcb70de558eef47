#include "cli/arguments.h"

#include <gtest/gtest.h>

using namespace quillmere;

TEST(Arguments, of_run_end_its_options_at_the_first_one_for_the_script) {
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"run", "x.ts", "-v", "a"}, "x.ts verbose: a"},
        {{"run", "-vn", "x.ts", "a", "-v", "--reload"}, "x.ts verbose no_strict: a -v --reload"},
        {{"run", "x.ts", "--reload", "-x", "-v"}, "x.ts reload: -x -v"},
        {{"run", "x.ts", "--", "-v", "--"}, "x.ts: -v --"},
        {{"run", "x.ts", "-version", "-v"}, "x.ts: -version -v"},
        {{"run", "--", "-v"}, "-v:"},
    };
    for (const auto& [arguments, expected] : cases) {
        const auto outcome = parse_arguments(arguments);
        ASSERT_TRUE(std::holds_alternative<ParsedArguments>(outcome)) << expected;
        const auto& parsed = std::get<ParsedArguments>(outcome);
        std::string result = *parsed.text("path");
        for (const char* flag : {"verbose", "no_strict", "reload"})
            result += parsed.flag(flag) ? " " + std::string(flag) : "";
        result += ":";
        for (const std::string& argument : parsed.list("args")) result += " " + argument;
        EXPECT_EQ(result, expected);
    }
}

TEST(Arguments, give_values_to_options_in_every_form) {
    for (const std::vector<std::string>& form : std::initializer_list<std::vector<std::string>>{
             {"-v", "1"}, {"-v1"}, {"-v=1"}, {"-fv1"}, {"--version", "1"}, {"--version=1"}}) {
        std::vector<std::string> arguments = {"upgrade"};
        arguments.insert(arguments.end(), form.begin(), form.end());
        const auto outcome = parse_arguments(arguments);
        ASSERT_TRUE(std::holds_alternative<ParsedArguments>(outcome)) << form[0];
        EXPECT_EQ(std::get<ParsedArguments>(outcome).text("version"), "1") << form[0];
    }
}
