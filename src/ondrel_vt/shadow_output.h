// What the shadow reader hands to the terminal's owner, and what it has to
// remember between two commands to get there.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "ondrel_vt/osc_interest.h"
#include "ondrel_vt/shadow_event.h"

namespace ondrel_vt {

/// The command that is being read.
struct OscCollector {
  enum class State : uint8_t { Idle, Number, Payload, Ignoring };
  State state = State::Idle;
  uint8_t digits = 0;
  uint16_t number = 0;
  /// Keeps its memory from one command to the next, unless it grew large.
  std::string payload;
};

/// A notification that arrives in several commands.
struct OpenNotification {
  std::string id;
  std::string title;
  std::string body;
};

struct ShadowOutput {
  explicit ShadowOutput(OscInterest interest);

  /// In the order of the stream; the owner takes them out after each chunk.
  std::vector<ShadowEvent> events;
  /// The program has switched mouse reports on; cleared by the owner.
  bool mouse_enabled = false;

  OscInterest interest;
  OscCollector osc;
  /// "Command completed", held back because a prompt may follow that makes it void.
  std::optional<ShadowEvent> pending;
  /// A command was announced whose exit code hasn't come yet.
  bool expects_exit_code = false;
  std::vector<OpenNotification> open_notifications;
  /// The last reports of a remote host and of a folder, to be sent again with the screen.
  std::string host_report;
  std::string directory_report;
};

}  // namespace ondrel_vt
