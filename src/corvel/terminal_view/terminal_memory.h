// Which terminal the next start opens, and which one this window comes back to.
//
// A terminal that is being restored is only believed once its first screen was painted and it
// turned out to be the one that was left. From then on every pane that is shown is remembered. Of
// several windows the one that was used last counts.
#pragma once
#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "base/channel.h"
#include "corvel/backend/resume_binding.h"
#include "corvel/profile/profile_state.h"
#include "corvel/terminal_view/shown_pane.h"

namespace corvel {

/// How the user gets back to the terminal that they were in last.
enum class WayBack : uint8_t {
  None,
  Here,      // it is still there
  Wait,      // its connection broke, and its worker brings it back
  OpenPane,  // its server is connected again, and only the pane is missing
  Restore,   // its worker has given up, and a new one has to look for it
};

/// Main thread only. What it saves is written on another.
class TerminalMemory {
 public:
  /// Null keeps nothing for the next start.
  explicit TerminalMemory(std::shared_ptr<ProfileState> profile) : profile_(std::move(profile)) {}

  // ---- Coming back ----

  void await(ResumeBinding terminal) { awaited_ = std::move(terminal); }
  bool is_awaiting() const { return awaited_.has_value(); }
  /// Does this brain still have the terminal that is awaited? Is this pane that terminal?
  bool is_awaited(const ConnectedBrain& brain) const;
  bool is_awaited(const ActivePane& pane) const;

  // ---- What was shown ----

  /// The terminal that was painted last, for when its connection breaks.
  struct Shown {
    ActivePaneKey pane;
    ResumeBinding terminal;
  };
  const std::optional<Shown>& last() const { return last_; }
  /// `shown` is what the window shows now.
  WayBack way_back(const PaneSlots& slots, const ShownPane& shown) const;
  /// Has a painted pane anything new for the memory?
  bool has_to_hear_of(const ActivePaneKey& pane) const;
  /// The pane was painted. False when it is not the one that was awaited, or when `pool` no
  /// longer has its connection.
  bool note_painted(Shown shown, const std::vector<headless::PoolEntry>& pool);
  /// This window forgets its terminal. The next start still knows it.
  void forget();

  /// The user is in this window again, and may have been in another one's terminal meanwhile.
  void save_again() {
    if (last_ && !awaited_) save(last_->terminal);
  }
  /// The pane has ended: neither this window nor the next start looks for it. If another window has
  /// remembered its own terminal meanwhile, that stays.
  void forget_ended(const ConnectedBrain& brain, const std::string& pane);
  /// The next start opens no terminal. The answer tells whether that could be kept.
  base::Receiver<bool> save_servers_list() { return save(headless::ServersList()); }

 private:
  base::Receiver<bool> save(headless::LastActive what);

  const std::shared_ptr<ProfileState> profile_;
  std::optional<ResumeBinding> awaited_;
  std::optional<Shown> last_;
  /// Counts what was to be saved: only the newest needs the disk.
  const std::shared_ptr<std::atomic<uint64_t>> newest_ = std::make_shared<std::atomic<uint64_t>>();
};

}  // namespace corvel
