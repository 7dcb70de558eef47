#include "io/report.h"

#include <gtest/gtest.h>

using namespace quillmere;

TEST(Error, fills_the_message_of_its_kind) {
    EXPECT_EQ(make_error(ErrorKind::ProcessError, {"kill", "linux", "{} gone"}).message,
              "Process error during kill (platform linux): {} gone");
}

TEST(Report, shows_the_marked_place_the_causes_and_the_help) {
    CoreError error = make_error(ErrorKind::SyntaxError, {"app.ts"}, {"Unexpected token", "two\nlines"});
    error.source = NamedSource{"app.ts", "1\n2\n3\n4\n5\n6\n\tconst ï = 12 + ;\n8\x1b\n9"};
    error.span = SourceSpan{24, 26};
    EXPECT_EQ(render_report(error), R"(quillmere::parse::syntax_error

  × Parse error in app.ts
  ├─▶ Unexpected token
  ╰─▶ two
      lines
    ╭─[app.ts:7:12]
  2 │ 2
  3 │ 3
  4 │ 4
  5 │ 5
  6 │ 6
  7 │     const ï = 12 + ;
    ·               ─┬
    ·                ╰── parse error occurred here
  8 │ 8␛
  9 │ 9
    ╰────
  help: Check for missing semicolons, brackets, or quotes.
)");
}

TEST(Report, marks_the_end_of_a_text_and_cuts_long_lines) {
    CoreError error{.kind = ErrorKind::RuntimeError, .message = "unexpected end"};
    error.source = NamedSource{"a", "{\n"};
    error.span = SourceSpan{2, 2};
    EXPECT_EQ(render_report(error), R"(quillmere::cli::runtime_error

  × unexpected end
   ╭─[a:2:1]
 1 │ {
 2 │ 
   · ┬
   · ╰── error occurred here
   ╰────
)");
    error.source->text = std::string(100'000, 'x') + "!" + std::string(100'000, 'x');
    error.span = SourceSpan{100'000, 100'001};
    const std::string report = render_report(error);
    EXPECT_LT(report.size(), 600u);
    EXPECT_NE(report.find("x!x"), report.npos);
}
