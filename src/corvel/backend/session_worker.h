// The loop that every worker ends in: runs one session until the window or the brain ends it.
#pragma once
#include <optional>

#include "base/channel.h"
#include "corvel/backend/far_session.h"
#include "corvel/backend/resume_binding.h"

namespace corvel {

struct SessionStart {
  OpenedSession session;
  base::Receiver<FarCommand> commands;
  base::Sender<SessionEvent> events;
  CancelProbe cancelled;
  /// Rung when `cancelled` begins to say yes.
  std::shared_ptr<SessionBell> bell = std::make_shared<SessionBell>();

  /// The terminal to begin with, which must still be there: the session ends otherwise.
  std::optional<ResumeBinding> binding;
  /// What the connection before this one left when it was lost. Not used with a binding.
  FarSession::Carried carried;
};

struct SessionEnd {
  /// The connection failed; else nobody wants the session any more.
  bool lost = false;
  /// The terminal to begin with was never shown.
  bool binding_unused = false;
  FarSession::Carried carried;
  /// Commands that came too late for a connection that was lost.
  base::Receiver<FarCommand> commands;
};

SessionEnd run_session_worker(SessionStart start);

}  // namespace corvel
