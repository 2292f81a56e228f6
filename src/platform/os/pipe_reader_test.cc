/*
 * Runs small shell scripts and checks how a reader ends: at the end of the output, when the sink
 * refuses, and when its owner goes.
 */
#include "platform/os/pipe_reader.h"

#include <gtest/gtest.h>

#include "platform/os/child.h"

namespace platform {
namespace {

Child run_script(const char* script) {
  return start_child({.program = "/bin/sh", .arguments = {"-c", script}, .output = Stream::Pipe})
      .value();
}

TEST(PipeReader, KeepsTheStartAndReadsToTheEnd) {
  // More than a pipe holds by default, so the script reaches its exit only if the bytes beyond the
  // limit are read, too.
  Child child = run_script("printf abc; head -c 300000 /dev/zero; exit 7");
  std::string kept;
  PipeReader reader =
      PipeReader::start("reader", *std::move(child.output), keep_first(kept, 4)).value();
  EXPECT_EQ(child.wait(), 7) << "the program doesn't wait for us";
  EXPECT_TRUE(reader.finish());
  // The length is given because the fourth byte is a NUL, the first one from /dev/zero.
  EXPECT_EQ(kept, std::string("abc\0", 4));
}

TEST(PipeReader, EndsEarlyWhenTheSinkOrItsOwnerWantsNoMore) {
  Child endless = run_script("exec cat /dev/zero");
  PipeReader reader =
      PipeReader::start("reader", *std::move(endless.output), [](auto) { return false; }).value();
  EXPECT_TRUE(reader.finish());
  // Once the reader has closed the pipe, writing to it fails, which ends cat.
  EXPECT_NE(endless.wait(), 0) << "nobody reads its output any more";

  // It writes nothing, so the reader's thread waits in a read that only the destructor can call
  // off.
  Child silent = run_script("exec sleep 100");
  std::string kept;
  (void)PipeReader::start("reader", *std::move(silent.output), keep_first(kept, 4));
}

}  // namespace
}  // namespace platform
