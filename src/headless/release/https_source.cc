/*
 * Fetches the files of a release over HTTPS from one origin, small ones as whole strings and large
 * ones as a stream. Each request makes its own Cancel, which turns a stop request into a wake-up
 * for waits that also have a deadline. The origin is read once, in the constructor; if that yields
 * no server, the requests fail with NotFound.
 */
#include <fmt/format.h>

#include <array>
#include <chrono>

#include "headless/release/client_version.h"
#include "headless/release/source.h"
#include "platform/os/wait.h"
#include "platform/web/https_get.h"

namespace headless {

using namespace std::chrono_literals;
using base::Result;
using platform::HttpsReply;
using platform::Patience;

namespace {

// For a small file this covers the whole exchange, for a streamed one only the time until the
// reply is there.
constexpr auto head_limit = 30s;
constexpr auto body_limit = 3600s;

/// Calls requests off once nobody wants them any more.
class Cancel {
 public:
  // A factory, since creating the Wake can fail. The object is shared because a stream goes on
  // using it after open has returned.
  static Result<std::shared_ptr<const Cancel>> create(std::stop_token stop) {
    return std::make_shared<const Cancel>(TRY(platform::Wake::create()), std::move(stop));
  }
  Cancel(platform::Wake wake, std::stop_token stop)
      : wake_(std::move(wake)), on_stop_(std::move(stop), [this] { wake_.set(); }) {}

  // The result points to wake_, so it must not outlive this object. The deadline is fixed at the
  // moment of the call.
  Patience within(std::chrono::seconds limit) const {
    return {.deadline = base::Instant::clock::now() + limit, .cancel = &wake_};
  }

 private:
  // Must stay declared before on_stop_. If a stop was already requested, the callback runs during
  // construction and needs this member; on destruction the callback is unregistered first.
  const platform::Wake wake_;
  const std::stop_callback<std::function<void()>> on_stop_;
};

class HttpsReleaseSource final : public ReleaseSource {
 public:
  HttpsReleaseSource(std::string_view origin, std::optional<std::string> roots,
                     std::stop_token stop)
      : server_(platform::read_https_origin(origin)), stop_(std::move(stop)) {
    if (server_) server_->roots = std::move(roots);
  }

  Result<std::string> read_small(std::string_view path) const override {
    const auto cancel = TRY(Cancel::create(stop_));
    const Patience patience = cancel->within(head_limit);
    HttpsReply reply = TRY(get(path, patience));
    std::string bytes;
    std::array<char, 8192> buffer;
    while (size_t count = TRY(reply.read(buffer, patience))) {
      bytes.append(buffer.data(), count);
      // Checked after each piece, so at most one buffer beyond the limit is ever held.
      if (bytes.size() > largest_small_file)
        return base::fail(base::ErrorKind::TooLarge, "the release file is too long");
    }
    return bytes;
  }

  Result<ReleaseFile> open(std::string_view path) const override {
    auto cancel = TRY(Cancel::create(stop_));
    auto reply = std::make_shared<HttpsReply>(TRY(get(path, cancel->within(head_limit))));
    // One deadline for the whole body, counted from here and not renewed by each read.
    const Patience patience = cancel->within(body_limit);
    // The closure holds `cancel` along with `patience`, which points into it, and keeps the reply
    // alive between reads.
    return ReleaseFile{reply->length(),
                       [reply, cancel, patience](std::span<char> buffer) -> Result<size_t> {
                         Result<size_t> count = reply->read(buffer, patience);
                         // Who reads compares the length.
                         if (!count && count.error().kind == base::ErrorKind::UnexpectedEnd)
                           return 0;
                         return count;
                       }};
  }

 private:
  Result<HttpsReply> get(std::string_view path, const Patience& patience) const {
    if (!server_) return base::fail(base::ErrorKind::NotFound, "there is no release host");
    return platform::https_get(*server_, path, fmt::format("ondrel/{}", client_version), patience);
  }

  std::optional<platform::HttpsServer> server_;
  const std::stop_token stop_;
};

}  // namespace

std::unique_ptr<ReleaseSource> https_release_source(std::string origin,
                                                    std::optional<std::string> roots,
                                                    std::stop_token stop) {
  return std::make_unique<HttpsReleaseSource>(origin, std::move(roots), std::move(stop));
}

}  // namespace headless
