/*
 * Hands work to the desktop in two ways: by running a program of the system, or by asking over the
 * bus for a dialog or a file manager. Each function blocks until the other side is done. A failure
 * comes back as an error, while a dialog closed without a choice is a success that holds no value.
 */
#include "platform/desktop/shell.h"

#include <fmt/format.h>

#include "base/console.h"
#include "platform/desktop/desktop_bus.h"
#include "platform/desktop/drag_drop.h"
#include "platform/desktop/window.h"
#include "platform/os/disk.h"
#include "platform/os/path.h"
#include "platform/os/process.h"
#include "platform/os/program.h"
#include "platform/os/start_process.h"

extern char** environ;

namespace platform {
namespace {

/// Runs a program of the system to its end. It outlives this one and its terminal.
base::Result<int> run_program(std::string_view name, std::vector<std::string> arguments) {
  // An error means that the program couldn't be started or waited for. One that ran and failed
  // still gives a result, which holds its exit code.
  ProcessStart start{.program = join_path(system_programs, name),
                     .arguments = std::move(arguments),
                     .session = ProcessStart::Session::Own};
  // The list ends with a null entry. Through it the program learns of the display and the bus.
  for (char** entry = environ; *entry; ++entry) start.environment.emplace_back(*entry);
  Process process(TRY(start_process(start)));
  return process.wait();
}

// The form in which the portal takes a parent window, in hexadecimal: window 255 is "x11:ff". A
// null owner or a message-only one gives an empty text.
std::string owner_name(HWND owner) {
  unsigned long native = native_window(owner);
  return native ? fmt::format("x11:{:x}", native) : "";
}

}  // namespace

base::Result<> open_with_desktop(const std::string& target) {
  int code = TRY(run_program("xdg-open", {target}));
  if (code == 0) return {};
  return base::fail(base::ErrorKind::Other, "no program could open it", code);
}

base::Result<> reveal_in_folder(const std::string& path) {
  std::optional<std::string_view> folder = parent_path(path);
  if (!folder) return base::fail(base::ErrorKind::NotFound, "No parent folder found");
  // When no file manager answers, the folder is opened without the file being selected.
  if (show_in_file_manager(uri_of_file(path))) return {};
  return open_with_desktop(std::string(*folder));
}

base::Result<std::optional<std::vector<std::string>>> choose_files(const FileDialog& dialog) {
  return ask_portal({.method = "OpenFile",
                     .owner = owner_name(dialog.owner),
                     .accept_label = dialog.accept_label,
                     .folders = dialog.folders,
                     .several = dialog.several});
}

base::Result<std::optional<std::string>> choose_new_file(const SaveDialog& dialog) {
  auto chosen = TRY(ask_portal({.method = "SaveFile",
                                .owner = owner_name(dialog.owner),
                                .folder = dialog.folder,
                                .name = dialog.name}));
  // An empty list counts as no choice, which also keeps front() from being called on it.
  if (!chosen || chosen->empty()) return std::nullopt;
  return std::move(chosen->front());
}

void show_error(const std::string& caption, const std::string& text) {
  base::write_to_console(fmt::format("{}: {}\n", caption, text));
  // The console comes first, so the text is somewhere even if none of these starts. They are tried
  // in this order. --no-markup shows characters such as "<" as they are, and the space before
  // xmessage's text keeps a leading dash from looking like an option.
  const std::pair<const char*, std::vector<std::string>> programs[] = {
      {"zenity", {"--error", "--no-markup", "--title=" + caption, "--text=" + text}},
      {"kdialog", {"--title", caption, "--error", text}},
      {"xmessage", {"-center", "-title", caption, "-buttons", "OK:0", " " + text}},
  };
  for (const auto& [program, arguments] : programs) {
    // Asks only whether the program ran, not for its exit code: a dialog that was closed in an
    // unusual way isn't shown again by the next program.
    if (run_program(program, arguments)) return;
  }
}

}  // namespace platform
