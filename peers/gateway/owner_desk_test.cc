// What the owner of a gateway asks, and what becomes of its clients.
#include "peers/gateway/owner_desk.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <regex>
#include <thread>
#include <vector>

#include "headless/mux/connection.h"
#include "headless/records/invitation.h"
#include "headless/records/owner_request.h"
#include "peers/gateway/control_socket.h"
#include "peers/gateway/testing/own_port.h"
#include "peers/gateway/testing/running_brain.h"
#include "peers/gateway/testing/test_device.h"
#include "platform/os/disk.h"
#include "platform/os/network.h"
#include "platform/os/testing/stand_in.h"
#include "testing/home.h"

namespace gateway {
namespace {

namespace owner = headless::owner;
using std::chrono::seconds;

/// Takes so many steps, fails once, and works again.
struct FaultyDisk : platform::Disk {
  explicit FaultyDisk(int steps) : steps(steps) {}

  // The counter falls with each call and the call that finds 0 fails. With 2 steps, two calls
  // pass, the third fails and leaves 2 behind for -1, after which all pass again. The step is
  // taken before the real work, so a failed call has not touched the disk.
  base::Result<> step() {
    if (steps-- != 0) return {};
    return base::fail(base::ErrorKind::Other, "Input/output error");
  }
  base::Result<size_t> write(const platform::File& file, std::string_view bytes) override {
    TRY(step());
    return Disk::write(file, bytes);
  }
  base::Result<> sync(const platform::File& file) override {
    TRY(step());
    return Disk::sync(file);
  }
  base::Result<> rename(const platform::Place& from, const platform::Place& to,
                        platform::IfExists existing) override {
    TRY(step());
    return Disk::rename(from, to, existing);
  }

  // Below zero means that the failing step was reached. Tests raise the number of steps until this
  // stays false, and have then failed the operation at each of its steps.
  bool has_failed() const { return steps < 0; }

  // Atomic because the gateway writes from threads other than the test's.
  std::atomic<int> steps;
};

struct OwnerTest : testing::Test {
  OwnerTest() { start(); }

  void start() {
    // The old gateway must be gone before the new one is made, because both use the same port,
    // socket and folder. Assigning alone would start the second while the first still ran.
    gateway.reset();
    gateway = Gateway::start({.folder = home / "gateway",
                              .port = port.number(),
                              .instance = "main",
                              .machines = {{"Second", "two"}},
                              .control_socket = home / "run/control.sock"})
                  .value();
    // A look fills reply with the new boot and revision, without which the next change would be
    // refused.
    ask(owner::ReadSnapshot());
  }

  /// Whether the gateway did it. Its answer is in `reply`.
  bool ask(owner::OwnerAction action) {
    const bool is_look = std::holds_alternative<owner::ReadSnapshot>(action);
    owner::OwnerRequest request{.instance = "main", .action = std::move(action)};
    // A change quotes the boot and revision of the last reply, so the test acts like an owner who
    // has seen that state and no later one.
    if (!is_look) {
      request.boot = reply.snapshot.server.boot;
      request.revision = reply.snapshot.revision;
    }
    auto text = ask_gateway(home / "run/control.sock", json::to_text(request));
    // A refusal leaves reply as it was. The test can therefore send the same change again, or must
    // look first if it wants to see the present state.
    if (!text || text->empty()) return false;
    auto read = json::from_text<owner::ResponseV3>(*text);
    EXPECT_TRUE(read) << read.error().text;
    reply = *std::move(read);
    return true;
  }
  /// Gives the shared invitation.
  std::string invite() {
    // The generation comes from the last reply, so this also replaces an invitation that is still
    // open.
    const std::string generation = reply.snapshot.pairing.generation;
    EXPECT_TRUE(ask(owner::Access{owner::access::Public{generation, 600, "127.0.0.1"}}));
    return result<owner::Invitation>().payload;
  }
  void take(std::string_view invitation) {
    auto read = headless::parse_pairing_text(invitation).value();
    device.address = read.dial;
    device.access.pin = read.fingerprint;
    // The token replaces the key that the device may have had, so from here on it comes as a
    // stranger with an invitation.
    device.access.token = read.token;
  }
  /// Comes with the invitation, and waits.
  void come_with(std::string_view invitation) {
    take(invitation);
    // Opening the link lasts until the owner has decided, so it runs on a thread of its own. When
    // the device is let in, save_key puts its lasting key in place of the token, and later calls
    // of device.link() come with that key.
    coming = std::async(std::launch::async, [this] {
      headless::GatewayAdmission admission{.pending = [] {},
                                           .save_key =
                                               [&](const std::string& key) {
                                                 device.access.token = key;
                                                 return base::Result<>();
                                               }};
      return open_gateway_link(device.address, device.access, admission, nullptr);
    });
    while (ask(owner::ReadSnapshot()) && reply.snapshot.server.asks.empty()) continue;
  }
  /// Answers the device that waits, and is answered itself.
  void let_in() {
    const owner::Ask asked = reply.snapshot.server.asks.at(0);
    ASSERT_TRUE(ask(owner::Access{owner::access::Decide{asked, true, true, true}}));
    // Waiting makes sure that the key is saved before the test reads the device again. It uses
    // wait() and not get(), so a test can still take the link out of the future.
    coming.wait();
  }
  template <class T>
  const T& result() const {
    return std::get<T>(reply.result);
  }
  const owner::DeviceInfo& laptop() const { return reply.snapshot.devices.at(0); }
  std::vector<owner::Device> devices() const {
    std::vector<owner::Device> found;
    for (const owner::DeviceInfo& info : reply.snapshot.devices) found.push_back(info.device);
    return found;
  }

  // Declared before the gateway, so the folder outlives the gateway that writes in it.
  testing::Home home;
  OwnPort port;
  std::unique_ptr<Gateway> gateway;
  owner::ResponseV3 reply;
  TestDevice device;
  // Declared last and so destroyed first: the destructor of a future from std::async waits for its
  // thread, which still uses the device above.
  std::future<headless::LinkResult<headless::GatewayLink>> coming;
};

TEST_F(OwnerTest, ADeviceComesWithTheSharedInvitationAndStaysAsLongAsTheOwnerWants) {
  RunningBrain brain("main");
  const std::string generation = reply.snapshot.pairing.generation;
  ASSERT_TRUE(ask(owner::Access{owner::access::Public{generation, 600, "127.0.0.1"}}));
  // The boot and revision are fresh here, as ask() takes them from the new reply. It is the old
  // generation that makes this one stale.
  EXPECT_FALSE(ask(owner::Access{owner::access::Public{generation, 600, "127.0.0.1"}})) << "stale";
  EXPECT_NEAR(static_cast<double>(reply.snapshot.pairing.seconds_left), 600, 60);
  come_with(result<owner::Invitation>().payload);
  // Waiting does not use the invitation up; the owner's consent further down does.
  EXPECT_FALSE(reply.snapshot.pairing.spent);

  owner::Ask asked = reply.snapshot.server.asks.at(0);
  EXPECT_EQ(asked.id, "laptop");
  ASSERT_TRUE(ask(owner::Access{owner::access::Decide{asked, true, true, false}}));
  EXPECT_TRUE(reply.snapshot.server.asks.empty());
  EXPECT_TRUE(reply.snapshot.pairing.spent);
  EXPECT_EQ(laptop().device.files, "none");
  auto link = coming.get();
  ASSERT_TRUE(link) << link.error().text;
  EXPECT_FALSE(link->allows_files);

  // The patch holds the device with files "none". Once applied, the device has "read", so the same
  // patch no longer matches it and the second try is refused.
  owner::DevicePatch patch{.device = laptop().device, .files = true, .expiry = 3600, .own = true};
  ASSERT_TRUE(ask(owner::UpdateDevice{patch}));
  EXPECT_FALSE(ask(owner::UpdateDevice{patch})) << "the device has changed since";
  EXPECT_TRUE(laptop().own && laptop().expires);
  // The change of files has cut the old link, so the device links again with its key and finds its
  // new right.
  link = device.link();
  ASSERT_TRUE(link) << link.error().text;
  EXPECT_TRUE(link->allows_files);

  // With rights taken down to "view", the way to the other machine is closed to it, and full
  // rights open the gateway's link again.
  ASSERT_TRUE(ask(owner::Access{owner::access::Rights{laptop().device, false}}));
  auto place = open_gateway_place(device.address, device.access, {"two", 1}, nullptr);
  EXPECT_EQ(place.error().text, "Corvel gateway refused access") << "whatever a client makes of it";
  ASSERT_TRUE(ask(owner::Access{owner::access::Rights{laptop().device, true}}));
  link = device.link();
  ASSERT_TRUE(link) << link.error().text;

  std::array<char, 4096> buffer;
  // Zero seconds ends the access at once. The read loop finishes when the gateway drops the link,
  // and the key is then of no use.
  ASSERT_TRUE(ask(owner::Access{owner::access::Expiry{laptop().device, 0}}));
  while (link->transport->read(buffer)) continue;  // until it is cut off
  EXPECT_FALSE(device.link());
  // No value lifts the end. The entry and its key were still there, so the device needs no new
  // invitation.
  ASSERT_TRUE(ask(owner::Access{owner::access::Expiry{laptop().device, {}}}));
  link = device.link();
  ASSERT_TRUE(link) << link.error().text;
  ASSERT_TRUE(ask(owner::Access{owner::access::Revoke{laptop().device}}));
  while (link->transport->read(buffer)) continue;
  EXPECT_TRUE(reply.snapshot.devices.empty());
}

TEST_F(OwnerTest, AnInvitationOutlivesTheGatewayUntilADeviceHasUsedIt) {
  RunningBrain brain("main");
  const std::string invitation = invite();
  const std::string generation = reply.snapshot.pairing.generation;
  // The restart reads the invitation back from the folder: the generation is the same and the time
  // goes on running.
  start();
  EXPECT_EQ(reply.snapshot.pairing.generation, generation);
  EXPECT_NEAR(static_cast<double>(reply.snapshot.pairing.seconds_left), 600, 60);
  EXPECT_FALSE(reply.snapshot.pairing.spent);
  come_with(invitation);
  // The device still holds the token at this point, because no key has been given yet. The file
  // must not contain it in plain form.
  EXPECT_FALSE(testing::read_file(home / "gateway/invitations.json").contains(device.access.token));
  ASSERT_TRUE(ask(
      owner::Access{owner::access::Decide{reply.snapshot.server.asks.at(0), true, true, true}}));
  auto link = coming.get();
  ASSERT_TRUE(link) << link.error().text;

  start();
  EXPECT_TRUE(reply.snapshot.pairing.spent);
  EXPECT_TRUE(device.link()) << "with its key";
  // The same invitation a second time: it was spent by the first visit, and the restart has not
  // made it good again.
  take(invitation);
  EXPECT_EQ(device.link().error().text, "Corvel gateway refused access");
}

TEST_F(OwnerTest, AnInvitationThatWasClosedLetsNobodyInWhoHadComeWithIt) {
  come_with(invite());
  const owner::Ask asked = reply.snapshot.server.asks.at(0);
  // The device is still waiting when its invitation is closed. Consent must then fail, while a
  // refusal must still reach it, or it would wait on for an answer.
  ASSERT_TRUE(ask(owner::Access{owner::access::Close{reply.snapshot.pairing.generation}}));
  // This failure leaves the revision and reply alone, so the next line can answer the same Ask.
  EXPECT_FALSE(ask(owner::Access{owner::access::Decide{asked, true, true, true}}));
  ASSERT_TRUE(ask(owner::Access{owner::access::Decide{asked, false, false, false}}));
  EXPECT_EQ(coming.get().error().text, "Corvel gateway refused access");
  ask(owner::ReadSnapshot());
  EXPECT_TRUE(reply.snapshot.devices.empty());
}

TEST_F(OwnerTest, AnInvitationFromBeforeARestartIsTakenBack) {
  using Way = std::function<owner::AccessOp(const std::string& generation)>;
  // Three ways to end an invitation. Each builds its request from the generation that the
  // restarted gateway reports, not from the one in use before it.
  const std::pair<const char*, Way> ways[] = {
      {"closed", [](auto& generation) { return owner::access::Close{generation}; }},
      {"replaced",
       [](auto& generation) {
         return owner::access::Public{generation, 600, "127.0.0.1"};
       }},
      {"the lock is changed", [](auto& generation) {
         return owner::access::ChangeLock{generation, "127.0.0.1"};
       }}};
  for (const auto& [name, way] : ways) {
    SCOPED_TRACE(name);
    take(invite());
    start();
    const owner::Access asked{way(reply.snapshot.pairing.generation)};
    {
      // The first step on the disk fails, so nothing is written. The braces end the fault before
      // the same request is sent again, and its success shows that the failure had not changed the
      // generation.
      FaultyDisk disk(0);
      platform::StandIn<platform::Disk> in_force(disk);
      EXPECT_FALSE(ask(asked));
    }
    ASSERT_TRUE(ask(asked));
    EXPECT_EQ(device.link().error().text, "Corvel gateway refused access");
    // A second restart shows that the end of the invitation was written down and did not live in
    // memory alone.
    start();
    EXPECT_EQ(device.link().error().text, "Corvel gateway refused access") << "after a restart";
  }
}

TEST_F(OwnerTest, AnInvitationThatEndedWhileTheGatewayWasAwayIsForgotten) {
  take(invite());
  // The gateway is stopped first, so that it neither holds nor overwrites the file that is edited
  // here. The end becomes 1, one second after the Unix epoch.
  gateway.reset();
  const std::string file = home / "gateway/invitations.json";
  const std::regex end(R"("end":[0-9]+)");
  testing::write_file(file, std::regex_replace(testing::read_file(file), end, R"("end":1)"));
  start();
  EXPECT_EQ(reply.snapshot.pairing.seconds_left, 0);
  EXPECT_EQ(device.link().error().text, "Corvel gateway refused access");
  ASSERT_TRUE(gateway->invite(Invitation::Shared));
  // Writing the next invitation drops the ended one. The comma in the search matters: a real end
  // such as 1750000000 also begins with 1 and would match without it.
  EXPECT_FALSE(testing::read_file(file).contains(R"("end":1,)"));
}

TEST_F(OwnerTest, WhereverTheDiskFailsNoInvitationIsLeftBesideTheKeyThatItGave) {
  // Starts as true so that the first round runs. The steps then go 0, 1, 2 and so on, until a
  // round ends without reaching its fault.
  bool has_failed = true;
  for (int steps = 0; has_failed; ++steps) {
    SCOPED_TRACE(steps);
    come_with(invite());
    const owner::Ask asked = reply.snapshot.server.asks.at(0);
    FaultyDisk disk(steps);
    bool is_let_in = false;
    {
      platform::StandIn<platform::Disk> in_force(disk);
      is_let_in = ask(owner::Access{owner::access::Decide{asked, true, true, true}});
      // Stopping the gateway while the fault is in force lets the remaining writes meet it too.
      // Only then is has_failed a final answer.
      gateway.reset();  // until then the visit is being written
      has_failed = disk.has_failed();
    }
    coming.wait();
    start();
    // Either the key was not kept or the invitation is marked as spent. A kept key beside a usable
    // invitation would let a second device in.
    EXPECT_TRUE(reply.snapshot.devices.empty() || reply.snapshot.pairing.spent);
    // If the owner was told yes, the device must still be there after the restart.
    EXPECT_TRUE(!is_let_in || !reply.snapshot.devices.empty());
  }
}

TEST_F(OwnerTest, WhoeverCannotBeLetInIsLetInWithTheNextTry) {
  bool has_failed = true;
  for (int steps = 0; has_failed; ++steps) {
    SCOPED_TRACE(steps);
    come_with(invite());
    // Built once and sent up to twice, since the second try must work with the very same answer
    // from the owner.
    const owner::Access allow{
        owner::access::Decide{reply.snapshot.server.asks.at(0), true, true, true}};
    bool is_let_in = false;
    {
      FaultyDisk disk(steps);
      platform::StandIn<platform::Disk> in_force(disk);
      is_let_in = ask(allow);
      // Waiting is right only after consent. Without it the device is still held at the door, and
      // this line would not return.
      if (is_let_in) coming.wait();  // until then its visit is being written
      has_failed = disk.has_failed();
    }
    // The second request is sent only if the first failed, now with a sound disk. It succeeds only
    // if the visitor is still waiting without a verdict.
    EXPECT_TRUE(is_let_in || ask(allow));
    coming.wait();
  }
}

TEST_F(OwnerTest, WhatCannotBeWrittenHasNotChangedAndCanBeTriedAgain) {
  using Change = std::function<owner::AccessOp(const owner::Device& device)>;
  // Each entry makes its request from the device as it stands in that round. The change of lock
  // reads the generation when it is called, because each new invitation brings another.
  const std::pair<const char*, Change> changes[] = {
      {"rights",
       [](auto& device) {
         return owner::access::Rights{device, false};
       }},
      {"a new key", [](auto& device) { return owner::access::Rekey{device}; }},
      {"revoked", [](auto& device) { return owner::access::Revoke{device}; }},
      {"the lock is changed",
       [this](auto&) {
         return owner::access::ChangeLock{reply.snapshot.pairing.generation, "headless.test"};
       }},
  };
  for (const auto& [name, change] : changes) {
    SCOPED_TRACE(name);
    bool is_done = true, has_failed = true;
    for (int steps = 0; has_failed; ++steps) {
      SCOPED_TRACE(steps);
      // After a failed change the device must be as before, so the next round goes on with it. A
      // new device is let in only at the beginning or after a change that succeeded.
      if (is_done) {
        come_with(invite());
        let_in();
        // Letting the device in has spent the first invitation. This one is open, so the test can
        // see whether a failed change disturbs it.
        invite();
      }
      const std::vector<owner::Device> before = devices();
      const std::string invitation = reply.snapshot.pairing.generation;
      {
        FaultyDisk disk(steps);
        platform::StandIn<platform::Disk> in_force(disk);
        is_done = ask(owner::Access{change(before.at(0))});
        has_failed = disk.has_failed();
      }
      // A refused request leaves reply untouched, so the gateway has to be asked what it now
      // believes.
      ask(owner::ReadSnapshot());
      const std::vector<owner::Device> told = devices();
      const std::string told_invitation = reply.snapshot.pairing.generation;
      // No means that nothing has changed, neither the devices nor the invitation. The restart
      // below then shows that the files say the same as the memory did.
      EXPECT_TRUE(is_done || (told == before && told_invitation == invitation));
      start();
      EXPECT_EQ(devices(), told) << "after a restart";
      EXPECT_EQ(reply.snapshot.pairing.generation, told_invitation) << "after a restart";
    }
  }
  // The last entry changes the lock, which removes all devices and makes their keys worthless.
  EXPECT_TRUE(reply.snapshot.devices.empty());
  EXPECT_EQ(device.link().error().text, "Corvel gateway refused access");
}

TEST_F(OwnerTest, TheLockStaysWhereNobodyCouldBeInvitedToTheNewOne) {
  come_with(invite());
  let_in();
  // With a default of 0 seconds the new invitation cannot be issued. The request has to fail
  // before the old lock is given up, or the owner would have lost the devices with no way to
  // invite them.
  ASSERT_TRUE(ask(owner::SetServerPrefs{{.default_invite_ttl = 0}}));
  const std::string generation = reply.snapshot.pairing.generation;
  EXPECT_FALSE(ask(owner::Access{owner::access::ChangeLock{generation, "headless.test"}}));
  ask(owner::ReadSnapshot());
  EXPECT_EQ(reply.snapshot.devices.size(), 1);
  EXPECT_EQ(reply.snapshot.pairing.generation, generation);
}

TEST_F(OwnerTest, NobodyIsCutOffByWhatCannotBeWritten) {
  RunningBrain brain("main");
  come_with(invite());
  let_in();
  auto link = coming.get();
  ASSERT_TRUE(link) << link.error().text;
  // All three are made from one reply. That works because each is refused, so neither the device
  // nor the generation moves between them.
  const owner::AccessOp changes[] = {
      owner::access::Rights{laptop().device, false}, owner::access::Rekey{laptop().device},
      owner::access::ChangeLock{reply.snapshot.pairing.generation, "headless.test"}};
  for (const owner::AccessOp& change : changes) {
    // A new disk for each change, since one that has failed once lets everything pass afterwards.
    FaultyDisk disk(0);
    platform::StandIn<platform::Disk> in_force(disk);
    EXPECT_FALSE(ask(owner::Access{change}));
  }
  // A greeting through the old link reaches the brain, which shows that the link itself was kept
  // and not merely replaced.
  EXPECT_TRUE(headless::MuxConnection::connect(link->transport,
                                               mux_proto::ClientHello::create("main"), {}));
}

TEST_F(OwnerTest, ADeviceIsCutOffInTimeWhileOthersKeepComing) {
  RunningBrain brain("main");
  come_with(invite());
  let_in();
  auto link = coming.get();
  ASSERT_TRUE(link) << link.error().text;
  std::atomic<bool> is_cut_off = false;
  // Strangers keep connecting for up to 600 rounds of 50 ms, about 30 seconds. If the gateway put
  // off the cut until they stopped, this would run to its end and return false.
  auto others = std::async(std::launch::async, [&] {
    const auto address = gateway->address();
    for (int i = 0; i < 600 && !is_cut_off; ++i) {
      (void)platform::network().connect(address, base::Instant::clock::now() + seconds(10));
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return is_cut_off.load();
  });
  // The end is now, but the request does not cut the link itself, so the gateway has to notice it
  // while it is busy with arrivals.
  ASSERT_TRUE(ask(owner::Access{owner::access::Expiry{laptop().device, 0}}));
  std::array<char, 4096> buffer;
  while (link->transport->read(buffer)) continue;
  is_cut_off = true;
  EXPECT_TRUE(others.get());
}

TEST_F(OwnerTest, NobodyWhoWaitsHidesTheOthersFromTheOwner) {
  const std::string refused = "Corvel gateway refused access";
  take(invite());
  TestDevice other = device;
  // A name of 257 characters is read and answered with a refusal. One of 65536 is not read to its
  // end, so the error is a different one.
  other.access.device.name = std::string(257, 'x');
  EXPECT_EQ(other.link().error().text, refused);
  other.access.device.name = std::string(1 << 16, 'x');
  EXPECT_NE(other.link().error().text, refused) << "nobody reads so much of a stranger";

  // Declared before the futures and so destroyed after them: their threads hold a reference to it
  // until they finish.
  const platform::Wake go = platform::Wake::create().value();
  std::vector<std::future<std::string>> waiting;
  // Each visitor must appear in the owner's list before the next one comes. All ten use the same
  // device and are still listed one by one.
  for (size_t count = 1; count <= 10; ++count) {
    waiting.push_back(std::async(std::launch::async, [&] {
      const headless::GatewayAdmission admission{
          .pending = [] {}, .save_key = [](const std::string&) { return base::Result<>(); }};
      return open_gateway_link(device.address, device.access, admission, &go).error().text;
    }));
    while (ask(owner::ReadSnapshot()) && reply.snapshot.server.asks.size() < count) continue;
  }
  // With ten waiting, the eleventh is turned away at once instead of pushing one of them out of
  // the list.
  EXPECT_EQ(device.link().error().text, refused);
  // Ends the ten waits. Without it the destructors of the futures would wait for an owner who does
  // not answer.
  go.set();
}

TEST_F(OwnerTest, AnOlderGatewayPassesOverWhatANewerOneHasWritten) {
  come_with(invite());
  let_in();
  ASSERT_TRUE(ask(owner::Access{owner::access::Expiry{laptop().device, 3600}}));
  ASSERT_TRUE(ask(owner::SetServerPrefs{{.invite_host = "headless.test"}}));
  invite();
  // A copy, because start() below overwrites reply.
  const owner::SnapshotV3 before = reply.snapshot;
  ASSERT_TRUE(before.devices.at(0).expires);
  gateway.reset();
  for (const char* name : {"devices.json", "invitations.json", "owner.json"}) {
    const std::string file = home / "gateway/" + name;
    // Matches each opening brace, so the unknown member goes into nested objects too and not just
    // the outermost one. The added text is not searched again.
    const std::regex begin(R"(\{)");
    testing::write_file(
        file, std::regex_replace(testing::read_file(file), begin, R"({"newer":[{"more":1}],)"));
  }
  start();
  EXPECT_EQ(laptop().device, before.devices.at(0).device);
  EXPECT_EQ(laptop().expires, before.devices.at(0).expires);
  // No brain runs in this test, so a known key gets as far as the missing mux. An unknown one
  // would have been refused at the door.
  EXPECT_EQ(device.link().error().text, "the gateway's mux is unavailable") << "its key is known";
  EXPECT_EQ(reply.snapshot.pairing.generation, before.pairing.generation);
  EXPECT_EQ(reply.snapshot.prefs, before.prefs);
}

TEST_F(OwnerTest, ADamagedFileIsNamed) {
  come_with(invite());
  let_in();
  ASSERT_TRUE(ask(owner::SetServerPrefs{{.invite_host = "headless.test"}}));
  gateway.reset();
  const std::string folder = home / "gateway";
  // The gateway can do without these two: it names the file on stderr, sets its contents aside
  // under ".damaged" and begins anew with no invitation and default prefs. The devices are not
  // affected.
  for (const char* name : {"/invitations.json", "/owner.json"}) {
    testing::write_file(folder + name, "[{}");
    ::testing::internal::CaptureStderr();
    start();
    EXPECT_TRUE(::testing::internal::GetCapturedStderr().contains(folder + name));
    EXPECT_EQ(testing::read_file(folder + name + ".damaged"), "[{}");
  }
  EXPECT_EQ(reply.snapshot.devices.size(), 1);
  EXPECT_EQ(reply.snapshot.pairing.generation, "none");
  EXPECT_EQ(reply.snapshot.prefs, owner::ServerPrefs());

  gateway.reset();
  // Without these two the gateway does not start, and the error begins with the path. In the
  // second round devices.json is still damaged, yet identity.pem is named, so the identity has to
  // be read before the devices.
  for (const char* name : {"/devices.json", "/identity.pem"}) {
    testing::write_file(folder + name, "[{}]");
    auto started = Gateway::start({.folder = folder});
    ASSERT_FALSE(started);
    EXPECT_TRUE(started.error().text.starts_with(folder + name + ": ")) << started.error().text;
  }
}

TEST_F(OwnerTest, WhatTheOwnerChangesIsKeptAndHoldsUpdatesOff) {
  const base::Instant before = gateway->last_input();
  // A look must not count as input, or an owner's client that merely refreshes its view would hold
  // updates off.
  ASSERT_TRUE(ask(owner::ReadSnapshot()));
  EXPECT_EQ(gateway->last_input(), before);
  ASSERT_TRUE(ask(owner::SetServerPrefs{{.invite_host = "headless.test"}}));
  EXPECT_GT(gateway->last_input(), before);
  start();
  EXPECT_EQ(reply.snapshot.prefs.invite_host, "headless.test");
}

TEST_F(OwnerTest, WhoAsksForWhatTheServerDoesNotHaveIsToldSo) {
  // Being told that there is nothing of the kind is an answer and not a refusal, so ask() is true
  // and the result is a Message.
  ASSERT_TRUE(ask(owner::Discover{{"Build", "build.test", "ci", 22, "main", ""}}));
  EXPECT_TRUE(result<owner::Message>().message.contains("не подключается к другим машинам"));
  ASSERT_TRUE(ask(owner::SetCaptions{reply.snapshot.policy, "secret"}));
  // The reply and the snapshot must give the same reason for the missing captions.
  EXPECT_EQ(result<owner::Message>().message, reply.snapshot.model_health);
  for (const owner::SettingV3& setting : reply.snapshot.settings)
    EXPECT_FALSE(setting.value.empty() || setting.source.empty()) << setting.id;
}

}  // namespace
}  // namespace gateway
