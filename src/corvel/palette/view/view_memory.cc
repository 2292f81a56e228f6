#include "corvel/palette/view/view_memory.h"

#include <algorithm>
#include <utility>

namespace corvel {

using vantor::Bounds;
using vantor::ListOffset;

const vantor::Entity<ScreenPreview>& PaletteViewMemory::preview(vantor::App& app) const {
  if (!state_->preview) state_->preview = render_screen_preview(app);
  return *state_->preview;
}

void PaletteViewMemory::reveal_setting(size_t row) const {
  if (std::exchange(state_->setting, row) != row) state_->appearance.scroll_to_item(row);
}

void PaletteViewMemory::reveal_voice_setting(size_t row, bool has_notice) const {
  const std::pair place(row, has_notice);
  if (std::exchange(state_->voice_setting, place) != place) state_->dictation.scroll_to_item(row);
}

size_t PaletteViewMemory::rows_per_page() const {
  return items_per_page(state_->rows, 0);
}
size_t PaletteViewMemory::machines_per_page() const {
  return items_per_page(state_->machines, 1);
}

/// One of those that can be seen stays in sight. `lead` items before them are no rows.
size_t PaletteViewMemory::items_per_page(const vantor::ListState& rows, size_t lead) {
  const size_t first = std::max(rows.logical_scroll_top().item_ix, lead);
  size_t row = first;
  while (row < rows.item_count()) {
    std::optional<Bounds> bounds = rows.bounds_for_item(row);
    if (!bounds || bounds->top() >= rows.viewport_bounds().bottom()) break;
    ++row;
  }
  return std::max<size_t>(row - first, 2) - 1;
}

void PaletteViewMemory::reveal_submit(bool has_focus) const {
  if (!std::exchange(state_->submits, has_focus) && has_focus) state_->form.scroll_to_bottom();
}

void PaletteViewMemory::scroll_form(bool down) const {
  constexpr float overlap = 20;
  const vantor::ScrollHandle& form = state_->form;
  const float page = std::max(form.bounds().size.height - overlap, 1.0f);
  vantor::Point offset = form.offset() + vantor::Point{0, down ? -page : page};
  state_->form.set_offset(vantor::clamp_scroll(offset, form.max_offset()));
}

void PaletteViewMemory::follow_machines(size_t count, size_t shown) const {
  vantor::ListState& machines = state_->machines;
  if (machines.item_count() != count) machines.reset(count);
  if (std::exchange(state_->machine, shown) == shown) return;
  if (!is_in_sight(machines, shown)) machines.scroll_to({shown, 0});
}

bool PaletteViewMemory::is_in_sight(const vantor::ListState& rows, size_t item) {
  std::optional<Bounds> bounds = rows.bounds_for_item(item);
  const Bounds view = rows.viewport_bounds();
  return bounds && bounds->top() >= view.top() && bounds->bottom() <= view.bottom();
}

// ---- The list of sessions ----

std::optional<size_t> PaletteViewMemory::follow(Palette& palette, size_t lead, size_t tail,
                                                float window_height) const {
  State& state = *state_;
  const bool is_new = state.rows.item_count() == 0;
  const SessionList& sessions = palette.sessions();
  const size_t count = lead + sessions.rows().size() + tail;
  if (sessions.generation() != state.generation || lead != state.lead ||
      count != state.rows.item_count())
    keep_place(palette, lead, count);
  state.generation = sessions.generation();
  state.had_several = sessions.has_several();
  state.lead = lead;

  std::optional<size_t> wanted;
  Palette::Scroll scroll = palette.take_scroll();
  // In a lower window the selected row may be out of sight.
  const float grown = is_new ? 0 : window_height - state.window_height;
  state.window_height = window_height;
  if (grown < 0) scroll = std::max(scroll, Palette::Scroll::ToSelection);
  if (scroll == Palette::Scroll::ToTop) state.rows.scroll_to({});
  if (scroll == Palette::Scroll::ToMemory) {
    std::optional<size_t> row = palette.top ? sessions.find(palette.top->row) : std::nullopt;
    if (row) {
      state.rows.scroll_to({lead + *row, palette.top->offset});
      // Nobody has chosen the row yet that Enter would go to.
      if (is_new) wanted = sessions.selected();
      if (wanted) reveal(lead + *wanted, window_height, grown);
    } else {
      scroll = Palette::Scroll::ToSelection;
    }
  }
  if (scroll == Palette::Scroll::ToSelection) {
    wanted = sessions.selected();
    if (wanted && sessions.names()) {
      // They may need all the room there is, and more: the row is never seen as a whole.
      state.rows.scroll_to({lead + *wanted, 0});
      wanted.reset();
    } else if (wanted) {
      reveal(lead + *wanted, window_height, grown);
    }
  }
  note_edge(palette, lead);
  state.selected.reset();
  if (auto row = sessions.selected()) state.selected = {sessions.key(sessions.rows()[*row]), *row};
  return wanted;
}

void PaletteViewMemory::scroll_names(const Palette& palette, bool down) const {
  std::optional<size_t> row = palette.sessions().selected();
  if (!row) return;
  const size_t item = state_->lead + *row;
  vantor::ListState& rows = state_->rows;
  const Bounds view = rows.viewport_bounds();
  std::optional<Bounds> bounds = rows.bounds_for_item(item);
  if (!bounds) return rows.scroll_to({item, 0});
  const float hidden = std::max(bounds->size.height - view.size.height, 0.0f);
  const float above = view.top() - bounds->top();
  rows.scroll_to(
      {item, std::clamp(above + (down ? view.size.height : -view.size.height), 0.0f, hidden)});
}

void PaletteViewMemory::keep_place(const Palette& palette, size_t lead, size_t count) const {
  State& state = *state_;
  const SessionList& sessions = palette.sessions();
  ListOffset top = state.rows.logical_scroll_top();
  const bool keeps_selected = state.selected && sessions.find(state.selected->key) &&
                              is_in_sight(state.rows, state.lead + state.selected->row);
  const std::optional<KnownRow>& kept = keeps_selected ? state.selected : state.edge;
  state.rows.splice(0, state.rows.item_count(), count);
  std::optional<size_t> row = kept ? sessions.find(kept->key) : std::nullopt;
  // The heading of the first server comes above the first row, and is to be seen.
  const bool is_first = top.item_ix == state.lead && top.offset_in_item == 0;
  const bool gets_heading = sessions.has_several() && !state.had_several;
  // Whoever reads the message above the rows stays there, unless the selected row would go.
  const bool reads_message = top.item_ix < state.lead && !keeps_selected;
  if (!row || reads_message || (is_first && gets_heading)) return state.rows.scroll_to({});
  // Somebody may have scrolled since that row was noted.
  const size_t item = top.item_ix + lead + *row;
  const size_t before = state.lead + kept->row;
  state.rows.scroll_to({item > before ? item - before : 0, top.offset_in_item});
}

/// No further than it has to. Where nobody has measured the way there, the row asks for the rest of
/// it by itself once it is made.
void PaletteViewMemory::reveal(size_t item, float window_height, float grown) const {
  constexpr float tallest_row = 60;
  constexpr size_t context = 2;  // rows above one that comes from afar
  vantor::ListState& rows = state_->rows;
  const ListOffset top = rows.logical_scroll_top();
  const Bounds view = rows.viewport_bounds();
  const float height = view.is_empty() ? window_height / 2 : view.size.height + grown;
  // The first one may have been higher than all the room there is, with names that have gone.
  if (item <= top.item_ix) return rows.scroll_to({item, 0});
  if (std::optional<Bounds> bounds = rows.bounds_for_item(item)) {
    // A low window has less around the list, which is then higher than expected.
    const float above = bounds->top() - view.top();
    const float hidden = std::min(above + bounds->size.height - height, above);
    if (hidden > 0) rows.scroll_to({top.item_ix, top.offset_in_item + hidden});
  } else if (static_cast<float>(item - top.item_ix) * tallest_row > height) {
    rows.scroll_to({item - std::min(item, context), 0});
  }
}

void PaletteViewMemory::note_edge(Palette& palette, size_t lead) const {
  const ListOffset top = state_->rows.logical_scroll_top();
  const SessionList& sessions = palette.sessions();
  const size_t row = std::max(top.item_ix, lead) - lead;
  state_->edge.reset();
  if (row >= sessions.rows().size()) return;
  state_->edge = {sessions.key(sessions.rows()[row]), row};
  // What was found by typing is no place to come back to.
  if (sessions.words().empty())
    palette.top = {state_->edge->key, top.item_ix < lead ? 0 : top.offset_in_item};
}

}  // namespace corvel
