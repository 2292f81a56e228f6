// What the sheets of the servers window are made of: rows, buttons, fields and hints, as large as
// the room allows.
//
//   SheetContext sheet = sheet_context(shelf, window);
//   sheet_column(sheet)
//       .child(sheet_header(sheet, "Серверы"))
//       .child(sheet_button(sheet, {.id = "add", .press = ...}, "Добавить"))
//
// The view says what has the focus: these elements take none themselves.
#pragma once
#include <functional>
#include <optional>

#include "corvel/chrome/shelf.h"
#include "corvel/controls/material.h"
#include "vantor/elements/div.h"
#include "vantor/elements/text_field.h"

namespace corvel {

/// Made anew for each frame.
struct SheetContext {
  Material material;
  /// How wide the content is, and how much is free on either side of it.
  float width = 0;
  float margin = 0;
  /// How much room there is between what stands at the window's upper and lower edge.
  float height = 0;
  /// There is little room, so everything is smaller.
  bool is_short = false;
  /// There is room for ornaments.
  bool is_tall = false;
  /// Things stand below each other, and hints are left out.
  bool is_narrow = false;
  /// The title panel is in front, and has the keys.
  bool is_covered = false;

  /// `small` where there is little room.
  float size(float small, float usual) const { return is_short ? small : usual; }
};
/// The room of a sheet that fills its window. A notice leaves less for the rest.
SheetContext sheet_context(const Shelf& shelf, const vantor::Window& window,
                           bool has_notice = false);

/// What can be pressed.
struct SheetControl {
  vantor::ElementId id;
  bool is_focused = false;
  /// The focus has just come there, and is to be seen in the list that it stands in.
  bool is_sought = false;
  /// Filled: what most will want.
  bool is_primary = false;
  /// The colour of the focus, where the usual one can't be seen on what lies behind.
  std::optional<vantor::Hsla> ring = {};
  std::function<void(vantor::Window&, vantor::App&)> press;
};

// ---- The sheet ----

/// Fills the window's content. Header, page, notice and footer are its children.
vantor::Div& sheet_column(const SheetContext& sheet);
vantor::Div& sheet_header(const SheetContext& sheet, vantor::SharedText title);
vantor::Div& sheet_footer(const SheetContext& sheet);
/// Takes the room that the others leave.
vantor::Div& spacer();
/// A column whose children stand in the middle of the page.
vantor::Div& centered_column(const SheetContext& sheet);
/// A column that can be scrolled.
vantor::Div& scrolled_column(vantor::ElementId id, const vantor::ScrollHandle& scroll);

// ---- On it ----

/// A row that can be pressed. Size, fill and content are the caller's.
vantor::Div& sheet_row(const SheetContext& sheet, SheetControl control);
/// One of several of which one is chosen. Its size is the caller's.
vantor::Div& sheet_option(const SheetContext& sheet, SheetControl control, vantor::SharedText label,
                          bool is_chosen);
enum class SheetButton : uint8_t { Usual, Danger };
vantor::Div& sheet_button(const SheetContext& sheet, SheetControl control, vantor::SharedText label,
                          SheetButton kind = SheetButton::Usual);
/// Colours a row whose control is primary, so that its focus can be seen on the fill.
vantor::Div& fill_primary(const SheetContext& sheet, vantor::Div& row, bool is_focused,
                          SheetButton kind = SheetButton::Usual);
vantor::Div& hint_text(const SheetContext& sheet, vantor::SharedText text);
/// Makes the list in which the part stands scroll until it can be seen.
vantor::Div& asks_to_be_seen(vantor::Div& part);
/// Says what went wrong.
vantor::Div& notice_text(const SheetContext& sheet, vantor::SharedText text);

struct SheetField {
  SheetControl control;
  vantor::SharedText label;
  vantor::SharedText placeholder;
  vantor::SharedText hint;
  bool is_fixed_width = false;
  /// Has the keys while the field has the sheet's focus.
  vantor::FocusHandle focus;
  vantor::TextField::Edit edit;
};
vantor::Div& sheet_field(const SheetContext& sheet, SheetField field,
                         const vantor::TextEntry& entry);

}  // namespace corvel
