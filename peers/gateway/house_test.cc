/*
 * Fills a house with strangers to check who is sent away at the limit, and who is spared.
 */
#include "peers/gateway/house.h"

#include <gtest/gtest.h>

#include <memory>
#include <utility>

#include "testing/temp_folder.h"

namespace gateway {
namespace {

TEST(House, TheOldestStrangerMakesWayWhenThereAreTooMany) {
  testing::TempFolder folder;
  House house({}, {}, GuestBook::open(folder.path()).value(), {});
  auto receive = [&] {
    auto visitor = std::make_shared<Visitor>(platform::Wake::create().value());
    house.add_visitor(visitor);
    return visitor;
  };
  const auto known = receive(), waiting = receive(), oldest = receive(), next = receive();
  known->device_id = "laptop";
  waiting->asks = Visitor::Request();
  // The 249th pass finds 250 strangers, oldest and next among them, and sends oldest away. The
  // bound of 10000 makes a broken limit fail instead of looping forever.
  for (int i = 0; i < 10000 && !oldest->must_go; ++i) receive();
  EXPECT_TRUE(oldest->must_go && oldest->news.take());
  EXPECT_FALSE(next->must_go);
  receive();
  EXPECT_TRUE(next->must_go);
  EXPECT_FALSE(known->must_go || waiting->must_go);
}

}  // namespace
}  // namespace gateway
