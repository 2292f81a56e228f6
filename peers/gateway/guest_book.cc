/*
 * Keeps guests and invitations in memory and mirrors each list in its own JSON file. A change is
 * made on a copy, the copy is written, and only then does it replace the list in memory, so a
 * failed write leaves memory as it was. Keys and tokens leave in plain form only as results of the
 * calls that make them; lookups hash what they are given and compare digests. The find calls
 * return pointers into the lists, which the next change can leave dangling.
 */
#include "peers/gateway/guest_book.h"

#include <algorithm>

#include "base/sha256.h"
#include "peers/gateway/house.h"
#include "peers/gateway/kept_file.h"
#include "platform/os/atomic_write.h"
#include "platform/os/disk.h"
#include "platform/os/random.h"

namespace gateway {

using base::Result;

namespace {

constexpr size_t key_bytes = 32;
// The leading slash matters: the name is appended to the folder as it stands.
constexpr char devices_file[] = "/devices.json";
constexpr char invitations_file[] = "/invitations.json";

const std::string& id_of(const Guest& guest) {
  return guest.info.device.id;
}

bool is_public(const IssuedInvitation& invitation) {
  return invitation.is_public;
}

// The end itself is already too late: with an end of 100, an invitation counts at 99 and no longer
// at 100.
bool has_ended(const IssuedInvitation& invitation) {
  return invitation.end <= unix_seconds();
}

/// Only its digest is kept.
Result<std::string> new_token(IssuedInvitation& invitation) {
  std::string token = TRY(platform::random_hex(key_bytes));
  invitation.token_digest = base::sha256_hex(token);
  return token;
}

Result<> write_list(const std::string& folder, const char* file, const auto& list) {
  TRY(platform::write_atomic(folder + file, json::to_text(list)));
  // Until the folder is on the disk, too, a power cut can bring the old file back. Where that fails
  // the new one is in force all the same, and nobody may hear that nothing has changed.
  if (auto opened = platform::disk().open(folder, platform::Open::ReadLinked))
    (void)platform::disk().sync(*opened);
  return {};
}

}  // namespace

// A guest without an expiry time never expires.
bool Guest::has_expired() const {
  return info.expires && *info.expires <= unix_seconds();
}

// A missing file gives an empty list in both cases. An unreadable one stops the start only for
// devices; invitations are begun anew, since the owner can issue others.
Result<GuestBook> GuestBook::open(std::string folder) {
  GuestBook book(std::move(folder));
  auto guests = read_kept<std::vector<Guest>>(book.folder_ + devices_file);
  if (!guests) {
    return base::refuse(guests.error().text +
                        "; it has the keys of all devices: repair it, or delete it and invite them "
                        "again");
  }
  book.guests_ = *std::move(guests);
  book.invitations_ =
      read_or_begin_anew<std::vector<IssuedInvitation>>(book.folder_ + invitations_file);
  return book;
}

Result<std::string> GuestBook::invite(IssuedInvitation invitation) {
  std::string token = TRY(new_token(invitation));
  auto invitations = invitations_;
  // Only the copy loses the old public invitation, so that one stays in force if the write fails.
  if (invitation.is_public) std::erase_if(invitations, is_public);
  invitations.push_back(std::move(invitation));
  TRY(replace_invitations(std::move(invitations)));
  return token;
}

// Writes the invitations itself instead of calling replace_invitations, because the old ones must
// stay in memory until the guests are gone.
Result<std::string> GuestBook::change_lock(IssuedInvitation invitation) {
  std::string token = TRY(new_token(invitation));
  std::vector<IssuedInvitation> only = {std::move(invitation)};
  // The devices decide, so they come last. A power cut in between, or a disk that doesn't even take
  // the old invitations back, costs these and no keys.
  TRY(write_list(folder_, invitations_file, only));
  // On failure the guests are unchanged and invitations_ still has the old list, which goes back
  // to the file.
  if (auto cleared = replace_guests({}); !cleared) {
    (void)write_list(folder_, invitations_file, invitations_);
    return std::unexpected(std::move(cleared).error());
  }
  invitations_ = std::move(only);
  return token;
}

// Doesn't look at device_id, since it isn't told who asks.
const IssuedInvitation* GuestBook::find_invitation(const std::string& token) const {
  auto found =
      std::ranges::find(invitations_, base::sha256_hex(token), &IssuedInvitation::token_digest);
  bool is_good = found != invitations_.end() && !found->is_spent && !has_ended(*found);
  return is_good ? &*found : nullptr;
}

const IssuedInvitation* GuestBook::public_invitation() const {
  auto found = std::ranges::find_if(invitations_, is_public);
  return found == invitations_.end() ? nullptr : &*found;
}

// A token that matches nothing is no error, which lets House::decide refuse a visitor whose
// invitation is gone. A spent invitation stays in the list until it ends or is replaced.
Result<> GuestBook::spend_invitation(const std::string& token) {
  const std::string digest = base::sha256_hex(token);
  auto invitations = invitations_;
  for (IssuedInvitation& invitation : invitations)
    invitation.is_spent |= invitation.token_digest == digest;
  return replace_invitations(std::move(invitations));
}

Result<> GuestBook::close_public_invitation() {
  auto others = invitations_;
  std::erase_if(others, is_public);
  return replace_invitations(std::move(others));
}

// Each change also sweeps out what has ended: at 100, of invitations that end at 90, 100 and 110
// only the last is written.
Result<> GuestBook::replace_invitations(std::vector<IssuedInvitation> invitations) {
  std::erase_if(invitations, has_ended);
  TRY(write_list(folder_, invitations_file, invitations));
  invitations_ = std::move(invitations);
  return {};
}

// Finds expired guests too, unlike find_by_key.
const Guest* GuestBook::find(std::string_view device_id) const {
  auto found = std::ranges::find(guests_, device_id, id_of);
  return found == guests_.end() ? nullptr : &*found;
}

const Guest* GuestBook::find_by_key(std::string_view key) const {
  auto found = std::ranges::find(guests_, base::sha256_hex(key), &Guest::key_digest);
  return found == guests_.end() || found->has_expired() ? nullptr : &*found;
}

// Starts from an empty Guest, so nothing of an earlier record with this id carries over, and the
// old key stops working as its digest is replaced. The key is returned only once its digest is
// written.
Result<std::string> GuestBook::issue_key(const AskedDevice& device, bool is_full, bool may_read) {
  std::string key = TRY(platform::random_hex(key_bytes));
  Guest guest;
  guest.key_digest = base::sha256_hex(key);
  guest.info.platform = device.platform;
  guest.info.device = {.id = device.id,
                       .name = device.name,
                       .corvel = true,
                       .rights = is_full ? "full" : "view",
                       .files = may_read ? "read" : "none"};
  TRY(keep(std::move(guest)));
  return key;
}

// The fresh guard marks the record as changed. note_visit calls put directly, so a mere visit
// leaves the guard alone.
Result<> GuestBook::keep(Guest guest) {
  guest.info.device.guard = TRY(platform::random_hex(8));
  return put(std::move(guest));
}

Result<> GuestBook::note_visit(std::string_view device_id, const std::string& address) {
  const Guest* known = find(device_id);
  // An unknown device is no error, and nothing is written.
  if (!known) return {};
  Guest guest = *known;
  headless::owner::DeviceInfo& info = guest.info;
  info.last = unix_seconds();
  // Zero stands for no visit yet. A first visit at 1000 sets both times to 1000; one at 1500 then
  // moves only last.
  if (info.first == 0) info.first = info.last;
  ++info.count;
  info.address = address;
  return put(std::move(guest));
}

Result<> GuestBook::put(Guest guest) {
  auto guests = guests_;
  auto found = std::ranges::find(guests, id_of(guest), id_of);
  // Adding an element can move the vector's memory, so the iterator that emplace returns takes the
  // place of the old one.
  if (found == guests.end()) found = guests.emplace(found);
  *found = std::move(guest);
  return replace_guests(std::move(guests));
}

// Where nothing matches, it returns before any write.
Result<bool> GuestBook::remove(std::string_view device_id) {
  auto others = guests_;
  if (std::erase_if(others, [&](const Guest& guest) { return id_of(guest) == device_id; }) == 0)
    return false;
  TRY(replace_guests(std::move(others)));
  return true;
}

Result<> GuestBook::replace_guests(std::vector<Guest> guests) {
  TRY(write_list(folder_, devices_file, guests));
  guests_ = std::move(guests);
  return {};
}

// Unknown members are refused by default; read_kept asks for them to be ignored when it reads the
// file.
const json::Record& describe(json::For<Guest>) {
  static constexpr json::Field fields[] = {
      json::required<&Guest::info>("info"),
      json::required<&Guest::key_digest>("key_digest"),
  };
  static constexpr json::Record record{"struct Guest", json::Unknown::Refused, fields};
  return record;
}

// The names in quotes are those in the file, and some differ from the fields, such as "public" for
// is_public. Changing one would make existing files unreadable.
const json::Record& describe(json::For<IssuedInvitation>) {
  static constexpr json::Field fields[] = {
      json::required<&IssuedInvitation::kind>("kind"),
      json::required<&IssuedInvitation::end>("end"),
      json::required<&IssuedInvitation::device_id>("device_id"),
      json::required<&IssuedInvitation::is_public>("public"),
      json::required<&IssuedInvitation::is_spent>("spent"),
      json::required<&IssuedInvitation::token_digest>("token_digest"),
  };
  static constexpr json::Record record{"struct IssuedInvitation", json::Unknown::Refused, fields};
  return record;
}

const json::Names& describe(json::For<Invitation>) {
  static constexpr std::string_view names[] = {"shared", "owner"};
  static constexpr json::Names table{names};
  return table;
}

}  // namespace gateway
