// The choices that the appearance and caret files of the configuration folder
// hold.
#pragma once
#include <cstdint>
#include <optional>

#include "base/json/record.h"

namespace headless {

enum class Tone { System, Black, White };
enum class Face { System, Hack, FiraCode };
/// How the terminal's caret moves.
enum class Motion { Smooth, Instant };

/// `appearance.json`
struct Appearance {
  uint64_t version = 1;
  Tone mode = Tone::System;
  std::optional<float> font_size;
  friend bool operator==(const Appearance&, const Appearance&) = default;
};

/// `terminal-font.json`
struct TerminalFont {
  Face face = Face::System;
  bool ligatures = false;
  friend bool operator==(const TerminalFont&, const TerminalFont&) = default;
};

const json::Names& describe(json::For<Tone>);
const json::Names& describe(json::For<Face>);
const json::Names& describe(json::For<Motion>);
const json::Record& describe(json::For<Appearance>);
const json::Record& describe(json::For<TerminalFont>);

}  // namespace headless
