#include "headless/gateway/image_channel.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/sha256.h"
#include "headless/gateway/testing/scripted_gateway.h"

namespace headless {
namespace {

constexpr char allowed[] = R"({"t":"allowed","attempt":7})";
const std::string id(32, 'a');

std::string stored(std::string_view sizes, uint64_t attempt = 7, const std::string& receipt = id) {
  return fmt::format(R"({{"t":"ready","attempt":{},"id":"{}",{}}})", attempt, receipt, sizes);
}

TEST(ImageChannel, AnImageGoesInPiecesAndIsConfirmed) {
  const std::string png(32'769, 'p');
  ScriptedGateway gateway({.talk = say({allowed, stored(R"("pixels":[3,2],"size":32769)")})});
  auto receipt = open_image_channel(gateway.address(), gateway.access(),
                                    {.grant = "grant",
                                     .stream = 5,
                                     .attempt = 7,
                                     .image = PastedImage{.png = png, .width = 3, .height = 2}},
                                    nullptr);
  ASSERT_TRUE(receipt) << receipt.error().text;
  EXPECT_EQ(*receipt, id);
  ASSERT_EQ(gateway.heard().size(), 3);
  EXPECT_EQ(gateway.heard()[0],
            fmt::format(R"({{"token":"token","binding":"grant","stream":5,"attempt":7,)"
                        R"("length":32769,"digest":"{}"}})",
                        base::sha256_hex(png)));
  EXPECT_EQ(gateway.heard()[1].size(), 32'768);
  EXPECT_EQ(gateway.heard()[2].size(), 1);
  EXPECT_EQ(gateway.asked().only("Sec-WebSocket-Protocol"), "ondrel.corvel.image.v1");
  EXPECT_FALSE(gateway.asked().only("x-ondrel-corvel-image"));
}

TEST(ImageChannel, OnlyTheImageThatWasSentIsConfirmed) {
  const std::string sizes = R"("pixels":[3,2],"size":4)";
  const std::string unavailable = "Image paste unavailable for this terminal";
  const std::string unverified = "Image attachment refused or not verified";
  struct Case {
    std::vector<std::string> answers;
    std::string error;
  };
  const Case cases[] = {
      {{allowed, stored(sizes)}, ""},
      {{allowed, stored(R"("size":[3,2],"pixels":4)")}, ""},
      {{allowed, stored(R"("pixels":[2,3],"size":4)")}, unverified},
      {{allowed, stored(R"("pixels":[3,2],"size":5)")}, unverified},
      {{allowed, stored(sizes, 8)}, unverified},
      {{allowed, stored(sizes, 7, std::string(32, 'A'))}, unverified},
      {{allowed, R"({"t":"refused"})"}, unverified},
      {{R"({"t":"allowed","attempt":8})"}, unavailable},
      {{R"({"t":"refused"})"}, unavailable},
  };
  for (const Case& c : cases) {
    ScriptedGateway gateway({.talk = say(c.answers)});
    auto receipt = open_image_channel(
        gateway.address(), gateway.access(),
        {.attempt = 7, .image = PastedImage{.png = "png!", .width = 3, .height = 2}}, nullptr);
    EXPECT_EQ(receipt ? "" : receipt.error().text, c.error) << c.answers.back();
  }
}

TEST(ImageChannel, AProbeSendsNothing) {
  for (bool is_available : {true, false}) {
    ScriptedGateway gateway(
        {.talk = say({is_available ? R"({"t":"available"})" : R"({"t":"refused"})"})});
    auto answer =
        open_image_channel(gateway.address(), gateway.access(), {.grant = "grant"}, nullptr);
    EXPECT_EQ(answer ? *answer : answer.error().text,
              is_available ? "" : "Image carrier unavailable");
    EXPECT_TRUE(gateway.heard().at(0).ends_with(R"("length":0,"digest":""})"));
  }
}

}  // namespace
}  // namespace headless
