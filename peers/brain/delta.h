// The difference between two snapshots of a session, as clients apply it.
#pragma once
#include "base/json/value.h"

namespace brain {

/// The operations that turn one snapshot into the other; empty when they are equal.
json::Array session_ops(const json::Value& before, const json::Value& after);

}  // namespace brain
