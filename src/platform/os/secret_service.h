// The desktop's store for passwords (the Secret Service of GNOME, KDE and
// others), as far as credentials.h needs it: one secret for each name.
#pragma once
#include <atomic>
#include <optional>
#include <string>

#include "base/result.h"

namespace platform {

/// Every operation fails with "not connected" when no such store runs.
class SecretService {
 public:
  static std::atomic<SecretService*> in_force;

  constexpr SecretService() = default;
  virtual ~SecretService() = default;

  virtual base::Result<std::optional<std::string>> read(const std::string& name);
  virtual base::Result<> write(const std::string& name, const std::string& secret);
  /// Whether there was one.
  virtual base::Result<bool> remove(const std::string& name);
};

/// The store in force: the desktop's, unless a test stands in.
inline SecretService& secret_service() {
  return *SecretService::in_force;
}

}  // namespace platform
