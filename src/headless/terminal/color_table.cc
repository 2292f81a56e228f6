/*
 * Works out the colour of each slot once, when the table is built, so that a cell's lookup is a
 * mere array read. The program's colour goes before the theme's, and a slot that has neither stays
 * Default.
 */
#include "headless/terminal/color_table.h"

namespace headless {
namespace {

using parvex::NamedColor;

ColorSource source_of(NamedColor slot, bool is_changed) {
  switch (slot) {
    case NamedColor::Foreground:
    case NamedColor::BrightForeground:
    case NamedColor::DimForeground: return ColorSource::Foreground;
    case NamedColor::Background: return ColorSource::Background;
    default: break;
  }
  // From Cursor on, slots that the switch did not catch are Special, changed by the program or
  // not.
  if (slot >= NamedColor::Cursor) return ColorSource::Special;
  return is_changed ? ColorSource::Changed : ColorSource::Theme;
}

const std::optional<Rgb>& at(const ChangedColors& changed, NamedColor slot) {
  return changed[static_cast<size_t>(slot)];
}

}  // namespace

TerminalColors::TerminalColors(const ChangedColors& changed)
    : foreground(at(changed, NamedColor::Foreground)),
      background(at(changed, NamedColor::Background)) {}

ColorTable::ColorTable(const Theme& theme, const ChangedColors& changed) {
  for (size_t i = 0; i < slots_.size(); ++i) {
    auto slot = static_cast<NamedColor>(i);
    std::optional<Rgb> rgb = changed[i] ? changed[i] : theme.palette_color(slot);
    if (!rgb) continue;
    // The cast keeps the low byte, so slot 258 would get index 2: look at the source before using
    // the index.
    slots_[i] = {*rgb, source_of(slot, changed[i].has_value()), static_cast<uint8_t>(i)};
  }
}

}  // namespace headless
