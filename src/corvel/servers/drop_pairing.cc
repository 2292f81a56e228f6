/*
 * Turns a paired SSH profile back into an unpaired one. A single lock covers the change of the
 * entry, the end of its connections and the removal of its key file, which comes last.
 */
#include "corvel/servers/drop_pairing.h"

#include "corvel/servers/access_guard.h"
#include "corvel/servers/remembered_terminal.h"
#include "corvel/servers/source.h"
#include "corvel/servers/ssh_profiles.h"

namespace corvel {

base::Result<profile::Entry> drop_pairing(const std::string& config_dir,
                                          const profile::Entry& entry) {
  // The server has already done its part: this one isn't given up lightly.
  const ServerListLock lock = TRY(lock_server_list(config_dir, std::chrono::seconds(10)));
  profile::Entry unpaired = entry;
  unpaired.pair.reset();
  // Fails if the saved entry is no longer equal to `entry`, and then nothing has been revoked or
  // removed yet.
  TRY(replace_management_entry(lock, entry, unpaired));
  const headless::FarSsh source{entry.route.id};
  revoke_access(access_key(source));
  forget_terminals_of_source(config_dir, source);
  if (entry.pair) TRY(remove_pair_key_file(lock, entry.pair->id));
  return unpaired;
}

}  // namespace corvel
