/*
 * Feeds small JSON objects to the three readers and compares whole structs, so a field that is set
 * by mistake shows too. The refused input lies close to the accepted: one digit too few, one too
 * many, a capital letter, a number one past the limit.
 */
#include "mux_proto/seat.h"

#include <gtest/gtest.h>

#include "base/json/parse.h"

namespace mux_proto {
namespace {

json::Value value(std::string_view text) {
  return json::parse(text).value();
}

TEST(Seat, AnObjectThatDoesNotFitIsNoSeat) {
  // In order: n is zero, one above the largest uint32_t, and written as a fraction; the seat has
  // 15 digits, a capital letter, and is missing; the last two are no objects.
  const char* cases[] = {
      R"({"n":0,"seat":"0123456789abcdef"})",
      R"({"n":4294967296,"seat":"0123456789abcdef"})",
      R"({"n":1.0,"seat":"0123456789abcdef"})",
      R"({"n":1,"seat":"0123456789abcde"})",
      R"({"n":1,"seat":"0123456789abcdeF"})",
      R"({"n":1})",
      R"([1,"0123456789abcdef"])",
      "null",
  };
  // The {} stands for the first agent, Codex; the agent has no part in whether a pin fits.
  for (const char* text : cases) EXPECT_FALSE(SeatPin::from_value({}, value(text))) << text;
  EXPECT_FALSE(SeatPin::from_value({}, json::Object{{"n", 1}, {"seat", std::string(65, 'a')}}));
  // Both upper limits at once: 64 digits and the largest uint32_t are still accepted.
  EXPECT_EQ(SeatPin::from_value(SeatAgent::Claude,
                                json::Object{{"n", 4294967295}, {"seat", std::string(64, 'a')}}),
            (SeatPin{std::string(64, 'a'), 4294967295, SeatAgent::Claude}));
}

TEST(Seat, AModeIsAutoNoneOrAPinThatFits) {
  auto choice = [](std::string_view text) {
    return seat_choice_from_value(SeatAgent::Codex, value(text));
  };
  EXPECT_EQ(choice(R"({"mode":"auto"})"), SeatChoice(SeatAuto{}));
  EXPECT_EQ(choice(R"({"mode":"none"})"), SeatChoice(SeatNone{}));
  EXPECT_EQ(choice(R"({"mode":"pin","n":2,"seat":"0123456789abcdef"})"),
            SeatChoice(SeatPin{"0123456789abcdef", 2, SeatAgent::Codex}));
  // A pin without a seat is no choice at all and doesn't fall back to auto. Modes are compared
  // with their case.
  for (const char* text : {R"({"mode":"pin","n":2})", R"({"mode":"Auto"})", R"({"mode":1})", "{}"})
    EXPECT_FALSE(choice(text)) << text;
}

TEST(Seat, APanesSeatSaysWhyItWasTaken) {
  // Completes an object whose pin is valid, so that each call varies only the members after it.
  auto seat = [](std::string_view rest) {
    return PaneSeat::from_value(
        SeatAgent::Codex, value(R"({"n":2,"seat":"0123456789abcdef")" + std::string(rest) + "}"));
  };
  PaneSeat expected{.pin = {"0123456789abcdef", 2, SeatAgent::Codex}};
  // A since_ms of -1 and a default of 1 have the wrong type; they are read as 0 and false, and the
  // seat remains.
  EXPECT_EQ(seat(R"(,"why":"pin","since_ms":-1,"default":1)"), expected);
  expected.is_auto = expected.seat_broken = expected.is_default = expected.seat_rechoose = true;
  expected.since_ms = 5;
  EXPECT_EQ(
      seat(R"(,"why":"auto","since_ms":5,"seat_broken":true,"default":true,"seat_rechoose":true)"),
      expected);
  // Without why, or with an unknown one, there is no seat even though the pin fits.
  EXPECT_FALSE(seat(""));
  EXPECT_FALSE(seat(R"(,"why":"chosen")"));
  EXPECT_EQ(seat_agent_from_name("claude"), SeatAgent::Claude);
  EXPECT_EQ(seat_agent_from_name("Codex"), std::nullopt);
}

}  // namespace
}  // namespace mux_proto
