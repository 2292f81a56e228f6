// Which program a pane's terminal lives in.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace headless {

/// The brain to reach. Its key, such as "far:office/wsl:Debian", is what files
/// and messages carry.
struct TerminalTarget {
  struct Wsl {
    std::string distro;
    friend bool operator==(const Wsl&, const Wsl&) = default;
  };
  struct Ssh {
    std::string host;
    friend bool operator==(const Ssh&, const Ssh&) = default;
  };
  struct Local {
    friend bool operator==(const Local&, const Local&) = default;
  };
  /// Through another machine, and from there perhaps one step further.
  struct Far {
    std::string route;
    std::variant<std::monostate, Wsl, Ssh> via;
    friend bool operator==(const Far&, const Far&) = default;
  };

  std::variant<Far, Local, Wsl, Ssh> place = Local{};
  friend bool operator==(const TerminalTarget&, const TerminalTarget&) = default;
};

std::string target_key(const TerminalTarget& target);
/// None for a text that is no key.
std::optional<TerminalTarget> parse_target_key(std::string_view key);

struct TerminalBackend {
  struct PellamLocal {
    friend bool operator==(const PellamLocal&, const PellamLocal&) = default;
  };
  struct PellamWsl {
    std::string distro;
    friend bool operator==(const PellamWsl&, const PellamWsl&) = default;
  };
  struct PellamSsh {
    std::string host;
    friend bool operator==(const PellamSsh&, const PellamSsh&) = default;
  };
  struct LlmChat {
    std::string name;
    friend bool operator==(const LlmChat&, const LlmChat&) = default;
  };

  std::variant<PellamLocal, PellamWsl, PellamSsh, TerminalTarget, LlmChat> kind;
  friend bool operator==(const TerminalBackend&, const TerminalBackend&) = default;
};

/// "SSH Mux · office". A label stands in for the host or route.
std::string display_name(const TerminalBackend& backend,
                         std::optional<std::string_view> label = {});

}  // namespace headless
