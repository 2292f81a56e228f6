#include "corvel/connect/fleet_worker.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/trim.h"
#include "corvel/connect/dial_gateway.h"
#include "corvel/connect/far_connection.h"
#include "corvel/connect/far_target.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;
using headless::gateway::Catalog;
using headless::gateway::Place;

namespace {

using Failure = std::optional<WorkerEvent::Failed>;
using Target = std::shared_ptr<const FarTarget>;

/// Returns as soon as the guard is revoked.
Result<Catalog> fetch_machines(const FarTarget& parent, AccessGuard& guard) {
  auto cancel = TRY(wake_on_revoke(guard));
  auto catalog = fetch_fleet_catalog(parent, *cancel);
  guard.clear_revoke_hook();
  if (guard.is_revoked()) return refuse(far_cancelled);
  if (!catalog) return refuse(std::move(catalog.error().text));
  return *std::move(catalog);
}

Result<Place> find_machine(const FarTarget& parent, const std::string& id, AccessGuard& guard) {
  Catalog catalog = TRY(fetch_machines(parent, guard));
  auto place = std::ranges::find(catalog.places, id, [](const Place& p) { return p.route.id; });
  if (place == catalog.places.end()) return refuse("Машина Fleet не найдена на сервере.");
  return std::move(*place);
}

Failure run_pool_place(const headless::FleetPlace& source, const std::string& config_dir,
                       const std::shared_ptr<WorkerState>& state,
                       const base::Sender<WorkerEvent>& events) {
  auto fail = [](base::Error error) { return WorkerEvent::Failed{std::move(error.text)}; };
  auto parent = find_far_target(config_dir, *source.parent);
  if (!parent) return fail(std::move(parent.error()));
  state->target.fill(*parent);
  auto watcher = watch_far_target(**parent, guard_of(state));
  if (!watcher) return fail(std::move(watcher.error()));
  auto place = find_machine(**parent, source.route_id, state->guard);
  if (!place) return fail(std::move(place.error()));
  state->place.fill(place->route);
  return run_far_connection(
      *state, events,
      {.route = route_to_place(*std::move(parent), *place), .config_dir = config_dir});
}

}  // namespace

WorkerHandle spawn_fleet_pool_worker(headless::FleetPlace source, std::string config_dir) {
  auto run = [source = std::move(source), config_dir = std::move(config_dir)](const auto& state,
                                                                              const auto& events) {
    bool is_machine = !base::is_blank(source.route_id) && source.route_id != own_place;
    Failure failure = is_machine ? run_pool_place(source, config_dir, state, events)
                                 : WorkerEvent::Failed{"Некорректный маршрут Fleet."};
    if (failure) events.send({*std::move(failure)});
  };
  return start_worker(
      {.thread_name = "corvel-fleet-pool", .failure = "Не удалось открыть машину Fleet."},
      std::move(run));
}

Result<Catalog> list_fleet_machines(const Target& parent, std::stop_token cancel) {
  auto guard = std::make_shared<AccessGuard>();
  std::stop_callback stop(std::move(cancel), [&] { guard->revoke(); });
  if (guard->is_revoked()) return refuse(far_cancelled);
  FolderWatcher watcher = TRY(watch_far_target(*parent, guard));
  return fetch_machines(*parent, *guard);
}

Result<WorkerHandle> spawn_fleet_place_worker(Target parent, Place place, std::stop_token cancel) {
  const headless::Route& route = place.route;
  if (cancel.stop_requested()) return refuse(far_cancelled);
  if (base::is_blank(route.id) || (route.id == own_place && route.revision != 0))
    return refuse("Машина изменилась. Обновите список.");

  auto [reports, reported] = base::channel<Result<>>(1);
  auto run = [parent = std::move(parent), place = std::move(place), reports = std::move(reports)](
                 const std::shared_ptr<WorkerState>& state, const auto& events) mutable {
    state->target.fill(parent);
    if (place.route.id != own_place) state->place.fill(place.route);
    auto watcher = watch_far_target(*parent, guard_of(state));
    Failure failure;
    if (!watcher) {
      failure = WorkerEvent::Failed{std::move(watcher.error().text)};
    } else {
      failure = run_far_connection(*state, events,
                                   {.route = route_to_place(parent, place),
                                    .config_dir = parent->config_dir,
                                    .ready = [&] { reports.try_send({}); }});
    }
    if (!failure) return;
    reports.try_send(refuse(failure->text));
    events.send({*std::move(failure)});
  };
  WorkerHandle worker = start_worker({.thread_name = "corvel-fleet-place"}, std::move(run));
  auto report = [&] {
    std::stop_callback stop(cancel, [&] { worker.stop(); });
    return reported.recv();
  }();
  if (!report) return refuse("Не удалось запустить подключение");  // there is no thread
  if (worker.is_stopped()) return refuse(far_cancelled);
  TRY(*std::move(report));
  return worker;
}

}  // namespace corvel
