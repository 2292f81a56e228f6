// What an application is given besides its platform. The defaults hold nothing.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "vantor/platform/executor.h"

namespace vantor {

/// Pictures and other files that the program carries.
class AssetSource {
 public:
  virtual ~AssetSource() = default;
  // Two kinds of failure are kept apart: an empty optional says that there is no such file, an
  // error that loading went wrong. `SvgRenderer` turns the former into a NotFound error of its
  // own.
  virtual base::Result<std::optional<std::vector<uint8_t>>> load(std::string_view path) {
    (void)path;
    return std::nullopt;
  }
  virtual base::Result<std::vector<std::string>> list(std::string_view path) {
    (void)path;
    return {};
  }
};

struct HttpRequest {
  std::string method = "GET";
  std::string url;
  std::vector<std::pair<std::string, std::string>> headers;
  std::vector<uint8_t> body;
};

struct HttpResponse {
  // Stays 0 until a client fills it in, which is no valid HTTP status.
  int status = 0;
  std::vector<std::pair<std::string, std::string>> headers;
  std::vector<uint8_t> body;
};

class HttpClient {
 public:
  virtual ~HttpClient() = default;
  virtual std::string_view type_name() const = 0;
  // A client that doesn't override this or `proxy` reports that it has none.
  virtual std::optional<std::string> user_agent() const { return std::nullopt; }
  virtual std::optional<std::string> proxy() const { return std::nullopt; }
  virtual TaskHandle<base::Result<HttpResponse>> send(HttpRequest request) = 0;
};

// Stands in where no real client is given. Callers need no null check, as a request fails like any
// other.
class NullHttpClient final : public HttpClient {
 public:
  std::string_view type_name() const override { return "vantor::app::NullHttpClient"; }
  TaskHandle<base::Result<HttpResponse>> send(HttpRequest) override {
    // The task is finished from the start, so whoever waits for it gets the error at once.
    return TaskHandle<base::Result<HttpResponse>>::ready(
        base::fail(base::ErrorKind::Other, "No HttpClient available"));
  }
};

}  // namespace vantor
