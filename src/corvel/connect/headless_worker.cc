#include "corvel/connect/headless_worker.h"

#include <fmt/format.h>

#include <memory>
#include <optional>
#include <utility>

#include "corvel/connect/dial_gateway.h"
#include "corvel/connect/far_connection.h"
#include "corvel/connect/far_target.h"
#include "corvel/servers/pairing.h"

namespace corvel {

using base::Result;
using headless::LinkResult;
using platform::Wake;

namespace {

using Failure = std::optional<WorkerEvent::Failed>;
using State = std::shared_ptr<WorkerState>;
using Events = base::Sender<WorkerEvent>;

WorkerHandle start_headless_worker(std::function<Failure(const State&, const Events&)> run) {
  return start_worker({.thread_name = "corvel-headless"},
                      [run = std::move(run)](const State& state, const Events& events) {
                        if (auto failure = run(state, events)) events.send({*std::move(failure)});
                      });
}

// ---- Servers that are known ----

Failure run_headless(const headless::SourceKind& source, const std::string& config_dir,
                     const State& state, const Events& events) {
  auto target = find_far_target(config_dir, source);
  if (!target) return WorkerEvent::Failed{std::move(target.error().text)};
  state->target.fill(*target);
  auto watcher = watch_far_target(**target, guard_of(state));
  if (!watcher) return WorkerEvent::Failed{std::move(watcher.error().text)};
  return run_far_connection(
      *state, events, {.route = route_to_server(*std::move(target)), .config_dir = config_dir});
}

// ---- Servers that are new ----

/// Dials with the invitation until the gateway has issued a key, and with that from then on.
class PairingDial {
 public:
  PairingDial(State state, Events events, FarRoute route, std::shared_ptr<const FarTarget> target,
              PairedServer invited)
      : state_(std::move(state)),
        events_(std::move(events)),
        route_(std::move(route)),
        target_(std::move(target)),
        invited_(std::move(invited)) {}

  LinkResult<FarLink> dial(const Wake& cancel) {
    if (is_paired_) return route_.dial(cancel);
    const auto& [server, token, is_local] = invited_;
    headless::GatewayAdmission admission{
        .pending =
            [this] {
              events_.send({WorkerEvent::Status{
                  fmt::format("{} · Ожидание допуска на сервере…", route_.label)}});
            },
        .save_key = [this](const std::string& key) { return keep(key); }};
    auto link = open_gateway_link(server.dial, gateway_access(server.id, server.fingerprint, token),
                                  admission, &cancel, more_roads(target_, {own_place, 0}));
    if (!link) return std::unexpected(std::move(link.error()));
    // Before this the server was in no list that could be watched.
    auto watcher = watch_far_target(*target_, guard_of(state_));
    if (!watcher) {
      link->transport->close();
      return std::unexpected(headless::GatewayLinkError{std::move(watcher.error().text)});
    }
    watcher_ = *std::move(watcher);
    return as_far_link(*std::move(link));
  }

 private:
  Result<> keep(const std::string& key) {
    TRY(confirm_issued_key(target_->config_dir, invited_.server, key));
    is_paired_ = true;
    state_->target.fill(target_);
    return {};
  }

  const State state_;
  const Events events_;
  const FarRoute route_;
  const std::shared_ptr<const FarTarget> target_;
  PairedServer invited_;
  bool is_paired_ = false;
  FolderWatcher watcher_;
};

Failure run_pairing(const headless::PairingInvitation& invitation, const std::string& config_dir,
                    const State& state, const Events& events) {
  auto invited = begin_pairing(config_dir, invitation);
  if (!invited) return WorkerEvent::Failed{std::move(invited.error().text)};
  auto target = std::make_shared<const FarTarget>(invited->server, config_dir);
  FarRoute route = route_to_server(target);
  PairingDial dialer(state, events, route, std::move(target), *std::move(invited));
  route.dial = [&](const Wake& cancel) { return dialer.dial(cancel); };
  return run_far_connection(*state, events, {.route = std::move(route), .config_dir = config_dir});
}

}  // namespace

WorkerHandle spawn_headless_worker(headless::SourceKind source, std::string config_dir) {
  return start_headless_worker([source = std::move(source), config_dir = std::move(config_dir)](
                                   const State& state, const Events& events) {
    return run_headless(source, config_dir, state, events);
  });
}

WorkerHandle spawn_pairing_worker(headless::PairingInvitation invitation, std::string config_dir) {
  return start_headless_worker(
      [invitation = std::move(invitation), config_dir = std::move(config_dir)](
          const State& state, const Events& events) {
        return run_pairing(invitation, config_dir, state, events);
      });
}

}  // namespace corvel
