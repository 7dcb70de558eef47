#include "support/proxy.h"

#include <gtest/gtest.h>

using namespace quillmere;

TEST(Proxy, IsChosenByProtocolAndHost) {
    const auto choose = [](std::string except, std::string_view host, std::string_view protocol = "http:") {
        return choose_proxy({"http://p", std::nullopt, std::move(except)}, protocol, host, 80).value_or("none");
    };
    EXPECT_EQ(choose("", "a"), "http://p");
    EXPECT_EQ(choose("", "a", "https:"), "none");
    EXPECT_EQ(choose("", "a", "HTTP:"), "none");
    const std::tuple<std::string, std::string_view, bool> cases[] = {
        {" Corp.Test ", "corp.test", false},
        {" Corp.Test ", "A.corp.test", false},
        {"corp.test", "mycorp.test", true},
        {".corp.test", "a.corp.test", false},
        {".corp.test", "corp.test", true},
        {"corp.test:80", "corp.test", false},
        {"corp.test:81", "corp.test", true},
        {"x,*", "any", false},
        {",,", "any", true},
    };
    for (const auto& [except, host, proxied] : cases)
        EXPECT_EQ(choose(except, host), proxied ? "http://p" : "none") << except << " " << host;
}
