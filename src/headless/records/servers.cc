/*
 * Ties the JSON names of the server list and the key files to the members of their structs. Each
 * function hands out a constant table that the JSON code uses for both reading and writing. A key
 * file is read in two steps: its "state" picks the alternative of the variant, and that
 * alternative's own table covers the other fields, with the server nested in it. Every field is
 * required and unknown ones are refused.
 */
#include "headless/records/servers.h"

namespace headless {

using enum json::Unknown;

const json::Record& describe(json::For<Server>) {
  static constexpr json::Field fields[] = {
      json::required<&Server::id>("id"),
      json::required<&Server::dial>("dial"),
      json::required<&Server::fingerprint>("fingerprint"),
  };
  static constexpr json::Record record{"struct Server", Refused, fields};
  return record;
}

// The version must be in the text; the struct's default of 1 does not stand in for a missing one.
// "struct Catalog" is the name that error messages use.
const json::Record& describe(json::For<ServerList>) {
  static constexpr json::Field fields[] = {
      json::required<&ServerList::version>("version"),
      json::required<&ServerList::servers>("servers"),
  };
  static constexpr json::Record record{"struct Catalog", Refused, fields};
  return record;
}

const json::Record& describe(json::For<PendingKey>) {
  static constexpr json::Field fields[] = {
      json::required<&PendingKey::server>("server"),
      json::required<&PendingKey::check>("check"),
  };
  static constexpr json::Record record{"struct variant Record::Pending", Refused, fields};
  return record;
}

const json::Record& describe(json::For<IssuedKey>) {
  static constexpr json::Field fields[] = {
      json::required<&IssuedKey::server>("server"),
      json::required<&IssuedKey::token>("token"),
  };
  static constexpr json::Record record{"struct variant Record::Issued", Refused, fields};
  return record;
}

const json::Record& describe(json::For<LocalPendingKey>) {
  static constexpr json::Field fields[] = {
      json::required<&LocalPendingKey::server>("server"),
      json::required<&LocalPendingKey::check>("check"),
  };
  static constexpr json::Record record{"struct variant Record::LocalPending", Refused, fields};
  return record;
}

// The JSON name "protected" is a keyword in C++, so the member has to be called otherwise.
const json::Record& describe(json::For<LocalProtectedKey>) {
  static constexpr json::Field fields[] = {
      json::required<&LocalProtectedKey::server>("server"),
      json::required<&LocalProtectedKey::protected_key>("protected"),
  };
  static constexpr json::Record record{"struct variant Record::LocalDpapi", Refused, fields};
  return record;
}

// Names and alternatives are matched by position, so this list must keep the order of KeyRecord.
// Swapping "pending" and "local_pending" would go unnoticed when reading, as both hold the same
// fields.
const json::Choices& describe(json::For<KeyRecord>) {
  static constexpr std::string_view names[] = {"pending", "issued", "local_pending", "local_dpapi"};
  static constexpr json::Choices table =
      json::choices<KeyRecord>("state", names, "internally tagged enum Record");
  return table;
}

}  // namespace headless
