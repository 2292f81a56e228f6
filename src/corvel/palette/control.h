// What can have the focus in the palette. The Tab key goes from one to the next, and Enter presses
// it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <variant>

#include "corvel/dictation/voice_choices.h"
#include "corvel/settings/appearance_file.h"
#include "corvel/settings/caret_settings.h"

namespace corvel {

/// A page of the settings, and the tab that opens it. settings_pages.h tells what stands there.
enum class Page : uint8_t { Sessions, Appearance, Dictation, Headless };

enum class Button : uint8_t {
  /// The field for the filter, and for names.
  Filter,
  NewSpace,
  ExpandAll,
  CollapseAll,
  NewTab,
  /// What else can be done with the selected space or tab.
  More,
  ResumeAll,
  DialogCancel,
  DialogSubmit,
  Favorite,
  /// The machine whose sessions are listed. It opens the list of machines, which `FleetBack`
  /// closes.
  Fleet,
  FleetRead,
  FleetBack,
  Servers,
  /// Shows the window's own commands.
  Window,
  /// Leads back to the terminal.
  Back,
};

/// A machine in their list.
struct FleetRow {
  size_t index = 0;
  friend bool operator==(const FleetRow&, const FleetRow&) = default;
};

struct Ligatures {
  bool on = false;
  friend bool operator==(const Ligatures&, const Ligatures&) = default;
};
/// Every choice of how the client looks is a button.
using AppearanceChoice = std::variant<Tone, ZoomStep, Motion, Face, Ligatures>;

using Control = std::variant<Button, Page, FleetRow, AppearanceChoice, Speech>;

}  // namespace corvel
