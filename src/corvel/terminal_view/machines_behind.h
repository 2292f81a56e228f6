// The machines behind the server whose terminals a view shows: their list is kept fresh for the
// palette and the status bar, and the user goes to one of them and back.
//
//   machines.follow(cx);             // another server may be the current one
//   machines.open(route, cx);        // then the window gets a ViewStep
//   ...
//   if (machines.go_back("")) ...    // from the view of a machine to the one behind it
//
// What is known of the machines and follows from that is in `Fleet`, which also drops answers that
// come too late. Main thread only.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/channel.h"
#include "corvel/fleet/fleet.h"
#include "corvel/status_bar/status_facts.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/palette_layer.h"
#include "corvel/terminal_view/shown_pane.h"
#include "corvel/terminal_view/view_step.h"
#include "vantor/app/entity_context.h"

namespace corvel {

class MachinesBehind {
 public:
  using Context = vantor::EntityContext<Corvel>;

  /// Where nobody takes `steps`, no machines are offered. `visit` is the machine that the view was
  /// made for.
  MachinesBehind(const Connections& connections, const ShownPane& shown,
                 const PaletteLayer& palette, base::Sender<ViewStep> steps,
                 const MachineVisit* visit);
  ~MachinesBehind();

  // ---- What is seen of them ----

  /// The pane that is shown, or its server, may be another one.
  void follow(Context& cx);
  /// The server has just been reached.
  void follow_connection(Context& cx);
  /// Reads the list, unless that is under way.
  void fetch(Fleet::FetchFor whom, Context& cx);
  /// Tells the open palette which machines it can offer.
  void tell_palette() const;
  /// What the agent does in the pane that is shown.
  const std::optional<AgentActivity>& activity() const { return activity_; }

  // ---- Going there ----

  void open(const headless::Route& route, Context& cx);
  /// The machine as the pool keeps it; none where the server of the view leads to no machines.
  std::optional<PoolEntry> pool_entry(const headless::Route& route, std::string name) const;
  /// Something for the user to read beside the list.
  void say(std::string notice, Context& cx);

  // ---- The view of a machine, while the one before waits behind it ----

  bool is_visit() const { return is_visit_; }
  /// False where no view waits.
  bool go_back(std::string notice);
  /// The user has begun to work here.
  void stay();
  /// Asks the window to open another server in place of this view.
  void leave_for(headless::PoolEntry server) const;

  // ---- The view that waits ----

  bool is_waiting() const { return fleet_->is_left(); }
  void come_back(std::string notice, Context& cx);

 private:
  using FleetHandle = std::shared_ptr<Fleet>;

  const FleetHandle& fleet_of(const std::optional<SourceKind>& server);
  void fetch_when_due(Context& cx);
  void finish_fetch(const FleetHandle& fleet, const Fleet::Fetch& fetch,
                    base::Result<Fleet::Catalog> list, Context& cx);
  void finish_opening(const Fleet::Opening& opening, base::Result<WorkerHandle> worker,
                      Context& cx);
  void name_machine() const;
  void note_activity();
  void show_news(Context& cx);

  const Connections& connections_;
  const ShownPane& shown_;
  const PaletteLayer& palette_;
  const base::Sender<ViewStep> steps_;
  bool is_visit_;

  /// The server that the list is of; none for a brain of this machine.
  std::optional<SourceKind> server_;
  FleetHandle fleet_;
  /// Of all servers that were shown: each keeps its list.
  std::vector<std::pair<std::optional<SourceKind>, FleetHandle>> fleets_;
  /// Waits until the list is to be read again.
  vantor::TaskHandle<void> next_fetch_;
  std::optional<AgentActivity> activity_;
};

}  // namespace corvel
