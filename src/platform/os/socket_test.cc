/*
 * Tests addresses, TCP and Unix connections, waiting, and the lookup of a brain through a pipe's
 * name. Most tests use real sockets: a listener is opened, a client connects, and the helper
 * accept() takes the other end, so both sides live in one process. Where a failure is hard to
 * cause for real, a StandIn puts another Network or Disk in force for its scope. The LocalBrain
 * tests set HOME to a folder of their own, from which the brain's places are derived.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <future>

#include "platform/os/disk.h"
#include "platform/os/local_brain.h"
#include "platform/os/network.h"
#include "platform/os/testing/stand_in.h"
#include "platform/os/wait.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using base::ErrorKind;
using testing::TempFolder;

// A deadline, not a duration. Five seconds is far more than a local connection needs, so reaching
// it means a failure and not a slow machine.
base::Instant soon(std::chrono::milliseconds wait = 5s) {
  return base::Instant::clock::now() + wait;
}

SocketAddress address(const char* text) {
  return SocketAddress::parse(text).value();
}

// Listeners don't block, so accepting without waiting first could fail with "would block".
Socket accept(const Listener& listener) {
  EXPECT_EQ(wait_for(listener.descriptor(), Want::Read, soon()).value(), Waited::Ready);
  return listener.accept().value();
}

// A single read of at most 100 bytes; an empty text means that the other side sends no more.
std::string read_some(const Socket& socket) {
  std::string buffer(100, '\0');
  buffer.resize(socket.read(buffer).value());
  return buffer;
}

TEST(SocketAddress, ReadsOnlyAddressesAndWritesTheUsualForm) {
  struct Case {
    std::string_view text;
    std::optional<std::string> usual;
  };
  // Each text stands with the form that text() should give back, or with nothing where parse()
  // must refuse it. The last one needs its length, 9 + 1 + 1 + 3 = 14, because it has a zero byte
  // inside.
  const Case cases[] = {
      {"127.0.0.1:80", "127.0.0.1:80"},   {"127.0.0.1:0080", "127.0.0.1:80"},
      {"[::1]:65535", "[::1]:65535"},     {"[0:0::1]:1", "[::1]:1"},
      {"[fe80::1%3]:1", "[fe80::1%3]:1"}, {"127.0.0.01:80", std::nullopt},
      {"127.0.0.1:65536", std::nullopt},  {"127.0.0.1:+80", std::nullopt},
      {"127.0.0.1", std::nullopt},        {"::1:80", std::nullopt},
      {"localhost:80", std::nullopt},     {" 127.0.0.1:80", std::nullopt},
      {"[fe80::1%]:1", std::nullopt},     {{"127.0.0.1\0x:80", 14}, std::nullopt},
  };
  for (const Case& c : cases) {
    auto read = SocketAddress::parse(c.text);
    EXPECT_EQ(read ? std::optional(read->text()) : std::nullopt, c.usual) << c.text;
  }
  EXPECT_TRUE(address("127.5.5.5:1").is_loopback());
  // An IPv4 address mapped into IPv6 isn't recognised as loopback.
  EXPECT_FALSE(address("[::ffff:127.0.0.1]:1").is_loopback());
  EXPECT_TRUE(address("[::]:1").is_unspecified());
  EXPECT_FALSE(address("[::1]:1").is_unspecified());
  // 239 is the last first byte of IPv4 multicast, and 240 lies just beyond it.
  EXPECT_TRUE(address("239.1.1.1:1").is_multicast());
  EXPECT_FALSE(address("240.1.1.1:1").is_multicast());
}

TEST(Network, ConnectsBothWaysAndTellsBothAddresses) {
  // Port 0 lets the system pick a free one; listener.address() then tells which.
  for (const char* own : {"127.0.0.1:0", "[::1]:0"}) {
    Listener listener = network().listen(address(own)).value();
    EXPECT_EQ(listener.accept().error().kind, ErrorKind::WouldBlock);
    Socket client = network().connect(listener.address().value(), soon()).value();
    Socket server = accept(listener);
    ASSERT_TRUE(client.set_no_delay());
    // What one end calls its own address is the peer's address for the other, ports included.
    EXPECT_EQ(client.local_address().value(), server.peer_address().value());
    EXPECT_EQ(client.peer_address().value(), server.local_address().value());

    ASSERT_TRUE(client.write_all("question"));
    // Closes only the client's sending half: the server reads the question, then the end, and can
    // still answer.
    client.shut_down(Socket::Ways::Sending);
    EXPECT_EQ(read_some(server), "question");
    EXPECT_EQ(read_some(server), "");
    ASSERT_TRUE(server.write_all("answer"));
    EXPECT_EQ(read_some(client), "answer");
  }
}

TEST(Network, ARefusalIsAnErrorAndATestCanStageOne) {
  // The listener is a temporary that is gone after this statement, so its port was valid a moment
  // ago but nobody listens there now.
  SocketAddress closed = network().listen(address("127.0.0.1:0")).value().address().value();
  EXPECT_EQ(network().connect(closed, soon()).error().number, ECONNREFUSED);

  struct Unplugged : Network {
    base::Result<Socket> connect(const SocketAddress&, base::Instant) override {
      return base::fail(ErrorKind::TimedOut, "Connection timed out");
    }
  } unplugged;
  StandIn<Network> in_force(unplugged);
  EXPECT_EQ(network().connect(closed, soon()).error().kind, ErrorKind::TimedOut);
}

TEST(Network, KnowsTheAddressesOfThisMachine) {
  EXPECT_TRUE(network().test_own_address(address("127.0.0.1:0")));
  // This address is from a block reserved for documentation, so no machine should have it as its
  // own.
  EXPECT_FALSE(network().test_own_address(address("192.0.2.1:0")));
  auto addresses = network().resolve("127.0.0.1", 80).value();
  ASSERT_EQ(addresses.size(), 1u);
  EXPECT_EQ(addresses[0].text(), "127.0.0.1:80");
  EXPECT_EQ(network().resolve("no such host", 80).error().kind, ErrorKind::NotFound);
}

TEST(Socket, ShuttingDownEndsAReadThatWaitsInAnotherThread) {
  TempFolder folder;
  Listener listener = network().listen(folder / "socket").value();
  Socket client = network().connect(folder / "socket", soon()).value();
  Socket server = accept(listener);
  // Shutting down through this second handle shows that the connection itself ends, not just one
  // descriptor.
  Socket second = client.duplicate().value();
  auto reading = std::async(std::launch::async, [&] { return read_some(client); });
  // Still waiting after 20 ms: the read really blocks, so what ends it below is the shutdown.
  EXPECT_EQ(reading.wait_for(20ms), std::future_status::timeout);
  second.shut_down();
  EXPECT_EQ(reading.get(), "");
  // An error rather than a SIGPIPE, which would end the test program.
  EXPECT_EQ(client.write_all("too late").error().kind, ErrorKind::BrokenPipe);
}

TEST(Wait, TellsWhyItEnded) {
  TempFolder folder;
  Listener listener = network().listen(folder / "socket").value();
  Socket client = network().connect(folder / "socket", soon()).value();
  std::optional<Socket> server = accept(listener);
  Wake wake = Wake::create().value();
  const Descriptor& end = client.descriptor();
  EXPECT_EQ(wait_for(end, Want::Write, soon(), &wake).value(), Waited::Ready);
  // Nothing has been sent yet, so only the deadline can end this wait.
  EXPECT_EQ(wait_for(end, Want::Read, soon(5ms), &wake).value(), Waited::TimedOut);
  // Set before the wait begins: a wake isn't lost when nobody is waiting yet.
  wake.set();
  EXPECT_EQ(wait_for(end, Want::Read, {}, &wake).value(), Waited::Woken);
  EXPECT_TRUE(wake.take());
  // The first take() used up the wake, so the second finds none, and the wait below can end as
  // Ready.
  EXPECT_FALSE(wake.take());
  ASSERT_TRUE(server->write_all("x"));
  EXPECT_EQ(wait_for(end, Want::Read, {}, &wake).value(), Waited::Ready);
}

/// A home folder of its own, with a listening brain.
class LocalBrain : public testing::Test {
 protected:
  void SetUp() override { setenv("HOME", home_.path().c_str(), 1); }

  Listener start_brain(std::string_view instance) {
    BrainPlace place = brain_place(instance);
    // The last folder is the one that holds the socket. It must exist before listen(), which
    // creates the socket's file in it.
    EXPECT_TRUE(create_folders(place.private_folders.back()));
    return network().listen(place.socket).value();
  }

  // Goes by the pipe's name, made of the instance and this user's id, so these tests cover the way
  // from that name to the socket's path.
  base::Result<Socket> connect(std::string_view instance) {
    return connect_named_pipe(fmt::format("ondrel-mux.{}.{}", instance, user_sid()));
  }

  TempFolder home_;
};

TEST_F(LocalBrain, ListensInTheHomeFolderUnlessThatPathIsTooLong) {
  setenv("HOME", "/home/me", 1);
  EXPECT_EQ(brain_place("main").socket, "/home/me/.local/state/ondrel/mux/main/brain.sock");
  // "/home/me/.local/state/ondrel/mux/" has 33 bytes.
  std::string shared = fmt::format("/tmp/ondrel-{}", geteuid());
  // An instance name of 51 letters still lies below the home folder, with one private folder. One
  // letter more moves it to /tmp, where the user's shared folder has to be private as well as the
  // instance's.
  EXPECT_EQ(brain_place(std::string(51, 'i')).private_folders.size(), 1u);
  EXPECT_EQ(brain_place(std::string(52, 'i')).private_folders,
            (std::vector{shared, shared + "/" + std::string(52, 'i')}));
}

TEST_F(LocalBrain, IsReachedByThePipesNameOfThisUser) {
  Listener brain = start_brain("work.2");
  EXPECT_EQ(disk().info(brain_place("work.2").socket).value().mode, 0600u);
  ASSERT_TRUE(connect("work.2"));
  EXPECT_EQ(connect("main").error().kind, ErrorKind::NotFound);
  // Joined to the mux folder, this name would lead back to the running brain's socket, so it has
  // to be refused as a name.
  EXPECT_EQ(connect("../mux/work.2").error().kind, ErrorKind::NotFound);
  // The right instance with another user's id, and below it this user's id without an instance.
  EXPECT_EQ(connect_named_pipe("ondrel-mux.work.2.S-1-5-18").error().kind, ErrorKind::NotFound);
  EXPECT_EQ(connect_named_pipe("ondrel-mux." + user_sid()).error().kind, ErrorKind::NotFound);
}

TEST_F(LocalBrain, IsRefusedInAFolderThatOthersMayEnterOrThatLeadsElsewhere) {
  Listener brain = start_brain("main");
  std::string folder = brain_place("main").private_folders.back();
  // Mode 0710 lets the group enter the folder. Connecting works again with 0700, so the mode alone
  // caused the refusal.
  std::filesystem::permissions(folder, std::filesystem::perms(0710));
  EXPECT_EQ(connect("main").error().kind, ErrorKind::AccessDenied);
  std::filesystem::permissions(folder, std::filesystem::perms(0700));
  ASSERT_TRUE(connect("main"));
  // The link leads to a folder that was accepted just before, so what is refused is the link
  // itself.
  std::filesystem::create_directory_symlink(folder, brain_place("linked").private_folders.back());
  EXPECT_EQ(connect("linked").error().kind, ErrorKind::AccessDenied);

  // Reports each file's owner as one id higher, which makes the user's own folder look like
  // somebody else's without needing root.
  struct ForeignDisk : Disk {
    base::Result<FileInfo> info(const Place& place, Links links) override {
      FileInfo info = TRY(Disk::info(place, links));
      ++info.owner;
      return info;
    }
  } foreign;
  StandIn<Disk> in_force(foreign);
  EXPECT_EQ(connect("main").error().kind, ErrorKind::AccessDenied);
}

TEST_F(LocalBrain, IsRefusedWhenAnotherUserListens) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can listen as somebody else";
  BrainPlace place = brain_place("main");
  ASSERT_TRUE(create_folders(place.private_folders.back()));
  std::optional<Listener> brain = network().listen(place.socket).value();
  // The folder and the socket's file were made by root and pass the checks on the disk. Listening
  // again under another user id changes only the credentials that the system reports for the peer,
  // so the refusal must come from those.
  ASSERT_EQ(seteuid(65534), 0);
  ::listen(brain->descriptor().number(), 1);
  ASSERT_EQ(seteuid(0), 0);
  base::Result<Socket> refused = connect("main");
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().text, place.socket + " belongs to another user");
}

}  // namespace
}  // namespace platform
