// The pages of the servers window beside its list, what can be pressed on them, and in which order
// the Tab key goes through it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "corvel/server_list/server_lists.h"
#include "headless/records/invitation.h"

namespace corvel {

struct DoorAction {
  enum Kind : uint8_t {
    // What can be done with a row of the list. The `index` is its number.
    Row,       // opens a terminal there
    Sessions,  // the same for a server over SSH
    Manage,
    Profile,
    TogglePool,
    Rename,
    Forget,

    Add,
    Retry,
    Theme,
    Shelf,  // the title panel

    Paste,
    File,
    Ssh,
    Connect,

    Field,
    ClearName,
    SaveName,

    Erase,
    Mode,      // the `index` is a Tone
    Headless,  // the settings of servers that the user owns
    Back,
  };
  Kind kind = Back;
  size_t index = 0;
  friend bool operator==(const DoorAction&, const DoorAction&) = default;
};

struct DoorView {
  struct List {};
  /// Nothing that was saved can be read.
  struct Unavailable {};
  struct AddServer {};
  /// The user chooses the picture of an invitation, or it is being read.
  struct PickingFile {};
  struct Confirm {
    headless::PairingInvitation invitation;
  };
  /// Asks whether a gateway is to be forgotten. Other servers have a page for that.
  struct ConfirmForget {
    DoorRow server;
  };
  struct Rename {
    DoorRow server;
    /// The name as the user saw it.
    std::optional<std::string> name;
  };
  struct Theme {};
  /// One of server_pages/, with a focus of its own.
  struct Page {};
  /// A view of its own has the settings of the servers that the user owns.
  struct Settings {};

  std::variant<List, Unavailable, AddServer, PickingFile, Confirm, ConfirmForget, Rename, Theme,
               Page, Settings>
      what;

  template <class Kind>
  bool is() const {
    return std::holds_alternative<Kind>(what);
  }
  template <class Kind>
  const Kind* as() const {
    return std::get_if<Kind>(&what);
  }
};

/// What Enter does to the selected row.
DoorAction default_action(const ServerLists& lists);

/// Never empty. `draws_title`: the window has a title panel to be shown.
std::vector<DoorAction> focus_order(const DoorView& view, const ServerLists& lists,
                                    bool draws_title);

}  // namespace corvel
