// The headless servers that this client manages over SSH: what
// `headless-ssh-v1.json` and the key files beside it hold.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "headless/records/host_key.h"
#include "platform/os/socket.h"

namespace headless::profile {

/// How the system's SSH client reaches a server. Paths are equal when they name
/// the same steps, however they are written.
struct SshTarget {
  std::string host;
  uint16_t port = 0;
  std::string login;
  /// The file with the private key.
  std::optional<std::string> identity;
  std::optional<std::string> agent;
  friend bool operator==(const SshTarget& a, const SshTarget& b);
};

/// The account that runs the service, and the service's port on its server.
struct Address {
  std::string id;
  uint32_t uid = 0;
  SshTarget target;
  HostKey key;
  std::string instance;
  uint16_t port = 0;
  friend bool operator==(const Address&, const Address&) = default;
};

/// The gateway that this client is paired with.
struct Pair {
  std::string id;
  platform::SocketAddress endpoint;
  std::string fingerprint;
  friend bool operator==(const Pair&, const Pair&) = default;
};

// ---- Where releases for a server come from ----

struct Official {
  friend bool operator==(const Official&, const Official&) = default;
};
struct Preview {
  /// The public key that signs them.
  std::string key;
  friend bool operator==(const Preview&, const Preview&) = default;
};
using Channel = std::variant<Official, Preview>;

struct Source {
  Channel channel;
  /// A folder with a signed release.
  std::optional<std::string> local;
  friend bool operator==(const Source& a, const Source& b);
};

// ---- The files ----

struct Entry {
  Address route;
  /// The profile of the user's SSH configuration that it was made from.
  std::optional<std::string> alias;
  std::optional<Pair> pair;
  std::optional<Source> source;
  friend bool operator==(const Entry&, const Entry&) = default;
};

struct Catalogue {
  uint8_t version = 1;
  std::vector<Entry> entries;
  friend bool operator==(const Catalogue&, const Catalogue&) = default;
};

/// One key file: the token that a paired service gave this client.
struct Key {
  Address route;
  /// The route's target before a change that is not finished.
  std::optional<SshTarget> previous;
  Pair pair;
  std::string token;
  friend bool operator==(const Key&, const Key&) = default;
};

/// The text of a file. Fails where a path is no text: it could not be read back.
base::Result<std::string> serialize(const Catalogue& catalogue);
base::Result<std::string> serialize(const Key& key);

const json::Record& describe(json::For<SshTarget>);
const json::Record& describe(json::For<Address>);
const json::Record& describe(json::For<Pair>);
const json::Choices& describe(json::For<Channel>);
const json::Record& describe(json::For<Source>);
const json::Record& describe(json::For<Entry>);
const json::Record& describe(json::For<Catalogue>);
const json::Record& describe(json::For<Key>);

}  // namespace headless::profile
