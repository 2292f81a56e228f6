// Who may come in: devices that have a key, and invitations that nobody has used yet. Keys are kept
// in a file, as digests: it can't open the door to anybody who reads it.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"
#include "base/json/record.h"
#include "peers/gateway/gateway.h"

namespace gateway {

class GuestBook {
 public:
  static constexpr std::chrono::seconds invitation_time{600};

  static base::Result<GuestBook> open(std::string path);

  /// A token for one device.
  base::Result<std::string> invite(Invitation kind, base::Instant now);
  /// None where the token is unknown, used or too old.
  std::optional<Invitation> find_invitation(const std::string& token, base::Instant now) const;
  void spend_invitation(const std::string& token) { invitations_.erase(token); }

  /// A new key for the device, in place of the one that it had.
  base::Result<std::string> issue_key(const AskedDevice& device);
  /// The id of the device that has this key.
  std::optional<std::string> find_device(std::string_view key) const;
  /// False where there is none with this id.
  base::Result<bool> remove(std::string_view device_id);

  struct Guest {
    AskedDevice device;
    std::string key_digest;
  };

 private:
  explicit GuestBook(std::string path) : path_(std::move(path)) {}
  base::Result<> save() const;

  struct Invited {
    Invitation kind;
    base::Instant end;
  };

  std::string path_;
  std::vector<Guest> guests_;
  std::map<std::string, Invited> invitations_;
};

const json::Record& describe(json::For<GuestBook::Guest>);

}  // namespace gateway
