/*
 * Checks how foreign text and SSH profiles are written out for a page, and that an action's task
 * survives being encoded and read back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/pages/display_text.h"
#include "corvel/pages/ssh_profile_lines.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;

TEST(DisplayText, NobodyElsesTextTurnsThePageAround) {
  // Line break, DEL, U+0085 and both direction controls become one space each, so the neighbours
  // DEL and U+0085 give two. The no-break space and the wide character stay.
  EXPECT_EQ(sanitize_display_text("a\nb\x7F\u0085c\u202Ed\u2066e\u00A0端"), "a b  c d e\u00A0端");
}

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
    // An empty name leaves out the heading line, which the details of a found profile rely on.
    EXPECT_THAT(describe_ssh_target({}, target), ElementsAre(c.key_line, c.agent_line)) << c.what;
  }
}

TEST(ManagePage, AnActionCarriesItsWholeTask) {
  ManagePage page("Забыть сервер?");
  headless::profile::Entry profile{.route = {.id = "r"}, .alias = "build"};
  ASSERT_TRUE(page.push_task_action("Забыть", profile, headless::admin::Forget()));
  auto* task = std::get_if<AdminRequest::RunTask>(&page.actions.at(0).request.what);
  ASSERT_TRUE(task);
  auto step = headless::admin::read_admin_task(task->task);
  ASSERT_TRUE(step) << step.error().text;
  EXPECT_EQ(std::get<headless::admin::Act>(*step).entry, profile);

  // The byte FF can't occur in UTF-8, so the task can't be encoded. The failed push must leave the
  // list with its one earlier action.
  profile.route.target.identity = "/home/\xFF";
  base::Result<> failed = page.push_task_action("Забыть", profile, headless::admin::Forget());
  EXPECT_EQ(failed.error().text, "Недопустимый ответ службы Headless");
  EXPECT_EQ(page.actions.size(), 1u);
}

}  // namespace
}  // namespace corvel
