// The distributions that are installed, as Windows has them in its registry. They need not run.
#pragma once
#include <string>
#include <vector>

namespace corvel {

struct WslRegistration {
  std::string name;
  bool is_default = false;
  friend bool operator==(const WslRegistration&, const WslRegistration&) = default;
};

struct WslCatalog {
  /// Ordered by their names.
  std::vector<WslRegistration> registrations;
  /// What could not be read, in English. The rest stands.
  std::vector<std::string> problems;
};
WslCatalog read_wsl_registrations();

/// Their names alone.
std::vector<std::string> list_wsl_distributions();

}  // namespace corvel
