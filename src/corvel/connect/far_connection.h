// The loop of every worker whose brain is on another machine: dial, hand the session to the window,
// and dial again when the connection is lost, until nobody wants it any more.
//
// The ways there differ in their route alone. Tests give one that follows a script, and a clock of
// their own.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "corvel/backend/resume_binding.h"
#include "corvel/backend/worker_handle.h"
#include "headless/gateway/link_error.h"
#include "headless/mux/resend_store.h"
#include "headless/mux/transport.h"
#include "platform/os/clock.h"
#include "platform/os/wait.h"

namespace corvel {

/// An open pipe to a brain.
struct FarLink {
  std::shared_ptr<headless::MuxTransport> transport;
  FileAccess files = FileAccess::Refused;
  /// What the pipe goes through, such as a running `ssh`. It is kept until the pipe has ended.
  std::shared_ptr<void> road = {};
};

struct FarRoute {
  /// What the user reads, unless they gave the connection another name.
  std::string label;
  /// What a name that the user gives is kept under; empty where they can't give one.
  std::string name;
  /// Names the brain in the keys of its panes.
  std::string id;
  /// The instance that must answer; none where any will do.
  std::optional<std::string> instance;
  /// Tries once. It returns as soon as `cancel` is set.
  std::function<headless::LinkResult<FarLink>(const platform::Wake& cancel)> dial;
};

struct FarStart {
  FarRoute route;
  /// Where it is kept what the user has seen; empty keeps nothing.
  std::string config_dir;

  /// The terminal to begin with, or not at all. A connection that is lost before the window has
  /// called keep_reconnecting() is not looked for again.
  std::optional<ResumeBinding> binding = {};
  /// What was typed into that terminal, and a connection before this one left unconfirmed.
  std::shared_ptr<headless::ResendStore> resend = {};
  /// Whether the window reads of the first try, too.
  bool tells_first_try = true;
  /// Called as soon as the window has the first session.
  std::function<void()> ready = {};

  const platform::Clock& clock = platform::system_clock();
};

/// "Подключение отменено или сервер забыт"
extern const char far_cancelled[];

/// Returns when it is over for good, with what the window must hear if that isn't what it wanted.
std::optional<WorkerEvent::Failed> run_far_connection(WorkerState& state,
                                                      const base::Sender<WorkerEvent>& events,
                                                      FarStart start);

}  // namespace corvel
