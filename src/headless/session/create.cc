/*
 * Asks a brain for a tab or a space and turns its reply into the pane that came with it. Both
 * calls add the placement to their params in the same way, then share one function that sends,
 * waits and reads.
 */
#include "headless/session/create.h"

#include <fmt/format.h>

#include <chrono>

namespace headless {

static void add_placement(json::Value& params, const std::optional<Placement>& placement) {
  if (!placement) return;
  // A placement without a folder sends `cwd` as null; without a placement the key is left out.
  params.set("cwd", placement->cwd ? json::Value(*placement->cwd) : json::Value());
  if (!placement->label.empty()) params.set("label", placement->label);
}

static std::expected<PaneInfo, RequestError> create(MuxConnection& connection,
                                                    std::string_view method, json::Value params) {
  auto reply = connection.request(method, std::move(params), std::chrono::seconds(10));
  if (!reply) return std::unexpected(std::move(reply.error()));
  const json::Value* pane = reply->find("root_pane");
  // `root_pane` wins over `pane`. Where the reply has neither, it is itself read as the pane.
  if (!pane) pane = reply->find("pane");
  auto info = PaneInfo::from_value(pane ? *pane : *reply);
  if (!info) {
    // A reply that came but can't be read becomes a RequestError as well, so callers have one kind
    // of failure to handle.
    return std::unexpected(RequestError{RequestError::Unreadable{
        fmt::format("{} named no readable pane: {}", method, info.error().text)}});
  }
  return std::move(*info);
}

std::expected<PaneInfo, RequestError> create_tab(MuxConnection& connection, std::string_view space,
                                                 const std::optional<Placement>& placement) {
  json::Value params = json::Object{{"space", space}};
  add_placement(params, placement);
  return create(connection, "tab.create", std::move(params));
}

std::expected<PaneInfo, RequestError> create_space(MuxConnection& connection,
                                                   const std::optional<Placement>& placement) {
  json::Value params = json::Object{};
  add_placement(params, placement);
  return create(connection, "space.create", std::move(params));
}

}  // namespace headless
