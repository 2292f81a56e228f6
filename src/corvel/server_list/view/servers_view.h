// The servers window: the list that terminals are opened from, and the pages by which servers come
// into it and go. Whoever shows it opens the terminals.
//
//   servers_view.cc    pages, focus and keys
//   press_action.cc    what can be done with the servers of the list
//   add_server.cc      invitations, and servers over SSH
//   render_servers.cc  what is seen
//
// Main thread only.
#pragma once
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/chrome/shelf.h"
#include "corvel/screen/key_match.h"
#include "corvel/server_list/view/door_page.h"
#include "corvel/server_pages/view/server_pages.h"
#include "corvel/server_settings/view/headless_view.h"
#include "corvel/servers/server_choice.h"
#include "corvel/typing/sight.h"
#include "vantor/elements/list.h"
#include "vantor/window/window.h"

namespace corvel {

struct DoorSheet;

class ServersView {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<ServersView>;

  struct Start {
    /// None where nothing can be read or kept.
    std::optional<std::string> config_dir;
    /// Carries out what pages ask for.
    AdminJobs jobs;
    /// Asks the servers that the user owns.
    HeadlessJobs headless = {};
    std::function<void(ServerChoice, Window&, vantor::App&)> connect;
    /// What the user calls servers has changed, maybe in another client.
    std::function<void(const ConnectionNames&, vantor::App&)> names_changed = {};
  };
  ServersView(Context& cx, Window& window, Start start);

  vantor::AnyElement render(Window& window, Context& cx);

  /// A terminal was left. `notice` tells why, if it wasn't the user who left it.
  void return_to_list(std::string notice, Window& window, Context& cx);
  void show_notice(std::string text, Context& cx);

 private:
  // ---- Pages ----

  void open(DoorView view, DoorAction focus, Window& window, Context& cx);
  void refresh_lists(Window& window, Context& cx);
  void follow_names(Context& cx);
  void follow_pool(Context& cx);

  // ---- The focus ----

  void focus(DoorAction action, Window& window, Context& cx);
  void place_focus(Window& window);
  /// Somebody types what a server is to be called.
  bool is_naming() const { return door_.focused.kind == DoorAction::Field; }

  // ---- Keys ----

  /// Sees each key before a field has it.
  void capture_key(const vantor::KeyPress& press, Window& window, Context& cx);
  void on_key_down(const vantor::KeyPress& press, Window& window, Context& cx);
  /// Only the list leads to the page of tones.
  void choose_theme(Window& window, Context& cx);
  bool press_key(const vantor::KeyPress& press, Window& window, Context& cx);
  bool press_list_key(const vantor::KeyPress& press, Window& window, Context& cx);
  void paste(Window& window, Context& cx);

  // ---- The servers of the list ----

  void press(DoorAction action, Window& window, Context& cx);
  void press_row(DoorAction::Kind action, const DoorRow& row, Window& window, Context& cx);
  void toggle_pool(const DoorRow& row, Window& window, Context& cx);
  void forget(const DoorRow& server, Window& window, Context& cx);
  void save_name(Window& window, Context& cx);
  void connect(const SourceKind& source, Window& window, Context& cx);
  void connect(ServerChoice choice, Window& window, Context& cx);
  void open_settings(Window& window, Context& cx);
  void go_back(Window& window, Context& cx);

  // ---- New servers, and those over SSH ----

  void take_invitation(std::expected<headless::PairingInvitation, std::string_view> invitation,
                       DoorAction::Kind way, Window& window, Context& cx);
  void paste_invitation(Window& window, Context& cx);
  void open_qr_file(Window& window, Context& cx);
  void open_ssh_form(Window& window, Context& cx);
  /// Opens a page that shows how it goes.
  void run(AdminRequest request, Window& window, Context& cx);
  void leave_page(Window& window, Context& cx);

  // ---- What is seen ----

  template <class Operation>
  auto on_this_page(Operation operation, Context& cx) const;
  SheetControl control(DoorAction action, Context& cx) const;
  using Weak = vantor::WeakEntity<ServersView>;
  static vantor::TextField::Edit edit_name(const Weak& view);
  vantor::AnyElement render_sheet(const SheetContext& sheet, Context& cx);
  vantor::AnyElement render_page(const SheetContext& sheet, const DoorSheet& door, Context& cx);

  const Start start_;
  vantor::Subscription activation_;
  vantor::TaskHandle<void> names_changes_;
  vantor::TaskHandle<void> pool_changes_;

  Shelf shelf_;
  PasteLatch paste_latch_;
  /// Until the user can have read why they are back here.
  std::optional<Sight> unread_;

  ServerLists lists_;
  vantor::ListState list_{0, vantor::ListAlignment::Top, 200};
  /// The focus has moved, and the next frame shows where it is.
  bool seeks_focus_ = false;
  DoorPage door_;
  /// The pages about servers over SSH. Their focus is that of the whole window.
  ServerPages<ServersView> pages_;
  /// The settings of the servers that the user owns, while they are in front.
  std::optional<vantor::Entity<HeadlessView>> settings_;
};

}  // namespace corvel
