/*
 * Draws one pane of the list as a row of fixed height. Its first line has the state, the title and
 * the place; a second one appears when the query matched a field outside the names. jump_row
 * settles the colours from selection and material, then passes them to match_hint and line, which
 * marks the model's search terms in each text. The model is only read.
 */
#include "corvel/jump/view/jump_row.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>

#include "base/control_chars.h"
#include "base/utf8.h"
#include "corvel/jump/match_ranges.h"
#include "vantor/elements/text.h"

namespace corvel {

using vantor::Div;
using vantor::div;
using vantor::Hsla;

namespace {

/// Programs set titles of any length; no panel shows more than this.
constexpr size_t longest_text = 512;

struct RowColors {
  Hsla text;
  Hsla muted;
  Hsla match;
};

/// One line that gets shorter where it has to, with the matched parts marked.
Div& line(std::string_view text, const JumpModel& model, const Hsla& color, const Hsla& match) {
  // Ranges are searched in the text as it will be drawn, after cutting and replacing, since
  // offsets into the original might not fit it. They have to be found before `shown` is moved into
  // the element.
  std::string shown = base::sanitize_control_chars(base::cut_utf8(text, longest_text));
  std::vector<MatchRange> ranges = match_ranges(shown, model.terms());
  vantor::TextElement& element = vantor::text(std::move(shown));
  for (MatchRange range : ranges) {
    element.highlight(range.start, range.end,
                      {.color = match, .font_weight = vantor::FontWeight::semibold});
  }
  return div().min_w(0).truncate().text_color(color).child(element);
}

std::string_view hint_label(JumpField field, bool is_short) {
  switch (field) {
    case JumpField::TabLabel: return "Вкладка: ";
    case JumpField::Server: return "Сервер: ";
    case JumpField::PaneDetail: return is_short ? "На хосте: " : "Удалённый путь: ";
    case JumpField::SpaceId: return is_short ? "ID Space: " : "ID пространства: ";
    case JumpField::SpaceRoot: return is_short ? "Папка Space: " : "Папка пространства: ";
    case JumpField::OtherTitle: return is_short ? "Заг.: " : "Заголовок: ";
    default: return "";
  }
}

/// Says where the query was found. Null when that is in the names that the row shows anyhow.
Div* match_hint(const JumpModel& model, const JumpRow& row, bool is_short,
                const RowColors& colors) {
  // Relies on the order of JumpField: whatever stands up to PaneId counts as a name. A new field's
  // position in the enum decides whether it gets a hint.
  auto is_name = [](const JumpMatch& match) { return match.field <= JumpField::PaneId; };
  std::vector<JumpMatch> matches = model.matches(row);
  // The first match outside the names wins, even if a name matched as well. With no matches at all
  // there is no hint either.
  auto match = std::ranges::find_if_not(matches, is_name);
  if (match == matches.end()) return nullptr;
  return &div()
              .row()
              .text_size(12)
              .line_height(16)
              .text_color(colors.muted)
              .child(div().flex_none().child(std::string(hint_label(match->field, is_short))))
              .child(line(field_text(model.entry(row), *match), model, colors.muted, colors.match));
}

std::string state_text(bool is_current, bool is_paused) {
  // Both states can stand together, and each brings its own separator because the title follows
  // directly.
  return fmt::format("{}{}", is_current ? "Сейчас  ·  " : "", is_paused ? "‖ Пауза  ·  " : "");
}

std::string place_text(const JumpModel& model, const JumpEntry& entry) {
  std::string place = entry.row.space_label;
  // A tab named like its pane would only repeat the title. Otherwise a merged list gives, for
  // example, "Локально · Проект › Вкладка 1".
  if (!entry.row.tab_label.empty() && entry.row.tab_label != entry.row.title)
    place += " › " + entry.row.tab_label;
  if (model.is_merged) place = entry.server_label + " · " + place;
  return place;
}

}  // namespace

vantor::ElementId row_id(const JumpEntry& entry) {
  // The connection is part of the name because two servers may use the same pane ID: p2 on
  // connection 1 is "jump-row/1/p2".
  return fmt::format("jump-row/{}/{}", static_cast<uint64_t>(entry.connection), entry.row.pane_id);
}

Div& jump_row(const JumpModel& model, size_t index, bool is_paused, bool is_narrow,
              const Material& material) {
  // The index counts the model's present rows and isn't checked, so it must be below their number.
  const JumpRow& row = model.rows()[index];
  const JumpEntry& entry = model.entry(row);
  // An empty selection equals no index, not even 0.
  const bool is_selected = model.selected() == index;
  const bool is_current = model.is_current(entry);
  const bool is_favorite = model.is_favorite(entry);

  RowColors colors{material.text(), material.muted_text(), material.accent()};
  // Amber only where the pause sign itself is drawn, so this condition must agree with the order
  // in which `mark` is chosen below.
  Hsla mark_color = is_paused && !is_current && !is_favorite ? material.amber() : material.accent();
  if (is_selected) colors.text = material.selected_text();
  // On a solid material everything takes the colour of selected text, so this has to come after
  // that colour is set.
  if (is_selected && material.solid) colors.muted = colors.match = mark_color = colors.text;
  // There is room for one sign: a paused favourite gets the star, and state_text still tells of
  // the pause.
  std::string mark = is_favorite ? "★" : is_current ? "●" : is_paused ? "‖" : "";

  // A pane without a title goes by its ID, so the row is never left without a name.
  const std::string& title = entry.row.title.empty() ? entry.row.pane_id : entry.row.title;
  Div& names = div()
                   .row()
                   .gap(8)
                   .min_w(0)
                   .child(div()
                              .row()
                              .min_w(0)
                              .child(div()
                                         .flex_none()
                                         .text_color(colors.muted)
                                         .child(state_text(is_current, is_paused)))
                              .child(line(title, model, colors.text, colors.match)))
                   .child(div().flex_1().min_w(0))
                   .child(line(place_text(model, entry), model, colors.muted, colors.match)
                              .max_w(vantor::part(0.5f)));
  Div& texts = div().column().flex_1().min_w(0).child(names);
  if (Div* hint = match_hint(model, row, is_narrow, colors)) texts.child(*hint);

  // The height stays the same with or without a hint, because the panel multiplies jump_row_height
  // to size the list and to scroll.
  Div& box = div()
                 .row()
                 .align_items(vantor::AlignItems::Center)
                 .h(jump_row_height)
                 .px(8)
                 .rounded(6)
                 .child(div().w(20).flex_none().text_color(mark_color).child(std::move(mark)))
                 .child(texts);
  // Returns before the hover style is added, so the pointer doesn't replace the fill of the
  // selected row.
  if (is_selected) return box.bg(material.selected_fill());
  return box.hover(vantor::style().bg(material.wash_fill()));
}

}  // namespace corvel
