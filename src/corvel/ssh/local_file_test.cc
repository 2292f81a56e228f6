/*
 * Checks the rules for SSH files on real files, folders and links in a temporary folder, and the
 * rules for a path's text without a disk. Links are refused except on the way to the home folder,
 * which one test moves by setting HOME.
 */
#include "corvel/ssh/local_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "testing/temp_folder.h"

namespace corvel {
namespace {

using base::ErrorKind;
using testing::write_file;

class SshFiles : public testing::Test {
 protected:
  SshFiles() {
    std::filesystem::create_directory(folder_ / "real");
    std::filesystem::create_directory_symlink("real", folder_ / "link");
    write_file(folder_ / "real/key", "text");
  }

  testing::TempFolder folder_;
};

TEST_F(SshFiles, AreReachedThroughNoLink) {
  EXPECT_TRUE(local_file_info(folder_ / "real/key"));
  auto missing = local_file_info(folder_ / "real/none");
  EXPECT_EQ(missing.error().kind, ErrorKind::NotFound);
  EXPECT_EQ(local_file_info(folder_ / "none/key").error().kind, ErrorKind::NotFound);
  // The file is there, but behind a link. "Not found" would be the wrong error, because
  // check_ssh_dir accepts a path for which it is reported.
  auto behind_link = local_file_info(folder_ / "link/key");
  ASSERT_FALSE(behind_link);
  EXPECT_NE(behind_link.error().kind, ErrorKind::NotFound);
}

TEST_F(SshFiles, TheHomeFolderMayLieBehindALink) {
  std::filesystem::create_directory(folder_ / "real/me");
  write_file(folder_ / "real/me/key", "");
  const std::string home = std::getenv("HOME");
  // First the home folder is itself a link, then a link lies above it.
  for (const char* path : {"link", "link/me"}) {
    setenv("HOME", (folder_ / path).c_str(), 1);
    EXPECT_TRUE(local_file_info(folder_ / path + "/key")) << path;
  }
  // The variable belongs to the whole process, so later tests would see the change.
  setenv("HOME", home.c_str(), 1);
}

TEST_F(SshFiles, AreSmallPlainAndHaveOneName) {
  auto read = [&](const char* name, size_t limit) {
    auto text = read_ssh_file(folder_ / name, limit);
    return text ? *text : text.error().text;
  };
  constexpr const char* unusual = "Необычный или слишком большой файл SSH";
  // The file has 4 bytes: a limit of 4 lets it through, 3 doesn't.
  EXPECT_EQ(read("real/key", 4), "text");
  EXPECT_EQ(read("real/key", 3), unusual);
  EXPECT_EQ(read("real", 100), unusual);
  EXPECT_EQ(read("link", 100), unusual);
  write_file(folder_ / "binary", std::string("a\0b", 3));
  EXPECT_EQ(read("binary", 100), "Недопустимый файл SSH");
  // This comes last: from now on "real/key" has two names as well and would be refused.
  std::filesystem::create_hard_link(folder_ / "real/key", folder_ / "second");
  EXPECT_EQ(read("second", 100), "Файл SSH имеет несколько ссылок");
}

TEST(SshPath, IsAbsoluteAndWithoutDetours) {
  for (const char* path : {"/home/me/.ssh/id", "/a//b/./c", "/a b"})
    EXPECT_TRUE(check_ssh_path(path)) << path;
  for (const char* path :
       {"", "id", "./id", "//server/id", "/a/../b", "C:\\id", "/a/id.", "/a/id "})
    EXPECT_FALSE(check_ssh_path(path)) << path;
}

TEST(SshPath, InAnOptionHasNoSignsWithAMeaning) {
  for (const char* path : {"/home/me/my key", "/home/я"})
    EXPECT_TRUE(check_ssh_option_path(path)) << path;
  for (const char* path : {"/%h", "/$HOME", "/a\"b", "/a'b", "/a\\b", "/a\nb", "/a/", "/\xFF", "a"})
    EXPECT_FALSE(check_ssh_option_path(path)) << path;
  // With the slash these are 4097 bytes, one more than allowed.
  EXPECT_FALSE(check_ssh_option_path("/" + std::string(4096, 'a')));
  EXPECT_FALSE(check_ssh_option_path(R"(\\.\pipe\agent)"));
  EXPECT_TRUE(check_ssh_option_path(R"(\\.\pipe\agent)", AgentPipes::Allowed));
  EXPECT_FALSE(check_ssh_option_path(R"(\\.\pipe\a\b)", AgentPipes::Allowed));
}

}  // namespace
}  // namespace corvel
