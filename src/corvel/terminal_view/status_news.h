// What the status bar is told of its window: the terminal that is shown, what of it is late, lost
// or paused, and short notices, which take the place of its name for two seconds. Main thread only.
#pragma once
#include <optional>
#include <string>

#include "corvel/chrome/shelf.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/status_bar/view/status_bar_view.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/machines_behind.h"
#include "corvel/terminal_view/notices.h"
#include "corvel/terminal_view/pauses.h"
#include "corvel/terminal_view/shown_pane.h"
#include "corvel/typing/typing.h"

namespace corvel {

/// Owns the bar. The rest belongs to the window.
class StatusNews {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<Corvel>;
  using Click = void (Corvel::*)(StatusChipAction, Window&, Context&);

  /// `click` carries out what a chip of the bar is for.
  StatusNews(const Connections& connections, const ShownPane& shown, const Pauses& pauses,
             const MachinesBehind& machines, const Typing& typing, Click click, Context& cx);

  /// `is_covered`: something fills the window in front of the terminal.
  vantor::AnyElement render(const SheetInsets& insets, const CellMetrics& metrics, bool is_covered,
                            Window& window, Context& cx);

  void flash(std::string text, Context& cx);
  /// None once it has gone.
  const std::optional<std::string>& flashed() const { return notices_.shown(); }
  /// A terminal or a picture is on its way. The bar says so once it is late: most come before
  /// anybody could read it.
  void expect_late(Context& cx);

  // The bar counts these, and is drawn again when there are more or less.

  void count_pauses(Context& cx);
  /// Lines below the part of the history that the user reads. While they do, new ones change
  /// nothing else, and that is drawn a few times a second, and not for each line: the frame costs
  /// more than all else that output does then.
  void count_lines(Context& cx);

 private:
  void gather(const CellMetrics& metrics, bool is_covered, const Window& window, Context& cx);
  void gather_notice(vantor::Instant now);
  /// What the user has waited for too long; empty where nothing is late.
  std::string late_text(vantor::Instant now) const;

  const Connections& connections_;
  const ShownPane& shown_;
  const Pauses& pauses_;
  const MachinesBehind& machines_;
  const Typing& typing_;
  const vantor::Entity<StatusBar> bar_;
  StatusFacts facts_;
  Notices notices_;
  vantor::TaskHandle<void> line_count_;
};

}  // namespace corvel
