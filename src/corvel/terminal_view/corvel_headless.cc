// The settings of headless servers on their page of the palette. The terminal behind them stays
// connected.
#include <algorithm>

#include "corvel/servers/server_list_file.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

// Built anew from the slots at each call. A caller that keeps the list has the state of that
// moment, including which server was current.
std::vector<ListedServer> Corvel::listed_servers() const {
  std::vector<ListedServer> listed;
  for (const auto& slot : connections_.slots().all()) {
    listed.push_back({.label = slot->label,
                      .caption = connection_caption(*slot),
                      .is_pooled = slot->pooled,
                      .is_active = connections_.is_current(*slot)});
  }
  return listed;
}

/// The same server may have a profile of its owner, too.
static std::optional<std::string> fingerprint_of(const std::optional<std::string>& config_dir,
                                                 const std::string& server_id) {
  // Without a config folder the list is empty, so the search finds nothing. That, a list that
  // can't be read and an unknown server all give none, and the caller can't tell them apart.
  auto servers = config_dir ? read_server_list(*config_dir) : std::vector<headless::Server>();
  if (!servers) return std::nullopt;
  auto server = std::ranges::find(*servers, server_id, &headless::Server::id);
  return server == servers->end() ? std::nullopt : std::optional(server->fingerprint);
}

HeadlessView::Start Corvel::headless_settings(Context& cx) const {
  HeadlessView::Start start{
      .config_dir = config_dir_, .jobs = headless_, .listed = listed_servers()};
  const SourceKind& source = connections_.current().source;
  // An SSH route is marked by its name key and a gateway by its fingerprint. For any other source
  // both marks stay unset.
  if (const auto* ssh = std::get_if<headless::FarSsh>(&source)) {
    start.current_key = ssh_name_key(ssh->route_id);
  } else if (const auto* gateway = std::get_if<headless::FarWss>(&source)) {
    start.current_fingerprint = fingerprint_of(config_dir_, gateway->server_id);
  }
  // The page keeps this callback, so it holds the view weakly: once the view is gone, choosing a
  // route does nothing.
  start.connect = [view = cx.weak()](const PairedRoute& route, Window&, vantor::App& app) {
    (void)view.update(app, [&](Corvel& self, Context&) {
      self.machines_.leave_for({route.source, {}});
    });
  };
  return start;
}

// Leads back to the sessions page of the palette, not straight to the terminal.
void Corvel::leave_headless(Window& window, Context& cx) {
  palette_.open_sessions(*this, window, cx);
  cx.notify();
}

}  // namespace corvel
