// What our programs on a server answer: a result, or a refusal.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/value.h"

namespace corvel {

struct Receipt {
  uint32_t version = 0;
  std::string op;
  /// Either of these two.
  json::Value result;
  /// Printable ASCII.
  std::optional<std::string> error;
};

/// None where the answer isn't one to this operation, or says neither yes nor no.
std::optional<Receipt> read_receipt(std::string_view answer, std::string_view op);

}  // namespace corvel
