// A whole gateway before real brains, and clients that reach them as Corvel does.
#include "peers/gateway/gateway.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <optional>
#include <thread>
#include <vector>

#include "headless/attachments/attachment_store.h"
#include "headless/gateway/image_channel.h"
#include "headless/mux/connection.h"
#include "peers/gateway/testing/own_port.h"
#include "peers/gateway/testing/running_brain.h"
#include "peers/gateway/testing/test_device.h"
#include "testing/home.h"

namespace gateway {
namespace {

using headless::GatewayLink;
using headless::LinkResult;
using std::chrono::seconds;

// Goes as far as the brain's hello, which shows which brain is really at the other end. Failures
// come back as text in the same string, so one EXPECT_EQ covers either outcome.
std::string instance_behind(const LinkResult<GatewayLink>& link) {
  if (!link) return link.error().text;
  auto connection =
      headless::MuxConnection::connect(link->transport, mux_proto::ClientHello::create("main"), {});
  return connection ? (*connection)->server_hello().instance
                    : headless::hello_failure_text(connection.error());
}

// "one" is the brain beside the gateway and "two" another machine at revision 3. Neither runs by
// itself: each test starts the brains that it needs, and some go without on purpose.
struct GatewayTest : testing::Test {
  GatewayTest() { start(); }

  void start() {
    // The old gateway has to let go of the port first. With the assignment alone the new one would
    // be started while the old one still listens.
    gateway.reset();
    gateway = Gateway::start({.folder = home / "gateway",
                              .port = port.number(),
                              .instance = "one",
                              .start_mux = start_mux,
                              .machines = {{"Second", "two", 3}},
                              .has_captions = true})
                  .value();
  }

  // Members are destroyed from the last to the first, so the folder and the port outlast the
  // gateway that uses them.
  testing::Home home;
  OwnPort port;
  std::function<void()> start_mux;
  std::unique_ptr<Gateway> gateway;
  TestDevice device;
};

TEST_F(GatewayTest, ADeviceIsLetInOnceAndComesBackWithItsKey) {
  RunningBrain brain("one");
  EXPECT_EQ(instance_behind(device.enrol(*gateway, Invitation::Shared, Answer::Allow)), "one");
  EXPECT_EQ(instance_behind(device.enrol(*gateway, Invitation::Owner, Answer::Allow)), "one");
  EXPECT_EQ(device.heard, "pending nonce ");

  // Kept aside because a further enrol() replaces the token: after the refusal the device holds a
  // used invitation, and gets this key back for the restart.
  const std::string key = device.access.token;
  EXPECT_EQ(device.enrol(*gateway, Invitation::Shared, Answer::Refuse).error().text,
            "Corvel gateway refused access");
  EXPECT_EQ(device.link().error().text, "Corvel gateway refused access")
      << "with a used invitation";

  const std::string devices = testing::read_file(home / "gateway/devices.json");
  // Not even the gateway's own file may show the key in the form in which the device sends it.
  EXPECT_FALSE(devices.contains(key));
  EXPECT_TRUE(devices.contains(R"("count":1)")) << "its visits are remembered";
  device.access.token = key;
  start();
  EXPECT_EQ(instance_behind(device.link()), "one") << "after a restart";
  // An id that nobody has gives false and not an error. The device that was let in goes by
  // "laptop".
  EXPECT_EQ(gateway->revoke("desktop"), false);
  auto live = device.link();
  ASSERT_TRUE(live);
  EXPECT_EQ(gateway->revoke("laptop"), true);
  // The loop below ends only when the revoked link does; if revoke() left it open, the test
  // wouldn't get past this.
  std::array<char, 4096> buffer;
  while (live->transport->read(buffer)) continue;
  EXPECT_EQ(device.link().error().text, "Corvel gateway refused access");
}

TEST_F(GatewayTest, ABrainThatHasEndedIsStartedOnceForAllWhoComeBack) {
  std::optional<RunningBrain> brain;
  std::atomic<int> starts = 0;
  start_mux = [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // meanwhile the others come
    // Counts before it looks for a brain, so a call that comes too often shows in the number even
    // though it starts nothing.
    if (++starts; !brain) brain.emplace("one");
  };
  // The gateway from the constructor got its copy of start_mux while that was still empty, so it
  // takes a new one.
  start();
  (void)device.enrol(*gateway, Invitation::Shared, Answer::Allow);
  for (int ends = 1; ends <= 2; ++ends) {
    brain.reset();
    std::vector<std::future<std::string>> windows(4);
    for (auto& window : windows)
      window = std::async(std::launch::async, [&] { return instance_behind(device.link()); });
    for (auto& window : windows) EXPECT_EQ(window.get(), "one");
    // Enrolling caused the first start. Each round then ends the brain and has four windows come
    // at once, which may add just one: 2 after the first round, 3 after the second.
    EXPECT_EQ(starts, 1 + ends);
  }
}

TEST_F(GatewayTest, MachinesAreOpenedAsTheCatalogListsThem) {
  // No brain runs and there is no start_mux, so the link fails behind the gateway. The device has
  // been let in all the same, and the calls below use its key.
  EXPECT_EQ(device.enrol(*gateway, Invitation::Shared, Answer::Allow).error(),
            (headless::GatewayLinkError{"the gateway's mux is unavailable", true}));
  auto place = [&](headless::Route route) {
    return instance_behind(open_gateway_place(device.address, device.access, route, nullptr));
  };
  EXPECT_EQ(place({"two", 3}), "the selected mux is unavailable");
  // An old revision gets another answer than a brain that doesn't run, since here the client can
  // help itself by fetching the catalog again.
  EXPECT_EQ(place({"two", 2}), "Corvel place changed; refresh the catalog");

  RunningBrain brain("two");
  EXPECT_EQ(place({"two", 3}), "two");
  auto second = open_gateway_place(device.address, device.access, {"two", 3}, nullptr);
  auto connection = headless::MuxConnection::connect(second->transport,
                                                     mux_proto::ClientHello::create("main"), {});
  // Gives "two" a pane, so that there is something to write a caption for.
  auto created =
      (*connection)->request("space.create", json::Object{{"label", "Work"}}, seconds(20));
  ASSERT_TRUE(created);

  auto catalog = fetch_gateway_catalog(device.address, device.access, nullptr);
  ASSERT_TRUE(catalog) << catalog.error().text;
  ASSERT_EQ(catalog->places.size(), 2);
  EXPECT_EQ(catalog->places[0].route, (headless::Route{"local", 0}));
  EXPECT_EQ(catalog->places[1].route, (headless::Route{"two", 3}));
  EXPECT_EQ(catalog->places[1].name, "Second");
  // Two places but one caption: the brain of the first doesn't run and is left out, so this one
  // has to belong to the pane created above.
  ASSERT_EQ(catalog->captions.size(), 1);
  EXPECT_EQ(catalog->captions[0].key,
            (headless::PlacePane{"two", (*connection)->server_hello().instance_uuid,
                                 *created->find("root_pane")->find_string("pane_id")}));
}

TEST_F(GatewayTest, PastedImagesAreStoredForTheTerminal) {
  RunningBrain brain("one");
  auto live = device.enrol(*gateway, Invitation::Shared, Answer::Allow);
  ASSERT_TRUE(live && live->image_grant);
  // The length 8 is needed because the bytes begin with a zero, where a plain C string would end.
  std::string png =
      "\x89PNG\r\n\x1A\n----IHDR" + std::string("\0\0\0\2\0\0\0\1", 8) + std::string(100'000, 'p');
  headless::ImageRequest request{.grant = *live->image_grant, .stream = 2, .attempt = 1};
  // Without an image the reply is an empty id, and the grant isn't used up: the same request goes
  // out again below with the image in it.
  EXPECT_EQ(open_image_channel(device.address, device.access, request, nullptr), "");
  request.image = headless::PastedImage{.png = png, .width = 2, .height = 1};
  auto id = open_image_channel(device.address, device.access, request, nullptr);
  ASSERT_TRUE(id) << id.error().text;
  // Compared inside EXPECT_TRUE, as EXPECT_EQ would print both images, some 100 kB each, if they
  // differed.
  EXPECT_TRUE(testing::read_file(home / ".ondrel-paste-v1/" + *id + ".png") == png);

  // The same as a window does it.
  auto link = device.link();
  ASSERT_TRUE(link);
  auto store = link->transport->side_handle();
  ASSERT_TRUE(store);
  auto receipt = store->store(2, png, [] { return true; });
  ASSERT_TRUE(receipt) << receipt.error().text;
  EXPECT_TRUE(testing::read_file(home / ".ondrel-paste-v1/" + *receipt + ".png") == png);
  auto tunnel = store->as_tunnel();
  ASSERT_TRUE(tunnel) << tunnel.error().text;
  (*tunnel)->close();
  link->transport->close();
  EXPECT_FALSE(link->transport->side_handle());

  request.grant = std::string(32, '0');
  EXPECT_EQ(open_image_channel(device.address, device.access, request, nullptr).error().text,
            "Image paste unavailable for this terminal");
}

}  // namespace
}  // namespace gateway
