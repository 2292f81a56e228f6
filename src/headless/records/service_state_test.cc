/*
 * Checks which parts of a server's state may be missing: absent and null details read as none,
 * while incomplete details or a wrong managed part make the whole read fail.
 */
#include "headless/records/service_state.h"

#include <gtest/gtest.h>

namespace headless {
namespace {

TEST(ServiceState, ReadsWithoutWhatAServerHasNot) {
  // The outer brace stays open here, so each case has to close it.
  const std::string probe =
      R"({"probe":{"uid":1,"arch":"","installed":false,"managed":false,"running":false,)"
      R"("linger":false,"summary":"","gateway":""})";
  auto read = [&](std::string_view rest) {
    return json::from_text<service::State>(probe + std::string(rest));
  };
  EXPECT_FALSE(read("}")->details);
  EXPECT_FALSE(read(R"(,"details":null})")->details);
  EXPECT_EQ(read(R"(,"details":{"version":"","live":null,"guard":"a"}})")->details->guard, "a");
  EXPECT_FALSE(read(R"(,"details":{"version":""}})"));
  EXPECT_FALSE(read(R"(,"details":{"version":"","guard":"a","managed":{"local":""}}})"));
}

}  // namespace
}  // namespace headless
