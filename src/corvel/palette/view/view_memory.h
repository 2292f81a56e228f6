// What the palette's view remembers from frame to frame: how far its lists are scrolled, and where
// the caret is.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "corvel/palette/palette.h"
#include "corvel/screen/screen_preview.h"
#include "vantor/app/app.h"
#include "vantor/elements/list.h"
#include "vantor/elements/scroll_handle.h"
#include "vantor/elements/text_field.h"

namespace corvel {

/// Copies share the state. A new palette gets a new one.
class PaletteViewMemory {
 public:
  PaletteViewMemory() : state_(std::make_shared<State>()) {}

  /// The field for the filter and names: it knows where an input method opens.
  const vantor::TextFieldLayout& field() const { return state_->field; }
  const vantor::ListState& rows() const { return state_->rows; }
  const vantor::ListState& machines() const { return state_->machines; }
  const vantor::ScrollHandle& appearance() const { return state_->appearance; }
  const vantor::ScrollHandle& dictation() const { return state_->dictation; }
  const vantor::ScrollHandle& form() const { return state_->form; }
  /// The small terminal that shows what is chosen.
  const vantor::Entity<ScreenPreview>& preview(vantor::App& app) const;

  /// The row of the appearance page that the focus has come to can be seen.
  void reveal_setting(size_t row) const;
  /// The row of the dictation page that the focus has come to can be seen. Below the rows a notice
  /// may take room.
  void reveal_voice_setting(size_t row, bool has_notice) const;
  // How many rows Page Up and Page Down go.
  size_t rows_per_page() const;
  size_t machines_per_page() const;
  /// What ends a form stands below all that it says.
  void reveal_submit(bool has_focus) const;
  /// Scrolls the open form by a page.
  void scroll_form(bool down) const;

  /// `shown` is the item that has to be seen.
  void follow_machines(size_t count, size_t shown) const;
  /// Scrolls by a page within the selected row and the names below it.
  void scroll_names(const Palette& palette, bool down) const;
  /// Before the rows are drawn: the list has them all, `lead` items before them and `tail` behind,
  /// and stands where the palette wants it. Gives the row that has to be seen, if any.
  std::optional<size_t> follow(Palette& palette, size_t lead, size_t tail,
                               float window_height) const;

 private:
  struct KnownRow {
    RowKey key;
    size_t row = 0;
  };
  struct State {
    vantor::TextFieldLayout field;
    vantor::ListState rows{0, vantor::ListAlignment::Top, 200};
    vantor::ListState machines{0, vantor::ListAlignment::Top, 100};
    size_t machine = 0;
    vantor::ScrollHandle appearance;
    std::optional<size_t> setting;
    vantor::ScrollHandle dictation;
    std::optional<std::pair<size_t, bool>> voice_setting;
    vantor::ScrollHandle form;
    bool submits = false;
    std::optional<vantor::Entity<ScreenPreview>> preview;

    // What `follow` has seen last.
    uint64_t generation = 0;
    bool had_several = false;
    size_t lead = 0;
    float window_height = 0;
    // When rows come and go, the list stays with the selected one, or where that is out of sight
    // with the one that was at the upper edge.
    std::optional<KnownRow> selected;
    std::optional<KnownRow> edge;
  };

  static size_t items_per_page(const vantor::ListState& rows, size_t lead);
  /// As a whole.
  static bool is_in_sight(const vantor::ListState& rows, size_t item);
  void keep_place(const Palette& palette, size_t lead, size_t count) const;
  /// `grown`: by so much the window is higher than when the rows were drawn.
  void reveal(size_t item, float window_height, float grown) const;
  void note_edge(Palette& palette, size_t lead) const;

  std::shared_ptr<State> state_;
};

}  // namespace corvel
