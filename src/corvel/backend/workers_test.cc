#include <gtest/gtest.h>

#include "corvel/backend/testing/scripted_session.h"

namespace corvel {
namespace {

/// At the end of each test program, whatever it ran.
struct Workers : testing::Environment {
  void TearDown() override { wait_for_workers(); }
};
[[maybe_unused]] const testing::Environment* const workers =
    testing::AddGlobalTestEnvironment(new Workers);

}  // namespace
}  // namespace corvel
