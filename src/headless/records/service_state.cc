/*
 * Maps what a server tells of its account to and from JSON. State is the outermost record: it
 * holds the probe and, where there are any, the details, which in turn may hold the owner's
 * snapshot and the managed part. Unknown fields are refused in each of these records, so a new
 * field on the sending side needs an entry here first.
 */
#include "headless/records/service_state.h"

namespace headless::service {

using json::optional;
using json::required;
using enum json::Unknown;

const json::Record& describe(json::For<Probe>) {
  static constexpr json::Field fields[] = {
      required<&Probe::uid>("uid"),
      required<&Probe::arch>("arch"),
      required<&Probe::installed>("installed"),
      required<&Probe::managed>("managed"),
      required<&Probe::running>("running"),
      required<&Probe::linger>("linger"),
      required<&Probe::summary>("summary"),
      required<&Probe::gateway>("gateway"),
  };
  static constexpr json::Record record{"struct Probe", Refused, fields};
  return record;
}

// All nine fields must be present. A server with nothing queued or blocked has to send an empty
// text, not leave the field out.
const json::Record& describe(json::For<Managed>) {
  static constexpr json::Field fields[] = {
      required<&Managed::autostart>("autostart"),
      required<&Managed::generation>("generation"),
      required<&Managed::channel>("channel"),
      required<&Managed::verified>("verified"),
      required<&Managed::recovery>("recovery"),
      required<&Managed::phase>("phase"),
      required<&Managed::blocked>("blocked"),
      required<&Managed::queued>("queued"),
      required<&Managed::queued_digest>("queued_digest"),
  };
  static constexpr json::Record record{"struct Managed", Refused, fields};
  return record;
}

// Only live and managed may be absent or null, and both cases leave the member empty. A managed
// object that is present must be complete.
const json::Record& describe(json::For<Details>) {
  static constexpr json::Field fields[] = {
      required<&Details::guard>("guard"),
      required<&Details::version>("version"),
      optional<&Details::live>("live"),
      optional<&Details::managed>("managed"),
  };
  static constexpr json::Record record{"struct Details", Refused, fields};
  return record;
}

// Missing details are accepted, but details that are present and faulty fail the whole state; they
// are not treated as absent.
const json::Record& describe(json::For<State>) {
  static constexpr json::Field fields[] = {
      required<&State::probe>("probe"),
      optional<&State::details>("details"),
  };
  static constexpr json::Record record{"struct State", Refused, fields};
  return record;
}

}  // namespace headless::service
