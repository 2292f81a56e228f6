/*
 * Turns the text of an answer into a Receipt, or into nothing. The field table refuses unknown
 * keys while parsing; read_receipt then checks the version, the operation and that the answer
 * takes one side.
 */
#include "corvel/provision/receipt.h"

#include <algorithm>

#include "base/json/record.h"

namespace corvel {

static const json::Record& describe(json::For<Receipt>) {
  static constexpr json::Field fields[] = {
      json::required<&Receipt::version>("version"),
      json::required<&Receipt::op>("op"),
      json::optional<&Receipt::result>("result"),
      json::optional<&Receipt::error>("error"),
  };
  static constexpr json::Record record{"struct Receipt", json::Unknown::Refused, fields};
  return record;
}

static bool is_printable(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
}

std::optional<Receipt> read_receipt(std::string_view answer, std::string_view op) {
  auto receipt = json::from_text<Receipt>(answer);
  if (!receipt || receipt->version != 1 || receipt->op != op) return std::nullopt;
  const bool has_result = !receipt->result.is_null();
  // Equal means both or neither: a result of true beside an error gives true == true. A result of
  // null counts as none, false as one.
  if (has_result == receipt->error.has_value()) return std::nullopt;
  if (receipt->error && !is_printable(*receipt->error)) return std::nullopt;
  return *std::move(receipt);
}

}  // namespace corvel
