// Who may still use a server. The worker of each connection holds a guard that is
// registered under its server's key. When the user forgets the server, its guards
// are revoked: the connections end, and no file is read through them any more.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "headless/mux/connection.h"
#include "headless/records/source_kind.h"

namespace corvel {

enum class FileAccess { Refused, Allowed };

/// Shared by a worker and whoever may revoke it; any thread may use it. Doesn't keep
/// its connection alive.
class AccessGuard {
 public:
  using Connection = headless::MuxConnection;

  /// False when the guard was revoked before: the connection is then shut down.
  bool attach_connection(const std::shared_ptr<Connection>& connection, FileAccess files);
  void close_connection();

  /// Calls the hook, then ends the connection. It can't be taken back.
  void revoke();
  bool is_revoked() const { return revoked_; }

  /// Ends what goes on before there is a connection. Called without a lock, and at
  /// once when the guard is revoked already.
  void set_revoke_hook(std::function<void()> hook);
  void clear_revoke_hook() { set_revoke_hook({}); }

  /// Whether files may be read through exactly this connection.
  bool allows_files(const Connection& connection) const;

 private:
  std::atomic<bool> revoked_ = false;
  mutable std::mutex lock_;
  // Under the lock.
  std::weak_ptr<Connection> connection_;
  FileAccess files_ = FileAccess::Refused;
  std::function<void()> hook_;
};

/// The key that guards of connections to this source are registered under. A place
/// of a fleet has that of the server which leads to it.
std::string access_key(const headless::SourceKind& source);

void register_access_guard(const std::shared_ptr<AccessGuard>& guard, std::string key);
/// Revokes every guard registered under this key.
void revoke_access(std::string_view key);

/// Asked before every request for a file. Where the connection is alive but may
/// not, users read "На сервере не разрешено чтение файлов.".
bool connection_has_access(const headless::MuxConnection& connection);

}  // namespace corvel
