/*
 * Draws single rows of the session list and the lines around them. session_row takes an index,
 * works out a RowLook and hands over to server_line when several servers are listed, to branch_row
 * for spaces and tabs, or to leaf_row for panes and commands. These build on row_body, which makes
 * the row pressable, and add their texts and buttons to it. At the end the row gets an id made
 * from its key, not its index. Presses are turned into PaletteActions through the frame, and
 * nothing here changes the palette.
 */
#include "corvel/palette/view/rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/trim.h"

namespace corvel {

using vantor::Div;
using vantor::div;
using vantor::style;
using vantor::Window;

namespace {

/// The colours of one row: in high contrast a selected one has the system's own for that.
struct RowLook {
  // Relies on `text` being set before the body runs. On a selected row in a solid material the
  // muted and accent colours give way to the text colour, so nothing on the selected fill is drawn
  // in a colour not meant for it.
  RowLook(const PaletteFrame& frame, bool is_selected)
      : is_selected(is_selected),
        is_enabled(frame.palette->is_ready()),
        text(is_selected ? frame.material.selected_text() : frame.material.text()),
        muted(frame.material.muted_text()),
        accent(frame.material.accent()) {
    if (is_selected && frame.material.solid) muted = accent = text;
  }

  bool is_selected;
  // Follows the palette as a whole, not the single row: while the palette is not ready, all rows
  // lose their pointer and hover.
  bool is_enabled;
  vantor::Hsla text;
  vantor::Hsla muted;
  vantor::Hsla accent;
};

/// What is pressed to choose the row.
Div& row_body(const FrameRef& frame, const RowLook& look, PaletteAction action) {
  Div& body = div()
                  .id("body")
                  .relative()
                  .row()
                  .flex_1()
                  .min_w(0)
                  .align_items(vantor::AlignItems::Center)
                  .overflow_hidden()
                  .on_click(presses(frame, std::move(action)));
  if (look.is_selected) body.bg(frame->material.selected_fill());
  if (!look.is_enabled) return body;
  body.cursor(vantor::CursorStyle::PointingHand);
  if (!look.is_selected && !frame->material.solid)
    body.hover(style().bg(frame->material.wash_fill()));
  return body;
}

// ---- Panes and commands ----

/// Title and detail beside each other, if there is room for both.
Div& text_block(std::string title, std::string detail, const RowLook& look, float width,
                Window& window) {
  constexpr float gap = 12;
  // Each text may take half of what the gap leaves: 400 gives (400 - 12) / 2 = 194, so a title of
  // 195 puts the detail below it. A width smaller than the gap counts as 0, not as a negative
  // room.
  const float half = std::max(width - gap, 0.0f) / 2;
  auto fits = [&](std::string_view text, float size, float weight) {
    return text_width(window, text, size, weight) <= half;
  };
  // Measured before both strings are moved into their lines. The title is measured in semibold
  // even when it is drawn in normal weight, so selecting a row does not change its arrangement and
  // thereby its height.
  const bool is_stacked = !fits(title, 14, vantor::FontWeight::semibold) ||
                          !fits(detail, 12, vantor::FontWeight::normal);
  Div& title_line = line(std::move(title), 14, 20, look.text);
  if (look.is_selected) title_line.font_weight(vantor::FontWeight::semibold);
  Div& block = div().flex_1().min_w(0).child(title_line);
  // Without a detail there is nothing to arrange, so the title has the block to itself.
  if (detail.empty()) return block;
  Div& detail_line = line(std::move(detail), 12, 16, look.muted);
  if (is_stacked) return block.column().child(detail_line);
  title_line.flex_1();
  detail_line.flex_1().text_align(vantor::TextAlign::Right);
  return block.row().align_items(vantor::AlignItems::Center).gap(gap).child(detail_line);
}

// Stands inside the pressable body of its row, yet a press must not choose the row; the test
// DoesWhatIsPressed holds this.
Div& star(const FrameRef& frame, const PaneKey& pane, const RowLook& look) {
  const Palette& palette = *frame->palette;
  const bool is_favorite = palette.sessions().is_favorite(pane);
  // The palette knows which button has the focus but not in which row, so the selected row is the
  // one that shows it. The border is 2 wide in any case and transparent without focus, so nothing
  // shifts when the focus comes.
  const bool has_focus = look.is_selected && palette.has_focus(Button::Favorite);
  Div& star = div()
                  .id("favorite")
                  .flex()
                  .center()
                  .flex_none()
                  .size(32)
                  .rounded(5)
                  .border(2)
                  .border_color(has_focus ? look.text : vantor::transparent)
                  .text_size(19)
                  .line_height(22)
                  .text_color(is_favorite || has_focus ? look.text : look.muted)
                  .on_click(presses(frame, palette.favorite_toggle_action(pane)))
                  .child(either(is_favorite, "★", "☆"));
  if (look.is_enabled) star.cursor(vantor::CursorStyle::PointingHand);
  if (look.is_enabled && !frame->material.solid)
    star.hover(style().bg(frame->material.wash_fill()));
  return star;
}

// `are_open` changes the words alone; the action is the same toggle both ways. A tile has room for
// the key's name and no more, so there the label does not tell whether the names are open.
Div& names_button(const FrameRef& frame, const PaneKey& pane, const RowLook& look, bool are_open) {
  Div& button = div()
                    .id("names")
                    .flex()
                    .center()
                    .flex_none()
                    .w(frame->metrics.is_tile ? 32 : 78)
                    .min_h(32)
                    .rounded(4)
                    .border()
                    .border_color(frame->material.divider())
                    .text_size(12)
                    .line_height(16)
                    .text_color(look.text)
                    .nowrap()
                    .on_click(presses(frame, {PaletteAction::ToggleNames{pane}}))
                    .child(either(frame->metrics.is_tile, "F2",
                                  either(are_open, "Скрыть · F2", "Имена · F2")));
  if (look.is_enabled) button.cursor(vantor::CursorStyle::PointingHand);
  if (look.is_enabled && !frame->material.solid)
    button.hover(style().bg(frame->material.wash_fill()));
  return button;
}

/// The names of the selected pane in full.
Div& names_sheet(const PaletteFrame& frame, const SessionList::Names& names) {
  const Material& material = frame.material;
  Div& sheet = div()
                   .column()
                   .flex_none()
                   .px(10)
                   .py(5)
                   .text_size(12)
                   .line_height(18)
                   .text_color(material.text())
                   .child("PgUp / PgDn — прокрутка");
  // Refers to the strings in `names` and does not copy them, which is enough as the entries are
  // used up before the function returns.
  struct Entry {
    vantor::SharedText label;
    const std::string& value;
  };
  // The pane stands first, so that it is what can be seen when a low window cuts the sheet off;
  // the test NamesBeginWithTheirPaneInALowWindow counts on it.
  const Entry entries[] = {
      {"Панель", names.pane}, {"Вкладка", names.tab}, {"Рабочее пространство", names.space}};
  for (const auto& [label, value] : entries) {
    // A name made of blanks is left out together with its label.
    if (base::is_blank(value)) continue;
    sheet.child(div().mt(4).child(label))
        .child(div()
                   .w(vantor::part(1))
                   .text_size(14)
                   .line_height(20)
                   .text_color(material.muted_text())
                   .child(shown_name(value)));
  }
  return sheet;
}

// Takes no room in the row. Held 5 from the top and the bottom of the body, it grows with rows
// whose detail stands below the title.
Div& selection_bar(const RowLook& look) {
  return div().absolute().left(2).top(5).bottom(5).w(2).bg(look.accent);
}

Div& leaf_body(const FrameRef& frame, const RowLook& look, PaletteAction action) {
  return row_body(frame, look, std::move(action)).min_h(34).rounded(6).px(10).py(5).gap(4);
}

/// A pane, or "Новая сессия" and "Отсоединиться".
Div& leaf_row(const FrameRef& frame, size_t index, const RowLook& look, Window& window) {
  const SessionList& sessions = frame->palette->sessions();
  const SessionRow& row = sessions.rows()[index];
  const RowKey key = sessions.key(row);
  // A Leaf stands under a space or tab and is indented; other rows that come here, such as those
  // of a session without a tree, begin at the edge.
  const bool is_in_tree = row.kind == SessionRow::Kind::Leaf;
  const float indent = !is_in_tree ? 0 : frame->metrics.is_narrow ? 12 : 20;
  // The star's 32, the 78 of the names button and two gaps of 4 make 118. In a tile the button is
  // just 32 wide, but the same figure is taken off.
  constexpr float buttons = 118;
  // With a content width of 500, a pane in the tree gets 500 - 20 - 118 = 362 in a window that is
  // not narrow, so text_block allows (362 - 12) / 2 = 175 to each text. A command has no buttons
  // and keeps that room.
  const float room = frame->metrics.content - indent - (key.pane() ? buttons : 0);
  // Asked for just once, so that the label of the button and the sheet below cannot disagree.
  // Other rows, and a palette that is not ready, have no sheet.
  const auto names = look.is_selected && look.is_enabled ? sessions.names() : std::nullopt;

  Div& body = leaf_body(frame, look, {PaletteAction::Pick{key}});
  const std::string title = sessions.title(row);
  // Titles of panes may come from programs and go through shown_title, which a command's title
  // does not need.
  body.child(text_block(key.pane() ? shown_title(title) : title, shown_detail(sessions.detail(row)),
                        look, room, window));
  if (const PaneKey* pane = key.pane())
    body.child(star(frame, *pane, look)).child(names_button(frame, *pane, look, names.has_value()));
  if (look.is_selected) body.child(selection_bar(look));
  Div& outer = div().column().pl(indent).child(div().row().child(body));
  // Hangs below the row and outside its body, so the fill, the hover and the press of the row do
  // not reach into it.
  if (names) outer.child(names_sheet(*frame, *names));
  // What follows the panes of a session without a tree is something else.
  const bool ends_panes =
      !key.pane() && index > 0 && sessions.rows()[index - 1].kind == SessionRow::Kind::Pane;
  // For two panes followed by two commands, the line is drawn above the first command and not
  // above the second, whose neighbour is no pane. The check of the index comes first, since index
  // - 1 would wrap around at 0.
  if (ends_panes)
    return div().pt(4).child(
        outer.pt(5).border_t(frame->metrics.hairline).border_color(frame->material.divider()));
  return outer;
}

// ---- Spaces and tabs ----

/// "▾ Space Проект  s1 · панели: 3"
Div& branch_texts(const FrameRef& frame, const RowLook& look, Creates kind, bool is_expanded,
                  bool is_paused, std::string title, std::string detail) {
  const bool is_narrow = frame->metrics.is_narrow;
  Div& title_line =
      div()
          .row()
          .align_items(vantor::AlignItems::Center)
          .min_w(0)
          .gap(5)
          .child(kind_badge(frame->material, kind, is_paused))
          .child(
              line(std::move(title), 13, 18, look.text).font_weight(vantor::FontWeight::semibold));
  Div& detail_line = line(std::move(detail), 11, 15, look.muted);
  Div& content = div().flex_1().min_w(0);
  // A narrow window puts the detail under the title. Otherwise both share a line, where the detail
  // may take up to 65 percent, 260 of 400, and the title has the rest.
  if (is_narrow) {
    content.column();
  } else {
    content.row().align_items(vantor::AlignItems::Center).gap(6);
    title_line.flex_1();
    detail_line.flex_shrink(0).max_w(vantor::part(0.65f));
  }
  return div()
      .row()
      .flex_1()
      .min_w(0)
      .align_items(vantor::AlignItems::Center)
      .child(div()
                 .flex_none()
                 .w(is_narrow ? 16 : 20)
                 .text_align(vantor::TextAlign::Center)
                 .text_color(look.accent)
                 .child(either(is_expanded, "▾", "▸")))
      .child(content.child(title_line).child(detail_line));
}

Div& more_button(const FrameRef& frame, const RowLook& look, const RowKey::Branch& branch) {
  // As with the star, the selected row alone can show the focus, and the border keeps its width
  // without it.
  const bool has_focus = look.is_selected && frame->palette->has_focus(Button::More);
  Div& button =
      div()
          .id("more")
          .flex()
          .center()
          .flex_none()
          .h(30)
          .min_w(30)
          .rounded(6)
          .border(2)
          .border_color(has_focus ? frame->material.accent() : vantor::transparent)
          .text_size(18)
          .line_height(16)
          .font_weight(vantor::FontWeight::semibold)
          .text_color(frame->material.accent())
          .on_click(presses(frame, {PaletteAction::OpenMenu{branch.source, branch.target}}))
          .child("⋯");
  if (look.is_enabled)
    button.cursor(vantor::CursorStyle::PointingHand).hover(style().bg(frame->material.wash_fill()));
  return button;
}

Div& branch_row(const FrameRef& frame, size_t index, const RowLook& look) {
  const Palette& palette = *frame->palette;
  const SessionList& sessions = palette.sessions();
  const SessionRow& row = sessions.rows()[index];
  const RowKey key = sessions.key(row);
  // Needs a row that is a branch, as there is no check for null here; session_row sees to that.
  // The reference points into `key`, which has to stay until more_button has been called.
  const RowKey::Branch& branch = *key.branch();
  const bool is_space = row.kind == SessionRow::Kind::Space;
  Div& body = row_body(frame, look, {PaletteAction::Pick{key}}).rounded(5).py(2).pr(3);
  body.child(branch_texts(frame, look, is_space ? Creates::Space : Creates::Tab,
                          sessions.is_expanded(row), sessions.is_paused(row),
                          shown_name(sessions.title(row)), shown_name(sessions.detail(row))));
  Div& outer = div()
                   .row()
                   .align_items(vantor::AlignItems::Center)
                   .min_h(34)
                   .gap(2)
                   .pl(is_space ? 0 : 14)
                   .child(body);
  // A tab can hold no tabs, so it has neither the dividing line nor the button for a new one.
  if (is_space) {
    outer.border_t(frame->metrics.hairline).border_color(frame->material.divider());
    std::optional<PaletteAction> create;
    // While the palette is not ready the action stays empty, but the button is still drawn, so the
    // row does not change its width once it is.
    if (look.is_enabled) create = palette.create_tab_action(row);
    outer.child(create_button(frame, "new-tab",
                              {.what = Creates::Tab,
                               .action = std::move(create),
                               .has_focus = look.is_selected && frame->metrics.is_compact() &&
                                            palette.has_focus(Button::NewTab),
                               .is_faint = !look.is_selected}));
  }
  return outer.child(more_button(frame, look, branch));
}

// ---- Several servers ----

/// The name of a server or space, and in the room that it leaves what there is to tell about it.
void add_texts(Div& body, Div& name, Div& detail) {
  body.child(name.font_weight(vantor::FontWeight::semibold))
      .child(detail.flex_1().text_align(vantor::TextAlign::Right));
}

Div& server_line(const FrameRef& frame, const SessionRow& row, const RowLook& look,
                 Window& window) {
  using Kind = SessionRow::Kind;
  const Palette& palette = *frame->palette;
  const SessionList& sessions = palette.sessions();
  const std::string detail = shown_detail(sessions.detail(row));
  // With several servers a tab is a mere heading: it has no body to press, no button and no
  // detail, and amber tells that it is paused. It returns before anything for the other kinds is
  // made.
  if (row.kind == Kind::Tab) {
    const vantor::Hsla& color =
        sessions.is_paused(row) ? frame->material.amber() : frame->material.muted_text();
    return div().py(2).pl(34).pr(8).child(line(shown_name(sessions.title(row)), 12, 16, color));
  }
  Div& outer = div().row().align_items(vantor::AlignItems::Center).gap(4);
  // Constant, so each of the branches below hands a copy to its body.
  const PaletteAction pick{PaletteAction::Pick{sessions.key(row)}};
  if (row.is_pane()) {
    // With a content width of 500 this leaves 400, and so 194 for each text. Star and names button
    // are not drawn here, which makes the deduction differ from the one in leaf_row.
    const float room = frame->metrics.content - 100;
    Div& body = leaf_body(frame, look, pick);
    body.child(text_block(shown_title(sessions.title(row)), detail, look, room, window));
    if (look.is_selected) body.child(selection_bar(look));
    outer.pl(frame->metrics.is_narrow ? 12 : 34).child(body);
  } else if (row.kind == Kind::Space) {
    Div& body = row_body(frame, look, pick).rounded(5).min_h(30).py(3).px(6).gap(5);
    body.child(kind_badge(frame->material, Creates::Space, sessions.is_paused(row)));
    add_texts(body, line(shown_name(sessions.title(row)), 13, 18, look.text),
              line(detail, 11, 15, look.muted));
    outer.pl(14).child(body);
  } else {
    Div& body = row_body(frame, look, pick).rounded(5).min_h(34).py(5).px(8).gap(6);
    // The fill sets the heading of a server apart from its spaces; a selected one already has its
    // own from row_body.
    if (!look.is_selected) body.bg(frame->material.wash_fill());
    body.child(div()
                   .flex_none()
                   .w(16)
                   .text_size(12)
                   .text_color(look.accent)
                   .child(either(sessions.is_expanded(row), "▾", "▸")));
    add_texts(body, line(shown_name(sessions.title(row)), 14, 20, look.text),
              line(detail, 12, 16, look.muted));
    outer.pt(6).child(body);
  }
  const bool is_server = row.kind == Kind::Server;
  std::optional<PaletteAction> create =
      is_server ? palette.create_space_action(row) : palette.create_tab_action(row);
  // The palette decides which rows can create something, and a row without such an action gets no
  // button at all. That is not the same as a palette that is not ready: then the button is there,
  // but has no action.
  if (!create) return outer;
  return outer.child(
      create_button(frame, "create",
                    {.what = is_server ? Creates::Space : Creates::Tab,
                     .action = look.is_enabled ? std::move(create) : std::nullopt,
                     .has_focus = look.is_selected && frame->metrics.is_compact() &&
                                  palette.has_focus(is_server ? Button::NewSpace : Button::NewTab),
                     .is_faint = !look.is_selected}));
}

}  // namespace

// Made from the key alone, so a row keeps its id when others are added above it or the list is
// filtered. The server is part of it because two servers may use the same ids for panes and
// spaces.
vantor::ElementId row_id(const RowKey& key) {
  const auto server = static_cast<uint64_t>(key.server);
  if (const PaneKey* pane = key.pane()) return fmt::format("pane/{}/{}", server, pane->pane_id);
  if (const RowKey::Branch* branch = key.branch()) {
    // A space "a" on server 1 gives "group/1/a/" and its tab "b" gives "group/1/a/b", so a space
    // and its tabs stay apart.
    return fmt::format("group/{}/{}/{}", server, branch->target.space,
                       branch->target.tab.value_or(""));
  }
  if (const RowKey::Command* command = key.command())
    return {"command", static_cast<uint64_t>(*command)};
  return {"server", server};
}

// `index` has to be a valid position in the rows, as it is not checked.
Div& session_row(const FrameRef& frame, size_t index, Window& window) {
  const SessionList& sessions = frame->palette->sessions();
  const SessionRow& row = sessions.rows()[index];
  // An empty selection equals no index, so then no row is drawn as selected.
  const RowLook look(*frame, sessions.selected() == index);
  // Several servers are asked about first, since server_line draws every kind of row itself. The
  // branch check has to come before branch_row, which relies on it.
  Div& element = sessions.has_several() ? server_line(frame, row, look, window)
                 : row.is_branch()      ? branch_row(frame, index, look)
                                        : leaf_row(frame, index, look, window);
  // Set on the outermost element, which for a leaf may be the wrapper with the dividing line.
  return element.id(row_id(sessions.key(row)));
}

// ---- Around the rows ----

Div& message_line(const Material& material, const PaletteMessage& message) {
  Div& box = div().flex_none().px(8).py(4).rounded(4).text_size(13).line_height(18).text_color(
      message.is_error ? material.error() : material.muted_text());
  if (message.is_error) box.bg(material.card()).border_l(2).border_color(material.error());
  // The prefix is joined on before shown_name, so the message is treated as one text. An error is
  // thus told by a word as well as by its colour.
  return box.child(shown_name(message.is_error ? "Ошибка: " + message.text : message.text));
}

// The heading is drawn even for an empty list, so it is up to the caller to leave the block out
// when every server can be reached.
Div& unavailable_servers(const PaletteFrame& frame) {
  Div& block = div()
                   .column()
                   .gap(2)
                   .px(8)
                   .pt(5)
                   .pb(2)
                   .border_t(frame.metrics.hairline)
                   .border_color(frame.material.divider())
                   .text_color(frame.material.muted_text())
                   .child(div().text_size(11).line_height(14).child("Недоступны в пуле"));
  for (const UnavailableServer& server : frame.palette->unavailable) {
    // A server "a" with the detail "b" reads "a · b"; without a detail the separator is left out
    // too. shown_detail is applied to the joined text, so it covers the label as well.
    std::string text =
        server.detail.empty() ? server.label : fmt::format("{} · {}", server.label, server.detail);
    block.child(line(shown_detail(text), 12, 16, frame.material.muted_text()));
  }
  return div().pt(6).child(block);
}

}  // namespace corvel
