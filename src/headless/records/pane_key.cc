/*
 * Gives a PaneKey its JSON form. The order of the fields counts too, as a key may come as an
 * array: `["t","u","p"]` is target, instance_uuid and pane_id.
 */
#include "headless/records/pane_key.h"

namespace headless {

const json::Record& describe(json::For<PaneKey>) {
  static constexpr json::Field fields[] = {
      json::required<&PaneKey::target>("target"),
      json::required<&PaneKey::instance_uuid>("instance_uuid"),
      json::required<&PaneKey::pane_id>("pane_id"),
  };
  static constexpr json::Record record{"struct PaneKey", json::Unknown::Refused, fields};
  return record;
}

}  // namespace headless
