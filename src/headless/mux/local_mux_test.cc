/*
 * Checks the rules for instance names, which source of a name wins, and how a missing brain is
 * reported. Variable changes the environment of the whole process, so these tests must not run
 * side by side in one process.
 */
#include "headless/mux/local_mux.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace headless {
namespace {

struct Variable {
  explicit Variable(const char* value) { setenv("ONDREL_MUX_INSTANCE", value, 1); }
  // Doesn't bring back an earlier value, so the variable is unset after a test.
  ~Variable() { unsetenv("ONDREL_MUX_INSTANCE"); }
};

TEST(LocalMux, AnInstanceNameIsChecked) {
  // 48 characters make the longest name. Below, 49 are one too many, and "ж" is a letter but not
  // an ASCII one.
  for (std::string name : {std::string("a"), std::string("x.y-z_1"), std::string(48, 'a')})
    EXPECT_TRUE(validate_instance_name(name)) << name;
  for (std::string name :
       {std::string(""), std::string(49, 'a'), std::string(".a"), std::string("-a"),
        std::string("a."), std::string("a/b"), std::string("ж")}) {
    EXPECT_EQ(validate_instance_name(name).error().text,
              "`" + name +
                  "` is not an instance name: use 1 to 48 letters, digits, `_`, `.` or `-`, not "
                  "starting with `.` or `-`, nor ending with `.`");
  }
  EXPECT_EQ(validate_instance_name("Current").error().text,
            "`Current` is not an instance name: `current` is where the serving build is linked, "
            "in any case");
}

TEST(LocalMux, TheCallersInstanceComesBeforeTheEnvironments) {
  // Holds where the variable isn't set from outside.
  EXPECT_EQ(local_mux_pipe_name()->instance, "main");
  Variable variable("test");
  EXPECT_EQ(local_mux_pipe_name("")->instance, "test");
  LocalMuxPipe pipe = local_mux_pipe_name("other").value();
  EXPECT_EQ(pipe.instance, "other");
  EXPECT_TRUE(pipe.name.starts_with(R"(\\.\pipe\ondrel-mux.other.S-1-5-)")) << pipe.name;

  // Overwrites "test". A bad variable fails the call that needs it, not the one that brings a
  // name.
  Variable bad("../etc");
  EXPECT_FALSE(local_mux_pipe_name());
  EXPECT_TRUE(local_mux_pipe_name("other"));
}

TEST(LocalMux, ABrainThatIsNotThereIsNamed) {
  auto mux = connect_local_mux("no-such-brain");
  ASSERT_FALSE(mux);
  EXPECT_TRUE(mux.error().text.starts_with("local mux 'no-such-brain' is not running: "))
      << mux.error().text;
}

}  // namespace
}  // namespace headless
