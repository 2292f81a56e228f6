// The session palette while it is open: all terminals, and what can be done with them. The window
// makes one each time that somebody opens it, tells it what the servers say, hands it what the user
// does, and carries out what it gives back:
//
//   palette.show_sessions({.target = "local", .session = session}, shown_pane, "");
//   palette.type("проект");
//   if (auto action = palette.activate_focused()) effect = palette.act(*std::move(action));
//
// Its parts are tried by themselves:
//
//   session_list.h      the sessions, and the filter
//   palette_request.h   the request under way, and the line that tells of it
//   palette_form.h      the open form
//   machines.h          the machines behind the server
//
// How they play together: palette.cc with what comes from the servers, palette_actions.cc with what
// the user does, palette_focus.cc with the way of the focus. Main thread only.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "corvel/palette/action.h"
#include "corvel/palette/machines.h"
#include "corvel/palette/palette_form.h"
#include "corvel/palette/palette_request.h"
#include "corvel/palette/session_list.h"
#include "corvel/settings/session_settings_file.h"

namespace corvel {

/// How the list was left. The next palette begins with it.
struct PaletteMemory {
  /// Whose groups these are: another brain has the same ids for other things.
  std::string instance_uuid;
  std::set<RowTarget> expanded;
  std::set<SlotId> collapsed_servers;
  struct Place {
    RowKey row;
    /// How much of it lies above the edge, in logical pixels.
    float offset = 0;
  };
  /// What stood at the upper edge.
  std::optional<Place> top;
};

struct PaletteMessage {
  std::string text;
  bool is_error = false;
  friend bool operator==(const PaletteMessage&, const PaletteMessage&) = default;
};

/// A server of the pool that isn't connected.
struct UnavailableServer {
  std::string label;
  /// Why not; empty where nobody knows.
  std::string detail;
};

class Palette {
 public:
  explicit Palette(PaletteMemory memory = {});

  // ---- What is to be seen ----

  /// The server that the window works with.
  SlotId server() const { return server_; }
  const SessionList& sessions() const { return sessions_; }

  const PaletteRequest& request() const { return request_; }
  /// Null where none is open.
  const PaletteForm* form() const { return form_ ? &*form_ : nullptr; }
  /// What the open form names; none where it has gone, or another brain has taken its place.
  std::optional<SpaceTab> find_form_target(const RowTarget& target) const;
  Page page() const { return page_; }
  const Control& focus() const { return focus_; }
  bool has_focus(const Control& control) const { return focus_ == control; }
  /// Something new can be begun.
  bool is_ready() const { return request_.is_idle() && !form_; }
  /// The line above the rows.
  std::optional<PaletteMessage> message() const;
  /// "Локально · пул: 3"
  std::string server_caption() const;
  bool offers_machines() const;
  /// The list of machines is in front.
  bool chooses_machine() const;

  // ---- Told by the window, as it is now ----

  Machines machines;
  std::vector<UnavailableServer> unavailable;
  /// Connections that the window keeps across runs.
  size_t pooled_servers = 0;
  size_t paused_tabs = 0;
  /// The settings of headless servers can be shown.
  bool has_headless = false;
  /// In use. The page on which it is chosen begins there.
  Tone tone = Tone::System;

  /// For a new one, which needn't wait for its server.
  void open_at(Page page);

  // ---- What the servers say ----

  /// From now on the window works with this server. `active` is the pane that it shows.
  void set_source(SlotId server, std::string target, std::optional<PaneKey> active);
  /// The same for a server that is being connected to.
  void await_connection(SlotId server);
  /// The user's name for it.
  void set_server_label(std::string label) { sessions_.set_server_label(std::move(label)); }
  void set_paused(PausedMarks paused) { sessions_.set_paused(std::move(paused)); }
  /// Favourites, or why they can't be read. True when anything is different.
  bool load_session_settings(const base::Result<SessionSettings>& settings);
  /// Read until they are loaded again.
  void show_settings_error(std::string text);

  /// The sessions as they are now. `note` says why a list has taken the place of a terminal; it is
  /// empty where they have only changed.
  void show_sessions(ConnectedServer server, std::optional<PaneKey> active, std::string_view note);
  void show_servers(std::vector<ConnectedServer> servers, SessionList::Active active);
  /// The answer to a change that was asked for.
  void apply(const Source& source, ManageOutcome outcome, uint64_t stamp);
  /// Whether a terminal that has just opened is what the user waits for.
  bool awaits(const PaneKey& pane) const { return request_.awaits(pane); }
  /// The folder that a new terminal was to start in wasn't there; empty where all is well.
  const std::string& folder_notice() const { return folder_notice_; }

  /// What was asked for last couldn't be sent. What the user has entered for it stays.
  void take_back(std::string why);
  /// Where it tells that a connection is lost, it goes when that is back.
  void show_list_error(std::string text, SlotId lost = SlotId::None);
  void note_connected(SlotId server);
  /// What is told of the last request says more now.
  void reword(std::string text);
  void show_unconfirmed(std::string_view detail);
  void show_no_active_session() { request_.notice("Нет активной сессии. Выберите панель."); }
  void show_notice(std::string text);
  /// Whoever goes about in the list stays at the same machine.
  void show_machines(std::shared_ptr<const Machines::Catalog> catalog);
  /// A connection has gone, with the answer that it owed.
  void lose_connection(SlotId server, std::string_view why);
  /// True when the caller is to ask for the list.
  bool start_refresh(std::string_view target);

  // ---- What the user does (palette_actions.cc) ----

  /// Gives what is left for the window to do.
  std::optional<PaletteEffect> act(PaletteAction action);
  /// Goes into the filter, or into the form that wants a name.
  void type(std::string_view text);
  void delete_char();
  void clear_filter();
  void move_selection(int64_t step);
  /// Right and Left in the list.
  void expand_selected(bool expand);

  // ---- The focus (palette_focus.cc) ----

  /// What the palette can't know of its window.
  struct Surroundings {
    /// Too little room for buttons below the list.
    bool is_compact = false;
    /// The window draws its own title panel.
    bool has_window_commands = false;
    Face face = Face::System;
    /// Whose key dictation uses; none while there is no dictation.
    std::optional<KeySource> key_source = {};
  };
  /// The buttons that go with the list, as it is now.
  std::vector<Button> toolbar_controls(const Surroundings& around) const;
  bool offers(const Control& control, const Surroundings& around) const;
  /// After something has changed: the focus leaves what isn't there any more.
  void repair_focus(const Surroundings& around);
  void move_focus(bool backward, const Surroundings& around);
  /// What Enter does.
  std::optional<PaletteAction> activate_focused() const;
  /// What a press of the control does; none where there is nothing that it could be done to.
  std::optional<PaletteAction> action_of(const Control& control) const;
  PaletteAction favorite_toggle_action(const PaneKey& pane) const;
  /// Chooses the machine.
  std::optional<PaletteAction> machine_action(size_t row) const;
  // Where the row is.
  std::optional<PaletteAction> create_space_action(const SessionRow& row) const;
  std::optional<PaletteAction> create_tab_action(const SessionRow& row) const;
  /// What Left and Right do where there is something to choose.
  std::optional<PaletteAction> settings_step_action(bool right) const;

  // ---- Scrolling, for whoever draws the list ----

  /// The later ones come first.
  enum class Scroll : uint8_t { Stay, ToSelection, ToMemory, ToTop };
  /// Where the next frame has to go.
  Scroll take_scroll() { return std::exchange(scroll_, Scroll::Stay); }
  /// What stands at the upper edge; while something is typed, what stood there before.
  std::optional<PaletteMemory::Place> top;
  PaletteMemory memory() const;

 private:
  std::optional<PaletteEffect> carry_out(PaletteAction::Focus& focus);
  std::optional<PaletteEffect> carry_out(PaletteAction::ShowPage& show);
  std::optional<PaletteEffect> carry_out(PaletteAction::Pick& pick);
  std::optional<PaletteEffect> carry_out(PaletteAction::ToggleNames& toggle);
  std::optional<PaletteEffect> carry_out(PaletteAction::ExpandAll& expand);
  std::optional<PaletteEffect> carry_out(PaletteAction::OpenMenu& menu);
  std::optional<PaletteEffect> carry_out(PaletteAction::CreateSpace& create);
  std::optional<PaletteEffect> carry_out(PaletteAction::CreateTab& create);
  std::optional<PaletteEffect> carry_out(PaletteAction::Form& step);
  std::optional<PaletteEffect> carry_out(AppearanceChoice& choice);
  std::optional<PaletteEffect> carry_out(Speech& choice);

  std::optional<PaletteEffect> create_session();
  std::optional<PaletteEffect> detach();
  PaletteEffect open_pane(SlotId server, PaneKey pane);
  std::optional<PaletteEffect> say_asleep();
  template <class F>
  void change_filter(F change);
  std::optional<PaletteEffect> submit_form();
  PaletteEffect submit_operation(decltype(ManageRequest::what) what, SlotId server, Source source);
  PaletteEffect send(FarCommand command);
  void open_form(decltype(PaletteForm::body) body, SlotId server);
  void close_form();
  const ProjectedSession* session_of(SlotId server) const;
  bool may_change(SlotId server, const Source& source) const;
  bool is_there(Button button, const Surroundings& around) const;
  bool is_there(Page page, const Surroundings& around) const;
  bool is_there(FleetRow row, const Surroundings& around) const;
  bool is_there(const AppearanceChoice& choice, const Surroundings& around) const;
  bool is_there(Speech choice, const Surroundings& around) const;
  std::optional<PaletteAction> press(Button button) const;

  bool take_sessions(ConnectedServer server, std::optional<PaneKey> active);
  bool may_be_answered() const;
  bool awaits_elsewhere(SlotId server) const;
  void settle_request(std::string_view note);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Created& created);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Planned& planned);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Renamed& renamed);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Closed& closed);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Failed& failed);
  void refuse_answer();

  void scroll_to(Scroll where) { scroll_ = std::max(scroll_, where); }

  SlotId server_ = SlotId::None;
  SessionList sessions_;
  PaletteRequest request_;
  std::optional<PaletteForm> form_;
  /// Of the change that was asked for last, until it is on its way.
  std::optional<PaletteForm> unsent_form_;
  Page page_ = Page::Sessions;
  Control focus_ = Button::Filter;
  std::optional<std::string> settings_error_;
  std::string folder_notice_;
  Scroll scroll_ = Scroll::ToMemory;
  const PaletteMemory remembered_;
};

}  // namespace corvel
