/*
 * Takes over what an opening event carries, and counts as attached while the connection holds and
 * the glass has no end text.
 */
#include "corvel/terminal_view/active_pane.h"

#include <utility>

namespace corvel {

ActivePane::ActivePane(SessionEvent::TerminalOpened opened)
    : row(std::move(opened.row)),
      epoch(opened.epoch),
      glass(std::move(opened.glass)),
      wake(std::move(opened.wake)),
      brain(std::move(opened.brain)) {}

bool ActivePane::still_attached() const {
  return !brain->connection->is_lost() && !glass->end_text();
}

}  // namespace corvel
