// Who may come in: devices that have a key, and whoever was invited. Both are kept in files, with
// digests of keys and tokens: these can't open the door to anybody who reads them. What was changed
// is on the disk when a call succeeds, and outlives a power cut.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "headless/records/owner_devices.h"
#include "peers/gateway/gateway.h"

namespace gateway {

/// For one device.
struct IssuedInvitation {
  Invitation kind = Invitation::Shared;
  /// In seconds since 1970.
  uint64_t end = 0;
  /// The only device that may use it; empty: any.
  std::string device_id;
  /// The one that the owner shows to everybody. The next such takes its place.
  bool is_public = false;
  bool is_spent = false;
  std::string token_digest;
};

struct Guest {
  /// Without `connected`, which only the house knows.
  headless::owner::DeviceInfo info;
  std::string key_digest;

  bool has_expired() const;
};

class GuestBook {
 public:
  static base::Result<GuestBook> open(std::string folder);

  /// Gives the token.
  base::Result<std::string> invite(IssuedInvitation invitation);
  /// Nobody else may come in any more: no device, and nobody with another invitation.
  base::Result<std::string> change_lock(IssuedInvitation invitation);
  /// Null where the token is unknown, used or too old.
  const IssuedInvitation* find_invitation(const std::string& token) const;
  /// Null where there is none; it may be used or too old.
  const IssuedInvitation* public_invitation() const;
  base::Result<> spend_invitation(const std::string& token);
  base::Result<> close_public_invitation();

  const std::vector<Guest>& guests() const { return guests_; }
  const Guest* find(std::string_view device_id) const;
  /// The device that has this key, unless its time is over.
  const Guest* find_by_key(std::string_view key) const;

  /// A new key for the device, in place of the one that it had.
  base::Result<std::string> issue_key(const AskedDevice& device, bool is_full, bool may_read);
  /// Keeps what was changed about a guest. What the owner has seen of it is then out of date.
  base::Result<> keep(Guest guest);
  /// The guest has come, from this address.
  base::Result<> note_visit(std::string_view device_id, const std::string& address);
  /// False where there is none with this id.
  base::Result<bool> remove(std::string_view device_id);

 private:
  explicit GuestBook(std::string folder) : folder_(std::move(folder)) {}
  /// In place of the one with its id, if there is one.
  base::Result<> put(Guest guest);
  // In place of those that there were. They stay where this fails.
  base::Result<> replace_guests(std::vector<Guest> guests);
  base::Result<> replace_invitations(std::vector<IssuedInvitation> invitations);

  std::string folder_;
  std::vector<Guest> guests_;
  std::vector<IssuedInvitation> invitations_;
};

const json::Record& describe(json::For<Guest>);
const json::Record& describe(json::For<IssuedInvitation>);
const json::Names& describe(json::For<Invitation>);

}  // namespace gateway
