/*
 * Opens the settings of headless servers as a view inside the main window and keeps them in step
 * with the connections. open() gathers the listed servers and what identifies the current one,
 * then creates the view with callbacks that lead back to Corvel. While it is open,
 * follow_servers() refreshes the list and paste() passes the clipboard command on. close() drops
 * the view and notes that focus was lost, until take_lost_focus() is asked.
 */
#include "corvel/terminal_view/headless_page.h"

#include <algorithm>

#include "corvel/servers/server_list_file.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

HeadlessPage::HeadlessPage(std::optional<std::string> config_dir, HeadlessJobs jobs,
                           const Connections& connections)
    : config_dir_(std::move(config_dir)), jobs_(std::move(jobs)), connections_(connections) {}

/// The server's certificate. By it the page finds the server whose terminal is open among those
/// that the user owns.
static std::optional<std::string> fingerprint_of(const std::optional<std::string>& config_dir,
                                                 const std::string& server_id) {
  // Without a config folder the list is empty, so the search below finds nothing. A list that
  // can't be read gives none as well, and the page then opens without marking a current server.
  auto servers = config_dir ? read_server_list(*config_dir) : std::vector<headless::Server>();
  if (!servers) return std::nullopt;
  auto server = std::ranges::find(*servers, server_id, &headless::Server::id);
  return server == servers->end() ? std::nullopt : std::optional(server->fingerprint);
}

void HeadlessPage::open(std::function<SheetContext(const Window&)> sheet, Window& window,
                        Context& cx) {
  // The list is a copy taken at this moment; later changes reach the view through
  // follow_servers().
  HeadlessView::Start start{.config_dir = config_dir_,
                            .jobs = jobs_,
                            .sheet = std::move(sheet),
                            .is_docked = true,
                            .listed = listed_servers()};
  // An SSH server is recognized by the key of its name, a gateway by its certificate. For other
  // sources both fields stay empty.
  const SourceKind& source = connections_.current().source;
  if (const auto* ssh = std::get_if<headless::FarSsh>(&source)) {
    start.current_key = ssh_name_key(ssh->route_id);
  } else if (const auto* gateway = std::get_if<headless::FarWss>(&source)) {
    start.current_fingerprint = fingerprint_of(config_dir_, gateway->server_id);
  }
  // Corvel owns this page and so the view that keeps these callbacks. A strong handle back to
  // Corvel would let the two keep each other alive; with a weak one the call does nothing once
  // Corvel is gone.
  start.connect = [view = cx.weak()](const PairedRoute& route, Window&, vantor::App& app) {
    (void)view.update(app, [&](Corvel& self, Context&) {
      self.machines().leave_for({route.source, {}});
    });
  };
  start.leave = [view = cx.weak()](Window& window, vantor::App& app) {
    (void)view.update(app,
                      [&](Corvel& self, Context& cx) { self.palette().open_sessions(window, cx); });
  };
  view_ = cx.app().create_entity<HeadlessView>(window, std::move(start));
}

void HeadlessPage::close() {
  // Adds to the flag instead of setting it: closing a page that is already closed must not erase a
  // loss that nobody has asked about yet.
  has_lost_focus_ |= view_.has_value();
  view_.reset();
}

std::vector<ListedServer> HeadlessPage::listed_servers() const {
  std::vector<ListedServer> listed;
  for (const auto& slot : connections_.slots().all()) {
    listed.push_back({.label = slot->label,
                      .caption = connection_caption(*slot),
                      .is_pooled = slot->pooled,
                      .is_active = connections_.is_current(*slot)});
  }
  return listed;
}

void HeadlessPage::follow_servers(Window& window, Context& cx) {
  // Connections change whether or not the page is open, and a closed one has nothing to refresh.
  if (!view_) return;
  view_->update(cx, [&](HeadlessView& settings, HeadlessView::Context& cx) {
    settings.set_listed(listed_servers(), window, cx);
  });
}

void HeadlessPage::paste(Window& window, Context& cx) {
  // The page must be open, since the view is used without asking whether it is there.
  view_->update(
      cx, [&](HeadlessView& settings, HeadlessView::Context& cx) { settings.paste(window, cx); });
}

}  // namespace corvel
