/*
 * Formats lengths and points of time for pages, in unsigned whole seconds and by integer division,
 * so fractions of a unit are dropped and not rounded. relative_time_text falls back on
 * utc_time_text wherever a distance would be of no use, and utc_time_text is also the place where
 * 0 turns into a dash.
 */
#include "corvel/server_pages/time_text.h"

#include <fmt/format.h>

#include <array>
#include <chrono>
#include <string_view>

namespace corvel {

namespace {

constexpr uint64_t minute = 60;
constexpr uint64_t hour = 60 * minute;
constexpr uint64_t day = 24 * hour;
// 400 × 365 days and 97 leap days.
constexpr uint64_t days_of_an_era = 146'097;  // 400 years, after which the calendar begins anew

std::string two_units(uint64_t count, std::string_view unit, uint64_t rest,
                      std::string_view smaller_unit) {
  std::string text = fmt::format("{} {}", count, unit);
  return rest == 0 ? text : fmt::format("{} {} {}", text, rest, smaller_unit);
}

}  // namespace

// The limits are exclusive: 59 s stays in seconds, and 60 s is the first value told in minutes.
std::string duration_text(uint64_t seconds) {
  if (seconds < minute) return fmt::format("{} с", seconds);
  if (seconds < hour) return two_units(seconds / minute, "мин", seconds % minute, "с");
  if (seconds < day) return two_units(seconds / hour, "ч", seconds % hour / minute, "мин");
  return two_units(seconds / day, "дн.", seconds % day / hour, "ч");
}

std::string utc_time_text(uint64_t time) {
  static constexpr std::array<std::string_view, 12> months = {
      "янв", "фев", "мар", "апр", "май", "июн", "июл", "авг", "сен", "окт", "ноя", "дек"};
  if (time == 0) return "—";
  // Day 146'097 is 1 January 2370: the remainder 0 gives 1 January 1970, and the one whole era
  // adds 400 years. The calendar thus sees only the years 1970 to 2369, while the sum is made in
  // 64 bits.
  const uint64_t days = time / day;
  // Servers send any number, and the standard calendar ends with the year 32767.
  const std::chrono::sys_days in_era{std::chrono::days(days % days_of_an_era)};
  const std::chrono::year_month_day date(in_era);
  const uint64_t year = static_cast<uint64_t>(int{date.year()}) + days / days_of_an_era * 400;
  // The months count from 1 and the array from 0. Seconds within the minute are not shown.
  return fmt::format("{} {} {}, {:02}:{:02} UTC", unsigned{date.day()},
                     months.at(unsigned{date.month()} - 1), year, time % day / hour,
                     time % hour / minute);
}

std::string relative_time_text(uint64_t time, uint64_t now) {
  // A later time must be ruled out before the subtraction, which would wrap around in unsigned
  // numbers.
  if (time == 0 || now < time || now - time >= day) return utc_time_text(time);
  const uint64_t passed = now - time;
  if (passed < minute) return "только что";
  if (passed < hour) return fmt::format("{} мин назад", passed / minute);
  // From 1 to 23, as a whole day has been sent to the date above.
  return fmt::format("{} ч назад", passed / hour);
}

}  // namespace corvel
