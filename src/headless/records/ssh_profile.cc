/*
 * Ties the records of managed SSH servers to their JSON form. Each table pairs JSON keys with
 * struct members, and the tables nest: a Catalogue leads to its entries, and those to an Address,
 * a Pair and a Source. The serialize functions turn a record into a JSON value and then into text,
 * which can fail over a path. Structs that hold paths get their comparisons here, since a
 * defaulted one would compare spellings.
 */
#include "headless/records/ssh_profile.h"

#include <algorithm>

#include "headless/records/path_text.h"

// An endpoint is a single JSON string, so it has a read and a write of its own instead of a table
// of fields. Pair needs this form for its endpoint.
template <>
struct json::Form<platform::SocketAddress> {
  static bool read(const Value& value, platform::SocketAddress& out, Problem& problem) {
    std::string text;
    if (!json::read(value, text, problem)) return false;
    auto address = platform::SocketAddress::parse(text);
    if (!address) return refuse_value(value, "socket address", problem);
    // Assigned only after the parse succeeded, so a refused text leaves `out` as it was.
    out = *address;
    return true;
  }
  static Value write(const platform::SocketAddress& from) { return from.text(); }
};

namespace headless::profile {

using json::left_out_when_null;
using json::optional;
using json::required;
using enum json::Unknown;

// Address and Key compare their targets through this as well, so a route stays equal when only the
// spelling of its identity or agent path differs.
bool operator==(const SshTarget& a, const SshTarget& b) {
  return a.host == b.host && a.port == b.port && a.login == b.login &&
         same_path(a.identity, b.identity) && same_path(a.agent, b.agent);
}

bool operator==(const Source& a, const Source& b) {
  return a.channel == b.channel && same_path(a.local, b.local);
}

base::Result<std::string> serialize(const Catalogue& catalogue) {
  return text_with_paths(json::to_value(catalogue));
}

base::Result<std::string> serialize(const Key& key) {
  return text_with_paths(json::to_value(key));
}

const json::Record& describe(json::For<SshTarget>) {
  static constexpr json::Field fields[] = {
      required<&SshTarget::host>("host"),   required<&SshTarget::port>("port"),
      required<&SshTarget::login>("login"), optional<&SshTarget::identity>("identity"),
      optional<&SshTarget::agent>("agent"),
  };
  static constexpr json::Record record{"struct SshTarget", Refused, fields};
  return record;
}

const json::Record& describe(json::For<Address>) {
  static constexpr json::Field fields[] = {
      required<&Address::id>("id"),
      required<&Address::uid>("uid"),
      required<&Address::target>("target"),
      required<&Address::key>("key"),
      required<&Address::instance>("instance"),
      required<&Address::port>("port"),
  };
  static constexpr json::Record record{"struct Address", Refused, fields};
  return record;
}

const json::Record& describe(json::For<Pair>) {
  static constexpr json::Field fields[] = {
      required<&Pair::id>("id"),
      required<&Pair::endpoint>("endpoint"),
      required<&Pair::fingerprint>("fingerprint"),
  };
  static constexpr json::Record record{"struct Pair", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Preview>) {
  static constexpr json::Field fields[] = {required<&Preview::key>("key")};
  static constexpr json::Record record{"struct variant Channel::Preview", Refused, fields};
  return record;
}

const json::Choices& describe(json::For<Channel>) {
  // The names carry no types, so their order has to follow the alternatives of Channel: Official
  // first, then Preview.
  static constexpr std::string_view names[] = {"Official", "Preview"};
  static constexpr json::Choices table = json::choices<Channel>("", names);
  return table;
}

const json::Record& describe(json::For<Source>) {
  static constexpr json::Field fields[] = {
      required<&Source::channel>("channel"),
      optional<&Source::local>("local"),
  };
  static constexpr json::Record record{"struct Source", Refused, fields};
  return record;
}

const json::Record& describe(json::For<Entry>) {
  // Only alias is marked to be left out when null; pair and source are optional without that mark.
  static constexpr json::Field fields[] = {
      required<&Entry::route>("route"),
      left_out_when_null(optional<&Entry::alias>("alias")),
      optional<&Entry::pair>("pair"),
      optional<&Entry::source>("source"),
  };
  static constexpr json::Record record{"struct Entry", Refused, fields};
  return record;
}

const json::Record& describe(json::For<Catalogue>) {
  static constexpr json::Field fields[] = {
      required<&Catalogue::version>("version"),
      required<&Catalogue::entries>("entries"),
  };
  static constexpr json::Record record{"struct Catalogue", Refused, fields};
  return record;
}

const json::Record& describe(json::For<Key>) {
  // previous is left out when null, so a key file mentions it only while a change of the target is
  // under way.
  static constexpr json::Field fields[] = {
      required<&Key::route>("route"),
      left_out_when_null(optional<&Key::previous>("previous")),
      required<&Key::pair>("pair"),
      required<&Key::token>("token"),
  };
  static constexpr json::Record record{"struct Key", Refused, fields};
  return record;
}

}  // namespace headless::profile
