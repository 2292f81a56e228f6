/*
 * Puts a pipe in place of standard error and writes to it with room, when full and with its
 * reading end closed.
 */
#include "base/console.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <string>

namespace base {
namespace {

TEST(Console, NobodyWaitsForItOrFailsWithIt) {
  std::array<int, 2> ends{};
  ASSERT_EQ(pipe2(ends.data(), O_CLOEXEC | O_NONBLOCK), 0);
  const int before = dup(STDERR_FILENO);
  dup2(ends[1], STDERR_FILENO);
  write_to_console("hello\n");
  std::array<char, 4096> read_back{};
  const ssize_t count = read(ends[0], read_back.data(), read_back.size());
  // Fills the pipe until a nonblocking write fails.
  while (write(ends[1], read_back.data(), read_back.size()) > 0)
    ;
  // Standard error shares these flags through dup2(), so a write to the full pipe would now block.
  fcntl(ends[1], F_SETFL, 0);
  write_to_console("nobody reads\n");
  close(ends[0]);
  write_to_console("nobody is there\n");
  dup2(before, STDERR_FILENO);
  close(before);
  close(ends[1]);
  EXPECT_EQ(std::string(read_back.data(), static_cast<size_t>(count)), "hello\n");
}

}  // namespace
}  // namespace base
