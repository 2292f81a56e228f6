// All languages that can be coloured. One thread at a time: the library behind it reads a language
// when it is first used, without a lock.
#pragma once
#include <KSyntaxHighlighting/Definition>
#include <KSyntaxHighlighting/Format>
#include <KSyntaxHighlighting/Repository>
#include <QHash>
#include <QString>
#include <optional>
#include <string_view>
#include <vector>

#include "highlight/token_style.h"

namespace highlight {

class Grammars {
 public:
  Grammars();

  /// Finds the language by the name of a file, a word for it or the text's first line, whatever
  /// says something first. Invalid for plain text.
  KSyntaxHighlighting::Definition choose(std::string_view name, std::string_view text) const;

  /// None for what looks like plain text.
  std::optional<TokenStyle> style_of(const KSyntaxHighlighting::Format& format);

 private:
  KSyntaxHighlighting::Definition of_word(QString word) const;
  KSyntaxHighlighting::Definition of_first_line(std::string_view text) const;

  KSyntaxHighlighting::Repository repository_;
  /// All languages, by their names in lower case.
  QHash<QString, KSyntaxHighlighting::Definition> languages_;
  /// By the number of a format; empty until it was seen.
  std::vector<std::optional<std::optional<TokenStyle>>> styles_;
};

}  // namespace highlight
