/*
 * Formats parameters for the log, with ':' inside a group and ';' between groups.
 */
#include "parvex/params.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace parvex {

std::string Params::to_string() const {
  std::string text;
  for_each([&](Group group) {
    if (!text.empty()) text += ';';
    text += fmt::format("{}", fmt::join(group, ":"));
  });
  return "[" + text + "]";
}

}  // namespace parvex
