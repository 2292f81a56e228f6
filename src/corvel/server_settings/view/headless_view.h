// The owner's view of headless servers: which ones there are, the settings of one of them, and the
// pages that lead there. A view of its own, which fills the place that another one gives it:
//
//   headless_ = cx.app().create_entity<HeadlessView>(window, start);
//   div().child(*headless_)
//
// Servers are asked by functions that are handed in, in the background. A request takes the editor
// along: whoever doesn't wait for the answer has to read anew how things are.
//
// Main thread only.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "corvel/server_pages/view/manage_sheet.h"
#include "corvel/server_pages/view/seen_mark.h"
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
    /// None where nothing can be read or kept.
    std::optional<std::string> config_dir;
    HeadlessJobs jobs;
    /// The room that it has.
    std::function<SheetContext(const Window&)> sheet;
    /// Whoever shows it says already what it is.
    bool is_docked = false;
    /// Of the server whose terminal is open, as `ssh_name_key` makes it, and of its certificate.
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

  /// It needs all the room that there is.
  bool shows_invitation() const { return page_.qr_code().has_value(); }

  /// False for a key that does nothing here.
  bool press_key(const vantor::KeyPress& press, Window& window, Context& cx);
  void paste(Window& window, Context& cx);
  /// Takes the keys.
  void place_focus(Window& window);

 private:
  struct Management {
    OwnerSession session;
    ManagementEditor editor;
  };

  void open(ManagePage page, Window& window, Context& cx);
  void tell(std::string text, Window& window, Context& cx);
  void act(const PageControl& control, std::optional<AdminRequest> request, Window& window,
           Context& cx);
  void run(AdminRequest request, Window& window, Context& cx);
  void take_outcome(AdminOutcome outcome, Window& window, Context& cx);
  void connect(PairedRoute route, Window& window, Context& cx);
  void go_back(Window& window, Context& cx);
  void open_ssh_form(std::string_view typed, Window& window, Context& cx);

  // ---- The settings of one server ----

  void show_editor(Window& window, Context& cx);
  void submit(uint64_t action, Window& window, Context& cx);
  void ask(owner::OwnerRequest request, Window& window, Context& cx);
  void show_unanswered(const std::string& profile, std::string error, Window& window, Context& cx);
  std::vector<std::string> typed_texts() const;
  void follow_typing();
  void follow_invitation(Window& window, Context& cx);
  /// Each second. False once there is nothing to follow any more.
  bool count_down(Window& window, Context& cx);

  static vantor::TextField::Edit edit_field(size_t field,
                                            const vantor::WeakEntity<HeadlessView>& view);

  Start start_;
  /// Of the sheet, and of the field that somebody types in.
  const vantor::FocusHandle focus_;
  const vantor::FocusHandle field_focus_;

  OpenPage page_;
  SeenMark seen_;
  std::string notice_;
  bool is_at_root_ = false;
  /// The profile that was opened last.
  std::string selected_;
  std::optional<Management> management_;
  vantor::TaskHandle<void> invitation_clock_;
};

}  // namespace corvel
