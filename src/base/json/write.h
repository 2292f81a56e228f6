// A value tree to JSON text, members in their order.
#pragma once
#include <string>

#include "base/json/value.h"

namespace json {

/// No white space at all.
std::string write(const Value& value);
/// Two spaces a level, one element a line, no final line feed.
std::string write_indented(const Value& value);

}  // namespace json
