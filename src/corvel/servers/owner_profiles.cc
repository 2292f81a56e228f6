/*
 * Turns the saved SSH profiles into rows for display, one for each entry, and passes on the error
 * if they can't be read.
 */
#include "corvel/servers/owner_profiles.h"

#include "corvel/servers/ssh_route.h"

namespace corvel {

base::Result<std::vector<OwnerProfileRow>> load_owner_profiles(const std::string& config_dir) {
  profile::Catalogue catalogue = TRY(read_management_profiles(config_dir));
  std::vector<OwnerProfileRow> rows;
  for (const profile::Entry& entry : catalogue.entries) {
    std::string destination = format_ssh_destination(entry.route);
    OwnerProfileRow& row = rows.emplace_back();
    row.id = entry.route.id;
    // With the alias "work" the label is "work · " and the destination, otherwise the destination
    // alone.
    row.label = entry.alias ? *entry.alias + " · " + destination : std::move(destination);
    row.instance = entry.route.instance;
    if (entry.pair) row.paired_fingerprint = entry.pair->fingerprint;
  }
  return rows;
}

}  // namespace corvel
