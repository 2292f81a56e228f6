// The form of a state file: a value with a format version and a write counter.
//
//   {"version":1,"revision":7,"value":...}
//
// Every type that json::Record can describe may be the value.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/record.h"
#include "base/result.h"

namespace corvel {

template <class T>
struct VersionedDoc {
  uint32_t version = 1;
  /// 1 for the first write of a file, one more for each that follows.
  uint64_t revision = 0;
  T value{};
  friend bool operator==(const VersionedDoc&, const VersionedDoc&) = default;
};

template <class T>
const json::Record& describe(json::For<VersionedDoc<T>>) {
  using Doc = VersionedDoc<T>;
  static constexpr json::Field fields[] = {
      json::required<&Doc::version>("version"),
      json::required<&Doc::revision>("revision"),
      json::required<&Doc::value>("value"),
  };
  static constexpr json::Record record{"struct Record", json::Unknown::Refused, fields};
  return record;
}

/// "Неверный формат или версия записи Corvel": all that is told of a bad state file.
base::Error invalid_record();

template <class T>
base::Result<VersionedDoc<T>> parse_doc(std::string_view text) {
  auto doc = json::from_text<VersionedDoc<T>>(text);
  if (!doc || doc->version != 1 || doc->revision == 0) return std::unexpected(invalid_record());
  return doc;
}

/// The version that a record's text names, where it is a number other than 1: another
/// edition of the client wrote it.
std::optional<json::Value> other_version(std::string_view text);

/// Moves a file that nobody can read to PATH.damaged, so that a new one can take its
/// place. False for one of another version: it stays.
base::Result<bool> set_aside_damaged(const std::string& path);

}  // namespace corvel
