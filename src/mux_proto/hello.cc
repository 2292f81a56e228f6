/*
 * Converts the hellos of both sides to and from JSON, and works out what two sides have in common.
 * Each struct has a describe function with a table of its fields, which the JSON layer uses for
 * reading as well as writing; only Proto is converted by hand, because it is a pair and not an
 * object. negotiate_hello settles the version first and compares features only if that succeeds.
 * Failures come back as values: a JSON problem from the parse functions, a HelloVersionError from
 * the negotiation.
 */
#include "mux_proto/hello.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

namespace mux_proto {

using json::defaulted;
using json::left_out_when_null;
using json::Record;
using json::Unknown;

// Accepts an array of exactly two numbers, such as [1,0], and describes anything else in problem.
// If the minor version is refused, out may already hold the new major one, so it is only usable
// when this returns true.
bool read_json(const json::Value& value, Proto& out, json::Problem& problem) {
  constexpr std::string_view name = "tuple struct Proto";
  const json::Array* pair = value.array();
  if (!pair) return json::refuse_type(value, name, problem);
  // Has to come before the elements are used, since [1] has no second one to read.
  if (pair->size() != 2) {
    return json::refuse_length(value, pair->size(), fmt::format("{} with 2 elements", name),
                               problem);
  }
  return json::read((*pair)[0], out.major, problem) && json::read((*pair)[1], out.minor, problem);
}

// The counterpart of read_json: version 1.0 becomes [1,0], not the string that text() gives.
json::Value write_json(const Proto& proto) {
  return json::Array{proto.major, proto.minor};
}

// The table and the record are static because the caller gets a reference that must outlive this
// call. The same holds for the other describe functions here.
const Record& describe(json::For<HelloResume>) {
  static constexpr json::Field fields[] = {defaulted<&HelloResume::boot_id>("boot_id"),
                                           defaulted<&HelloResume::event_seq>("event_seq"),
                                           defaulted<&HelloResume::pane_offsets>("pane_offsets")};
  static constexpr Record record{"struct HelloResume", Unknown::Ignored, fields};
  return record;
}

// An absent proto or resume is left out of the text altogether instead of being written as null.
// The other fields are written even when they are empty.
const Record& describe(json::For<ClientHello>) {
  static constexpr json::Field fields[] = {
      left_out_when_null(defaulted<&ClientHello::proto>("proto")),
      defaulted<&ClientHello::features>("features"),
      defaulted<&ClientHello::client_kind>("client_kind"),
      defaulted<&ClientHello::client_id>("client_id"),
      defaulted<&ClientHello::instance>("instance"),
      left_out_when_null(defaulted<&ClientHello::resume>("resume"))};
  static constexpr Record record{"struct ClientHello", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<KeeperInfo>) {
  static constexpr json::Field fields[] = {defaulted<&KeeperInfo::version>("version"),
                                           defaulted<&KeeperInfo::kp>("kp"),
                                           defaulted<&KeeperInfo::sha>("sha")};
  static constexpr Record record{"struct KeeperInfo", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<MachineInfo>) {
  static constexpr json::Field fields[] = {defaulted<&MachineInfo::os>("os"),
                                           defaulted<&MachineInfo::arch>("arch"),
                                           defaulted<&MachineInfo::hostname>("hostname")};
  static constexpr Record record{"struct MachineInfo", Unknown::Ignored, fields};
  return record;
}

// The order of the fields is part of the format. A hello may also come as an array, whose elements
// are matched by position, so [[1,0],["a"]] sets proto and features; a new field belongs at the
// end. With every field defaulted, even {} can be read.
const Record& describe(json::For<ServerHello>) {
  static constexpr json::Field fields[] = {defaulted<&ServerHello::proto>("proto"),
                                           defaulted<&ServerHello::features>("features"),
                                           defaulted<&ServerHello::instance>("instance"),
                                           defaulted<&ServerHello::instance_uuid>("instance_uuid"),
                                           defaulted<&ServerHello::boot_id>("boot_id"),
                                           defaulted<&ServerHello::mux_version>("mux_version"),
                                           defaulted<&ServerHello::binary_sha>("binary_sha"),
                                           defaulted<&ServerHello::git_sha>("git_sha"),
                                           defaulted<&ServerHello::git_dirty>("git_dirty"),
                                           defaulted<&ServerHello::built_at>("built_at"),
                                           defaulted<&ServerHello::vt_version>("vt_version"),
                                           defaulted<&ServerHello::keeper>("keeper"),
                                           defaulted<&ServerHello::machine>("machine")};
  static constexpr Record record{"struct ServerHello", Unknown::Ignored, fields};
  return record;
}

std::string Proto::text() const {
  return fmt::format("{}.{}", major, minor);
}

// Leaves resume empty; a caller that wants to resume sets it afterwards. The process id in
// client_id keeps clients that run at the same time on one machine apart, but all hellos of one
// process share it.
ClientHello ClientHello::create(std::string instance) {
  return {
      .proto = our_version,
      .features = {std::string(features::paste_fence), "notes-choose-via", "notes-choose-revision",
                   "space-subs", "subs-default", std::string(features::close_checked)},
      .client_kind = "deck",
      .client_id = fmt::format("ondrel-corvel-{}", getpid()),
      .instance = std::move(instance)};
}

std::string ClientHello::to_json() const {
  return json::to_text(*this);
}

std::string ServerHello::to_json() const {
  return json::to_text(*this);
}

// The comparison is exact, including upper and lower case.
bool ServerHello::has_feature(std::string_view name) const {
  return std::ranges::find(features, name) != features.end();
}

base::Result<ServerHello> parse_server_hello(std::string_view json) {
  return json::from_text<ServerHello>(json);
}

base::Result<ClientHello> parse_client_hello(std::string_view json) {
  return json::from_text<ClientHello>(json);
}

// Missing doesn't print theirs, which is only a default 0.0 in that case. TooFarApart leaves the
// switch for the return below it, so that the function ends in a return on every path.
std::string HelloVersionError::text() const {
  switch (what) {
    case Case::Missing: return "the other side's hello says no protocol version";
    case Case::Invalid:
      return fmt::format("the other side's hello claims version {}", theirs.text());
    case Case::TooFarApart: break;
  }
  return fmt::format(
      "this side speaks {} and the one before it, the other side speaks {}; the older of the two "
      "has to be updated",
      ours.text(), theirs.text());
}

/// The highest version that both sides speak. Each side also speaks the major
/// version before its own.
static std::expected<Proto, HelloVersionError> agree(Proto ours, std::optional<Proto> theirs) {
  using Case = HelloVersionError::Case;
  if (!theirs) return std::unexpected(HelloVersionError{Case::Missing, ours, {}});
  // Must be checked before the distance: with our major version at 1, a 0 would be only one apart
  // and would be accepted.
  if (theirs->major == 0) return std::unexpected(HelloVersionError{Case::Invalid, ours, *theirs});
  // The uint16_t operands are promoted to int, so the difference can be negative and doesn't wrap:
  // 1 - 2 is -1, which counts as 1 apart.
  switch (std::abs(ours.major - theirs->major)) {
    // With the same major version the lower minor one wins: 1.0 and 1.4 agree on 1.0.
    case 0: return Proto{ours.major, std::min(ours.minor, theirs->minor)};
    // The side with the lower major version decides, and its minor version is taken as it is. 3.1
    // and 2.9 agree on 2.9, because minor versions of different major ones can't be compared.
    case 1: return ours.major < theirs->major ? ours : *theirs;
    default: return std::unexpected(HelloVersionError{Case::TooFarApart, ours, *theirs});
  }
}

std::expected<HelloAgreement, HelloVersionError> negotiate_hello(
    Proto ours, std::span<const std::string> our_features, std::optional<Proto> theirs,
    std::span<const std::string> their_features) {
  std::expected<Proto, HelloVersionError> proto = agree(ours, theirs);
  // Without a common version no features are compared, and the error is passed on unchanged.
  if (!proto) return std::unexpected(proto.error());
  HelloAgreement agreement{{}, *proto};
  // Walks over our list, so the result has our order and holds nothing that only the other side
  // named.
  std::ranges::copy_if(our_features, std::back_inserter(agreement.features),
                       [&](const std::string& name) {
                         return std::ranges::find(their_features, name) != their_features.end();
                       });
  return agreement;
}

}  // namespace mux_proto
