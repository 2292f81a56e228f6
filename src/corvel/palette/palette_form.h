// What the palette asks the user before it changes a session: a name, or whether to end what runs.
// An open form takes the place of the list.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "corvel/backend/manage_request.h"
#include "corvel/backend/projected_session.h"
#include "corvel/backend/slot_id.h"

namespace corvel {

/// Grows with each form and each change that is asked for, in the whole process.
uint64_t next_stamp();

struct PaletteForm {
  /// What can be done with a space or a tab.
  struct GroupMenu {
    RowTarget target;
  };
  /// The user types the name of a new space, or another name for a space or tab.
  struct NameEntry {
    std::string text;
    std::optional<RowTarget> renames;
    /// The first thing typed takes the place of the text.
    bool replace_on_type = false;
  };
  struct CloseConfirm {
    ClosePlan plan;
  };
  /// Why nothing was closed.
  struct Message {
    std::string text;
  };

  std::variant<GroupMenu, NameEntry, CloseConfirm, Message> body;
  /// The server on which something is changed.
  SlotId server = SlotId::None;
  /// The server's brain: another one has the same ids for other things.
  std::string instance_uuid;
  std::string server_label;
  const uint64_t stamp = next_stamp();
  /// Why the name can't be taken.
  std::string error = {};

  template <class Body>
  const Body* as() const {
    return std::get_if<Body>(&body);
  }

  // ---- Where a name is typed; nothing happens elsewhere ----

  void type(std::string_view text);
  void delete_char();
  /// None, and an error, where it is no name.
  std::optional<std::string> take_name();
};

/// What is different now from what the user is asked to close, for them to read; none where all of
/// it is as it was. `before` is what they saw.
std::optional<std::string> changed_since(const ClosePlan& plan, const ProjectedSession& before,
                                         const ProjectedSession& now);

}  // namespace corvel
