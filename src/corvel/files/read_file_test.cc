// A file is fetched from a brain that may say anything.
#include "corvel/files/read_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "corvel/files/testing/scripted_files.h"
#include "corvel/servers/access_guard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

// Runs the real reader against a scripted brain. The reader blocks while it waits for replies, so
// it gets a thread of its own, and the test's thread plays the brain.
class ReadFileTest : public testing::Test {
 protected:
  ReadFileTest() {
    scripted.say_hello();
    connection = scripted.connect();
    register_access_guard(guard, "test");
    guard->attach_connection(connection, FileAccess::Allowed);
    questions = std::make_unique<FileQuestions>(connection);
  }

  std::expected<LoadedFile, std::string> read(FileToRead file) {
    // Forgets what earlier reads asked for, so that take_asked afterwards lists this read alone.
    brain.take_asked();
    auto result =
        std::async(std::launch::async, [&] { return read_origin_file(file, *questions); });
    while (result.wait_for(0s) != std::future_status::ready) brain.serve(scripted);
    return result.get();
  }
  std::string problem(std::string path) {
    auto result = read({"/w", std::move(path)});
    // A read that succeeds gives "none", which matches no expected message.
    return result ? "none" : result.error();
  }

  headless::ScriptedBrain scripted;
  std::shared_ptr<headless::MuxConnection> connection;
  std::shared_ptr<AccessGuard> guard = std::make_shared<AccessGuard>();
  std::unique_ptr<FileQuestions> questions;
  ScriptedFiles brain;
};

// Six bytes fit into the preview, so no read follows. 100000 bytes exceed its 65536, so the same
// file is asked for once more with fs.read. The folders on the way are checked first, from the
// top.
TEST_F(ReadFileTest, AFileIsFetchedOnceAndInFull) {
  brain.files = {{"/w/src/a.cc", "int a;"}, {"/home/u/b.txt", std::string(100'000, 'b')}};
  auto small = read({"/w", "src/a.cc"});
  ASSERT_TRUE(small);
  EXPECT_EQ(small->bytes, "int a;");
  EXPECT_EQ(small->file_class, FileClass::Text);
  EXPECT_THAT(brain.take_asked(),
              ElementsAre("stat /w", "stat /w/src", "stat /w/src/a.cc", "preview /w/src/a.cc"));
  auto large = read({"/w", "~/b.txt"});
  ASSERT_TRUE(large);
  EXPECT_EQ(large->bytes.size(), 100'000u);
  EXPECT_FALSE(large->is_truncated);
  EXPECT_THAT(brain.take_asked(),
              ElementsAre("stat ~", "stat /home", "stat /home/u", "stat /home/u/b.txt",
                          "preview /home/u/b.txt", "read /home/u/b.txt"));
}

TEST_F(ReadFileTest, ALinkMayLeaveOutItsEnding) {
  brain.files = {{"/w/docs/guide.md", "# Guide"}};
  brain.spoil = [](const std::string&, const std::string& path, json::Value& reply) {
    // Only "exists" is changed: the second try also depends on "safe_preview" being true.
    if (path == "/w/docs/guide") reply.set("exists", false);
  };
  // Without the third member, may_lack_ending stays false and ".md" isn't tried.
  EXPECT_FALSE(read({"/w", "docs/guide"}));
  auto guide = read({"/w", "docs/guide", true});
  ASSERT_TRUE(guide);
  EXPECT_EQ(guide->path, "/w/docs/guide.md");
}

TEST_F(ReadFileTest, WhatIsTooLargeIsNotFetched) {
  // 20 << 20 is 20971520 bytes, above the limit of 16777216.
  const std::string large((20 << 20), 'x');
  // The image and the archive are refused by name. The ".rs" file passes by name, and its leading
  // zero byte then makes it binary.
  brain.files = {{"/w/a.png", large},
                 {"/w/a.zip", large},
                 {"/w/a.log", large},
                 {"/w/a.rs", std::string(1, '\0') + large}};
  const std::string size = "20.0 MiB (20971520 bytes) · ";
  EXPECT_EQ(problem("a.png"),
            size + "This image exceeds the 16 MiB mux transfer limit. Nothing was downloaded.");
  EXPECT_EQ(problem("a.zip"),
            size + "Binary file exceeds the 16 MiB transfer limit. Nothing was downloaded.");
  // Only stat requests: the refusal comes before any content is fetched.
  EXPECT_THAT(brain.take_asked(), ElementsAre("stat /w", "stat /w/a.zip"));
  EXPECT_THAT(problem("a.rs"), HasSubstr("Not a text preview."));
  auto log = read({"/w", "a.log"});
  ASSERT_TRUE(log);
  // A large text isn't an error; its first 64 KiB are returned and marked as incomplete.
  EXPECT_TRUE(log->is_truncated);
  EXPECT_EQ(log->bytes.size(), 65'536u);
}

TEST_F(ReadFileTest, AnAnswerThatMakesNoSenseIsToldAndNotShown) {
  const std::string changed = "The file changed during the read. Reopen it to retry.";
  const std::string prefix = "The file changed size or the mux returned an inconsistent prefix.";
  // One member of one reply is replaced, and the message has to begin with `problem`.
  struct Case {
    const char* method;
    const char* key;
    json::Value value;
    std::string problem;
  };
  // The values are chosen to reach one check each. 90000 characters exceed the 87384 allowed for a
  // preview, while "AAAA" is valid base64 for just three bytes. The last case has the right length
  // and size, so only the comparison with the start can notice it.
  const Case cases[] = {
      {"fs.stat", "exists", "yes", "This file was not found on the originating host."},
      {"fs.stat", "safe_preview", false, "This mux does not advertise safe file previews."},
      {"fs.stat", "kind", "link", "Only regular files are previewed."},
      {"fs.stat", "cloud", true, "Only regular files are previewed."},
      {"fs.stat", "path", "/w/b.txt", "The mux resolved a different file path."},
      {"fs.stat", "path", nullptr, "The mux did not resolve the path."},
      {"fs.stat", "size", 1.5, "The mux did not report a file size."},
      {"fs.preview", "safe_preview", nullptr, "The mux could not confirm a safe preview."},
      {"fs.preview", "data", nullptr, "The mux omitted the file bytes."},
      {"fs.preview", "data", "a", "The mux returned invalid base64 file bytes."},
      {"fs.preview", "data", std::string(90'000, 'A'),
       "The mux returned more data than requested."},
      {"fs.preview", "data", "AAAA", prefix},
      {"fs.preview", "size", 100'001, prefix},
      {"fs.preview", "truncated", false, prefix},
      {"fs.read", "size", 100'001, changed},
      {"fs.read", "data", "AAAA", changed},
      {"fs.read", "data", base::encode_base64(std::string(100'000, 'b')), changed},
  };
  // Larger than the preview, so that the fs.read cases are reached as well.
  brain.files = {{"/w/a.txt", std::string(100'000, 'a')}};
  for (const Case& test : cases) {
    brain.spoil = [&](const std::string& method, const std::string& path, json::Value& reply) {
      // The path is compared too, so that the replies for the folders stay intact.
      if (method == test.method && path == "/w/a.txt") reply.set(test.key, test.value);
    };
    EXPECT_THAT(problem("a.txt"), StartsWith(test.problem)) << test.method << " " << test.key;
  }
  // Replaces the hook that refers to the loop's variables. Now the folders are links, and the read
  // has to end before it comes to the file.
  brain.spoil = [](const std::string&, const std::string& path, json::Value& reply) {
    if (path == "/w" || path == "~") reply.set("kind", "link");
  };
  EXPECT_EQ(problem("a.txt"), "The mux could not confirm a safe parent directory.");
  EXPECT_EQ(problem("~/a.txt"), "The mux could not confirm a safe home directory.");
  EXPECT_EQ(problem("//a.txt"),
            "The file path needs a valid absolute location on the originating host.");
}

TEST_F(ReadFileTest, WhoeverWaitsCanBeToldToStop) {
  auto result = std::async(std::launch::async,
                           [&] { return read_origin_file({"/w", "~/a.txt"}, *questions).error(); });
  // Waits until a request is out, so that cancel meets a reader that is already waiting.
  scripted.await<mux_proto::Control>();  // and nobody answers
  questions->cancel();
  EXPECT_EQ(result.get(), "Viewer closed.");
  // Cancelling lasts: a later read fails at once and sends nothing.
  EXPECT_EQ(problem("a.txt"), "Viewer closed.");
  EXPECT_THAT(brain.take_asked(), IsEmpty());
}

// Joins both steps as read_origin_file does: the name gives a first class, and the content may
// overrule it.
TEST(FileClasses, ATextStaysOneWhateverItBeginsWith) {
  struct Case {
    const char* path;
    std::string start;
    FileClass file_class;
  };
  // Strings with zero bytes carry their length, since they would end at the first zero otherwise.
  // Two literals are split because the "f" of "ftyp" and the "a" after the byte order mark would
  // be read as further hex digits. "ftyp" stands at offset 4 in both the sentence and the video,
  // so the position alone must not decide.
  const Case cases[] = {
      {"/a/main.CC", "int", FileClass::Text},
      {"/a/Makefile", "all:", FileClass::Text},
      {"/a/makefile", "all:", FileClass::Unknown},
      {"/a.md/x.", "", FileClass::Unknown},
      {"/a/x.a b", "", FileClass::Unknown},
      {"/a/notes.txt", "BM is a company", FileClass::Unknown},
      {"/a/notes.txt", "The ftyp box", FileClass::Unknown},
      {"/a/notes.txt", std::string("\x89PNG\r\n\x1A\n\0\0", 10), FileClass::Image},
      {"/a/notes.txt",
       std::string("\0\0\0\x20"
                   "ftypisom",
                   12),
       FileClass::Video},
      {"/a/main.rs", std::string("a\0b", 3), FileClass::Binary},
      {"/a/log", "\x1B[31mred\x1B[0m", FileClass::Unknown},
      {"/a/log",
       std::string("\xFF\xFE"
                   "a\0",
                   4),
       FileClass::Unknown},
      {"/a/clip.mp4", "", FileClass::Video},
  };
  for (const Case& test : cases)
    EXPECT_EQ(classify_content(class_by_name(test.path), test.start), test.file_class) << test.path;
}

}  // namespace
}  // namespace corvel
