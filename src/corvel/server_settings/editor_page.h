// The pages of the editor. Each knows what it is about by name: what the server has dropped since
// is no longer found, and the page says so.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "headless/records/owner_request.h"

namespace corvel {

namespace owner = headless::owner;

// ---- The server itself ----

struct OverviewPage {};
struct ServerPrefsPage {};
struct ParametersPage {};
struct ParameterPage {
  std::string id;
};

// ---- Its machines ----

struct MachinesPage {};
struct MachinePage {
  std::string id;
};
struct RenameMachinePage {
  std::string id;
};
/// Edits the editor's `machine` draft.
struct MachineFormPage {};
enum class MachineField : uint8_t { Name, Host, User, Port, Instance, Identity };
struct MachineFieldPage {
  MachineField field = MachineField::Name;
};
struct InspectionPage {
  std::string id;
  owner::Inspection inspection;
};

// ---- Who may connect ----

struct AccessPage {};
struct InviteHostPage {
  /// Every device loses its access first.
  bool resets_all = false;
};
struct InviteLifetimePage {
  std::string host;
};
struct AskPage {
  owner::Ask ask;
};
struct DevicePage {
  owner::Device device;
};
struct KeyLifetimePage {
  owner::Device device;
};

// ---- Captions ----

struct CaptionsPage {};
struct ModelServerPage {};
struct ModelNamePage {};
struct ModelKeyPage {};
struct CaptionIntervalPage {};
struct CaptionMachinesPage {};
struct ExclusionsPage {};
/// Asks where the pane runs that is to be excluded.
struct ExclusionPlacePage {};
struct PaneChoicePage {
  std::string place;
};
struct MuxUuidPage {
  std::string place;
};
struct PaneIdPage {
  std::string place;
  std::string uuid;
};

// ---- Of all sections ----

/// Nothing changes on the server before somebody has agreed.
struct ConfirmPage {
  /// Stands above the lines and on the button.
  std::string title;
  std::vector<std::string> lines;
  owner::OwnerAction action;
  bool is_destructive = false;
  /// The id of a device whose key is to lose its limit once the action is done.
  std::optional<std::string> then_unlimited = {};
};
struct InvitationPage {
  std::string text;
};

using EditorPage =
    std::variant<OverviewPage, ServerPrefsPage, ParametersPage, ParameterPage, MachinesPage,
                 MachinePage, RenameMachinePage, MachineFormPage, MachineFieldPage, InspectionPage,
                 AccessPage, InviteHostPage, InviteLifetimePage, AskPage, DevicePage,
                 KeyLifetimePage, CaptionsPage, ModelServerPage, ModelNamePage, ModelKeyPage,
                 CaptionIntervalPage, CaptionMachinesPage, ExclusionsPage, ExclusionPlacePage,
                 PaneChoicePage, MuxUuidPage, PaneIdPage, ConfirmPage, InvitationPage>;

}  // namespace corvel
