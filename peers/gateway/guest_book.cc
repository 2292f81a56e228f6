#include "peers/gateway/guest_book.h"

#include <algorithm>

#include "base/sha256.h"
#include "peers/gateway/house.h"
#include "platform/os/atomic_write.h"
#include "platform/os/disk.h"
#include "platform/os/random.h"

namespace gateway {

using base::Result;

namespace {

constexpr size_t key_bytes = 32;

const std::string& id_of(const Guest& guest) {
  return guest.info.device.id;
}

}  // namespace

bool Guest::has_expired() const {
  return info.expires && *info.expires <= unix_seconds();
}

Result<GuestBook> GuestBook::open(std::string path) {
  GuestBook book(std::move(path));
  auto text = platform::read_file(book.path_);
  if (text) {
    book.guests_ = TRY(json::from_text<std::vector<Guest>>(*text));
  } else if (text.error().kind != base::ErrorKind::NotFound) {
    return std::unexpected(std::move(text).error());
  }
  return book;
}

Result<> GuestBook::save() const {
  return platform::write_atomic(path_, json::to_text(guests_));
}

Result<std::string> GuestBook::invite(IssuedInvitation invitation) {
  std::string token = TRY(platform::random_hex(key_bytes));
  invitations_.insert_or_assign(token, std::move(invitation));
  return token;
}

const IssuedInvitation* GuestBook::find_invitation(const std::string& token) const {
  auto found = invitations_.find(token);
  bool is_good = found != invitations_.end() && base::Instant::clock::now() < found->second.end;
  return is_good ? &found->second : nullptr;
}

Guest* GuestBook::find(std::string_view device_id) {
  auto found = std::ranges::find(guests_, device_id, id_of);
  return found == guests_.end() ? nullptr : &*found;
}

Guest* GuestBook::find_by_key(std::string_view key) {
  auto found = std::ranges::find(guests_, base::sha256_hex(key), &Guest::key_digest);
  return found == guests_.end() || found->has_expired() ? nullptr : &*found;
}

Result<std::string> GuestBook::issue_key(const AskedDevice& device, bool is_full, bool may_read) {
  std::string key = TRY(platform::random_hex(key_bytes));
  std::erase_if(guests_, [&](const Guest& guest) { return id_of(guest) == device.id; });
  Guest& guest = guests_.emplace_back();
  guest.key_digest = base::sha256_hex(key);
  guest.info.platform = device.platform;
  guest.info.device = {.id = device.id,
                       .name = device.name,
                       .corvel = true,
                       .rights = is_full ? "full" : "view",
                       .files = may_read ? "read" : "none"};
  TRY(keep(guest));
  return key;
}

Result<> GuestBook::keep(Guest& guest) {
  guest.info.device.guard = TRY(platform::random_hex(8));
  return save();
}

Result<bool> GuestBook::remove(std::string_view device_id) {
  if (std::erase_if(guests_, [&](const Guest& guest) { return id_of(guest) == device_id; }) == 0)
    return false;
  TRY(save());
  return true;
}

Result<> GuestBook::clear() {
  guests_.clear();
  invitations_.clear();
  return save();
}

const json::Record& describe(json::For<Guest>) {
  static constexpr json::Field fields[] = {
      json::required<&Guest::info>("info"),
      json::required<&Guest::key_digest>("key_digest"),
  };
  static constexpr json::Record record{"struct Guest", json::Unknown::Refused, fields};
  return record;
}

}  // namespace gateway
