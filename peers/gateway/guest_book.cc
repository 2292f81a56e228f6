#include "peers/gateway/guest_book.h"

#include <algorithm>

#include "base/sha256.h"
#include "platform/os/atomic_write.h"
#include "platform/os/disk.h"
#include "platform/os/random.h"

namespace gateway {

using base::Result;

namespace {

constexpr size_t key_bytes = 32;

}  // namespace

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

Result<std::string> GuestBook::invite(Invitation kind, base::Instant now) {
  std::string token = TRY(platform::random_hex(key_bytes));
  invitations_.insert_or_assign(token, Invited{kind, now + invitation_time});
  return token;
}

std::optional<Invitation> GuestBook::find_invitation(const std::string& token,
                                                     base::Instant now) const {
  auto found = invitations_.find(token);
  if (found == invitations_.end() || now >= found->second.end) return std::nullopt;
  return found->second.kind;
}

Result<std::string> GuestBook::issue_key(const AskedDevice& device) {
  std::string key = TRY(platform::random_hex(key_bytes));
  std::erase_if(guests_, [&](const Guest& guest) { return guest.device.id == device.id; });
  guests_.push_back({device, base::sha256_hex(key)});
  TRY(save());
  return key;
}

std::optional<std::string> GuestBook::find_device(std::string_view key) const {
  auto found = std::ranges::find(guests_, base::sha256_hex(key), &Guest::key_digest);
  return found == guests_.end() ? std::nullopt : std::optional(found->device.id);
}

Result<bool> GuestBook::remove(std::string_view device_id) {
  if (std::erase_if(guests_, [&](const Guest& guest) { return guest.device.id == device_id; }) == 0)
    return false;
  TRY(save());
  return true;
}

const json::Record& describe(json::For<GuestBook::Guest>) {
  static constexpr json::Field fields[] = {
      json::required<&GuestBook::Guest::device>("device"),
      json::required<&GuestBook::Guest::key_digest>("key_digest"),
  };
  static constexpr json::Record record{"struct Guest", json::Unknown::Refused, fields};
  return record;
}

}  // namespace gateway
