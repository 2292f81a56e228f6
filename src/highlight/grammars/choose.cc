// Which language a text is in.
#include <algorithm>
#include <utility>

#include "highlight/grammars/grammars.h"

namespace highlight {

using KSyntaxHighlighting::Definition;

// The length is passed along because a string_view needn't end in a zero.
static QString to_qt(std::string_view text) {
  return QString::fromUtf8(text.data(), static_cast<int>(text.size()));
}

// The names are stored in lower case, and of_word lowers its word too. Entries of the table of
// other names must therefore be in lower case on both sides.
Grammars::Grammars() {
  for (const Definition& language : repository_.definitions())
    languages_.insert(language.name().toLower(), language);
}

/// What people and interpreter lines call a language whose name is another one.
static constexpr std::pair<const char*, const char*> other_names[] = {
    {"ash", "bash"},
    {"console", "bash"},
    {"csharp", "c#"},
    {"csh", "tcsh"},
    {"dash", "bash"},
    {"docker", "dockerfile"},
    {"f#", "fsharp"},
    {"fortran", "fortran (free format)"},
    {"gawk", "awk"},
    {"golang", "go"},
    {"html5", "html"},
    {"ini", "ini files"},
    {"json5", "json"},
    {"jsonc", "json"},
    {"jsx", "javascript react (jsx)"},
    {"ksh", "bash"},
    {"make", "makefile"},
    {"mawk", "awk"},
    {"node", "javascript"},
    {"nodejs", "javascript"},
    {"objc", "objective-c"},
    {"ocaml", "objective caml"},
    {"php", "php (html)"},
    {"pwsh", "powershell"},
    {"rscript", "r script"},
    {"shell", "bash"},
    {"shell-session", "bash"},
    {"tcl", "tcl/tk"},
    {"tclsh", "tcl/tk"},
    {"tsx", "typescript react (tsx)"},
    {"wish", "tcl/tk"},
};

/// The language of an ending of file names, or of a name: "py", "Python", "golang".
Definition Grammars::of_word(QString word) const {
  if (word.isEmpty()) return {};
  word = word.toLower();
  // An ending is tried as that of an invented file, so "py" is looked up as "x.py". Only when no
  // file pattern fits is the word taken for a name.
  if (Definition found = repository_.definitionForFileName("x." + word); found.isValid())
    return found;
  auto other = std::ranges::find(other_names, word, [](const auto& each) { return each.first; });
  // "golang" is looked up as "go", a word without another name as itself. An unknown one gives an
  // invalid definition, which callers have to check for.
  return languages_.value(other == std::end(other_names) ? word : QString(other->second));
}

/// "python" for "/usr/bin/env -S python3.11 -u".
static QString interpreter(const QString& command) {
  for (const QString& part : command.split(' ', Qt::SkipEmptyParts)) {
    QString program = part.mid(part.lastIndexOf('/') + 1);
    // Skips env itself, options and variable settings such as "LANG=C". In the example above "env"
    // and "-S" are passed over, and "python3.11" loses its digits and dots from the end until
    // "python" is left.
    if (program == "env" || program.startsWith('-') || program.contains('=')) continue;
    while (!program.isEmpty() && (program.back().isDigit() || program.back() == '.'))
      program.chop(1);
    return program;
  }
  return {};
}

Definition Grammars::of_first_line(std::string_view text) const {
  constexpr size_t longest = 16 << 10;
  std::string_view line = text.substr(0, text.find('\n'));
  if (line.ends_with('\r')) line.remove_suffix(1);
  // Keeps a huge text without line breaks from being converted and searched.
  if (line.size() > longest) return {};
  // The prefixes are compared as bytes first, so the line is converted only when one fits or none
  // does.
  if (line.starts_with("#!")) return of_word(interpreter(to_qt(line.substr(2))));
  if (line.starts_with("<?xml")) return of_word("xml");
  if (line.starts_with("<?php")) return of_word("php");
  if (line.starts_with("diff --git ")) return of_word("diff");
  const QString words = to_qt(line);
  if (words.startsWith("<!doctype html", Qt::CaseInsensitive)) return of_word("html");
  // As editors write it: "-*- C++ -*-", "-*- coding: utf-8; mode: python -*-".
  const QString mode = words.section("-*-", 1, 1);
  if (mode.isEmpty() || !words.contains("-*-")) return {};
  // Without a colon the whole of it is the mode, as in "C++".
  if (!mode.contains(':')) return of_word(mode.trimmed());
  // In "coding: utf-8; mode: python" the first setting has another key and is passed over; the
  // second gives "python".
  for (const QString& setting : mode.split(';')) {
    if (setting.section(':', 0, 0).trimmed().toLower() == "mode")
      return of_word(setting.section(':', 1).trimmed());
  }
  return {};
}

// Goes from the surest sign to the weakest: the patterns for file names, then the ending or bare
// name as a word, then the first line of the text. The first valid answer wins.
Definition Grammars::choose(std::string_view name, std::string_view text) const {
  // Either kind of slash ends a directory. A name that ends in one leaves no file, and then the
  // text isn't looked at either.
  const size_t slash = name.find_last_of("/\\");
  const QString file = to_qt(slash == name.npos ? name : name.substr(slash + 1));
  if (file.isEmpty()) return {};
  if (Definition found = repository_.definitionForFileName(file); found.isValid()) return found;
  // A file that is called like a language needn't be in it.
  Definition found;
  if (const int dot = file.lastIndexOf('.'); dot >= 0) {
    found = of_word(file.mid(dot + 1));
  } else if (slash == name.npos) {
    // Only a name without a directory is taken as a word: "golang" is, while "bin/golang" is
    // judged by its first line.
    found = of_word(file);
  }
  return found.isValid() ? found : of_first_line(text);
}

}  // namespace highlight
