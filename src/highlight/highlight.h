// Colours for code in some 350 languages:
//
//   if (highlight::LineHighlighter colour = highlight::choose_grammar("main.cc", text)) {
//     highlight::StyleRuns runs;
//     colour("int a = 1;", 0, runs);      // Type(int), Number(1)
//   }
#pragma once
#include <string_view>

#include "highlight/line_highlighter.h"

namespace highlight {

/// A highlighter at the first line of a text. `name` is the path of its file, or the word that a
/// Markdown text writes beside a fence ("cpp", "Python"). Where that says nothing, the text's first
/// line may: "#!/bin/sh". Null for a language that nobody knows, and where the languages are
/// missing: the log says so, once.
///
/// Any thread. A language takes up to 200 ms when it is first used, at its first line.
LineHighlighter choose_grammar(std::string_view name, std::string_view text);

}  // namespace highlight
