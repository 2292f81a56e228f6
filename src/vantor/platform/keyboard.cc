/*
 * Keeps one key record per thread; scopes nest, each putting back on exit the record it found.
 */
#include "vantor/platform/keyboard.h"

#include <utility>

namespace vantor {
namespace {

thread_local PlatformKey current_key;

}  // namespace

PlatformKey last_platform_key() {
  return current_key;
}

PlatformKeyScope::PlatformKeyScope(const PlatformKey& key)
    : before_(std::exchange(current_key, key)) {}

PlatformKeyScope::~PlatformKeyScope() {
  current_key = before_;
}

}  // namespace vantor
