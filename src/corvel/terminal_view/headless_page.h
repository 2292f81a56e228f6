// The settings of headless servers, which the palette shows on a page of their own. They come with
// the page and go with it; the terminal behind them stays connected. Main thread only.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "corvel/server_settings/view/headless_view.h"
#include "corvel/terminal_view/connections.h"
#include "vantor/app/entity_context.h"
#include "vantor/window/window.h"

namespace corvel {

class Corvel;

class HeadlessPage {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<Corvel>;

  /// `jobs` carry out what the page asks of the servers.
  HeadlessPage(std::optional<std::string> config_dir, HeadlessJobs jobs,
               const Connections& connections);

  /// Shows the settings in the place that `sheet` leaves for them.
  void open(std::function<SheetContext(const Window&)> sheet, Window& window, Context& cx);
  void close();
  /// Have the settings been closed since this was asked last? They had the focus and the window's
  /// title, which are free now.
  bool take_lost_focus() { return std::exchange(has_lost_focus_, false); }

  /// None while the page is closed.
  const std::optional<vantor::Entity<HeadlessView>>& view() const { return view_; }
  /// A connection has changed, and the page may tell of it.
  void follow_servers(Window& window, Context& cx);
  void paste(Window& window, Context& cx);

 private:
  std::vector<ListedServer> listed_servers() const;

  const std::optional<std::string> config_dir_;
  const HeadlessJobs jobs_;
  const Connections& connections_;
  std::optional<vantor::Entity<HeadlessView>> view_;
  bool has_lost_focus_ = false;
};

}  // namespace corvel
