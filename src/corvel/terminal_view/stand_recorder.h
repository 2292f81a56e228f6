#pragma once
#include <memory>

#include "corvel/screen/bench_recorder.h"

namespace corvel {

/// Records for the test stand when typed keys are seen on the screen. The stand sets
/// ONDREL_CORVEL_STAND_TOKEN to 8 hexadecimal digits, by which its marks on the screen are known,
/// and ONDREL_CORVEL_STAND_PROOF to the file to write to. Null outside of the stand.
std::unique_ptr<BenchRecorder> open_stand_recorder();

}  // namespace corvel
