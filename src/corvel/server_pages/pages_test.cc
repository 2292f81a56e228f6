/*
 * Pins down what the page builders write for given input, by comparing whole strings and whole
 * lists of lines or action labels. Several tests run through tables that sit on the limits between
 * cases: the last accepted length, the first second of a new unit, a number just past the largest
 * allowed. The last two go through ManagePage itself and look at the actions collected there, so
 * they also cover how a task is stored in an action and what is left after a failure. The expected
 * strings are exact, so a change of wording or spacing in a builder must be made here too.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/machine_text.h"
#include "corvel/server_pages/pairing_section.h"
#include "corvel/server_pages/ssh_profile_lines.h"
#include "corvel/server_pages/time_text.h"
#include "corvel/server_pages/typed_text.h"

namespace corvel {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;

// Controls and direction marks become one space apiece: the DEL and U+0085 that stand side by side
// leave two spaces. The no-break space and the wide character are kept.
TEST(DisplayText, NobodyElsesTextTurnsThePageAround) {
  EXPECT_EQ(sanitize_display_text("a\nb\x7F\u0085c\u202Ed\u2066e\u00A0端"), "a b  c d e\u00A0端");
}

// The limit counts characters, not bytes: a hundred of these take 300 bytes in UTF-8 and still
// pass whole. The line break added as character 101 is cut off, and the ellipsis tells of it.
TEST(DisplayText, ALongNameHidesNothingBehindIt) {
  std::string longest;
  for (int i = 0; i < 100; ++i) longest += "端";
  EXPECT_EQ(short_name(longest), longest);
  EXPECT_EQ(short_name(longest + "\n"), longest + "…");
  EXPECT_EQ(short_name("a\nb"), "a b");
}

// The path has its odd characters written out as escapes, while the profile name has them turned
// into spaces.
TEST(SshProfileLines, TellKeyAndAgent) {
  struct Case {
    const char* what;
    std::optional<std::string> identity, agent;
    const char* key_line;
    const char* agent_line;
  };
  const Case cases[] = {
      {"a path is told apart from every other",
       "/home/me/\u202Ek\ney",
       {},
       "Файл ключа: /home/me/\\u{202e}k\\u{a}ey",
       "SSH-агент: не используется"},
      {"an agent alone",
       {},
       "agent",
       "Файл ключа: без файла · только агент",
       "SSH-агент: локальный, без пересылки"},
      {"nothing", {}, {}, "Файл ключа: не задан", "SSH-агент: не используется"},
  };
  for (const Case& c : cases) {
    headless::profile::SshTarget target{.identity = c.identity, .agent = c.agent};
    EXPECT_THAT(describe_ssh_target("bu\nild", target),
                ElementsAre("Профиль SSH: bu ild", c.key_line, c.agent_line))
        << c.what;
    // Without a name there is no line for it, and the other two stay the same.
    EXPECT_THAT(describe_ssh_target({}, target), ElementsAre(c.key_line, c.agent_line)) << c.what;
  }
}

// The last shown unit is cut, not rounded: 7199 s is 1 h 59 min 59 s and loses its 59 s. In 3630 s
// the second unit comes to 0 min and is left out.
TEST(TimeText, HasTwoUnitsAtMost) {
  const std::pair<uint64_t, const char*> lengths[] = {
      {0, "0 с"},           {60, "1 мин"},      {90, "1 мин 30 с"},   {3630, "1 ч"},
      {7199, "1 ч 59 мин"}, {172'800, "2 дн."}, {90'000, "1 дн. 1 ч"}};
  for (const auto& [seconds, text] : lengths) EXPECT_EQ(duration_text(seconds), text);

  EXPECT_EQ(utc_time_text(0), "—");
  // 951'830'700 is 11'016 whole days and 48'300 s, which is 13 h 25 min into a leap day.
  EXPECT_EQ(utc_time_text(951'830'700), "29 фев 2000, 13:25 UTC");
  EXPECT_EQ(utc_time_text(UINT64_MAX), "9 ноя 584554051223, 07:00 UTC");
  // 59 s and 61 s lie on either side of the first minute. A full day, and a time later than now,
  // both give the date.
  EXPECT_EQ(relative_time_text(1000, 1059), "только что");
  EXPECT_EQ(relative_time_text(1000, 1061), "1 мин назад");
  EXPECT_EQ(relative_time_text(86'400, 2 * 86'400), "2 янв 1970, 00:00 UTC");
  EXPECT_EQ(relative_time_text(86'400, 0), "2 янв 1970, 00:00 UTC");
}

TEST(TypedText, ALifetimeIsAPositiveNumber) {
  // White space at the ends and a plus sign are accepted.
  EXPECT_EQ(parse_lifetime_seconds(" +3600 ", 5), 3600u);
  // The last two fail by size: one doesn't fit into 64 bits, the other fits but exceeds the
  // largest value less the 5 of now.
  for (const char* text : {"0", "-5", "1e3", "+", "123456789012345678901", "18446744073709551612"})
    EXPECT_EQ(parse_lifetime_seconds(text, 5).error().text,
              "Введите положительный срок в секундах.")
        << text;
}

TEST(PairingSection, OffersWhatEachClientCanHave) {
  headless::profile::Entry profile{.route = {.id = "r"}};
  headless::owner::AdminSnapshot server{
      .version = "1",
      .asks = {{1, "a", "Ноут\nбук", true, "g"}, {2, "b", "Телефон", false, "g"}},
      .devices = {{"c", "Дом", true, "full", "none", "g"},
                  {"d", "Стол", false, "full", "all", "g"}}};
  // Profile and server are captured by reference, so each call sees the changes made to them
  // further down and builds a new page.
  auto labels = [&](bool is_its_pair) {
    ManagePage page("Сопряжение");
    EXPECT_TRUE(add_pairing_section(page, profile, server, is_its_pair));
    std::vector<std::string> labels;
    for (const PageAction& action : page.actions) labels.push_back(action.label);
    return labels;
  };
  // The second ask and the second device have the corvel flag off: the ask can only be rejected,
  // and the device only revoked.
  EXPECT_THAT(labels(false), ElementsAre("Подключить эту Corvel", "Допустить · #1 Ноут бук",
                                         "С чтением · #1 Ноут бук", "Отклонить · #1 Ноут бук",
                                         "Отклонить · #2 Телефон", "Разрешить чтение · Дом",
                                         "Отозвать · Дом", "Отозвать · Стол"));
  profile.pair = headless::profile::Pair();
  EXPECT_EQ(labels(false).at(0), "Сопрячь заново");
  EXPECT_EQ(labels(true).at(0), "Открыть сессии");
  EXPECT_EQ(labels(true).at(1), "Сопрячь заново");

  // Now both devices bear one name, so both labels get the start of the id, at most eight
  // characters of it.
  server.devices[0] = {"0123456789", "Стол", true, "full", "all", "g"};
  EXPECT_THAT(labels(false),
              AllOf(Contains("Отозвать · Стол (01234567)"), Contains("Отозвать · Стол (d)")))
      << "two of one name";
}

TEST(ManagePage, AnActionCarriesItsWholeTask) {
  ManagePage page("Забыть сервер?");
  headless::profile::Entry profile{.route = {.id = "r"}, .alias = "build"};
  ASSERT_TRUE(page.push_task_action("Забыть", profile, headless::admin::Forget()));
  auto* task = std::get_if<AdminRequest::RunTask>(&page.actions.at(0).request.what);
  ASSERT_TRUE(task);
  // The task is read back from its stored form, and the entry must come out equal to the one put
  // in.
  auto step = headless::admin::read_admin_task(task->task);
  ASSERT_TRUE(step) << step.error().text;
  EXPECT_EQ(std::get<headless::admin::Act>(*step).entry, profile);

  // The byte FF can't occur in UTF-8, so the task is refused, and the action list keeps its one
  // earlier entry.
  profile.route.target.identity = "/home/\xFF";
  base::Result<> failed = page.push_task_action("Забыть", profile, headless::admin::Forget());
  EXPECT_EQ(failed.error().text, "Недопустимый ответ службы Headless");
  EXPECT_EQ(page.actions.size(), 1u);
}

}  // namespace
}  // namespace corvel
