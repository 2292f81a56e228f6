// What a window asks of the worker of a connection:
//
//   commands.send(FarCommand{FarCommand::Input{key, "ls\r"}});
//
// The worker carries commands out one at a time and in their order, and answers with
// SessionEvents. A `request` is the window's own number: the answer carries it.
#pragma once
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/manage_request.h"
#include "corvel/backend/paste.h"
#include "headless/mux/pane_link.h"

namespace corvel {

/// What happens before a command is carried out.
struct CommandRules {
  /// Pastes that were meant for the pane that is shown are void.
  bool renews = false;
  /// A switch that is under way ends.
  bool supersedes = false;
  /// Comes after all that the brain has reported. A key doesn't wait for that.
  bool drains = false;
};

struct FarCommand {
  // ---- The session ----

  /// Answered by TreeFormDone.
  struct Manage {
    static constexpr CommandRules rules{.renews = true, .drains = true};
    ManageRequest request;
  };
  /// The window shows the list of sessions, and wants it anew: SessionsListed.
  struct ClearPending {
    static constexpr CommandRules rules{.renews = true, .supersedes = true};
  };
  /// The user has chosen no server, and is told so: ShowError.
  struct NoServer {
    static constexpr CommandRules rules{.renews = true, .supersedes = true};
  };
  struct SelectByName {
    static constexpr CommandRules rules{.renews = true, .supersedes = true};
    std::string pane_id;
  };
  /// Opens a new terminal, beside the one that was shown if there is one. Sent by a window that
  /// shows no pane any more: TerminalOpened without a request, or ShowError.
  struct Attach {
    static constexpr CommandRules rules{.renews = true, .supersedes = true};
  };
  /// Lets the terminal go, which runs on, and ends the worker's session.
  struct Detach {
    static constexpr CommandRules rules{.renews = true, .supersedes = true};
  };
  /// The user has seen the pane, whose attention had this stamp.
  struct Receipt {
    static constexpr CommandRules rules{.drains = true};
    uint64_t stamp = 0;
    ActivePaneKey origin;
  };
  /// The panes to jump to, from now until CancelPending: JumpListChanged.
  struct ListSessions {
    static constexpr CommandRules rules{.drains = true};
    uint64_t request = 0;
    ActivePaneKey origin;
  };
  struct CancelPending {
    static constexpr CommandRules rules{};
    uint64_t request = 0;
  };

  // ---- Showing another pane: TerminalOpened with the request, or PaneFailed ----

  struct OpenPane {
    static constexpr CommandRules rules{.renews = true, .drains = true};
    uint64_t request = 0;
    ActivePaneKey origin;
    std::string pane_id;
  };
  enum class JumpTo : uint8_t {
    Next,
    Previous,
    Waiting,       // the next pane that needs the user
    NewlyWaiting,  // the same, of those that nobody has looked at yet
  };
  /// Where no pane waits for the user: FocusNextWaiting.
  struct Jump {
    static constexpr CommandRules rules{.renews = true, .drains = true};
    JumpTo to = JumpTo::Next;
    uint64_t request = 0;
    ActivePaneKey origin;
  };
  /// So many panes forwards, or backwards.
  struct SwitchSession {
    static constexpr CommandRules rules{.renews = true, .drains = true};
    int64_t step = 0;
    uint64_t request = 0;
    ActivePaneKey origin;
    /// Steps on from the pane that this request is still opening, if it is.
    std::optional<uint64_t> continues;
  };

  // ---- The pane that is shown ----

  /// Types bytes. Dropped when the window shows another pane meanwhile.
  struct Input {
    static constexpr CommandRules rules{};
    ActivePaneKey origin;
    std::string bytes;
  };
  /// What the program is told of pointer and focus. Nobody misses it when it is lost, and later it
  /// would be wrong.
  struct Report {
    static constexpr CommandRules rules{};
    ActivePaneKey origin;
    std::string bytes;
  };
  /// Types a text as a whole, fenced where it has several lines. Answered by exactly one
  /// reply, or by the end of the channel.
  struct PasteText {
    static constexpr CommandRules rules{.drains = true};
    ActivePaneKey origin;
    std::weak_ptr<headless::GlassPane> glass;
    std::weak_ptr<headless::MuxConnection> connection;
    std::weak_ptr<const std::string> text;
    /// Cleared by whoever acts on the paste first: the worker, or a window that gives up.
    std::shared_ptr<std::atomic<bool>> live;
    base::Sender<TextPasteReply> reply;
  };
  struct PasteImage {
    static constexpr CommandRules rules{.drains = true};
    /// The path of the stored image as its pane's brain sees it, or why there is none.
    using Stored = std::expected<std::string, std::string>;
    /// Puts the image where that brain can read it.
    struct Upload {
      /// Runs on a thread of its own, with the connection's place for images.
      std::move_only_function<void(std::shared_ptr<headless::AttachmentStore>,
                                   base::Sender<Stored>)>
          store;
      base::Sender<Stored> reply;
    };
    /// Types the path of the stored image. The reply is none when it was typed.
    struct Insert {
      std::string path;
      base::Sender<std::optional<std::string>> reply;
    };
    std::shared_ptr<ImagePasteTarget> target;
    std::variant<Upload, Insert> step;
  };
  struct Resize {
    static constexpr CommandRules rules{};
    headless::PaneSize size;
  };

  // ---- Several connections in one window ----

  /// From now on the window wants to know of every change: SessionSnapshot.
  struct Refresh {
    static constexpr CommandRules rules{.drains = true};
  };
  /// The window shows a pane of another connection now. `keep`: the pane of this one stays at hand.
  struct Park {
    static constexpr CommandRules rules{.renews = true, .drains = true};
    bool keep = false;
  };
  /// Shows a pane, whichever connection's was shown before.
  struct ActivateServer {
    static constexpr CommandRules rules{.renews = true, .drains = true};
    uint64_t request = 0;
    std::string pane_id;
  };
  /// Another switch takes the place of the one that is under way.
  struct Supersede {
    static constexpr CommandRules rules{.drains = true};
  };
  /// How many panes to keep at hand, and while none is shown, which.
  struct KeepWarm {
    static constexpr CommandRules rules{.drains = true};
    uint64_t wanted = 0;
    std::vector<std::string> pane_ids;
  };
  struct SetPaused {
    static constexpr CommandRules rules{.drains = true};
    std::set<std::string> space_ids;
    std::set<std::string> tab_ids;
  };
  /// Pauses the tab of the pane that is shown, and goes on to the next one; or resumes
  /// it: PauseToggled.
  struct ResumeOrigin {
    static constexpr CommandRules rules{.renews = true, .drains = true};
    uint64_t request = 0;
    ActivePaneKey origin;
  };

  std::variant<Manage, ClearPending, NoServer, SelectByName, Attach, Detach, Receipt, ListSessions,
               CancelPending, OpenPane, Jump, SwitchSession, Input, Report, PasteText, PasteImage,
               Resize, Refresh, Park, ActivateServer, Supersede, KeepWarm, SetPaused, ResumeOrigin>
      what;
};

}  // namespace corvel
