/*
 * Describes the kinds of source in JSON, where "kind" picks the alternative. A fleet place holds
 * its parent, again a source, through a shared pointer, so the functions for that pointer lead
 * back into the table for SourceKind and reading, writing and comparing all recurse along the
 * parents.
 */
#include "headless/records/source_kind.h"

namespace headless {

// Parents are compared by content, since two places read separately hold different pointers to
// equal sources. If either pointer is null, the pointers themselves are compared, which is true
// only when both are null.
bool operator==(const FleetPlace& a, const FleetPlace& b) {
  bool same_parent = a.parent && b.parent ? *a.parent == *b.parent : a.parent == b.parent;
  return same_parent && a.route_id == b.route_id;
}

// Reads into a local first, so the caller's parent stays as it was when reading fails.
static bool read_json(const json::Value& value, std::shared_ptr<const SourceKind>& parent,
                      json::Problem& problem) {
  SourceKind source;
  if (!json::read(value, source, problem)) return false;
  parent = std::make_shared<const SourceKind>(std::move(source));
  return true;
}

// A place without a parent still gets the field, with an empty value.
static json::Value write_json(const std::shared_ptr<const SourceKind>& parent) {
  return parent ? json::to_value(*parent) : json::Value();
}

const json::Record& describe(json::For<FarWss>) {
  static constexpr json::Field fields[] = {json::required<&FarWss::server_id>("server_id")};
  static constexpr json::Record record{"struct variant SourceKind::FarWss", json::Unknown::Refused,
                                       fields};
  return record;
}

const json::Record& describe(json::For<FarSsh>) {
  static constexpr json::Field fields[] = {json::required<&FarSsh::route_id>("route_id")};
  static constexpr json::Record record{"struct variant SourceKind::FarSsh", json::Unknown::Refused,
                                       fields};
  return record;
}

const json::Record& describe(json::For<FleetPlace>) {
  static constexpr json::Field fields[] = {json::required<&FleetPlace::parent>("parent"),
                                           json::required<&FleetPlace::route_id>("route_id")};
  static constexpr json::Record record{"struct variant SourceKind::FleetPlace",
                                       json::Unknown::Refused, fields};
  return record;
}

// An empty instance is not written, and a missing one is read as the default, so leaving it out
// loses nothing.
const json::Record& describe(json::For<LocalMux>) {
  static constexpr json::Field fields[] = {
      json::left_out_when_empty(json::defaulted<&LocalMux::instance>("instance"))};
  static constexpr json::Record record{"struct variant SourceKind::LocalMux",
                                       json::Unknown::Refused, fields};
  return record;
}

const json::Record& describe(json::For<WslMux>) {
  static constexpr json::Field fields[] = {
      json::required<&WslMux::distro>("distro"),
      json::left_out_when_empty(json::defaulted<&WslMux::instance>("instance"))};
  static constexpr json::Record record{"struct variant SourceKind::WslMux", json::Unknown::Refused,
                                       fields};
  return record;
}

// The names must stay in the order of SourceKind's alternatives, as position is what joins them.
const json::Choices& describe(json::For<SourceKind>) {
  static constexpr std::string_view names[] = {"far_wss", "far_ssh", "fleet_place", "local_mux",
                                               "wsl_mux"};
  static constexpr json::Choices table =
      json::choices<SourceKind>("kind", names, "internally tagged enum SourceKind");
  return table;
}

}  // namespace headless
