/*
 * Draws a row of the servers list as a card, and the rack glyph that goes with it. server_row()
 * makes a short-lived RowView, which first settles the colours for a selected or plain row and
 * then builds the elements from them. A server that can be opened with a press gets one large
 * button holding its texts; one over SSH or in WSL gets plain texts. The smaller buttons follow
 * beside or below. Each press goes through the DoorControl given by the caller, so nothing here
 * changes a server.
 */
#include "corvel/server_list/view/server_row.h"

#include <fmt/format.h>

#include <string>
#include <utility>

#include "base/control_chars.h"
#include "corvel/server_list/view/both_ends.h"

namespace corvel {

using vantor::AlignItems;
using vantor::Div;
using vantor::div;
using vantor::FontWeight;
using vantor::Hsla;
using vantor::SharedText;

// Each measure is multiplied by scale, so the proportions stay: the tile is 44 wide at scale 1 and
// 66 at 1.5.
Div& server_glyph(const SheetContext& sheet, const Hsla& color, float scale) {
  Div& tile =
      div().size(44 * scale).flex_none().column().center().gap(3 * scale).rounded(12 * scale);
  // In high contrast it would hide the glyph on a selected row.
  if (!sheet.material.solid) tile.bg(sheet.material.wash_fill());
  for (int unit = 0; unit < 2; ++unit) {
    tile.child(div()
                   .w(22 * scale)
                   .h(8 * scale)
                   .row()
                   .align_items(AlignItems::Center)
                   .px(3 * scale)
                   .rounded(2 * scale)
                   .border()
                   .border_color(color)
                   .child(div().w(5 * scale).h(2 * scale).bg(color)));
  }
  return tile;
}

namespace {

/// "SHA-256   1a2b3c4d…5e6f7a8b"
std::string short_fingerprint(std::string_view fingerprint) {
  // Taking the smaller of the two lengths keeps the subtraction from wrapping below zero. Of 64
  // characters the end starts at 56; a text of 5 starts at 0 and is shown whole on both sides of
  // the ellipsis.
  constexpr size_t part = 8;
  std::string_view end =
      fingerprint.substr(fingerprint.size() - std::min(fingerprint.size(), part));
  return fmt::format("SHA-256   {}…{}", fingerprint.substr(0, part), end);
}

class RowView {
 public:
  // row must be below lists.rows().size(), as it is used as an index unchecked.
  RowView(const SheetContext& sheet, const ServerLists& lists, size_t row,
          const DoorControl& control)
      : sheet_(sheet),
        material_(sheet.material),
        lists_(lists),
        index_(row),
        row_(lists.rows()[row]),
        is_selected_(row == lists.selected()),
        control_(control) {
    // The colours already have their usual values here, from the initializers of the members, and
    // a selected row replaces them.
    if (!is_selected_) return;
    ink_ = material_.selected_text();
    // On the inverted fill of high contrast nothing else can be read.
    if (material_.solid) muted_ = accent_ = ink_;
  }

  Div& render() const {
    Div& card = div()
                    .flex_none()
                    .flex()
                    .align_items(AlignItems::Center)
                    .gap(4)
                    .rounded(sheet_.size(8, 12))
                    .bg(is_selected_ ? material_.selected_fill() : material_.card());
    // A saved gateway is stacked at a width of 639 and not at 640, while a row over SSH is stacked
    // at any width. Stretching lets both parts fill the width of the card.
    if (is_stacked())
      card.flex_direction(vantor::FlexDirection::Column).align_items(AlignItems::Stretch);
    // The texts are a button only where a press on the row can open it. Servers over SSH have the
    // Sessions button instead, and a WSL mux can't be opened from here.
    return card.child(row_.is_ssh() || !can_open() ? texts_beside_buttons() : open_button())
        .child(buttons());
  }

 private:
  /// The buttons are below the rest, which would have no room beside them.
  bool is_stacked() const { return row_.is_ssh() || (sheet_.width < 640 && row_.is_saved()); }
  bool can_open() const { return !std::holds_alternative<headless::WslMux>(row_.source); }

  // ---- What it says ----

  Div& line(std::string text, float small, float usual, const Hsla& color) const {
    // Text that is too long is cut off, so this is for lines that needn't be read whole. An
    // address over SSH goes through whole_address() instead.
    return div()
        .truncate()
        .text_size(sheet_.size(small, usual))
        .text_color(color)
        .child(std::move(text));
  }
  Div& title() const {
    return div()
        .text_size(sheet_.size(14, 17))
        .text_color(ink_)
        .font_weight(FontWeight::semibold)
        .child(text_with_both_ends(lists_.title(row_)));
  }

  // The zero minimum width lets the column shrink below the length of its texts. Without it a long
  // address would push the buttons out instead of being cut.
  Div& texts() const {
    Div& column = div().column().flex_1().min_w(0).gap(sheet_.size(0, 3));
    const bool is_named = lists_.name(row_) != nullptr;
    // A server over SSH without a name gets no title, because its whole address stands right below
    // and takes that place.
    if (is_named || !row_.is_ssh()) column.child(title());
    if (row_.is_ssh()) {
      column.child(whole_address());
      return column.child(
          line(row_.is_paired ? "SSH · сопряжено" : "SSH · без пары", 12, 13, muted_));
    }
    if (is_named) column.child(line(row_.address, 12, 14, muted_));
    if (row_.is_gateway())
      return column.child(
          line(short_fingerprint(row_.fingerprint), 12, 13, muted_).font_family("Consolas"));
    // What is neither SSH nor a gateway ends up here, and anything but a local mux is labelled as
    // WSL. A new kind of source needs a case of its own before this line.
    return column.child(line(std::holds_alternative<headless::LocalMux>(row_.source)
                                 ? "Локальный mux (attach-only)"
                                 : "WSL mux (attach-only, без автостарта)",
                             11, 12, muted_));
  }
  /// What tells two servers apart may stand anywhere in it.
  Div& whole_address() const {
    return div()
        .text_size(sheet_.size(13, 15))
        .text_color(ink_)
        .child(base::sanitize_control_chars(row_.address));
  }

  // ---- What can be done ----

  SheetControl control(DoorAction::Kind kind) const {
    // index_ ties the action to this row. The ring takes the row's accent, which equals the text
    // colour on a selected row in high contrast, where the usual accent couldn't be seen.
    SheetControl control = control_({kind, index_});
    control.ring = accent_;
    return control;
  }

  /// All of it can be pressed.
  Div& open_button() const {
    // A named server has one more line, the address below its name, so its button is higher: 64
    // instead of 49 on small sheets, 92 instead of 78 on usual ones.
    Div& button = sheet_row(sheet_, control(DoorAction::Row))
                      .min_w(0)
                      .h(lists_.name(row_) ? sheet_.size(64, 92) : sheet_.size(49, 78))
                      .px(sheet_.size(6, 14))
                      .gap(14);
    // In a stacked card the main direction is down, so growing would stretch the height and not
    // the width. texts_beside_buttons() keeps to the same rule.
    if (!is_stacked()) button.flex_1();
    if (!sheet_.is_narrow && !sheet_.is_short) button.child(server_glyph(sheet_, accent_));
    return button.child(texts()).child(div().flex_none().text_color(accent_).child(
        sheet_.is_narrow ? SharedText("→") : SharedText("Подключиться  →")));
  }

  Div& texts_beside_buttons() const {
    Div& box = div().row().min_w(0).px(sheet_.size(8, 16)).py(sheet_.size(4, 10));
    if (!is_stacked()) box.flex_1();
    return box.child(texts());
  }

  Div& button(DoorAction::Kind kind, SharedText label, const Hsla& color) const {
    return sheet_button(sheet_, control(kind), std::move(label)).text_color(color);
  }

  // Which buttons appear follows from separate properties of the row, and they add up: a paired
  // server over SSH that is saved has its four, then the pool and Forget. They wrap onto another
  // line when the width runs out.
  Div& buttons() const {
    Div& row = div()
                   .row()
                   .flex_none()
                   .flex_wrap()
                   .align_items(AlignItems::Center)
                   .justify_content(vantor::AlignContent::End);
    const bool is_pooled = lists_.is_pooled(row_);
    if (row_.is_ssh()) {
      row.child(button(DoorAction::Rename, "Имя", ink_))
          .child(button(DoorAction::Profile, "Профиль", ink_))
          .child(button(DoorAction::Sessions, "Сессии", ink_))
          .child(button(DoorAction::Manage, "Управление", ink_));
    }
    // The label and the colour show the state before the press, and the same action both adds and
    // removes.
    if (row_.is_paired) {
      row.child(button(DoorAction::TogglePool,
                       is_pooled ? SharedText("✓ В пуле") : SharedText("В пуле"),
                       is_pooled ? accent_ : muted_));
    }
    if (row_.is_gateway()) row.child(button(DoorAction::Rename, "Имя", ink_));
    if (row_.is_saved()) row.child(button(DoorAction::Forget, "Забыть", muted_));
    return row;
  }

  // The row owns none of what it refers to. The caller's lists, sheet and control function must
  // last until render() has returned.
  const SheetContext& sheet_;
  const Material& material_;
  const ServerLists& lists_;
  const size_t index_;
  const DoorRow& row_;
  const bool is_selected_;
  const DoorControl& control_;

  // These initializers read material_, so they must stay declared after it: members are
  // initialized in the order of their declaration.
  Hsla ink_ = material_.text();
  Hsla muted_ = material_.muted_text();
  Hsla accent_ = material_.accent();
};

}  // namespace

// The RowView is gone once this returns, so the elements it builds must not refer to it or to its
// members.
Div& server_row(const SheetContext& sheet, const ServerLists& lists, size_t row,
                const DoorControl& control) {
  return RowView(sheet, lists, row, control).render();
}

}  // namespace corvel
