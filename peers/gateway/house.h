// What all clients of a gateway share, and what the gateway knows of each.
#pragma once
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "peers/gateway/gateway.h"
#include "peers/gateway/guest_book.h"
#include "platform/os/wait.h"
#include "platform/web/certificate.h"

namespace gateway {

/// A client that is connected. Its own thread serves it; others change what is below under the
/// house's lock, and then set `news`.
struct Visitor {
  explicit Visitor(platform::Wake news) : news(std::move(news)) {}

  platform::Wake news;
  bool must_go = false;
  /// The device that it is, once it has shown a key.
  std::string device_id;
  /// Names it on the image channel.
  std::string image_grant;
  // While it waits to be let in.
  std::optional<AskedDevice> asks;
  std::optional<Answer> answer;
};

struct House {
  House(Options options, platform::TlsIdentity identity, GuestBook guests)
      : options(std::move(options)), identity(std::move(identity)), guests(std::move(guests)) {}

  const Options options;
  const platform::TlsIdentity identity;

  std::mutex lock;
  /// Somebody has come, asked or gone.
  std::condition_variable changed;
  // Under the lock.
  GuestBook guests;
  std::list<std::shared_ptr<Visitor>> visitors;
};

}  // namespace gateway
