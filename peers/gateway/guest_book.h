// Who may come in: devices that have a key, and invitations that nobody has used yet. Keys are kept
// in a file, as digests: it can't open the door to anybody who reads it.
#pragma once
#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"
#include "base/json/record.h"
#include "headless/records/owner_devices.h"
#include "peers/gateway/gateway.h"

namespace gateway {

/// For one device.
struct IssuedInvitation {
  Invitation kind = Invitation::Shared;
  base::Instant end;
  /// The only device that may use it; empty: any.
  std::string device_id;
};

struct Guest {
  /// Without `connected`, which only the house knows.
  headless::owner::DeviceInfo info;
  std::string key_digest;

  bool has_expired() const;
};

class GuestBook {
 public:
  static base::Result<GuestBook> open(std::string path);

  /// Gives the token.
  base::Result<std::string> invite(IssuedInvitation invitation);
  /// Null where the token is unknown, used or too old.
  const IssuedInvitation* find_invitation(const std::string& token) const;
  void spend_invitation(const std::string& token) { invitations_.erase(token); }

  const std::vector<Guest>& guests() const { return guests_; }
  Guest* find(std::string_view device_id);
  /// The device that has this key, unless its time is over.
  Guest* find_by_key(std::string_view key);

  /// A new key for the device, in place of the one that it had.
  base::Result<std::string> issue_key(const AskedDevice& device, bool is_full, bool may_read);
  /// Keeps what was changed about a guest. What the owner has seen of it is then out of date.
  base::Result<> keep(Guest& guest);
  base::Result<> save() const;
  /// False where there is none with this id.
  base::Result<bool> remove(std::string_view device_id);
  /// Nobody may come in any more.
  base::Result<> clear();

 private:
  explicit GuestBook(std::string path) : path_(std::move(path)) {}

  std::string path_;
  std::vector<Guest> guests_;
  std::map<std::string, IssuedInvitation> invitations_;
};

const json::Record& describe(json::For<Guest>);

}  // namespace gateway
