#include "peers/gateway/catalog.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "headless/mux/connection.h"
#include "headless/mux/local_mux.h"
#include "headless/session/session_state.h"

namespace gateway {

using headless::gateway::Caption;
using headless::gateway::Catalog;

namespace {

constexpr char own_place[] = "local";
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

/// A real gateway has a language model say what goes on in a pane.
std::string describe_pane(const headless::PaneInfo& pane) {
  std::string place = pane.cwd.value_or("~");
  return pane.at_prompt ? "Ждёт команду в " + place : "Работает в " + place;
}

void add_captions(std::vector<Caption>& captions, const std::string& place,
                  const std::string& instance) {
  auto panes = ask_brain(instance);
  if (!panes) return;
  auto now = std::chrono::system_clock::now().time_since_epoch();
  auto updated = std::chrono::duration_cast<std::chrono::seconds>(now).count();
  for (const auto& pane : panes->session->panes) {
    captions.push_back({{place, panes->brain, pane->pane_id},
                        describe_pane(*pane),
                        static_cast<uint64_t>(updated)});
  }
}

}  // namespace

Catalog make_catalog(const Options& options) {
  Catalog catalog{.places = {{{own_place, 0}, "Headless"}}, .tree = true, .status = true};
  add_captions(catalog.captions, own_place, options.instance);
  for (const Machine& machine : options.machines) {
    catalog.places.push_back({{machine.instance, machine.revision}, machine.name});
    add_captions(catalog.captions, machine.instance, machine.instance);
  }
  return catalog;
}

std::optional<std::string> find_instance(const Options& options, const headless::Route& place) {
  if (place == headless::Route{own_place, 0}) return options.instance;
  for (const Machine& machine : options.machines) {
    if (place == headless::Route{machine.instance, machine.revision}) return machine.instance;
  }
  return std::nullopt;
}

}  // namespace gateway
