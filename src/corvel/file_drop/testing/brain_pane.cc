/*
 * Connects to a running brain, creates a new terminal there and builds the PaneInUse that a window
 * would hold for it. The constructor returns once the glass has its stream and the shell takes
 * bracketed pastes, so keys typed afterwards meet a ready prompt.
 */
#include "corvel/file_drop/testing/brain_pane.h"

#include <chrono>
#include <thread>

#include "headless/mux/local_mux.h"

namespace corvel {

using std::chrono::milliseconds;

BrainPane::BrainPane(const std::string& instance) {
  auto socket = headless::connect_local_mux(instance).value().socket;
  auto greeted = greet_brain(headless::socket_transport(std::move(socket)), instance).value();
  session = open_local_session(std::move(greeted), {.instance = instance}).value();
  const std::string pane = session.view->create_terminal("").value();
  (void)session.view->subscribe();
  const BrainHandle& brain = session.view->brain();
  // The glass and open_pane() get the same size, so that the brain's output fits the grid.
  constexpr headless::PaneSize size{.cols = 200, .rows = 30};
  in_use = {.key = {1, {brain->key, brain->instance_uuid(), pane}},
            .glass = std::make_shared<headless::GlassPane>(
                headless::PaneIdentity{.pane_id = pane}, size.cols, size.rows,
                std::make_shared<headless::WakeSignal>([] { return true; })),
            .brain = brain};
  opened = open_pane({brain->connection, brain->panes, brain->resend}, in_use.glass, pane, size, 1,
                     headless::OpenSize::Claim)
               .value();
  while (!in_use.glass->attached_stream()) std::this_thread::sleep_for(milliseconds(1));
  await_pastes(true);
}

void BrainPane::await_pastes(bool are_taken) const {
  // Polls without a time limit: a program that never switches the mode hangs the caller.
  while (in_use.glass->terminal().bracketed_paste_mode() != are_taken)
    std::this_thread::sleep_for(milliseconds(1));
}

}  // namespace corvel
