/*
 * Gives the kept connections their JSON form: a PoolConfig is a version with a list of entries.
 */
#include "headless/records/pool.h"

namespace headless {

const json::Record& describe(json::For<PoolEntry>) {
  static constexpr json::Field fields[] = {
      json::required<&PoolEntry::source>("source"),
      json::left_out_when_empty(json::defaulted<&PoolEntry::label>("label")),
  };
  static constexpr json::Record record{"struct PoolEntry", json::Unknown::Refused, fields};
  return record;
}

const json::Record& describe(json::For<PoolConfig>) {
  static constexpr json::Field fields[] = {
      json::required<&PoolConfig::version>("version"),
      json::required<&PoolConfig::entries>("entries"),
  };
  static constexpr json::Record record{"struct PoolConfig", json::Unknown::Refused, fields};
  return record;
}

}  // namespace headless
