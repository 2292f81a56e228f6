// A gateway server from its invitation to the day it is forgotten.
//
//   PairedServer paired = TRY(begin_pairing(config_dir, invitation));
//   ... the gateway lets the client in and issues a key ...
//   TRY(confirm_issued_key(config_dir, paired.server, key));    // now it is in the list
//   FolderWatcher watcher = TRY(watch_server_list(config_dir, paired.server, guard));
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "corvel/profile/folder_watcher.h"
#include "corvel/servers/access_guard.h"
#include "corvel/servers/server_list_file.h"
#include "headless/records/invitation.h"

namespace corvel {

struct PairedServer {
  Server server;
  /// What the gateway knows this client by: its key, or at first the invitation's token.
  std::string secret;
  /// It has an address of this machine, and was paired by the private helper.
  bool is_local = false;
};

/// A server of the list, with its key. Needs no lock.
base::Result<PairedServer> read_paired_server(const std::string& config_dir,
                                              std::string_view server_id);

/// Gives the server an id. It isn't in the list yet.
base::Result<PairedServer> begin_pairing(const std::string& config_dir,
                                         const headless::PairingInvitation& invitation);
/// Keeps the key that the gateway has issued. Waits up to 10 s for others who write.
base::Result<> confirm_issued_key(const std::string& config_dir, const Server& server,
                                  std::string_view key);

/// Revokes the guard once the list has no longer exactly this server. For one that was confirmed.
base::Result<FolderWatcher> watch_server_list(const std::string& config_dir, const Server& server,
                                              std::shared_ptr<AccessGuard> guard);

/// Removes its key, its name, its paused tabs and its remembered terminals, too, and ends its
/// connections.
base::Result<> forget_server_record(const std::string& config_dir, std::string_view server_id);

}  // namespace corvel
