/*
 * Checks what open_item makes of links and of paths. The links are given an error as origin, which
 * has no effect on them. The path starts in a state where its file opens; then one condition after
 * another is broken, and mended again before the next where it would hide the result.
 */
#include "corvel/screen/open_item.h"

#include <gtest/gtest.h>

#include "corvel/servers/access_guard.h"
#include "headless/mux/testing/scripted_brain.h"

namespace corvel {
namespace {

TEST(OpenItem, AsksWhereTheTextDoesNotSayWhereALinkLeads) {
  auto opening = [](ScreenLink link) {
    return open_item({.item = std::move(link)}, std::unexpected("no files"));
  };
  EXPECT_EQ(std::get<OpenUrl>(opening({.url = "https://a.b/c"})).url, "https://a.b/c");
  auto question = std::get<AskAboutLink>(opening({.url = "https://a.b/c", .confirm = true}));
  EXPECT_EQ(question.message, "Открыть ссылку?");
  EXPECT_EQ(question.detail, "Сайт: a.b\n\nhttps://a.b/c");
  // Of these 8012 bytes the first 200 are shown. With the host, the ellipsis and the label, whose
  // Cyrillic letters take two bytes each, the detail has 218.
  std::string url = "https://a.b/" + std::string(8000, 'c');
  question = std::get<AskAboutLink>(opening({.url = url, .confirm = true}));
  EXPECT_LT(question.detail.size(), 300u);
  auto nothing = opening({.url = "mailto:a@b", .confirm = true});
  EXPECT_TRUE(std::holds_alternative<std::monostate>(nothing));
}

TEST(OpenItem, OpensAFileOnlyFromWhereItWasPressed) {
  headless::ScriptedBrain scripted;
  scripted.say_hello();
  auto brain = std::make_shared<ConnectedBrain>();
  brain->connection = scripted.connect();
  auto guard = std::make_shared<AccessGuard>();
  register_access_guard(guard, "test");
  guard->attach_connection(brain->connection, FileAccess::Allowed);

  const FileOrigin origin{brain, "/w", true};
  OpenItem pressed{.item = ScreenPath{.path = "a.c", .line = 3, .column = 4},
                   .pane = {1, {"local", brain->instance_uuid(), "p"}},
                   .file = {.origin = origin}};
  auto is_nothing = [&](const std::expected<FileOrigin, std::string>& now) {
    return std::holds_alternative<std::monostate>(open_item(pressed, now));
  };
  auto file = std::get<OpenFile>(open_item(pressed, origin));
  EXPECT_EQ(file.path, "a.c");
  EXPECT_EQ(file.line, 3u);
  EXPECT_EQ(file.column, 4u);
  // A path that was worked out for the press wins over the text on the screen.
  pressed.file.path = "/r/a.c";
  EXPECT_EQ(std::get<OpenFile>(open_item(pressed, origin)).path, "/r/a.c");

  EXPECT_TRUE(is_nothing(FileOrigin{brain, "/x", true}));
  EXPECT_TRUE(is_nothing(std::unexpected("changed")));
  // Without an origin at the press the error is passed on, and an origin that turns up later still
  // opens nothing.
  pressed.file.origin.reset();
  EXPECT_EQ(std::get<TellProblem>(open_item(pressed, std::unexpected("changed"))).text, "changed");
  EXPECT_TRUE(is_nothing(origin));
  pressed.file.origin = origin;
  // The origins are equal here, so it is the pane's own id that stops the file.
  pressed.pane.pane.instance_uuid = "another run of the brain";
  EXPECT_TRUE(is_nothing(origin));
  pressed.pane.pane.instance_uuid = brain->instance_uuid();
  // All ids and origins match again, which leaves the access as the one reason to refuse.
  guard->attach_connection(brain->connection, FileAccess::Refused);
  EXPECT_TRUE(is_nothing(origin));
}

}  // namespace
}  // namespace corvel
