// What the shadow reader finds in a pane's output and the terminal doesn't
// draw: plain values, handed to the terminal's owner in the order of the stream.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "ondrel_vt/agent_status.h"
#include "ondrel_vt/pointer_shape.h"

namespace ondrel_vt {

struct Title {
  std::string text;
  friend bool operator==(const Title&, const Title&) = default;
};

struct WorkingDirectory {
  /// The folder as its own machine names it.
  std::string path;
  /// The command's text as reported, ready to be sent again.
  std::string report;
  std::optional<std::string> host;
  friend bool operator==(const WorkingDirectory&, const WorkingDirectory&) = default;
};

struct RemoteHost {
  std::string host;
  std::string report;
  friend bool operator==(const RemoteHost&, const RemoteHost&) = default;
};

/// The program asks to be looked at.
struct Attention {
  friend bool operator==(const Attention&, const Attention&) = default;
};

struct Notification {
  std::string title;
  std::string body;
  friend bool operator==(const Notification&, const Notification&) = default;
};

/// How much of its context an agent has used.
struct ContextReport {
  std::optional<uint64_t> tokens;
  std::optional<uint8_t> context_percent;
  friend bool operator==(const ContextReport&, const ContextReport&) = default;
};

struct Clipboard {
  std::string selection;
  std::string text;
  friend bool operator==(const Clipboard&, const Clipboard&) = default;
};

struct Progress {
  std::string text;
  friend bool operator==(const Progress&, const Progress&) = default;
};

enum class MarkKind : uint8_t {
  PromptStart,
  InputStart,
  PromptPosition,
  OutputStart,
  CommandEnd,
  CommandLine,
};

struct ShellMark {
  MarkKind kind;
  /// The letter of a prompt mark. For an ended command 0 is success, 1 failure, 2 unknown.
  uint8_t detail = 0;
  std::optional<std::string> command_line = std::nullopt;
  std::optional<int64_t> exit_code = std::nullopt;
  friend bool operator==(const ShellMark&, const ShellMark&) = default;
};

/// The program asks which notifications are understood.
struct NotificationQuery {
  std::string id;
  friend bool operator==(const NotificationQuery&, const NotificationQuery&) = default;
};

struct UserVar {
  std::string name;
  std::string value;
  friend bool operator==(const UserVar&, const UserVar&) = default;
};

struct PeersReport {
  std::string text;
  friend bool operator==(const PeersReport&, const PeersReport&) = default;
};

struct NotesReport {
  std::string text;
  friend bool operator==(const NotesReport&, const NotesReport&) = default;
};

/// The terminal was reset as a whole.
struct Reset {
  friend bool operator==(const Reset&, const Reset&) = default;
};

using ShadowEvent =
    std::variant<Title, WorkingDirectory, RemoteHost, Attention, Notification, ContextReport,
                 Clipboard, Progress, AgentStatus, AgentStatusQuery, ShellMark, NotificationQuery,
                 PointerOp, UserVar, PeersReport, NotesReport, Reset>;

}  // namespace ondrel_vt
