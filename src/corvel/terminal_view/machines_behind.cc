/*
 * Keeps the list of machines that can be reached through a server, shows it in the palette and
 * opens a worker for the one that is chosen. Every server that is followed has its own `Fleet`;
 * `fleet_` is the one of `server_`, and follow() changes both together when another connection
 * becomes the current one. Fetching and opening run in the background and come back through a weak
 * view to finish_fetch() or finish_opening(), by which time another server may be shown. Whatever
 * changes the view itself goes out as a step through `steps_`.
 */
#include "corvel/terminal_view/machines_behind.h"

#include <algorithm>
#include <utility>

#include "corvel/connect/fleet_worker.h"
#include "corvel/servers/source.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

using headless::FleetPlace;
using headless::gateway::Caption;

namespace {

constexpr char not_connected[] = "Нет подключения к серверу";

/// The server that lists the machines: for one of these the server in front of it, else the source
/// itself. None for a brain of this machine.
std::optional<SourceKind> server_of(const SourceKind& source) {
  // Machines behind the same server thus lead to the same fleet, and going from one to the other
  // keeps the list.
  if (const auto* place = std::get_if<FleetPlace>(&source)) return *place->parent;
  return is_local(source) ? std::nullopt : std::optional(source);
}

/// The id of the source's machine in the list of its server.
std::string_view place_of(const SourceKind& source) {
  const auto* place = std::get_if<FleetPlace>(&source);
  return place ? std::string_view(place->route_id) : Machines::own;
}

std::shared_ptr<const FarTarget> target_of(const PaneSlot& slot) {
  return slot.connected() && slot.worker ? slot.worker->target() : nullptr;
}

}  // namespace

// A visit brings along the list that the view before it had, so the machines are known from the
// start. `fleets_` is built from `server_` and `fleet_`, and both have to be declared before it.
MachinesBehind::MachinesBehind(const Connections& connections, const ShownPane& shown,
                               const PaletteLayer& palette, base::Sender<ViewStep> steps,
                               const MachineVisit* visit)
    : connections_(connections),
      shown_(shown),
      palette_(palette),
      steps_(std::move(steps)),
      is_visit_(visit != nullptr),
      server_(visit ? server_of(visit->source) : std::nullopt),
      fleet_(std::make_shared<Fleet>(visit ? visit->machines : nullptr)),
      fleets_{{server_, fleet_}} {}

MachinesBehind::~MachinesBehind() {
  // Background tasks share the fleets and may outlive this object, so each fleet is told that
  // nobody is here any more.
  for (const auto& [server, fleet] : fleets_) fleet->leave();
}

// ---- What is seen of them ----

void MachinesBehind::follow(Context& cx) {
  std::optional<SourceKind> server = server_of(connections_.current().source);
  if (server != server_) {
    // Waiting behind another view is a state of this view, not of one fleet. It is read before the
    // change and carried over: the new fleet is left as well, or brought back if it had been left
    // earlier.
    const bool is_waiting = fleet_->is_left();
    fleet_->step_aside();
    fleet_ = fleet_of(server);
    server_ = std::move(server);
    if (is_waiting) {
      fleet_->leave();
    } else if (fleet_->is_left()) {
      fleet_->come_back({});
    }
    name_machine();
    fetch_when_due(cx);
  }
  // Also needed when the server is the same, as another pane may be shown.
  note_activity();
}

// A server that was followed before gets its old fleet back, list included. The reference points
// into `fleets_`, which a later call may extend, so the handle is to be copied at once, as
// follow() does.
const MachinesBehind::FleetHandle& MachinesBehind::fleet_of(
    const std::optional<SourceKind>& server) {
  auto known = std::ranges::find(fleets_, server, &decltype(fleets_)::value_type::first);
  if (known != fleets_.end()) return known->second;
  return fleets_.emplace_back(server, std::make_shared<Fleet>()).second;
}

void MachinesBehind::follow_connection(Context& cx) {
  follow(cx);
  // What has failed before may work by now.
  fleet_->catalog() ? fetch_when_due(cx) : fetch(Fleet::FetchFor::Itself, cx);
}

/// Reads the list again once it is old, unless another server is shown by then.
void MachinesBehind::fetch_when_due(Context& cx) {
  // next_fetch() is a point in time. If it lies 30 seconds ahead, the task below waits for them;
  // if it has passed, the list is fetched now.
  const vantor::Duration rest = fleet_->next_fetch() - cx.app().now();
  if (rest <= vantor::Duration::zero()) return fetch(Fleet::FetchFor::Itself, cx);
  // The task is kept, not detached like those below, so that a newer wait or a fetch can take its
  // place. It finds this object through the view again, since both may be gone when the time is
  // up.
  next_fetch_ = cx.spawn(
      [rest](vantor::WeakEntity<Corvel> view, vantor::AsyncContext cx) -> vantor::Future<void> {
        co_await cx.timer(rest);
        (void)view.update(cx, [](Corvel& self, Context& cx) {
          self.machines().fetch(Fleet::FetchFor::Itself, cx);
        });
      });
}

void MachinesBehind::fetch(Fleet::FetchFor whom, Context& cx) {
  next_fetch_ = {};
  std::shared_ptr<const FarTarget> server = target_of(connections_.current());
  const bool is_awaited = whom == Fleet::FetchFor::User;
  // Only a user who asked for the list is told that there is no connection. A fetch that began by
  // itself ends silently.
  if (!server && is_awaited) return say(not_connected, cx);
  if (!server || !steps_) return;
  std::optional<Fleet::Fetch> begun = fleet_->begin_fetch(whom);
  if (!begun) return;
  if (is_awaited) show_news(cx);
  // Takes the fleet along, because `fleet_` may be another one when the list arrives.
  cx.spawn([server = std::move(server), fleet = fleet_, fetch = *std::move(begun)](
               vantor::WeakEntity<Corvel> view, vantor::AsyncContext cx) -> vantor::Future<void> {
      auto list = co_await cx.background().spawn(
          [server, cancel = fetch.cancel] { return list_fleet_machines(server, cancel); });
      (void)view.update(cx, [&](Corvel& self, Context& cx) {
        self.machines().finish_fetch(fleet, fetch, std::move(list), cx);
      });
    }).detach();
}

void MachinesBehind::finish_fetch(const FleetHandle& fleet, const Fleet::Fetch& fetch,
                                  base::Result<Fleet::Catalog> list, Context& cx) {
  // The fleet that asked gets its list even if it is no longer shown, and has it ready when the
  // user returns. Only the steps after the check concern the view.
  const Fleet::Fetched fetched = fleet->finish_fetch(fetch, std::move(list), cx.app().now());
  if (fleet != fleet_) return;  // another server is shown by now
  if (fetched.changes_view) {
    name_machine();
    show_news(cx);
  }
  if (fetched.is_followed) fetch_when_due(cx);
}

/// A restored terminal only knows its machine's id. The list has the name.
void MachinesBehind::name_machine() const {
  PaneSlot& slot = connections_.current();
  const auto* place = std::get_if<FleetPlace>(&slot.source);
  // Only a label that is still the bare id is replaced, so a name that the slot already has stays.
  if (!place || slot.own_label != place->route_id || !fleet_->catalog()) return;
  for (const Fleet::Place& known : fleet_->catalog()->places) {
    if (known.route.id == place->route_id && !known.name.empty())
      connections_.label(slot, known.name);
  }
  if (Palette* palette = palette_.palette()) palette->set_server_label(slot.label);
}

void MachinesBehind::show_news(Context& cx) {
  note_activity();
  tell_palette();
  cx.notify();
}

void MachinesBehind::tell_palette() const {
  Palette* palette = palette_.palette();
  if (!palette) return;
  Machines& machines = palette->machines;
  // Without a way to send steps a machine couldn't be shown, and without a server there is none to
  // list. Past the return below, `server_` has a value.
  machines.are_offered = steps_ && server_;
  if (!machines.are_offered) return;
  machines.select(std::string(place_of(connections_.current().source)));
  palette->show_machines(fleet_->catalog());
  machines.status = fleet_->notice();
  // Built anew each time, so that a machine that has left the pool loses its mark.
  machines.pooled.clear();
  for (const auto& slot : connections_.slots().all()) {
    const auto* place = std::get_if<FleetPlace>(&slot->source);
    // Two servers may use the same id for different machines, hence the comparison of the parent
    // too.
    if (place && slot->pooled && *place->parent == *server_)
      machines.pooled.insert(place->route_id);
  }
}

void MachinesBehind::note_activity() {
  // Cleared first, so that a pane without a caption doesn't keep the one of the pane before it.
  activity_.reset();
  const std::shared_ptr<const Fleet::Catalog>& list = fleet_->catalog();
  if (!shown_ || !list || !list->status) return;
  const ProjectedRow& pane = shown_->row;
  const std::string_view place = place_of(connections_.current().source);
  auto is_of_pane = [&](const headless::PlacePane& key) {
    // All three are needed: the same pane id may occur in several brains, and on several machines.
    return key.pane == pane.pane_id && key.uuid == pane.instance_uuid && key.place == place;
  };
  auto caption = std::ranges::find_if(list->captions, is_of_pane, &Caption::key);
  if (caption != list->captions.end())
    activity_ = {.text = caption->text, .updated = caption->updated, .scrolls = list->scroll};
}

void MachinesBehind::say(std::string notice, Context& cx) {
  fleet_->say(std::move(notice));
  show_news(cx);
}

// ---- Going there ----

void MachinesBehind::open(const headless::Route& route, Context& cx) {
  std::shared_ptr<const FarTarget> server = target_of(connections_.current());
  if (!server) return say(not_connected, cx);
  std::optional<Fleet::Opening> begun = fleet_->begin_opening(route);
  if (!begun) return;
  show_news(cx);
  cx.spawn([server = std::move(server), fleet = fleet_, opening = *std::move(begun)](
               vantor::WeakEntity<Corvel> view, vantor::AsyncContext cx) -> vantor::Future<void> {
      auto worker = co_await cx.background().spawn([server, opening] {
        return spawn_fleet_place_worker(server, opening.place, opening.cancel);
      });
      (void)view.update(cx, [&](Corvel& self, Context& cx) {
        // If another server is shown by now, the worker isn't handed on and ends with this task.
        if (self.machines().fleet_ == fleet)
          self.machines().finish_opening(opening, std::move(worker), cx);
      });
    }).detach();
}

/// The machine isn't shown if the user has begun something else meanwhile.
void MachinesBehind::finish_opening(const Fleet::Opening& opening,
                                    base::Result<WorkerHandle> worker, Context& cx) {
  const Palette* palette = palette_.palette();
  // A palette that is closed or not ready counts as the user being busy.
  const bool is_busy = !palette || !palette->is_ready();
  const Fleet::Opened opened = fleet_->finish_opening(opening, worker.has_value(), is_busy);
  if (opened == Fleet::Opened::Ignored) return;
  // The worker is taken out of its result here, so a fleet may answer Shown only if it was told
  // that there is one.
  if (opened == Fleet::Opened::Shown) {
    // The server's own place has no pool entry. For it the visit goes to the source of the server
    // itself.
    std::optional<PoolEntry> machine = pool_entry(opening.place.route, {});
    steps_.send({MachineVisit{machine ? std::move(machine->source) : *server_, *std::move(worker),
                              fleet_->catalog()}});
    // This view now waits behind the new one, until come_back() is called.
    fleet_->leave();
  }
  show_news(cx);
}

std::optional<PoolEntry> MachinesBehind::pool_entry(const headless::Route& route,
                                                    std::string name) const {
  if (!server_ || route.id == Machines::own) return std::nullopt;
  return PoolEntry{FleetPlace{std::make_shared<const SourceKind>(*server_), route.id},
                   std::move(name)};
}

// ---- The view of a machine, and the one that waits ----

bool MachinesBehind::go_back(std::string notice) {
  // The exchange lets a visit end only once. A second call sends nothing and returns false, and so
  // does a call after stay(), which clears the same flag.
  if (!std::exchange(is_visit_, false)) return false;
  steps_.send({ViewStep::GoBack{std::move(notice)}});
  return true;
}

void MachinesBehind::stay() {
  if (std::exchange(is_visit_, false)) steps_.send({ViewStep::Stay{}});
}

void MachinesBehind::leave_for(headless::PoolEntry server) const {
  // Not tied to a visit, unlike the two above: a view may leave for another server whenever it can
  // send steps.
  if (steps_) steps_.send({ViewStep::OpenServer{std::move(server)}});
}

void MachinesBehind::come_back(std::string notice, Context& cx) {
  // Undoes the leave() of finish_opening(). The list may have grown old meanwhile, so its age is
  // checked once the notice is shown.
  fleet_->come_back(std::move(notice));
  show_news(cx);
  fetch_when_due(cx);
}

}  // namespace corvel
