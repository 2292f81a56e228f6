#include "corvel/wsl/carrier/wsl_link.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <future>
#include <thread>

#include "corvel/backend/open_session.h"
#include "headless/attachments/attachment_store.h"
#include "peers/brain/brain.h"
#include "peers/brain/shell.h"
#include "platform/os/child.h"
#include "testing/home.h"

namespace corvel {
namespace {

using namespace std::string_literals;
using platform::Child;

const std::string png_end = "\0\0\0\0IEND\xAE\x42\x60\x82"s;

std::string picture(size_t size) {
  std::string png(headless::png_start);
  return png + std::string(size - png.size() - png_end.size(), 'p') + png_end;
}

std::shared_ptr<headless::MuxTransport> link_to(Child& child) {
  return open_wsl_link(*std::move(child.output), *std::move(child.input));
}

Child start(std::string program, std::vector<std::string> arguments) {
  using platform::Stream;
  return platform::start_child({.program = std::move(program),
                                .arguments = std::move(arguments),
                                .input = Stream::Pipe,
                                .output = Stream::Pipe,
                                .error = Stream::Inherited})
      .value();
}

/// A brain, and the carrier beside it. The carrier trusts only the account's real home folder: it
/// runs where a folder of the test's has taken that one's place.
class CarrierTest : public testing::Test {
 protected:
  void SetUp() override {
    brain =
        brain::Brain::start("carried", brain::start_shells(testing::shell_environment())).value();
    serving = std::thread([this] { brain->run(); });
    constexpr char carry[] =
        "mount --bind \"$1\" \"$2\" && exec env HOME=\"$2\" WSL_DISTRO_NAME=Debian "
        "/usr/bin/python3 -I -S -B -c "
        "'import base64,sys;exec(base64.b64decode(sys.argv.pop()))' \"$3\" Debian \"$4\"";
    carrier =
        start("/usr/bin/unshare", {"--mount", "/bin/sh", "-c", carry, "_", home.path(),
                                   getpwuid(getuid())->pw_dir, instance, carrier_script_base64()});
    link = link_to(*carrier);
  }
  ~CarrierTest() override {
    if (link) link->close();
    if (carrier) carrier->kill();
    brain->stop();
    serving.join();
  }

  std::string store(const std::string& png) {
    auto receipt = link->side_handle()->store(2, png, [] { return true; });
    return receipt ? *receipt : receipt.error().text;
  }
  std::vector<std::string> names() { return platform::disk().list(folder).value(); }

  testing::Home home;
  const std::string folder = home / ".ondrel-paste-v1";
  std::string instance = "carried";
  std::unique_ptr<brain::Brain> brain;
  std::thread serving;
  std::optional<Child> carrier;
  std::shared_ptr<headless::MuxTransport> link;
};

TEST_F(CarrierTest, CarriesABrainAndPictures) {
  if (getuid() != 0) GTEST_SKIP() << "only root can put another folder in place of a home";
  EXPECT_FALSE(link->side_handle()) << "nobody knows yet";
  auto greeted = greet_brain(link, "carried");
  ASSERT_TRUE(greeted) << greeted.error().text;
  auto session = open_local_session(*std::move(greeted), {.instance = "carried"});
  ASSERT_TRUE(session) << session.error().text;
  EXPECT_TRUE(session->view->create_terminal(""));

  const std::string largest = picture(5 << 20);
  const std::string receipt = store(largest);
  ASSERT_TRUE(headless::is_paste_receipt(receipt)) << receipt;
  EXPECT_TRUE(testing::read_file(folder + "/" + receipt + ".png") == largest);
  EXPECT_EQ(platform::disk().info(folder)->mode, 0700);
  EXPECT_EQ(platform::disk().info(folder + "/" + receipt + ".png")->mode, 0600);

  const std::string refused = "Linux image attachment refused";
  EXPECT_EQ(store(largest + "x"), refused);
  EXPECT_EQ(store("no picture"), refused);
  EXPECT_EQ(store(picture(100).substr(0, 99)), refused);
  int asked = 0;
  auto given_up = link->side_handle()->store(2, largest, [&] { return ++asked < 40; });
  EXPECT_EQ(given_up.error().text, "Image attachment cancelled");
  std::string during;
  asked = 0;
  auto first = link->side_handle()->store(2, picture(100), [&] {
    if (++asked == 2) during = store(picture(100));
    return true;
  });
  EXPECT_TRUE(first);
  EXPECT_EQ(during, refused) << "one at a time";
  EXPECT_EQ(names().size(), 2);

  chmod(folder.c_str(), 0755);
  EXPECT_EQ(store(picture(100)), refused);
  chmod(folder.c_str(), 0700);
  for (int i = 0; i < 1023; ++i) testing::write_file(folder + "/" + std::to_string(i), "");
  EXPECT_EQ(store(picture(100)), "Image attachment storage is full");
  EXPECT_TRUE(session->view->create_terminal("")) << "the brain is still there";
  session->view->brain()->connection->shut_down();
}

TEST(WslLink, WithoutTheCarrierItIsThePlainStream) {
  Child child = start("/bin/sh", {"-c", "printf ODRAW001; cat"});
  auto link = link_to(child);
  EXPECT_TRUE(link->write_all("there and back"));
  std::array<char, 100> buffer;
  size_t read = 0;
  while (read < 14) read += link->read(std::span(buffer).subspan(read)).value();
  EXPECT_EQ(std::string(buffer.data(), read), "there and back");
  EXPECT_FALSE(link->side_handle());
}

TEST(WslLink, AnUnknownGreetingIsAnError) {
  const std::pair<const char*, base::ErrorKind> cases[] = {
      {"printf 'Welcome!'", base::ErrorKind::InvalidData},
      {"printf ODRAW", base::ErrorKind::UnexpectedEnd},
      {"printf 'ODIMG001\\1\\0\\0\\0\\5\\0\\0\\0hello'; head -c 8 > /dev/null",
       base::ErrorKind::InvalidData},
  };
  for (const auto& [script, kind] : cases) {
    Child child = start("/bin/sh", {"-c", script});
    auto link = link_to(child);
    std::array<char, 8> buffer;
    EXPECT_EQ(link->read(buffer).error().kind, kind) << script;
    EXPECT_EQ(link->write_all("x").error().kind, kind) << script;
  }
}

TEST(WslLink, ClosingItEndsARead) {
  Child child = start("/bin/sh", {"-c", "exec sleep 100"});
  auto link = link_to(child);
  auto reading = std::async(std::launch::async, [&] {
    std::array<char, 8> buffer;
    return link->read(buffer).has_value();
  });
  link->close();
  EXPECT_FALSE(reading.get());
  child.kill();
}

}  // namespace
}  // namespace corvel
