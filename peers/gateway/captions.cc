/*
 * Fills the captions of a catalog by asking the brain behind each place for one state of its
 * session and turning each pane in it into a line of text. A brain that can't be reached in time,
 * or whose reply can't be read, adds no captions and stops nothing else. The places have to be in
 * the catalog before add_captions() runs, because it walks that list.
 */
#include "peers/gateway/captions.h"

#include <chrono>

#include "headless/mux/connection.h"
#include "headless/mux/local_mux.h"
#include "headless/session/session_state.h"
#include "peers/gateway/catalog.h"
#include "peers/gateway/house.h"

namespace gateway {

namespace {

constexpr std::chrono::seconds brain_patience{5};

struct Panes {
  std::string brain;
  std::shared_ptr<const headless::DecodedSnapshot> session;
};

std::optional<Panes> ask_brain(const std::string& instance) {
  auto mux = headless::connect_local_mux(instance);
  if (!mux) return std::nullopt;
  auto connected =
      headless::MuxConnection::connect(headless::socket_transport(std::move(mux->socket)),
                                       mux_proto::ClientHello::create(mux->instance), {});
  if (!connected) return std::nullopt;
  headless::MuxConnection& connection = **connected;
  auto reply = connection.request("session.subscribe", json::Object{}, brain_patience);
  if (!reply) return std::nullopt;
  auto state = headless::SessionState::from_value(*reply, "", base::Instant::clock::now());
  if (!state) return std::nullopt;
  return Panes{connection.server_hello().instance_uuid, decode_session_states(*state)};
}

std::string describe_pane(const headless::PaneInfo& pane) {
  std::string place = pane.cwd.value_or("~");
  return pane.at_prompt ? "Ждёт команду в " + place : "Работает в " + place;
}

}  // namespace

void add_captions(headless::gateway::Catalog& catalog, const Options& options) {
  catalog.tree = catalog.status = true;
  for (const headless::gateway::Place& place : catalog.places) {
    // make_catalog() takes the places from the same options that find_instance() searches, so each
    // route has its match and there is a value to take.
    auto panes = ask_brain(*find_instance(options, place.route));
    if (!panes) continue;
    for (const auto& pane : panes->session->panes) {
      catalog.captions.push_back(
          {{place.route.id, panes->brain, pane->pane_id}, describe_pane(*pane), unix_seconds()});
    }
  }
}

}  // namespace gateway
