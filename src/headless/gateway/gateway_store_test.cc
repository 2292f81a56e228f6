#include "headless/gateway/gateway_store.h"

#include <gtest/gtest.h>

#include <future>

#include "headless/gateway/image_channel.h"

namespace headless {
namespace {

const std::string png =
    "\x89PNG\r\n\x1A\n----IHDR" + std::string("\0\0\0\3\0\0\0\2", 8) + "and more";
const std::string receipt(32, 'a');

struct Link {
  std::shared_ptr<FarTunnelState> state = std::make_shared<FarTunnelState>();
  std::vector<ImageRequest> asked;
  LinkResult<std::string> answer = receipt;
  MoreRoads more{.send_image = [this](const ImageRequest& request, const platform::Wake*) {
    asked.push_back(request);
    return answer;
  }};
};

std::string text_of(const base::Result<std::string>& result) {
  return result ? *result : result.error().text;
}

TEST(GatewayStore, EachImageGoesAsARequestOfItsOwn) {
  Link link;
  GatewayStore store("grant", link.state, link.more);
  for (uint64_t attempt : {1, 2}) {
    EXPECT_EQ(text_of(store.store(5, png, [] { return true; })), receipt);
    const ImageRequest& asked = link.asked.back();
    EXPECT_EQ(asked.grant, "grant");
    EXPECT_EQ(asked.stream, 5);
    EXPECT_EQ(asked.attempt, attempt);
    EXPECT_EQ(asked.image->width, 3);
    EXPECT_EQ(asked.image->height, 2);
  }
  link.answer = std::string(32, 'A');
  EXPECT_EQ(text_of(store.store(5, png, [] { return true; })), "Invalid attachment receipt");
  link.answer = std::unexpected(GatewayLinkError{"no"});
  EXPECT_EQ(text_of(store.store(5, png, [] { return true; })), "no");
  EXPECT_EQ(text_of(GatewayStore({}, link.state, link.more).store(5, png, [] { return true; })),
            "No image road on this terminal");
  EXPECT_EQ(GatewayStore({}, link.state, {}).as_tunnel().error().text,
            "No image road on this terminal");

  link.state->close();
  EXPECT_EQ(text_of(store.store(5, png, [] { return true; })), "Image paste cancelled");
}

TEST(GatewayStore, AGatewayThatHangsIsCalledOff) {
  Link link;
  std::atomic<bool> is_wanted = true;
  link.more.send_image = [&](const ImageRequest&,
                             const platform::Wake* cancel) -> LinkResult<std::string> {
    is_wanted = false;
    (void)wait_for(cancel->descriptor(), platform::Want::Read);
    return std::unexpected(GatewayLinkError{"far mux dial cancelled"});
  };
  GatewayStore store("grant", link.state, link.more);
  EXPECT_EQ(text_of(store.store(5, png, [&] { return is_wanted.load(); })),
            "far mux dial cancelled");
}

}  // namespace
}  // namespace headless
