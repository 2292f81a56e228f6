// The pane that the window shows, its screen as it is drawn, and what has become of it: it is
// there, its shell has ended, or its connection broke and may bring it back. Main thread only.
#pragma once
#include <memory>
#include <optional>

#include "corvel/terminal_view/active_pane.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/screen_history.h"

namespace corvel {

/// Used like a pointer to the pane; null where there is none.
class ShownPane {
 public:
  explicit ShownPane(const Connections& connections) : connections_(connections) {}

  explicit operator bool() const { return pane_.has_value(); }
  ActivePane* operator->() { return &*pane_; }
  const ActivePane* operator->() const { return &*pane_; }

  /// Takes the place of the pane before, whose screen is kept for a while.
  void show(ActivePane pane);
  void clear() { pane_.reset(); }

  // ---- What has become of it. All are false where there is none ----

  /// It is there, and the user works with its connection.
  bool is_live() const;
  /// Its shell has ended, and its connection is still there.
  bool has_ended() const;
  /// Its connection broke. The same server may be connected again by now.
  bool is_cut_off() const { return pane_ && pane_->brain->connection->is_lost(); }
  /// The slot still has the connection that it came with.
  bool is_of(const PaneSlot& slot) const;
  /// Its shell hadn't ended: where the slot's connection is broken, or breaks, its worker brings it
  /// back.
  bool comes_back_with(const PaneSlot& slot) const;

  // ---- Its screen ----

  ScreenViewState& screen() const { return *screen_.view; }
  /// The same, for the canvas that paints it and may outlive this.
  const std::shared_ptr<ScreenViewState>& shared_screen() const { return screen_.view; }
  const std::shared_ptr<FormulaOverlay>& formulas() const { return screen_.formulas; }
  /// The user sees what the program prints now, and not the history.
  bool is_at_live_bottom() const;

  struct News {
    /// There is something to draw.
    bool is_other_screen = false;
    /// None where nothing has happened.
    std::optional<headless::PaneChanges> changes;
  };
  enum class Look { IfChanged, Always };
  /// Takes over what has changed on the pane's screen.
  News look(Look when);
  /// The same for a frame that is being made.
  void look_for_frame();

 private:
  /// Returns whether there is something to draw.
  bool copy_screen();
  void tell_that_it_was_seen();

  const Connections& connections_;
  std::optional<ActivePane> pane_;
  const std::shared_ptr<Typesetting> typesetting_ = std::make_shared<Typesetting>();
  PaneScreen screen_{typesetting_};
  ScreenHistory history_;
  /// The pane's changes are in the next frame: it need not tell of more before that.
  bool seen_by_next_frame_ = false;
};

}  // namespace corvel
