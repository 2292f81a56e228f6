// Releases as the programs minisign, sha256sum and tar make them, damaged in one place each.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <optional>

#include "headless/release/archive.h"
#include "headless/release/managed_release.h"
#include "headless/release/testing/release_folder.h"
#include "headless/release/version.h"
#include "platform/web/testing/answering_server.h"
#include "testing/temp_folder.h"

namespace headless {
namespace {

TEST(HeadlessVersion, AreOrderedAndExact) {
  // In ascending order, so the places in the list give the expected answers. A dev version comes
  // before its release, numbers are compared as numbers (1.2.3 before 1.2.10), and the last major
  // number is the largest that 64 bits hold.
  const std::string_view ordered[] = {
      "0.0.0",       "0.5.57", "1.2.3-dev.0", "1.2.3-dev.7",
      "1.2.3-dev.8", "1.2.3",  "1.2.10",      "18446744073709551615.0.0"};
  for (size_t a = 0; a < std::size(ordered); ++a) {
    // Each pair is tried both ways and each version against itself: the answer is true only where
    // the first is the later one, so equal versions give false.
    for (size_t b = 0; b < std::size(ordered); ++b)
      EXPECT_EQ(compare_headless_versions(ordered[a], ordered[b]), a > b) << ordered[a];
  }
  // Exactness means one spelling for each version: no leading zeros, signs, blanks or missing
  // parts. The last text is one above the largest 64-bit number and must not wrap around to 0.
  for (auto text : {"", "1.2", "1.2.3.4", "01.2.3", "1.2.3-dev.", "1.2.3-dev.01", "+1.2.3",
                    "1.2.3 ", "1.2.3-dev.1-dev.2", "18446744073709551616.0.0"}) {
    EXPECT_FALSE(parse_headless_version(text)) << text;
    EXPECT_FALSE(compare_headless_versions("9.9.9", text)) << text;
  }
}

// Makes a release in a folder and prepares it over the Preview channel. The official settings stay
// empty unless a test fills them in.
class ReleaseTest : public testing::Test {
 protected:
  using Making = ReleaseFolder::Making;
  base::Result<ManagedRelease> prepare() {
    // The key is read anew from the folder for each call, so it always matches the profile, and a
    // failure has another cause than a changed key.
    PreviewKey key = TRY(read_preview_key(folder_.path(), official_));
    return prepare_release(arch_, profile::Preview{key.text}, folder_.path(), official_, {});
  }
  /// What the user reads about a release; empty where it is good.
  std::string fault(const Making& how) {
    folder_.make(how);
    auto release = prepare();
    return release ? "" : release.error().text;
  }

  ReleaseFolder folder_;
  const std::string arch_ = ReleaseFolder::arch();
  OfficialReleases official_;
};

/// Packed again in the format that has an extension before each member.
std::string pack_as_posix(std::string_view option) {
  // The shell replaces *.gz with the name of the archive that is already there, and tar writes
  // over it. The pattern therefore has to match exactly one file.
  return fmt::format("tar -C ../stage --format=posix {} -czf *.gz .", option);
}

TEST_F(ReleaseTest, IsVerifiedOnceMoreAndUnpacked) {
  folder_.make({.version = "0.6.0-dev.1"});
  auto release = prepare();
  ASSERT_TRUE(release) << release.error().text;
  EXPECT_EQ(release->version, "0.6.0-dev.1");

  auto pair = unpack_release_pair(*release, official_, {});
  ASSERT_TRUE(pair) << pair.error().text;
  // Compared inside EXPECT_TRUE so that a failure doesn't print two whole binaries.
  EXPECT_TRUE(pair->gateway == testing::read_file("/bin/true"));
  EXPECT_TRUE(pair->mux == testing::read_file("/bin/true"));

  // Flipping one bit keeps the length, so only the digest can show the change. It also shows that
  // unpacking checks the release again and doesn't rely on the earlier preparation.
  release->archive.back() ^= 1;
  EXPECT_EQ(unpack_release_pair(*release, official_, {}).error().text,
            "Неверный размер или SHA-256 архива Headless");
}

TEST_F(ReleaseTest, NothingDamagedOrForeignIsTaken) {
  const std::string damaged = "Повреждён или небезопасен архив Headless";
  const std::string incomplete = "В архиве нужна полная пара gateway и mux и install.sh";
  const std::string no_program =
      "Ожидаются исполняемые ELF64 для архитектуры сервера (gateway и mux)";
  const std::string unsigned_sums = "Не подтверждены подпись SHA256SUMS, канал или версия Headless";
  const std::string bad_sums = "Некорректный или неоднозначный список SHA256SUMS";
  struct Case {
    Making making;
    std::string fault;
  };
  // Edits of the stage, the archive and the list are each made before the next step covers them:
  // an edited archive still has the right digest, and an edited list the right signature. So the
  // fault comes from the check that the case is about. For instance, the comment of 70,000 digits
  // exceeds the 65,536 bytes allowed for an extension, and `printf x | gzip` adds a second gzip
  // stream behind the first.
  const Case cases[] = {
      {{}, ""},
      {{.edit_stage = "rm install.sh"}, incomplete},
      {{.edit_stage = "touch bin/more"}, damaged},
      {{.edit_stage = "ln -sf /bin/true bin/ondrel-mux"}, damaged},
      {{.edit_stage = "ln -f bin/ondrel-gateway bin/ondrel-mux"}, damaged},
      {{.edit_stage = "chmod 644 install.sh"}, damaged},
      {{.edit_stage = "chmod 4755 bin/ondrel-mux"}, damaged},
      {{.edit_stage = ": >install.sh"}, damaged},
      {{.edit_stage = "printf hello >bin/ondrel-mux"}, no_program},
      {{.edit_stage = "truncate -s 4000 bin/ondrel-mux"}, no_program},
      // Another machine's: bytes 18 and 19 of the header.
      {{.edit_stage =
            "printf \"\\050\" | dd of=bin/ondrel-mux bs=1 seek=18 conv=notrunc status=none"},
       no_program},
      {{.edit_archive = pack_as_posix("")}, ""},
      {{.edit_archive = pack_as_posix("--pax-option=comment:=packed")}, ""},
      {{.edit_archive = pack_as_posix("--pax-option=path:=bin/ondrel-mux")}, damaged},
      {{.edit_archive = pack_as_posix("--pax-option=linkpath:=/bin/true")}, damaged},
      {{.edit_archive = pack_as_posix("--pax-option=size:=1")}, damaged},
      {{.edit_archive = pack_as_posix("--pax-option=comment:=$(printf %070000d 0)")}, damaged},
      {{.edit_archive = "truncate -s -9 *.gz"}, damaged},
      {{.edit_archive = "printf x | gzip >>$(echo *.gz)"}, damaged},
      {{.edit_archive = "gunzip *.gz && printf %512s x >>$(echo *.tar) && gzip *.tar"}, damaged},
      {{.edit_archive = "mv *.gz other.tar.gz"},
       "В подписанном выпуске нет Headless для архитектуры сервера"},
      {{.edit_sums = "echo >>SHA256SUMS"}, bad_sums},
      {{.edit_sums = "cat SHA256SUMS SHA256SUMS >two && mv two SHA256SUMS"}, bad_sums},
      // The digest's first digit goes to its end.
      {{.edit_sums = "sed -i -E \"s/^(.)([^ ]+)/\\2\\1/\" SHA256SUMS"},
       "Неверный размер или SHA-256 архива Headless"},
      {{.word = "ondrel"}, unsigned_sums},
      {{.version = "1.2"}, "Некорректная версия Headless"},
  };
  // Only preparation runs here, so it already has to look into the archive and find faulty
  // members, without waiting for unpack_release_pair.
  for (const Case& c : cases) {
    EXPECT_EQ(fault(c.making), c.fault)
        << c.making.edit_stage << c.making.edit_archive << c.making.edit_sums << c.making.word;
  }

  // The new text is no valid list either, yet the fault named is the signature: the list isn't
  // interpreted before it is verified.
  folder_.make({});
  testing::write_file(folder_ / "0.6.0/SHA256SUMS", "changed after it was signed\n");
  EXPECT_EQ(prepare().error().text, unsigned_sums);
  folder_.make({});
  // The same files can still be reached under the same path, but through a link, and that alone
  // makes the release unreadable.
  std::filesystem::rename(folder_ / "0.6.0", folder_ / "elsewhere");
  std::filesystem::create_symlink("elsewhere", folder_ / "0.6.0");
  EXPECT_EQ(prepare().error().text, "Не удалось прочитать сведения о выпуске Headless");
}

TEST_F(ReleaseTest, AFoldersKeyIsItsOwnAndStaysTheSame) {
  folder_.make({});
  const std::string key = read_preview_key(folder_.path(), official_).value().text;
  auto error_with = [&](const profile::Channel& channel, std::optional<std::string> folder) {
    return prepare_release(arch_, channel, folder, official_, {}).error().text;
  };
  // The folder and its release are fine here; an official profile just can't be combined with a
  // folder.
  EXPECT_EQ(error_with(profile::Official{}, folder_.path()),
            "Источник не соответствует каналу Headless");
  // The key is compared as the text of its file, so even one more line feed counts as a change.
  EXPECT_EQ(error_with(profile::Preview{key + "\n"}, folder_.path()),
            "Открытый ключ Preview изменился. Проверьте источник");
  // With neither a folder nor an origin there is nowhere to read from.
  EXPECT_EQ(error_with(profile::Official{}, {}),
            "Не удалось прочитать сведения о выпуске Headless");
  // The official key doesn't sign Preview releases.
  official_.key = key.substr(key.find('\n') + 1, 56);
  EXPECT_EQ(prepare().error().text,
            "Некорректный открытый ключ Preview или ключ официального канала");
}

TEST_F(ReleaseTest, OfficialReleasesComeFromTheirServer) {
  // An official release needs this word; the same word makes a release from a folder fail in the
  // table of damaged ones.
  folder_.make({.word = "ondrel"});
  const std::string key = testing::read_file(folder_ / "local-key.pub");
  // The handler holds this by reference, so a later change affects the answers of the server that
  // is already running.
  size_t announced_more = 0;
  const platform::AnsweringServer server([&](std::string_view path) {
    const std::string file = folder_.path() + std::string(path);
    if (!std::filesystem::exists(file)) return std::string("HTTP/1.1 404 Not Found\r\n\r\n");
    const std::string content = testing::read_file(file);
    // Only archives get the false length. The list and its signature stay right, and the fault can
    // come from the archive alone.
    const size_t length = content.size() + (path.ends_with(".gz") ? announced_more : 0);
    return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(length) + "\r\n\r\n" + content;
  });
  // The official key is the bare second line of the key file: 42 bytes, thus 56 digits of base64,
  // without the line feed.
  official_ = {server.origin(), key.substr(key.find('\n') + 1, 56), server.roots()};
  // Hides the fixture's method of the same name, and gives the version or the fault as one text.
  auto prepare = [&](std::stop_token stop = {}) {
    auto release = prepare_release(arch_, profile::Official{}, {}, official_, stop);
    return release ? release->version : release.error().text;
  };
  EXPECT_EQ(prepare(), "0.6.0");
  announced_more = 1;
  EXPECT_EQ(prepare(), "Неверный размер или SHA-256 архива Headless");

  std::stop_source stop;
  // The stop is requested before the call, so the result doesn't depend on timing.
  stop.request_stop();
  EXPECT_EQ(prepare(stop.get_token()), "Проверка Headless отменена");
}

}  // namespace
}  // namespace headless
