// The brain's spaces, their tabs and the pane in each: what clients see as its
// session. Every change becomes a delta for those who follow it.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "base/result.h"
#include "headless/session/space_info.h"
#include "peers/brain/pane.h"
#include "peers/brain/program.h"

namespace brain {

class Session {
 public:
  /// Without any space: the first client opens one.
  Session(std::string instance_uuid, StartProgram start);

  /// Where new programs start. The brain's own while it is empty.
  Login login;

  const std::string& instance_uuid() const { return instance_uuid_; }
  const std::vector<std::shared_ptr<Pane>>& panes() const { return panes_; }
  const std::vector<headless::WorkspaceInfo>& spaces() const { return spaces_; }
  const std::vector<headless::TabInfo>& tabs() const { return tabs_; }

  /// Null where there is none.
  std::shared_ptr<Pane> find_pane(std::string_view id) const;
  headless::WorkspaceInfo* find_space(std::string_view id);
  headless::TabInfo* find_tab(std::string_view id);

  /// Where a new shell starts, and what its tab or space is called; empty for whatever is usual.
  struct Placement {
    std::string folder;
    std::string label;
  };
  /// The ids of what was created.
  struct Created {
    std::string space;
    std::string tab;
    std::string pane;
    /// Where the shell was to start, if that is gone.
    std::optional<std::string> instead_of = {};
  };
  base::Result<Created> create_space(const Placement& placement);
  base::Result<Created> create_tab(headless::WorkspaceInfo& space, const Placement& placement);
  // The clients that watch a pane are told why it ended.
  void end_tab(std::string_view id, const std::string& reason);
  void end_all(const std::string& reason);

  /// Everything, with the number of the last change.
  json::Value state() const;
  /// What changed since the last call; none when nothing did.
  std::optional<json::Value> take_delta();
  /// The next take_delta() has a look at spaces and tabs.
  void note_change() { changed_ = true; }

  /// Takes out panes that are over, with tabs and spaces that have none left.
  void remove_ended();
  /// Gives up on closed programs that still run. When to call it again; none when
  /// there are none.
  std::optional<base::Instant> reap(base::Instant now);

 private:
  struct Leaving {
    std::unique_ptr<Program> program;
    base::Instant deadline;
  };

  json::Value snapshot() const;
  void let_go(std::unique_ptr<Program> program);

  const std::string instance_uuid_;
  const StartProgram start_;
  std::vector<headless::WorkspaceInfo> spaces_;
  std::vector<headless::TabInfo> tabs_;
  std::vector<std::shared_ptr<Pane>> panes_;
  std::vector<Leaving> leaving_;
  uint64_t last_id_ = 0;
  uint64_t revision_ = 1;
  bool changed_ = false;
  json::Value published_;  // the snapshot of that revision
};

}  // namespace brain
