// The content of the main window, from its start to its end: the list of servers, or a terminal
// that was opened from it. It holds the way there and back, and on to the machines behind a server.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "corvel/fleet/parked_views.h"
#include "corvel/server_list/view/servers_view.h"
#include "corvel/terminal_view/corvel.h"
#include "vantor/window/element.h"

namespace corvel {

class Door {
 public:
  using Context = vantor::EntityContext<Door>;

  struct Start {
    /// None where nothing can be kept.
    std::optional<std::string> config_dir;
    /// Null where this client may not keep what clients share.
    std::shared_ptr<ProfileState> profile;
    /// The terminal to open at once. Without it the list is in front.
    std::optional<RememberedTerminal> remembered;
    /// Opens files that terminals name.
    FileViewer open_file = {};
    /// Where dictation turns speech into text.
    SpeechService speech = {};
  };
  Door(Context& cx, vantor::Window& window, Start start);

  vantor::AnyElement render(vantor::Window& window, Context& cx);

 private:
  /// Shows a terminal until the user leaves it. In front of another terminal it's that of a machine
  /// behind the other one's server.
  void open_terminal(Corvel::Start start, vantor::Window& window, Context& cx);
  void take(ViewStep step, const vantor::Entity<Corvel>& from, vantor::Window& window, Context& cx);
  /// Goes back to the list, with what is to be said there.
  void return_to_list(std::string notice, vantor::Window& window, Context& cx);

  const std::optional<std::string> config_dir_;
  const std::shared_ptr<ProfileState> profile_;
  const FileViewer open_file_;
  const SpeechService speech_;
  const HeadlessJobs headless_;
  std::optional<vantor::Entity<ServersView>> list_;
  std::optional<ParkedViews<vantor::Entity<Corvel>>> opened_;
};

}  // namespace corvel
