/*
 * Runs shell scripts on a pseudo terminal and reads their output through ReadAhead. take() waits
 * on ready() before each read, and waits again when a read brings nothing yet. One test compares
 * the whole output with what the script prints; the other stops reading while the program still
 * writes, then goes on, then destroys the reader.
 */
#include "peers/brain/read_ahead.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <string>
#include <thread>

#include "platform/os/pseudo_terminal.h"

namespace brain {
namespace {

using base::Instant;
using platform::PseudoTerminal;
using std::chrono::milliseconds;

PseudoTerminal start_script(std::string script) {
  return PseudoTerminal::start({.program = "/bin/sh",
                                .arguments = {"-c", std::move(script)},
                                .environment = {"PATH=/usr/bin:/bin"}},
                               {})
      .value();
}

/// Reads as the brain's loop does, up to the end of the output or to so many bytes.
std::string take(ReadAhead& output, size_t most = std::string::npos) {
  // This can exceed `most` by less than one buffer, as the size is checked only before a read.
  std::string all;
  std::array<char, 10'000> buffer;
  while (all.size() < most) {
    Instant patience = Instant::clock::now() + std::chrono::seconds(20);
    auto waited = wait_for(output.ready(), platform::Want::Read, patience);
    if (waited == platform::Waited::TimedOut) {
      ADD_FAILURE() << "nothing comes after " << all.size() << " bytes";
      break;
    }
    auto count = output.read(buffer);
    if (!count) continue;  // the thread has gone to rest
    if (*count == 0) break;
    all.append(buffer.data(), *count);
  }
  return all;
}

TEST(ReadAhead, KeepsTheOrderWhoeverReads) {
  // Without `stty -opost` the terminal would put a carriage return before each newline, and the
  // comparison would fail.
  auto terminal = start_script(
      "stty -opost; seq 100000; echo -n a; sleep 0.1; echo -n b; seq 100001 200000; echo end");
  auto output = ReadAhead::create(terminal.descriptor()).value();
  std::string expected;
  for (int i = 1; i <= 200'000; ++i) {
    expected += fmt::format("{}\n", i);
    if (i == 100'000) expected += "ab";
  }
  expected += "end\n";
  std::string got = take(*output);
  auto place = std::ranges::mismatch(got, expected).in1 - got.begin();
  EXPECT_TRUE(got == expected) << "wrong from here on: " << got.substr(place, 40);
}

TEST(ReadAhead, EndsInTheMiddleOfAFlood) {
  auto terminal = start_script("yes");
  auto output = ReadAhead::create(terminal.descriptor()).value();
  take(*output, 1 << 20);
  std::this_thread::sleep_for(milliseconds(20));  // it is full now, and waits
  std::string rest = take(*output, 2 * ReadAhead::most_gathered);
  // `yes` repeats a y and a line end, so two y in a row would mean that bytes between them were
  // lost.
  EXPECT_EQ(rest.find("yy"), std::string::npos);
  output.reset();
}

}  // namespace
}  // namespace brain
