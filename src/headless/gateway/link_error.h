// Why there is no link to a gateway.
#pragma once
#include <expected>
#include <string>

namespace headless {

struct GatewayLinkError {
  /// What the user reads.
  std::string text;
  /// The same may succeed later.
  bool retryable = false;
  friend bool operator==(const GatewayLinkError&, const GatewayLinkError&) = default;
};

template <class T = void>
using LinkResult = std::expected<T, GatewayLinkError>;

}  // namespace headless
