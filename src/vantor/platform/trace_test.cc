/*
 * Feeds the key trace with made-up times and compares the lines it writes, then switches the
 * traces on through environment variables and reads their files. The first tests need no clock,
 * since every call is given its time. The environment test leaves its variables and the installed
 * stand state behind for the rest of the process.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "testing/temp_folder.h"
#include "vantor/platform/key_present.h"
#include "vantor/platform/log_error.h"
#include "vantor/platform/stand_present.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

class KeyPresent : public testing::Test {
 protected:
  static constexpr Instant start{1h};
  // Must stand before `trace`, which already writes its header here while it is constructed.
  std::string lines;
  // Written times count from 1000 ms at `start`, so an event at `start + 10ms` appears as
  // 1010.000.
  KeyPresentTrace trace{[this](std::string_view line) { lines += line; }, start, 1000};

  std::string read() { return std::exchange(lines, {}); }
  void SetUp() override { EXPECT_EQ(read(), KeyPresentTrace::header); }
};

TEST_F(KeyPresent, AKeyIsFollowedFromItsMessageToTheScreen) {
  trace.note_key_message(3, start + 10ms);
  trace.note_char_message(start + 11ms);  // keeps the key's own time
  trace.note_input(start + 12ms);
  trace.clear_key_stamp();
  trace.mark_drawn(start + 13ms);  // drawn before the echo: not this key
  trace.mark_echo(start + 20ms);
  trace.mark_drawn(start + 21ms);
  trace.mark_presented(start + 26ms);
  // After the key's time and code come delays from the key message: input 12 - 10 = 2, echo 10,
  // drawn 11, presented 16.
  EXPECT_EQ(read(), "1,1010.000,3,2.000,10.000,11.000,16.000,,\n");
}

TEST_F(KeyPresent, WhatNeverShowsIsWrittenAfterTwoSeconds) {
  trace.note_key_message(0, start);
  trace.note_input(start + 2s);  // the message is too old to be this input's
  trace.mark_presented(start + 3s);
  EXPECT_EQ(read(), "");
  trace.mark_presented(start + 4s);
  // Two seconds after the input the line is given up. It has the input's own time, 1000 + 2000,
  // and no key or delays.
  EXPECT_EQ(read(), "1,3000.000,,,,,,,\n");
  for (int i = 0; i < 256; ++i) trace.note_input(start + 5s);
  EXPECT_EQ(read(), "");
  // 256 inputs may wait; one more pushes out the oldest, number 2.
  trace.note_input(start + 5s);
  EXPECT_EQ(read(), "2,6000.000,,,,,,,\n");
}

TEST(Traces, AreSwitchedOnByTheEnvironment) {
  testing::TempFolder folder;
  testing::write_file(folder / "keys", "old");
  setenv("ONDREL_TRACE_KEY_PRESENT", (folder / "keys").c_str(), 1);
  key_present::note_char_message();
  key_present::note_input();
  EXPECT_TRUE(key_present::is_enabled());
  EXPECT_EQ(testing::read_file(folder / "keys"), KeyPresentTrace::header);

  // The leading space makes the value differ from "60", so no state is installed and the second
  // call below can still install one.
  setenv("ONDREL_CORVEL_STAND_PRESENT_HZ", " 60", 1);
  init_stand_present();
  EXPECT_EQ(stand_present(), nullptr);
  setenv("ONDREL_CORVEL_STAND_PRESENT_HZ", "60", 1);
  setenv("ONDREL_CORVEL_STAND_PRESENT_LOG", (folder / "presents").c_str(), 1);
  init_stand_present();
  ASSERT_NE(stand_present(), nullptr);
  EXPECT_TRUE(stand_present()->pacing);
  stand_present()->note_present(stand_present()->start + 16667us);
  EXPECT_EQ(testing::read_file(folder / "presents"), "16.6670\n");
}

TEST(LogTarget, NamesTheModule) {
  // The name starts after the `src` folder and loses its extension; without such a folder it is
  // empty.
  EXPECT_EQ(log_target_of("/home/me/corvel/src/vantor/app/flush.cc"), "vantor::app::flush");
  EXPECT_EQ(log_target_of("..\\src\\vantor\\app.cc"), "vantor::app");
  EXPECT_EQ(log_target_of("flush.cc"), "");
}

}  // namespace
}  // namespace vantor
