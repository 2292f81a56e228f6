// The first thing each side says: which version and features it speaks, and who
// it is. A connection lives with what both have in common.
#pragma once
#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/record.h"
#include "base/result.h"

namespace mux_proto {

/// The line that a brain writes before its first frame.
inline constexpr std::string_view first_line = "ONDRELMUX2\n";

struct Proto {
  uint16_t major = 0;
  uint16_t minor = 0;

  std::string text() const;  // "1.0"
  friend bool operator==(const Proto&, const Proto&) = default;
};

inline constexpr Proto our_version{1, 0};

namespace features {
inline constexpr std::string_view paste_fence = "paste-fence";
inline constexpr std::string_view close_checked = "session-close-checked-v1";
/// A feature that only brains name.
inline constexpr std::string_view space_drop = "space-drop-v1";
}  // namespace features

struct HelloResume {
  std::string boot_id;
  uint64_t event_seq = 0;
  std::map<std::string, uint64_t> pane_offsets;
};

struct ClientHello {
  std::optional<Proto> proto;
  std::vector<std::string> features;
  std::string client_kind;
  std::string client_id;
  std::string instance;
  std::optional<HelloResume> resume;

  /// The hello of this client to the brain of that name.
  static ClientHello create(std::string instance);
  std::string to_json() const;
};

struct KeeperInfo {
  std::string version;
  uint16_t kp = 0;
  std::string sha;
};

struct MachineInfo {
  std::string os;
  std::string arch;
  std::string hostname;
};

struct ServerHello {
  std::optional<Proto> proto;
  std::vector<std::string> features;
  std::string instance;
  std::string instance_uuid;
  std::string boot_id;
  std::string mux_version;
  std::string binary_sha;
  std::string git_sha;
  bool git_dirty = false;
  std::string built_at;
  std::string vt_version;
  KeeperInfo keeper;
  MachineInfo machine;

  bool has_feature(std::string_view name) const;
  std::string to_json() const;
};

base::Result<ServerHello> parse_server_hello(std::string_view json);
/// Reads what the client said, at the brain's end.
base::Result<ClientHello> parse_client_hello(std::string_view json);

struct HelloAgreement {
  /// Ours that the other side named too, in our order.
  std::vector<std::string> features;
  Proto proto;
};

/// Why two sides can't talk.
struct HelloVersionError {
  enum class Case { Missing, Invalid, TooFarApart };

  Case what = Case::Missing;
  Proto ours;
  Proto theirs;

  std::string text() const;
};

std::expected<HelloAgreement, HelloVersionError> negotiate_hello(
    Proto ours, std::span<const std::string> our_features, std::optional<Proto> theirs,
    std::span<const std::string> their_features);

bool read_json(const json::Value& value, Proto& out, json::Problem& problem);
json::Value write_json(const Proto& proto);
const json::Record& describe(json::For<HelloResume>);
const json::Record& describe(json::For<ClientHello>);
const json::Record& describe(json::For<KeeperInfo>);
const json::Record& describe(json::For<MachineInfo>);
const json::Record& describe(json::For<ServerHello>);

}  // namespace mux_proto
