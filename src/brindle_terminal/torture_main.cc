// The fuzzer: see CORVEL_FUZZ in this folder's CMakeLists.txt.
#include <cstddef>
#include <cstdint>

#include "brindle_terminal/testing/torture.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  brindle_terminal::torture({reinterpret_cast<const char*>(data), size});
  return 0;
}
