// What the owner of a gateway asks, and what becomes of its clients.
#include "peers/gateway/owner_desk.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <future>

#include "headless/records/invitation.h"
#include "headless/records/owner_request.h"
#include "peers/gateway/control_socket.h"
#include "peers/gateway/testing/running_brain.h"
#include "peers/gateway/testing/test_device.h"
#include "testing/temp_folder.h"

namespace gateway {
namespace {

namespace owner = headless::owner;
using std::chrono::seconds;

struct OwnerTest : testing::Test {
  OwnerTest() {
    setenv("HOME", home.path().c_str(), 1);
    setenv("SHELL", "/bin/sh", 1);
    start();
  }

  void start() {
    gateway.reset();
    gateway = Gateway::start({.folder = home / "gateway",
                              .instance = "main",
                              .machines = {{"Second", "two"}},
                              .control_socket = home / "run/control.sock"})
                  .value();
    ask(owner::ReadSnapshot());
  }

  /// Whether the gateway did it. Its answer is in `reply`.
  bool ask(owner::OwnerAction action) {
    const bool is_look = std::holds_alternative<owner::ReadSnapshot>(action);
    owner::OwnerRequest request{.instance = "main", .action = std::move(action)};
    if (!is_look) {
      request.boot = reply.snapshot.server.boot;
      request.revision = reply.snapshot.revision;
    }
    auto text = ask_gateway(home / "run/control.sock", json::to_text(request));
    if (!text || text->empty()) return false;
    auto read = json::from_text<owner::ResponseV3>(*text);
    EXPECT_TRUE(read) << read.error().text;
    reply = *std::move(read);
    return true;
  }
  /// Comes with the invitation, and waits.
  void come_with(std::string_view invitation) {
    auto read = headless::parse_pairing_text(invitation).value();
    device.address = read.dial;
    device.access.pin = read.fingerprint;
    device.access.token = read.token;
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
  template <class T>
  const T& result() const {
    return std::get<T>(reply.result);
  }
  const owner::DeviceInfo& laptop() const { return reply.snapshot.devices.at(0); }

  testing::TempFolder home;
  std::unique_ptr<Gateway> gateway;
  owner::ResponseV3 reply;
  TestDevice device;
  std::future<headless::LinkResult<headless::GatewayLink>> coming;
};

TEST_F(OwnerTest, ADeviceComesWithTheSharedInvitationAndStaysAsLongAsTheOwnerWants) {
  RunningBrain brain("main");
  const std::string generation = reply.snapshot.pairing.generation;
  ASSERT_TRUE(ask(owner::Access{owner::access::Public{generation, 600, "127.0.0.1"}}));
  EXPECT_FALSE(ask(owner::Access{owner::access::Public{generation, 600, "127.0.0.1"}})) << "stale";
  EXPECT_EQ(reply.snapshot.pairing.seconds_left, 600);
  come_with(result<owner::Invitation>().payload);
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

  owner::DevicePatch patch{.device = laptop().device, .files = true, .expiry = 3600, .own = true};
  ASSERT_TRUE(ask(owner::UpdateDevice{patch}));
  EXPECT_FALSE(ask(owner::UpdateDevice{patch})) << "the device has changed since";
  EXPECT_TRUE(laptop().own && laptop().expires);
  link = device.link();
  ASSERT_TRUE(link) << link.error().text;
  EXPECT_TRUE(link->allows_files);

  ASSERT_TRUE(ask(owner::Access{owner::access::Rights{laptop().device, false}}));
  auto place = open_gateway_place(device.address, device.access, {"two", 1}, nullptr);
  EXPECT_EQ(place.error().text, "Corvel gateway refused access") << "whatever a client makes of it";
  ASSERT_TRUE(ask(owner::Access{owner::access::Rights{laptop().device, true}}));
  link = device.link();
  ASSERT_TRUE(link) << link.error().text;

  std::array<char, 4096> buffer;
  ASSERT_TRUE(ask(owner::Access{owner::access::Expiry{laptop().device, 0}}));
  while (link->transport->read(buffer)) continue;  // until it is cut off
  EXPECT_FALSE(device.link());
  ASSERT_TRUE(ask(owner::Access{owner::access::Expiry{laptop().device, {}}}));
  link = device.link();
  ASSERT_TRUE(link) << link.error().text;
  ASSERT_TRUE(ask(owner::Access{owner::access::Revoke{laptop().device}}));
  while (link->transport->read(buffer)) continue;
  EXPECT_TRUE(reply.snapshot.devices.empty());
}

TEST_F(OwnerTest, WhatTheOwnerChangesIsKeptAndHoldsUpdatesOff) {
  const base::Instant before = gateway->last_input();
  ASSERT_TRUE(ask(owner::ReadSnapshot()));
  EXPECT_EQ(gateway->last_input(), before);
  ASSERT_TRUE(ask(owner::SetServerPrefs{{.invite_host = "headless.test"}}));
  EXPECT_GT(gateway->last_input(), before);
  start();
  EXPECT_EQ(reply.snapshot.prefs.invite_host, "headless.test");
}

TEST_F(OwnerTest, WhoAsksForWhatTheServerDoesNotHaveIsToldSo) {
  ASSERT_TRUE(ask(owner::Discover{{"Build", "build.test", "ci", 22, "main", ""}}));
  EXPECT_TRUE(result<owner::Message>().message.contains("не подключается к другим машинам"));
  ASSERT_TRUE(ask(owner::SetCaptions{reply.snapshot.policy, "secret"}));
  EXPECT_EQ(result<owner::Message>().message, reply.snapshot.model_health);
}

}  // namespace
}  // namespace gateway
