#include "peers/brain/shell.h"

#include <fmt/format.h>
#include <pwd.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <span>

#include "peers/brain/read_ahead.h"
#include "platform/os/disk.h"
#include "platform/os/environment.h"
#include "platform/os/path.h"

namespace brain {
namespace {

using base::Result;
using platform::Descriptor;
using platform::PseudoTerminal;

/// They tell of the terminal in which the brain was started. Programs would talk to that one, or
/// draw as only that one can. What a user sets for those terminals is not among them.
constexpr std::string_view foreign_variables[] = {
    // That terminal's kind, size, colours and device
    "TERM", "TERMCAP", "TERM_PROGRAM", "TERM_PROGRAM_VERSION", "TERM_SESSION_ID", "LC_TERMINAL",
    "LC_TERMINAL_VERSION", "COLUMNS", "LINES", "COLORTERM", "COLORFGBG", "WINDOWID", "GPG_TTY",
    "SHLVL",
    // Terminals
    "VTE_VERSION", "GNOME_TERMINAL_SCREEN", "GNOME_TERMINAL_SERVICE", "XTERM_VERSION",
    "XTERM_SHELL", "XTERM_LOCALE", "KONSOLE_VERSION", "KONSOLE_DBUS_SERVICE",
    "KONSOLE_DBUS_SESSION", "KONSOLE_DBUS_WINDOW", "KITTY_WINDOW_ID", "KITTY_PID",
    "KITTY_PUBLIC_KEY", "KITTY_LISTEN_ON", "KITTY_INSTALLATION_DIR",
    // Multiplexers, and editors with a terminal in them
    "TMUX", "TMUX_PANE", "STY", "WINDOW", "ZELLIJ", "ZELLIJ_SESSION_NAME", "ZELLIJ_PANE_ID",
    "INSIDE_EMACS", "NVIM", "VIM_TERMINAL"};

/// A service has these for itself.
constexpr std::string_view service_variables[] = {"ONDREL_MANAGED",
                                                  "ONDREL_MANAGED_INSTANCE",
                                                  "ONDREL_UPDATE_MODE",
                                                  "ONDREL_UPDATE_QUIET_TIME",
                                                  "INVOCATION_ID",
                                                  "JOURNAL_STREAM",
                                                  "MANAGERPID",
                                                  "SYSTEMD_EXEC_PID",
                                                  "APPDATA",
                                                  "USERPROFILE",
                                                  "SHELL",
                                                  "MEMORY_PRESSURE_WATCH",
                                                  "MEMORY_PRESSURE_WRITE"};

void drop(std::span<const std::string_view> names, std::vector<std::string>& environment) {
  std::erase_if(environment, [&](std::string_view entry) { return is_one_of(names, entry); });
}

std::string folder_of(pid_t process) {
  std::error_code error;
  return std::filesystem::read_symlink(fmt::format("/proc/{}/cwd", process), error).string();
}

/// 0 where it's gone.
pid_t parent_of(pid_t process) {
  const std::string stat =
      platform::read_file(fmt::format("/proc/{}/stat", process)).value_or(std::string());
  pid_t parent = 0;
  const size_t end_of_name = stat.rfind(')');
  if (end_of_name != std::string::npos)
    (void)std::sscanf(stat.c_str() + end_of_name, ") %*c %d", &parent);
  return parent;
}

bool leads_to_another_machine(pid_t process) {
  constexpr std::string_view names[] = {"ssh\n", "mosh-client\n"};
  const auto name = platform::read_file(fmt::format("/proc/{}/comm", process));
  return name && std::ranges::count(names, *name) > 0;
}

class Shell : public Program {
 public:
  Shell(PseudoTerminal terminal, Descriptor end, std::unique_ptr<ReadAhead> output)
      : terminal_(std::move(terminal)), end_(std::move(end)), output_(std::move(output)) {}

  const Descriptor& terminal() const override { return terminal_.descriptor(); }
  const Descriptor& output() const override { return output_->ready(); }
  const Descriptor& end() const override { return end_; }

  Result<size_t> read(std::span<char> buffer) override { return output_->read(buffer); }
  Result<size_t> write(std::string_view bytes) override {
    while (true) {
      ssize_t count = ::write(number(), bytes.data(), bytes.size());
      if (count >= 0) return static_cast<size_t>(count);
      if (errno != EINTR) return platform::last_failure();
    }
  }

  void resize(platform::TerminalSize size) override {
    (void)terminal_.resize(size);  // a shell that has just ended needs none
  }
  void hang_up() override {
    if (!exit_code()) killpg(terminal_.id(), SIGHUP);
  }
  bool was_killed() override {
    siginfo_t end{};
    // Left to be asked for its code. That can't tell a signal from a shell that passes it on.
    constexpr int look = WEXITED | WNOHANG | WNOWAIT;
    auto process = static_cast<id_t>(terminal_.id());
    return waitid(P_PID, process, &end, look) == 0 && end.si_code == CLD_KILLED;
  }
  std::optional<int> exit_code() override { return terminal_.exit_code().value_or(std::nullopt); }

  void note_report() override {
    reporter_ = tcgetpgrp(number());
    starter_ = parent_of(reporter_);
    reporter_has_left_ = false;
  }
  Activity activity() override {
    const pid_t foreground = tcgetpgrp(number());
    const bool at_prompt = foreground == terminal_.id();
    // Only a shell that has its terminal back tells: an agent may lend its own to other programs.
    reporter_has_left_ |= at_prompt || foreground == starter_;
    reporter_has_left_ &= foreground != reporter_;
    return {.folder = folder_of(terminal_.id()),
            .foreground_folder = folder_of(foreground),
            .at_prompt = at_prompt,
            .is_remote = leads_to_another_machine(foreground),
            .reporter_has_left = reporter_has_left_,
            .shell_reported = reporter_ == terminal_.id()};
  }

 private:
  int number() const { return terminal_.descriptor().number(); }

  PseudoTerminal terminal_;
  Descriptor end_;
  std::unique_ptr<ReadAhead> output_;
  // Groups of processes: whoever reported its state last, and the shell that started it.
  pid_t reporter_ = 0;
  pid_t starter_ = 0;
  bool reporter_has_left_ = false;
};

/// The one that the user has chosen for the login in which a service began may be an old one.
std::string shell_path(bool is_service) {
  const auto chosen = platform::environment_variable("SHELL");
  if (!is_service && chosen && access(chosen->c_str(), X_OK) == 0) return *chosen;
  const passwd* user = getpwuid(getuid());
  return user && user->pw_shell && access(user->pw_shell, X_OK) == 0 ? user->pw_shell : "/bin/sh";
}

}  // namespace

StartProgram start_shells(std::vector<std::string> environment) {
  drop(foreign_variables, environment);
  // A service keeps its files to itself, and no login has read the user's profile before it. Its
  // shells begin as those of a login do.
  const bool is_service = std::ranges::count(environment, "ONDREL_MANAGED=1") > 0;
  if (is_service) drop(service_variables, environment);
  environment.push_back("TERM=xterm-256color");
  environment.push_back("COLORTERM=truecolor");
  return [environment = std::move(environment), is_service](
             const std::string& folder, platform::TerminalSize size,
             const Login& login) -> Result<std::unique_ptr<Program>> {
    std::vector<std::string> variables = environment;
    move_to_login(variables, login);
    const std::string shell = shell_path(is_service);
    if (is_service) variables.push_back("SHELL=" + shell);
    PseudoTerminal terminal = TRY(PseudoTerminal::start(
        {.program = shell,
         .name = is_service ? fmt::format("-{}", *platform::file_name(shell)) : "",
         .environment = std::move(variables),
         .folder = folder.empty() ? platform::home_folder() : folder,
         .file_mask = is_service ? std::optional<mode_t>(022) : std::nullopt},
        size));
    Descriptor end(static_cast<int>(syscall(SYS_pidfd_open, terminal.id(), 0)));
    if (!end) return platform::last_failure();
    auto output = TRY(ReadAhead::create(terminal.descriptor()));
    return std::make_unique<Shell>(std::move(terminal), std::move(end), std::move(output));
  };
}

}  // namespace brain
