// The settings of one headless server while its owner edits them:
//
//   ManagementEditor editor = make_editor(profile_id, opened, clock);
//   show(current_page(editor));
//   auto request = run_action(editor, number, typed);    // an action of the page was chosen
//   if (request && *request) reply = ask(**request);     // the server has to do something
//   apply_reply(editor, reply);                          // and the page is another one now
//
// It is a plain record with a draft for each section. A section is a file of functions that make
// its pages from the record (sections.h), and each action of a page carries what it does.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/instant.h"
#include "corvel/owner/owner_session.h"
#include "corvel/server_pages/manage_page.h"
#include "corvel/server_settings/editor_page.h"

namespace corvel {

struct EditorTime {
  base::Instant now;
  uint64_t unix_seconds = 0;
};

// ---- Drafts: what was changed and isn't sent yet ----

struct MachineDraft {
  owner::Target target{.port = 22, .instance = "main"};
  /// The id of the machine whose place it takes.
  std::optional<std::string> replace;
};

/// A device's key, counted from when the server hears of it. None: it stays valid.
struct KeyLifetime {
  std::optional<uint64_t> seconds;
  friend bool operator==(const KeyLifetime&, const KeyLifetime&) = default;
};
struct DeviceDraft {
  owner::Device device;
  bool full = false;
  bool files = false;
  bool letters = false;
  bool own = false;
  /// None leaves it as it is.
  std::optional<KeyLifetime> lifetime;
};

struct CaptionsDraft {
  owner::Policy policy = owner::first_policy();
  /// The key for the model. None leaves what the server has, an empty one deletes it.
  std::optional<std::string> key;
};

/// Which parameters are listed.
enum class ParameterGroup : uint8_t { All, InCorvel, Overview, Startup, Service, HostAndCli };

// ---- The editor ----

struct ManagementEditor {
  /// The id of the owner's profile.
  std::string profile;
  OwnerProtocol protocol = OwnerProtocol::V3;
  /// How the server is reached.
  std::vector<std::string> ssh_lines;
  std::function<EditorTime()> clock;

  /// As the server told it last, and when that was.
  owner::SnapshotV3 snapshot;
  base::Instant received_at;
  std::optional<owner::Panes> panes;

  struct TypedText {
    std::string before;
    std::string text;
  };
  struct OpenedPage {
    EditorPage page;
    /// What stood in its fields when it was left: it stands there again.
    std::vector<TypedText> typed = {};
  };
  /// The one on top is shown. At the bottom is always the overview.
  std::vector<OpenedPage> pages;
  /// Grows when another one comes on top.
  uint64_t page_serial = 0;
  /// The number of the page's first action. Numbers of earlier pages are never used again.
  uint64_t first_action = 0;
  /// What the page says of the last action. Its tone tells how things went.
  std::optional<PageBadge> notice;

  /// What the server was asked for and hasn't confirmed. The key of a model isn't kept here.
  struct Pending {
    owner::OwnerAction action;
    std::optional<std::string> replace = {};
    std::optional<std::string> then_unlimited = {};
  };
  std::optional<Pending> pending;

  owner::ServerPrefs prefs;
  MachineDraft machine;
  CaptionsDraft captions;
  std::optional<DeviceDraft> device;
  bool shows_details = false;
  ParameterGroup group = ParameterGroup::All;
  std::string filter;
};

ManagementEditor make_editor(std::string profile, OpenedOwner opened,
                             std::function<EditorTime()> clock);

/// The page's actions are `AdminRequest::EditorSubmit`, but for those that leave the editor.
ManagePage current_page(const ManagementEditor& editor);

/// `typed` is what stands in the page's fields. Gives what the server is to be asked; the editor
/// then waits for the reply. The error is a text for the user, and nothing has been lost.
base::Result<std::optional<owner::OwnerRequest>> run_action(ManagementEditor& editor,
                                                            uint64_t number,
                                                            const std::vector<std::string>& typed);
/// Gives the second half of a change that takes two requests.
std::optional<owner::OwnerRequest> apply_reply(ManagementEditor& editor, owner::ResponseV3 reply);
/// No reply will come. Whoever has only looked goes on where they were, and reads the reason there.
/// False after all else: nobody knows what the server has done, so the editor is of no use any
/// more.
bool end_request(ManagementEditor& editor, PageBadge reason);
/// The server is asked in another session now.
void follow_session(ManagementEditor& editor, const OwnerSession& session);

/// Shows the page below. False on the overview, which has none.
bool go_back(ManagementEditor& editor);
/// Searches the parameters while somebody types. False on other pages, and for the same text.
bool set_filter(ManagementEditor& editor, std::string_view text);

/// How long the shared invitation is still good; 0 once it was used.
uint64_t invitation_seconds_left(const ManagementEditor& editor);
/// The invitation that is shown, as long as it can be used.
const std::string* live_invitation(const ManagementEditor& editor);

}  // namespace corvel
