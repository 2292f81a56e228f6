/*
 * Gives the JSON library the names and fields of the appearance and font choices. Names follow the
 * order of the enumerators, so "fira_code" at position 2 is FiraCode.
 */
#include "headless/records/appearance.h"

namespace headless {

const json::Names& describe(json::For<Tone>) {
  static constexpr std::string_view names[] = {"system", "black", "white"};
  static constexpr json::Names table{names};
  return table;
}

const json::Names& describe(json::For<Face>) {
  static constexpr std::string_view names[] = {"system", "hack", "fira_code"};
  static constexpr json::Names table{names};
  return table;
}

const json::Names& describe(json::For<Motion>) {
  static constexpr std::string_view names[] = {"smooth", "instant"};
  static constexpr json::Names table{names};
  return table;
}

// Version and mode must be there. The font size may be missing, and an unset one is written
// without its key.
const json::Record& describe(json::For<Appearance>) {
  static constexpr json::Field fields[] = {
      json::required<&Appearance::version>("version"),
      json::required<&Appearance::mode>("mode"),
      json::left_out_when_null(json::optional<&Appearance::font_size>("font_size")),
  };
  static constexpr json::Record record{"struct Record", json::Unknown::Ignored, fields};
  return record;
}

// A missing key keeps the member's default, so {} gives the system face without ligatures. Unknown
// keys are skipped.
const json::Record& describe(json::For<TerminalFont>) {
  static constexpr json::Field fields[] = {
      json::defaulted<&TerminalFont::face>("face"),
      json::defaulted<&TerminalFont::ligatures>("ligatures"),
  };
  static constexpr json::Record record{"struct TerminalFont", json::Unknown::Ignored, fields};
  return record;
}

}  // namespace headless
