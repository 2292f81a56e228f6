/*
 * Opens real sessions through a server, first to its own place and then to the expected ones in
 * turn, and compares what each brain says in its hello with what the request asks for. The
 * sessions and the listing share one stop token, so the 30 s are for the whole run and not for
 * each place. The own session stays open until the end, because its file access is the measure for
 * the others. The first thing that doesn't fit ends the run with the step that failed.
 */
#include "corvel/enroll/verify_places.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <set>
#include <stop_token>
#include <string_view>
#include <utility>

#include "corvel/connect/dial_gateway.h"
#include "corvel/connect/fleet_worker.h"
#include "platform/os/thread_pool.h"

namespace corvel {

using headless::Route;
using headless::gateway::Catalog;
using headless::private_local::Expected;
using headless::private_local::Request;

namespace {

/// An open session, which ends with the object.
class OpenedPlace {
 public:
  static std::optional<OpenedPlace> open(const std::shared_ptr<const FarTarget>& server,
                                         const Route& route, const std::stop_token& cancel) {
    auto worker = spawn_fleet_place_worker(server, {route, {}}, cancel);
    if (!worker) return std::nullopt;
    // Other events are dropped on the way to the attach. If they run out without one, the worker
    // handle ends here and the place counts as unreachable.
    while (auto event = worker->events.try_recv()) {
      if (auto* attached = std::get_if<WorkerEvent::Attached>(&event->what))
        return OpenedPlace(*std::move(worker), std::move(*attached));
    }
    return std::nullopt;
  }

  bool is_lost() const { return session_.brain->connection->is_lost(); }
  bool allows_files() const { return connection_has_access(*session_.brain->connection); }
  /// Whether the brain has this instance and uuid. What isn't given may be anything.
  bool matches(const std::optional<std::string>& instance,
               const std::optional<std::string>& uuid) const {
    // A value that isn't given is replaced by the hello's own, which then equals itself. With an
    // instance and no uuid, the instance alone decides.
    const mux_proto::ServerHello& hello = session_.brain->connection->server_hello();
    return hello.instance == instance.value_or(hello.instance) &&
           hello.instance_uuid == uuid.value_or(hello.instance_uuid);
  }

 private:
  OpenedPlace(WorkerHandle worker, WorkerEvent::Attached session)
      : worker_(std::move(worker)), session_(std::move(session)) {}

  // Declared before the session, so it is destroyed after it.
  WorkerHandle worker_;
  WorkerEvent::Attached session_;
};

bool lists(const Catalog& catalog, const Route& route) {
  return std::ranges::any_of(catalog.places, [&](const auto& p) { return p.route == route; });
}

/// A token that asks to stop when the time is over.
std::stop_token stop_after(std::chrono::seconds time) {
  std::stop_source source;
  std::stop_token token = source.get_token();
  // The pool's copy of the source shares the stop state with the token. Without it the last source
  // would end with this function, and the token could not be stopped any more.
  platform::pool().run_after(time, [source]() mutable { source.request_stop(); });
  return token;
}

}  // namespace

stage::Step<VerifiedPlaces> verify_private_places(const std::shared_ptr<const FarTarget>& server,
                                                  const Request& expected) {
  const std::stop_token deadline = stop_after(std::chrono::seconds(30));
  const Route own_route{own_place, 0};
  auto own = OpenedPlace::open(server, own_route, deadline);
  if (!own) return stage::failed(stage::own_place);
  if (!own->matches(expected.instance, expected.instance_uuid))
    return stage::failed(stage::identity);

  auto catalog = list_fleet_machines(server, deadline);
  // The own session is looked at again after the listing, since it may have been lost in the
  // meantime.
  if (!catalog || !lists(*catalog, own_route) || own->is_lost())
    return stage::failed(stage::machines);

  std::set<std::string_view> seen;
  for (const Expected& place : expected.places) {
    // The set holds ids alone, so an id given twice fails even if the rest of its route differs.
    // The own place is refused too, as it has been checked above.
    bool is_new = place.route.id != own_place && seen.insert(place.route.id).second;
    if (!is_new || !lists(*catalog, place.route)) return stage::failed(stage::catalog);
    auto opened = OpenedPlace::open(server, place.route, deadline);
    if (!opened) return stage::failed(stage::place);
    // File access has to be equal to that of the own place, so a place that allows more fails as
    // well as one that allows less.
    bool is_expected = opened->matches(place.instance, place.uuid) && !opened->is_lost() &&
                       opened->allows_files() == own->allows_files();
    if (!is_expected) return stage::failed(stage::identity);
  }
  return VerifiedPlaces{own->allows_files(), catalog->places.size()};
}

}  // namespace corvel
