// What all clients of a gateway share, what the gateway knows of each, and what its owner has set.
#pragma once
#include <atomic>
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "headless/records/owner_state.h"
#include "peers/gateway/gateway.h"
#include "peers/gateway/guest_book.h"
#include "platform/os/wait.h"
#include "platform/web/certificate.h"

namespace gateway {

/// In seconds since 1970.
uint64_t unix_seconds();

/// A client that is connected. Its own thread serves it; others change what is below under the
/// house's lock, and then set `news`.
struct Visitor {
  explicit Visitor(platform::Wake news) : news(std::move(news)) {}

  platform::Wake news;
  bool must_go = false;
  /// Where it comes from. Only its own thread reads it.
  std::string address;
  /// The device that it is, once it has shown a key. Until then it is a stranger,
  /// unless it asks to be let in.
  std::string device_id;
  /// Names it on the image channel.
  std::string image_grant;

  struct Request {
    AskedDevice device;
    std::string invitation;
    /// The owner's answer has to name it. Empty where an order ("allow") is the answer.
    std::string nonce;
    uint64_t number = 0;
    /// It was let in, but its key couldn't be written: the owner can try again.
    bool has_spent_invitation = false;
  };
  /// While it waits to be let in.
  std::optional<Request> asks;

  struct Verdict {
    /// The device's key; empty: it was refused.
    std::string key;
  };
  std::optional<Verdict> verdict;
};

struct House {
  House(Options options, platform::TlsIdentity identity, GuestBook guests,
        headless::owner::ServerPrefs prefs)
      : options(std::move(options)),
        identity(std::move(identity)),
        guests(std::move(guests)),
        prefs(std::move(prefs)) {}

  const Options options;
  const platform::TlsIdentity identity;
  /// Whoever has found no brain starts one under this lock, unless somebody else has tried since.
  std::mutex starting_mux;
  std::atomic<unsigned> mux_starts = 0;
  /// By anybody, or what the owner has last changed: an update would cut off the device that was
  /// invited and waits. At first the gateway's start.
  std::atomic<base::Instant> last_input = base::Instant::clock::now();

  std::mutex lock;
  /// Somebody has come, asked or gone.
  std::condition_variable changed;

  // Under the lock.

  GuestBook guests;
  /// Who came first stands first.
  std::list<std::shared_ptr<Visitor>> visitors;
  /// Kept in a file, as the devices are.
  headless::owner::ServerPrefs prefs;
  /// Grows with each change that somebody makes here.
  uint64_t revision = 1;
  uint64_t last_request = 0;

  /// Anybody on this machine can come, so the stranger who has been here for longest makes way
  /// where there are too many. Those who wait for the owner's answer stay.
  void add_visitor(std::shared_ptr<Visitor> visitor);
  /// Gives a visitor that asks its key, or refuses it.
  base::Result<> decide(Visitor& visitor, bool is_allowed, bool is_full, bool may_read);
  /// Ends the connections of a device. Where it still has a key it may come back.
  void cut_off(std::string_view device_id);
  static void send_away(Visitor& visitor) {
    visitor.must_go = true;
    visitor.news.set();
  }
};

}  // namespace gateway
