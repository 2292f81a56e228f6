// What the palette has asked a server for and still waits for, and the line that tells of it. Only
// one request is under way at a time: until it is answered, the rows can be read and little else.
#pragma once
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <variant>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/manage_request.h"
#include "corvel/backend/slot_id.h"

namespace corvel {

struct PaletteStatus {
  enum class Kind : uint8_t { None, Progress, Notice, ListError, Unconfirmed };
  Kind kind = Kind::None;
  std::string text = {};
  /// Tells that this server's connection is gone, until it is back.
  SlotId lost = SlotId::None;
  friend bool operator==(const PaletteStatus&, const PaletteStatus&) = default;
};

/// Asks for a new space or tab, which begins with a terminal.
bool creates_terminal(const ManageRequest& request);

class PaletteRequest {
 public:
  struct Connecting {};
  /// The list of sessions anew.
  struct Refresh {};
  /// A change of the session.
  struct Operation {
    ManageRequest request;
  };
  struct Open {
    PaneKey pane;
    /// What the user has to know once it's there.
    std::string notice = {};
  };
  /// A new terminal: one that wasn't there before.
  struct Create {
    std::string target;
    std::string instance_uuid;
    std::set<std::string> known_panes;
  };
  struct Detach {};
  using Pending = std::variant<Connecting, Refresh, Operation, Open, Create, Detach>;

  bool is_idle() const { return !pending_; }
  /// Null where something else is pending, or nothing.
  template <class P>
  const P* pending() const {
    return pending_ ? std::get_if<P>(&*pending_) : nullptr;
  }
  /// A terminal is on its way, and the user waits for that.
  bool is_opening() const;
  /// The list is on its way, which nobody has to wait for.
  bool is_reading() const { return pending<Connecting>() || pending<Refresh>(); }
  /// The server that has to answer.
  SlotId server() const { return server_; }
  /// Whether this terminal is what the user waits for.
  bool awaits(const PaneKey& pane) const;
  const PaletteStatus& status() const { return status_; }

  /// Whatever was pending is forgotten.
  void begin(Pending pending, SlotId server, std::string_view progress);
  /// The answer is here. With nothing to tell, the line is empty.
  void finish(PaletteStatus status = {});
  /// Something went wrong. A list that is on its way still comes.
  void fail(std::string text, SlotId lost = SlotId::None);
  void end_loss(SlotId server);
  /// Nobody knows whether it was done.
  void leave_unconfirmed(std::string_view detail, SlotId lost = SlotId::None);
  /// What was typed last may never have arrived. It's told beside all else until the user goes on.
  void note_lost_input() { has_lost_input_ = true; }
  void forget_lost_input() { has_lost_input_ = false; }
  bool has_lost_input() const { return has_lost_input_; }
  /// Only where there is nothing more important to read.
  void notice(std::string text);
  /// The user has read it, and goes on. What went wrong stays.
  void acknowledge();

 private:
  std::optional<Pending> pending_ = Connecting{};
  SlotId server_ = SlotId::None;
  PaletteStatus status_{PaletteStatus::Kind::Progress, "Подключение…"};
  bool has_lost_input_ = false;
};

}  // namespace corvel
