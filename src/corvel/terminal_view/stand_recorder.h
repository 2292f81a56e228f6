#pragma once
#include <memory>

#include "corvel/screen/bench_recorder.h"

namespace corvel {

/// The recorder that the test stand asks for: ONDREL_CORVEL_STAND_TOKEN is 8 hexadecimal digits
/// of its own, ONDREL_CORVEL_STAND_PROOF the file to write to. Null outside of the stand.
std::unique_ptr<BenchRecorder> open_stand_recorder();

}  // namespace corvel
