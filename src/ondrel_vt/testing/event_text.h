// Events as text, so that a test can be a table and show what came instead.
#pragma once
#include <fmt/format.h>

#include <string>
#include <vector>

#include "ondrel_vt/shadow_event.h"

namespace ondrel_vt {

// The visitor for ShadowEvent, with one overload for each alternative. A type added to the variant
// without an overload here stops std::visit from compiling. The tests compare these texts
// literally, so a changed format needs changed tables.
struct EventText {
  template <class T>
  static std::string optional(std::string_view name, const std::optional<T>& value) {
    // Brings its own leading space, so a missing value leaves no trace in the line. An exit code
    // of 0 gives " exit=0" and stays distinct from none.
    return value ? fmt::format(" {}={}", name, *value) : "";
  }

  std::string operator()(const Title& e) const { return "Title " + e.text; }
  std::string operator()(const WorkingDirectory& e) const {
    return fmt::format("Cwd {} [{}]{}", e.path, e.report, optional("host", e.host));
  }
  std::string operator()(const RemoteHost& e) const {
    return fmt::format("Host {} [{}]", e.host, e.report);
  }
  std::string operator()(const Attention&) const { return "Attention"; }
  std::string operator()(const Notification& e) const {
    // The bar is written even when the body is empty, as in "Notification Command completed|".
    return fmt::format("Notification {}|{}", e.title, e.body);
  }
  std::string operator()(const ContextReport& e) const {
    return "Context" + optional("tokens", e.tokens) + optional("percent", e.context_percent);
  }
  std::string operator()(const Clipboard& e) const {
    return fmt::format("Clipboard {} {}", e.selection, e.text);
  }
  std::string operator()(const Progress& e) const { return "Progress " + e.text; }
  std::string operator()(const AgentStatus& e) const {
    // fmt doesn't print scoped enums by itself, so they appear as numbers.
    return fmt::format("Agent state={} kind={}{}{}{}{}{}", static_cast<int>(e.state),
                       static_cast<int>(e.kind), optional("id", e.id), optional("app", e.app),
                       optional("title", e.title), optional("msg", e.msg),
                       optional("progress", e.progress));
  }
  std::string operator()(const AgentStatusQuery&) const { return "AgentQuery"; }
  std::string operator()(const ShellMark& e) const {
    // Indexed by the value of MarkKind, so the names must keep the order of that enum; nothing
    // checks the range.
    static constexpr const char* names[] = {"PromptStart", "InputStart", "PromptPosition",
                                            "OutputStart", "CommandEnd", "CommandLine"};
    // The detail is printed as a number, also when it is 0: a mark with the letter A shows 65.
    return fmt::format("{} {}{}{}", names[static_cast<size_t>(e.kind)], e.detail,
                       optional("line", e.command_line), optional("exit", e.exit_code));
  }
  std::string operator()(const NotificationQuery& e) const { return "NotificationQuery " + e.id; }
  std::string operator()(const PointerOp& e) const {
    // Also indexed by the enum's value, so the order matters here too.
    static constexpr const char* names[] = {"Set", "Push", "Pop"};
    std::string text = fmt::format("Pointer {}", names[static_cast<size_t>(e.kind)]);
    for (PointerShape shape : e.shapes) text += fmt::format(" {}", static_cast<int>(shape));
    return text;
  }
  std::string operator()(const UserVar& e) const {
    return fmt::format("Var {}={}", e.name, e.value);
  }
  std::string operator()(const PeersReport& e) const { return "Peers " + e.text; }
  std::string operator()(const NotesReport& e) const { return "Notes " + e.text; }
  std::string operator()(const Reset&) const { return "Reset"; }
};

/// One text for all events, separated by " / ".
inline std::string event_text(const std::vector<ShadowEvent>& events) {
  std::string text;
  for (const ShadowEvent& event : events) {
    // An empty text means that this is the first event, which works because every overload returns
    // at least a word.
    if (!text.empty()) text += " / ";
    text += std::visit(EventText{}, event);
  }
  return text;
}

}  // namespace ondrel_vt
