// What a user can change in a brain's session, and what became of it.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/json/record.h"
#include "corvel/backend/projected_session.h"

namespace corvel {

/// What a close is about: a tab, or a whole space.
struct CloseTarget {
  std::string instance_uuid;
  std::string space;
  std::optional<std::string> tab;
  friend bool operator==(const CloseTarget&, const CloseTarget&) = default;
};

/// All that a close would end, as the brain lists it. The user confirms exactly this:
/// the brain refuses when anything has changed since.
struct ClosePlan {
  struct Pane {
    std::string id;
    std::string label;
    std::string status;
    bool dormant = false;
    friend bool operator==(const Pane&, const Pane&) = default;
  };
  struct Tab {
    std::string id;
    std::string label;
    std::vector<Pane> panes;
    friend bool operator==(const Tab&, const Tab&) = default;
  };

  CloseTarget target;
  std::string space_label;
  /// No tab of the space stays.
  bool removes_space = false;
  std::vector<Tab> tabs;
  /// The brain knows its plan again by this: 64 hexadecimal digits.
  std::string digest;
  friend bool operator==(const ClosePlan&, const ClosePlan&) = default;
};

/// A tab, or the space itself.
struct RowTarget {
  std::string space;
  std::optional<std::string> tab = {};
  friend auto operator<=>(const RowTarget&, const RowTarget&) = default;
};
struct SpaceTab {
  const SpaceNode* space = nullptr;
  const TabNode* tab = nullptr;  // null where the space itself is meant

  const std::string& label() const { return tab ? tab->label : space->label; }
};
/// None where the session has no such space or tab any more.
std::optional<SpaceTab> find_space_tab(const ProjectedSession& session, const RowTarget& target);

struct ManageRequest {
  struct CreateSpace {
    std::string label;
  };
  struct CreateTab {
    std::string space;
  };
  struct Rename {
    RowTarget target;
    std::string label;
  };
  /// Asks for the plan, which is kept until the next request.
  struct PreviewClose {
    RowTarget target;
  };
  struct ConfirmClose {
    ClosePlan plan;
  };
  struct SelectPane {
    RowTarget target;
    std::string pane;
  };

  std::variant<CreateSpace, CreateTab, Rename, PreviewClose, ConfirmClose, SelectPane> what;
  Source source;
  /// Grows with each request: one that comes late is dropped.
  uint64_t stamp = 0;
};

struct ManageOutcome {
  /// There is such a pane now, and it is being opened.
  struct Created {
    std::string pane_id;
    /// The folder that its shell was to start in, and couldn't.
    std::optional<std::string> unavailable_folder;
  };
  struct Planned {
    ClosePlan plan;
  };
  struct Renamed {};
  struct Closed {};
  struct Failed {
    /// What the user reads.
    std::string text;
  };

  std::variant<Created, Planned, Renamed, Closed, Failed> what;
};

const json::Record& describe(json::For<CloseTarget>);
const json::Record& describe(json::For<ClosePlan::Pane>);
const json::Record& describe(json::For<ClosePlan::Tab>);
const json::Record& describe(json::For<ClosePlan>);

}  // namespace corvel
