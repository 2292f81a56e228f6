// The session palette while it is open: all terminals, and what can be done with them. The window
// makes one each time that somebody opens it, tells it what the servers say, hands it what the user
// does, and carries out what it gives back:
//
//   palette.show_servers({{.slot = here, .session = session}}, {here, shown_pane});
//   palette.type("проект");
//   if (auto action = palette.activate_focused()) effect = palette.act(*std::move(action));
//
// Each rule has one place, and most are plain data that is tried by itself:
//
//   session_list.h         which row is selected, what a row says, what is folded
//     session_rows.h       which rows a single server has, and their order
//     server_rows.h        the same for several servers
//     session_search.h     by which texts something is found
//     jump/typed_name.h    which terminal is meant by what is typed
//   palette_request.h      what a server is asked for, and the line above the list that tells of it
//   palette_form.h         names, and what has to be confirmed
//   machines.h             the machines behind a server
//   settings_pages.h       the pages, and the order in which the Tab key goes
//
// How they play together: palette.cc with what comes from the servers, palette_actions.cc with what
// the user does, palette_focus.cc with which buttons there are and what Enter does. view/ has the
// keys and the look. Main thread only.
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
  Expansion expansion;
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
  /// The reason; empty where nobody knows.
  std::string detail;
};

class Palette {
 public:
  explicit Palette(PaletteMemory memory = {});

  // ---- What is to be seen ----

  /// The server that the window works with.
  SlotId server() const { return sessions_.active().server; }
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
  /// The tone in use. The page on which it is chosen begins at its button.
  Tone tone = Tone::System;

  /// Begins on this page. A new palette needn't wait for its server.
  void open_at(Page page);

  // ---- What the servers say ----

  /// The window works with this server from now on, or its connection is a new one.
  void set_source(SessionList::Active active);
  /// The window works with this server from now on, and it isn't connected yet.
  void await_connection(SlotId server);
  /// The user calls the server that the window works with by another name.
  void set_server_label(std::string label) {
    sessions_.set_server_label(server(), std::move(label));
  }
  /// Favourites, or why they can't be read. True when anything is different.
  bool load_session_settings(const base::Result<SessionSettings>& settings);
  /// Read until they are loaded again.
  void show_settings_error(std::string text);

  /// All servers that are connected, with their sessions as they are now. `note` says why the list
  /// has taken the place of a terminal; it is empty where something has only changed.
  void show_servers(std::vector<ConnectedServer> servers, SessionList::Active active,
                    std::string_view note = {});
  /// The answer to a change that was asked for.
  void apply(const Source& source, ManageOutcome outcome, uint64_t stamp);
  /// Whether a terminal that has just opened is what the user waits for.
  bool awaits(const PaneKey& pane) const { return request_.awaits(pane); }
  /// The folder that the terminal on its way was to start in isn't there; empty where all is well.
  std::string folder_notice() const;

  /// What was asked for last couldn't be sent. What the user has entered for it stays.
  void take_back(std::string why);
  /// Something went wrong. When that is the loss of the connection to `lost`, the user reads of it
  /// until that server is back.
  void show_list_error(std::string text, SlotId lost = SlotId::None);
  void note_connected(SlotId server);
  /// What was typed last may never have arrived. That is told, too, until the user goes on.
  void note_lost_input();
  /// The user has read that.
  void forget_lost_input() { request_.forget_lost_input(); }
  void show_unconfirmed(std::string_view detail, SlotId lost = SlotId::None);
  void show_no_active_session() { request_.notice("Нет активной сессии. Выберите панель."); }
  /// Whoever goes about in the list stays at the same machine.
  void show_machines(std::shared_ptr<const Machines::Catalog> catalog);
  /// A connection has gone, with the answer that it owed.
  void lose_connection(SlotId server, std::string_view why);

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
    /// Dictation uses the service's own key or the user's; none while there is no dictation.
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
  // Create something beside what the row shows; none where that isn't possible.
  std::optional<PaletteAction> create_space_action(const SessionRow& row) const;
  std::optional<PaletteAction> create_tab_action(const SessionRow& row) const;
  /// What Left and Right do where there is something to choose.
  std::optional<PaletteAction> settings_step_action(bool right) const;

  // ---- Scrolling, for whoever draws the list ----

  /// When several are asked for, the one that stands last here is carried out.
  enum class Scroll : uint8_t { Stay, ToSelection, ToMemory, ToTop };
  /// What the next frame has to scroll to.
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
  std::optional<PaletteEffect> carry_out(PaletteEffect::SetFavorite& favorite);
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

  void recheck_form(const std::vector<ConnectedServer>& servers);
  void settle_request(std::string_view note);
  bool may_be_answered() const;
  bool awaits_elsewhere(SlotId server) const;
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Created& created);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Planned& planned);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Renamed& renamed);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Closed& closed);
  void conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Failed& failed);
  void refuse_answer();

  void scroll_to(Scroll where) { scroll_ = std::max(scroll_, where); }

  SessionList sessions_;
  PaletteRequest request_;
  std::optional<PaletteForm> form_;
  /// The form with which the last change was asked for. It's back if that can't be sent.
  std::optional<PaletteForm> unsent_form_;
  Page page_ = Page::Sessions;
  Control focus_ = Button::Filter;
  std::optional<std::string> settings_error_;
  Scroll scroll_ = Scroll::ToMemory;
};

}  // namespace corvel
