#include "corvel/profile/state_writer.h"

#include <gtest/gtest.h>

#include <string>

namespace corvel {
namespace {

TEST(StateWriter, AllIsWrittenInItsOrderBeforeTheWriterGoes) {
  std::string written;
  auto [allow, allowed] = base::channel<std::monostate>(1);
  {
    StateWriter writer;
    writer.write([&written, allowed = std::move(allowed)] {
      (void)allowed.recv();
      written += 'a';
    });
    writer.write([&] { written += 'b'; });
    EXPECT_EQ(written, "") << "nobody waits for the disk";
    allow.send({});
    writer.wait();
    EXPECT_EQ(written, "ab");
    writer.write([&] { written += 'c'; });
  }
  EXPECT_EQ(written, "abc");
  StateWriter idle;  // has no thread to wait for
}

}  // namespace
}  // namespace corvel
