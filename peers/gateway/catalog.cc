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
using headless::owner::PaneSummary;
using headless::owner::Policy;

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

void add_captions(std::vector<Caption>& captions, const Policy& policy, const std::string& place,
                  const std::string& instance) {
  if (!policy.enabled || std::ranges::count(policy.places, place) == 0) return;
  auto panes = ask_brain(instance);
  if (!panes) return;
  auto now = std::chrono::system_clock::now().time_since_epoch();
  auto updated = std::chrono::duration_cast<std::chrono::seconds>(now).count();
  for (const auto& pane : panes->session->panes) {
    headless::PlacePane key{place, panes->brain, pane->pane_id};
    if (std::ranges::count(policy.muted, key) > 0) continue;
    captions.push_back({std::move(key), describe_pane(*pane), static_cast<uint64_t>(updated)});
  }
}

}  // namespace

Catalog make_catalog(const Options& options, const Policy& policy) {
  Catalog catalog{.places = {{{own_place, 0}, "Headless"}},
                  .tree = policy.tree,
                  .status = policy.status,
                  .scroll = policy.scroll};
  add_captions(catalog.captions, policy, own_place, options.instance);
  for (const Machine& machine : options.machines) {
    catalog.places.push_back({{machine.instance, machine.revision}, machine.name});
    add_captions(catalog.captions, policy, machine.instance, machine.instance);
  }
  return catalog;
}

std::optional<std::vector<PaneSummary>> list_panes(const Options& options, const Policy& policy,
                                                   const std::string& place) {
  const bool is_own = place == own_place;
  if (!is_own && std::ranges::count(options.machines, place, &Machine::instance) == 0)
    return std::nullopt;
  auto panes = ask_brain(is_own ? options.instance : place);
  if (!panes) return std::nullopt;
  const headless::DecodedSnapshot& session = *panes->session;
  auto label_of = [](const auto& list, auto id, const std::string& wanted) {
    auto found = std::ranges::find_if(list, [&](const auto& one) { return (*one).*id == wanted; });
    return found == list.end() ? std::string() : (*found)->label;
  };
  std::vector<PaneSummary> summaries;
  for (const auto& pane : session.panes) {
    summaries.push_back(
        {.place = place,
         .uuid = panes->brain,
         .pane_id = pane->pane_id,
         .label = pane->label.value_or(pane->title.value_or("")),
         .workspace =
             label_of(session.spaces, &headless::WorkspaceInfo::workspace_id, pane->workspace_id),
         .tab = label_of(session.tabs, &headless::TabInfo::tab_id, pane->tab_id),
         .agent_kind = pane->agent.value_or(""),
         .muted = std::ranges::count(policy.muted,
                                     headless::PlacePane{place, panes->brain, pane->pane_id}) > 0});
  }
  return summaries;
}

std::optional<std::string> find_instance(const Options& options, const headless::Route& place) {
  if (place == headless::Route{own_place, 0}) return options.instance;
  for (const Machine& machine : options.machines) {
    if (place == headless::Route{machine.instance, machine.revision}) return machine.instance;
  }
  return std::nullopt;
}

}  // namespace gateway
