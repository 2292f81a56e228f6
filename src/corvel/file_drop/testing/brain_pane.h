// A new terminal of a brain that runs already, as a window has it, with bash at its prompt.
#pragma once
#include <string>

#include "corvel/backend/open_session.h"
#include "corvel/backend/pane_in_use.h"
#include "headless/mux/open_pane.h"

namespace corvel {

struct BrainPane {
  explicit BrainPane(const std::string& instance);
  ~BrainPane() { in_use.brain->connection->shut_down(); }
  BrainPane(const BrainPane&) = delete;

  void type(std::string_view keys) const { (void)opened.link->send_input(keys); }
  /// Waits for a program that takes bracketed pastes, as bash does, or for one that doesn't.
  void await_pastes(bool are_taken) const;

  OpenedSession session;
  PaneInUse in_use;
  headless::OpenedPane opened;
};

}  // namespace corvel
