/*
 * Turns the session settings into indented JSON and gives the tables for reading and writing them.
 * Both fields are required and unknown ones are refused.
 */
#include "headless/records/session_settings.h"

namespace headless {

std::string SessionSettings::serialize() const {
  return json::write_indented(json::to_value(*this));
}

// The names follow the order of the enumerators, LastPanel and then LocalList.
const json::Names& describe(json::For<StartupChoice>) {
  static constexpr std::string_view names[] = {"last_panel", "local_list"};
  static constexpr json::Names table{names};
  return table;
}

const json::Record& describe(json::For<SessionSettings>) {
  static constexpr json::Field fields[] = {
      json::required<&SessionSettings::startup>("startup"),
      json::required<&SessionSettings::favorites>("favorites"),
  };
  static constexpr json::Record record{"struct Settings", json::Unknown::Refused, fields};
  return record;
}

}  // namespace headless
