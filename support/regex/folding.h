#pragma once

#include "support/regex/code_points.h"

namespace quillmere::regex {

/// 22.2.2.7.3 Canonicalize ( rer, ch ) for a pattern that ignores case; `points`: it has the flag u or v.
char32_t Canonicalize(char32_t character, bool points);

/// The set and all characters that Canonicalize makes equal to one of its members.
CodePoints close_over(CodePoints set, bool points);

/// 22.2.2.9.3 MaybeSimpleCaseFolding ( rer, A ) for a pattern with the flags v and i.
CodePoints simple_case_folding(const CodePoints& set);

/// The code points that simple case folding leaves alone.
const CodePoints& folded_points();

}
