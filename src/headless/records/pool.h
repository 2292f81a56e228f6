// What `pool-v1.json` holds: the connections that the window keeps across runs.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "headless/records/source_kind.h"

namespace headless {

struct PoolEntry {
  SourceKind source;
  /// Empty until the connection has told its name; the file then has no label.
  std::string label;
  friend bool operator==(const PoolEntry&, const PoolEntry&) = default;
};

struct PoolConfig {
  uint32_t version = 1;
  std::vector<PoolEntry> entries;
  friend bool operator==(const PoolConfig&, const PoolConfig&) = default;
};

const json::Record& describe(json::For<PoolEntry>);
const json::Record& describe(json::For<PoolConfig>);

}  // namespace headless
