// The owner's view of headless servers: which ones there are, the settings of one of them, and the
// pages that lead there. A view of its own, which fills the place that another one gives it:
//
//   headless_ = cx.app().create_entity<HeadlessView>(window, start);
//   div().child(*headless_)
//
// Servers are asked by functions that are handed in, in the background. Whoever doesn't wait for
// the answer to a change has to read anew how things are.
//
// Main thread only.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "corvel/server_pages/view/server_pages.h"
#include "corvel/server_settings/editor.h"
#include "corvel/server_settings/headless_jobs.h"
#include "corvel/server_settings/servers_page.h"

namespace corvel {

inline constexpr const char* headless_window_title = "Настройки · Headless — ondrel Corvel";

class HeadlessView {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<HeadlessView>;

  struct Start {
    /// The configuration folder; none where nothing can be read or kept.
    std::optional<std::string> config_dir;
    HeadlessJobs jobs;
    /// How much room the view has.
    std::function<SheetContext(const Window&)> sheet;
    /// The view stands within a page that has a title already.
    bool is_docked = false;
    /// The server whose terminal is open, by its `ssh_name_key` and by its certificate.
    std::optional<std::string> current_key = {};
    std::optional<std::string> current_fingerprint = {};
    std::vector<ListedServer> listed = {};

    /// Terminals of this server are wanted.
    std::function<void(PairedRoute, Window&, vantor::App&)> connect;
    std::function<void(Window&, vantor::App&)> leave;
  };
  HeadlessView(Context& cx, Window& window, Start start);

  vantor::AnyElement render(Window& window, Context& cx);

  void show_servers(Window& window, Context& cx);
  /// The settings of the server of an owner's profile.
  void open_profile(std::string profile, Window& window, Context& cx);
  /// The list of servers has changed elsewhere.
  void set_listed(std::vector<ListedServer> listed, Window& window, Context& cx);

  /// An invitation is shown, whose code needs all the room that there is.
  bool shows_invitation() const { return pages_.page().qr_code().has_value(); }

  void paste(Window&, Context& cx) { pages_.paste(cx); }

 private:
  struct Management {
    OwnerSession session;
    ManagementEditor editor;
  };

  // ---- Where the pages lead ----

  bool take(const AdminRequest& request, Window& window, Context& cx);
  void connect(const headless::SourceKind& source, Window& window, Context& cx);
  void follow_pairing(const headless::SourceKind& source, Window& window, Context& cx);
  void go_back(Window& window, Context& cx);

  // ---- The settings of one server ----

  void show_editor(Window& window, Context& cx);
  void submit(uint64_t action, Window& window, Context& cx);
  void ask(owner::OwnerRequest request, Window& window, Context& cx);
  /// Leads back to the editor after a request without an answer. False where the editor is of no
  /// use any more.
  bool go_on_editing(PageBadge reason, Window& window, Context& cx);
  void show_unanswered(const std::string& profile, std::string error, Window& window, Context& cx);
  void follow_typing();
  void follow_invitation(Window& window, Context& cx);
  /// Shows, each second, how long the invitation is still good. False once that is over.
  bool count_down(Window& window, Context& cx);

  Start start_;
  ServerPages<HeadlessView> pages_;
  bool is_at_root_ = false;
  std::optional<Management> management_;
  vantor::TaskHandle<void> invitation_clock_;
};

}  // namespace corvel
