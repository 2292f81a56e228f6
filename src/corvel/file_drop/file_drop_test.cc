/*
 * Plays drags and copies on a FileDrop by hand and reads back the hint, the errors and the flag
 * that stops a copy. Targets are made from an id alone, so no brain or window is needed. The last
 * two tests cover what the drop relies on: how paths are quoted for each reader, and which file
 * names Windows takes.
 */
#include "corvel/file_drop/file_drop.h"

#include <gtest/gtest.h>

#include "corvel/file_drop/quote_paths.h"

namespace corvel {
namespace {

// Two of these are equal exactly if their ids are, since the other fields are the same.
SpaceDropTarget space(std::string id) {
  return {.space = id, .space_name = "Work", .folder = "/home/me", .server = "Локально"};
}

std::string seen(const FileDrop& drop) {
  auto hint = drop.hint();
  return hint ? hint->title + " | " + hint->detail : "";
}

std::string error_of(const std::expected<SpaceDropTarget, std::string>& target) {
  return target ? "" : target.error();
}

constexpr char no_target[] = "Нет доступного каталога Space или панель сменилась";

TEST(FileDrop, ADropCountsOnlyWhereNothingChangedOnTheWay) {
  // Each of the others differs from `aim` in one thing, so a refusal can be put down to that.
  const DropAim aim{space("s1"), 2, true}, elsewhere{space("s2"), 2, true}, nowhere{{}, 2, true},
      beside{space("s1"), 2, false}, another{space("s1"), 3, true}, empty{space("s1"), 0, true};
  struct Case {
    std::vector<DropAim> moves;
    DropAim drop;
    std::string error;
  };
  // Leaving the cells for a while is forgiven, but the last move and the drop must both be over
  // one. Another target or number of files on the way is not, even if the drag comes back. In the
  // last case nothing changes, and the drop fails because it has no files.
  const Case cases[] = {
      {{aim, aim}, aim, ""},
      {{aim, beside, aim}, aim, ""},
      {{}, aim, "Наведите файлы на открытую панель Space"},
      {{aim}, beside, no_target},
      {{aim, beside}, aim, no_target},
      {{aim}, elsewhere, no_target},
      {{aim, elsewhere}, aim, no_target},
      {{aim, another}, aim, no_target},
      {{aim}, another, no_target},
      {{nowhere, aim}, aim, no_target},
      {{aim}, nowhere, no_target},
      {{empty}, empty, no_target},
  };
  for (const Case& c : cases) {
    FileDrop drop;
    for (const DropAim& move : c.moves) drop.move(move);
    // The difference of the pointers is the index of the case that failed.
    EXPECT_EQ(error_of(drop.take(c.drop)), c.error) << &c - cases;
    EXPECT_FALSE(drop.has_hover());
  }
}

TEST(FileDrop, TheCardTellsWhatHappens) {
  FileDrop drop;
  const DropAim aim{space("s1"), 2, true};
  EXPECT_EQ(seen(drop), "");
  EXPECT_TRUE(drop.move(aim));
  EXPECT_FALSE(drop.move(aim)) << "nothing new to see";
  EXPECT_EQ(seen(drop), "Файлов: 2  ·  Локально  ·  Space: Work | /home/me");
  // The hint goes, but the drag is still Over, so the next move brings it back and the drop
  // counts.
  EXPECT_TRUE(drop.move({space("s1"), 2, false}));
  EXPECT_EQ(seen(drop), "");
  drop.move(aim);
  EXPECT_TRUE(drop.take(aim));

  auto keeps_going = std::make_shared<std::atomic<bool>>(true);
  const uint64_t copy = drop.begin_copy(space("s1"), keeps_going);
  EXPECT_EQ(seen(drop), "Копирование  ·  Esc — отменить | Подготовка файлов…");
  EXPECT_TRUE(drop.tell(copy, {"1/2 · 50% · a"}));
  EXPECT_EQ(seen(drop), "Копирование  ·  Esc — отменить | 1/2 · 50% · a");
  // The drop above ended the first drag, so this move starts a new one while the copy runs.
  drop.move(aim);
  EXPECT_EQ(seen(drop), "Копирование уже идёт | Дождитесь завершения");
  EXPECT_EQ(error_of(drop.take(aim)), "Дождитесь завершения копирования файлов");
  // A refused drop leaves the running copy alone.
  EXPECT_TRUE(*keeps_going);

  // The last news ends the copy: the title changes, and the text stays.
  EXPECT_TRUE(drop.tell(copy, {"Загружено: 2", true}));
  EXPECT_EQ(seen(drop), "Файлы Space | Загружено: 2");
  const uint64_t later = drop.show("later");
  // The copy had number 1 and this text has 2, so a timer or news for 1 must not touch it.
  EXPECT_FALSE(drop.expire(copy));
  EXPECT_FALSE(drop.tell(copy, {"too late"}));
  EXPECT_TRUE(drop.expire(later));
  EXPECT_EQ(seen(drop), "");
}

TEST(FileDrop, ACopyEndsWithItsTarget) {
  FileDrop drop;
  // Hands out the flag as the one who copies would hold it; false means that the copy should stop.
  auto begin = [&] {
    auto keeps_going = std::make_shared<std::atomic<bool>>(true);
    drop.begin_copy(space("s1"), keeps_going);
    return keeps_going;
  };
  auto copy = begin();
  EXPECT_FALSE(drop.check(false, space("s1")));
  EXPECT_TRUE(*copy);
  EXPECT_TRUE(drop.check(false, space("s2")));
  EXPECT_FALSE(*copy);
  EXPECT_EQ(seen(drop), "");

  copy = begin();
  // A target that is gone ends the copy just like another one.
  EXPECT_TRUE(drop.check(false, {}));
  EXPECT_FALSE(*copy);
  copy = begin();
  EXPECT_TRUE(drop.reset());
  EXPECT_FALSE(*copy);

  // A drag that has left the window.
  drop.move({space("s1"), 1, true});
  // The target is the same in both calls. What differs is that the second finds no drag any more,
  // which is a change to be seen by itself.
  EXPECT_FALSE(drop.check(true, space("s1")));
  EXPECT_TRUE(drop.check(false, space("s1")));
  EXPECT_TRUE(drop.is_idle());
}

TEST(QuotePaths, NothingInAPathHasAMeaning) {
  // The second path has a curly quote, which ends a text in PowerShell but is a plain character to
  // a Posix shell.
  const std::vector<std::string> paths = {"/it's $(date)", "/a\u2019b"};
  EXPECT_EQ(quote_paths(paths, PathReader::Posix), R"('/it'\''s $(date)' '/a’b')");
  EXPECT_EQ(quote_paths(paths, PathReader::PowerShell), "'/it''s $(date)' '/a’’b'");
  EXPECT_EQ(quote_paths(paths, PathReader::Agent), "/it's $(date) /a’b");
  // Control characters and the line breaks of Unicode are refused, not quoted, and so is an empty
  // path.
  for (const char* unsafe : {"", "/a\nb", "/a\x7F", "/a\u0085", "/a\u2028b", "/a\u2029b"}) {
    auto line = quote_paths(std::vector<std::string>{unsafe}, PathReader::Posix);
    EXPECT_EQ(line ? "" : line.error(), "Unsafe path for paste") << unsafe;
  }
  EXPECT_FALSE(quote_paths({}, PathReader::Posix));
  // With its quotes the path makes 1,048,578 bytes, which is over the limit for a paste.
  EXPECT_FALSE(quote_paths(std::vector<std::string>{std::string(1 << 20, 'x')}, PathReader::Posix));
}

TEST(DropSource, WindowsTakesFewerNames) {
  // "COM10" has two digits, "com" has none, and "console" merely begins like a device.
  for (const char* good : {"photo.png", "COM10.txt", "com.txt", "console", "Фото"})
    EXPECT_TRUE(is_portable_component(good)) << good;
  for (const char* bad : {"12:30.png", "a\\b", "what?", "con.txt", "LPT1", "com².log", "CLOCK$"})
    EXPECT_FALSE(is_portable_component(bad)) << bad;
}

}  // namespace
}  // namespace corvel
