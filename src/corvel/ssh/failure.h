// What the SSH client's own complaints mean to the user.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace corvel {

struct SshFailure {
  /// For the user: what to check.
  std::string text;
  /// Another try would end the same way, and a server may ban whoever goes on trying.
  bool is_final = false;
  friend bool operator==(const SshFailure&, const SshFailure&) = default;
};

/// Reads what `ssh` writes to its standard error, piece by piece.
class SshDiagnosis {
 public:
  void read(std::string_view bytes);
  /// None while nothing known was said.
  const std::optional<SshFailure>& failure() const { return failure_; }

 private:
  bool is_final() const { return failure_ && failure_->is_final; }

  std::string line_;  // as far as it has come, in lower case
  std::optional<SshFailure> failure_;
};

}  // namespace corvel
