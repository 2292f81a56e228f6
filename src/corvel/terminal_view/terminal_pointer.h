// The pointer over the terminal that is shown: what it marks, presses and scrolls there. The window
// says when it may, and carries out what it leads to.
//
//   the button goes down   pointer.press(press)
//   the pointer moves      if (pointer.button() ? pointer.drag(move) : pointer.hover(place)) draw()
//   the button comes up    PointerEffect effect = pointer.release(release)
//   the wheel turns        PointerEffect effect = pointer.turn_wheel(wheel)
//   something else opens   pointer.leave()
#pragma once
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/selection.h"
#include "corvel/screen/wheel.h"
#include "corvel/terminal_view/openable_items.h"
#include "corvel/terminal_view/shown_pane.h"
#include "vantor/values/input_event.h"

namespace corvel {

/// Another part of the history is to be seen.
struct ShowHistory {};
/// What the window has to do.
using PointerEffect =
    std::variant<std::monostate, CopyText, OpenItem, SendReport, ShowHistory, TellProblem>;

/// Belongs to a window, whose pane and cells may be others with each call; main thread only.
/// Without a pane only `leave`, `let_go`, `hover`, `selected_text` and `discard_selection` may be
/// called.
class TerminalPointer {
 public:
  TerminalPointer(ShownPane& shown, const CellMetrics& metrics, FileViewer viewer)
      : shown_(shown), metrics_(metrics), items_(std::move(viewer)) {}

  // ---- Buttons ----

  void press(const vantor::ButtonPress& press);
  /// The button that is held, if its press counts.
  std::optional<vantor::MouseButton> button() const;
  /// While `button()` is held. Returns whether there is something else to see.
  bool drag(const vantor::PointerMove& move);
  /// `button()` comes up.
  PointerEffect release(const vantor::ButtonRelease& release);
  /// Forgets the button that is held: its press leads to nothing.
  void let_go();

  // ---- What is marked ----

  /// None where the pointer is elsewhere, or may not act. Returns whether it is over another item
  /// than before.
  bool hover(std::optional<vantor::Point> place);
  std::optional<std::string> selected_text() const;
  /// Ends the selection, also one that is still being made, and the mark under the pointer. Returns
  /// whether there was anything.
  bool discard_selection();
  OpenableItems& items() { return items_; }

  // ---- The wheel ----

  PointerEffect turn_wheel(const vantor::WheelScroll& wheel);
  /// Forgets the part of a line that a touchpad has scrolled so far.
  void forget_wheel() { wheel_.clear(); }

  /// The pane goes, or something covers it.
  void leave();

 private:
  std::optional<PointedText> text_at(vantor::Point place) const;

  ShownPane& shown_;
  const CellMetrics& metrics_;
  std::optional<SelectionGesture> gesture_;
  OpenableItems items_;
  WheelRemainder wheel_;
};

}  // namespace corvel
