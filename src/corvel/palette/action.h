// What the user asks of the palette by a click or a key, and what the palette then asks of its
// window.
#pragma once
#include <cstdint>
#include <string>
#include <variant>

#include "corvel/backend/far_command.h"
#include "corvel/backend/slot_id.h"
#include "corvel/palette/control.h"
#include "corvel/palette/row_key.h"
#include "headless/records/place.h"

namespace corvel {

/// What the window is asked to do.
struct PaletteEffect {
  struct Send {
    SlotId server = SlotId::None;
    FarCommand command;
  };
  struct OpenPane {
    SlotId server;
    std::string pane_id;
  };
  struct SetFavorite {
    PaneKey pane;
    bool is_favorite = false;
  };
  // What is asked for in the list of machines behind the server.
  struct FleetRefresh {};
  struct FleetSelect {
    headless::Route route;
  };
  struct FleetTogglePool {
    headless::Route route;
    std::string label;
  };
  enum class Command : uint8_t {
    Servers,
    /// Show the window's own commands.
    Window,
    /// Wake all tabs that are paused.
    ResumeAll,
    /// Go back to the terminal.
    Resume,
    /// Connect the servers that are away.
    Connect,
  };

  std::variant<Send, OpenPane, SetFavorite, FleetRefresh, FleetSelect, FleetTogglePool, Command,
               AppearanceChoice, Speech>
      what;
};

/// `Palette::carry_out` has an operation for each, but for what only the window does. What carries
/// a `stamp` or a `source` does nothing once that is a thing of the past.
struct PaletteAction {
  struct Focus {
    Control control;
  };
  struct ShowPage {
    Page page;
  };

  // ---- The sessions ----

  struct Pick {
    RowKey row;
  };
  struct ToggleNames {
    PaneKey pane;
  };
  struct ExpandAll {
    Source source;
    bool expanded = false;
  };
  struct OpenMenu {
    Source source;
    RowTarget target;
  };
  struct CreateSpace {
    SlotId server = SlotId::None;
    Source source;
  };
  struct CreateTab {
    SlotId server = SlotId::None;
    Source source;
    std::string space;
  };

  // ---- The open form ----

  enum class FormStep : uint8_t { Rename, Inspect, Submit, Cancel };
  struct Form {
    uint64_t stamp = 0;
    FormStep step = FormStep::Cancel;
  };

  std::variant<Focus, ShowPage, Pick, ToggleNames, ExpandAll, OpenMenu, CreateSpace, CreateTab,
               Form, PaletteEffect::SetFavorite, PaletteEffect::FleetRefresh,
               PaletteEffect::FleetSelect, PaletteEffect::FleetTogglePool, PaletteEffect::Command,
               AppearanceChoice, Speech>
      what;
};

}  // namespace corvel
