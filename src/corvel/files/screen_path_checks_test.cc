// A brain is asked which files there are, and a window keeps up with the answers.
#include "corvel/files/screen_path_checks.h"

#include <gtest/gtest.h>

#include <future>

#include "corvel/backend/testing/scripted_session.h"
#include "corvel/files/path_probes.h"
#include "corvel/servers/access_guard.h"
#include "headless/session/session_state.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Kind = StatOutcome::Kind;

// Plays the brain's machine for the code under test. A test fills `files`, runs its work through
// serve(), and then looks at the result and at `asked`, which holds the requested paths in the
// order they came in.
class FilesTest : public testing::Test {
 protected:
  FilesTest() {
    scripted.say_hello();
    brain->connection = scripted.connect();
    brain->session = std::make_shared<headless::SessionMirror>();
    register_access_guard(guard, "test");
    // Reading is allowed from the start; a test that wants a refusal attaches the same connection
    // again.
    guard->attach_connection(brain->connection, FileAccess::Allowed);
  }

  /// Answers until the work is done. Whoever asks for "stop" gets no answer.
  template <class Work>
  auto serve(Work work) {
    // The work blocks until its questions are answered, so it runs on another thread while this
    // one answers. The short wait in the loop lets it notice that the work is done.
    auto result = std::async(std::launch::async, std::move(work));
    while (result.wait_for(0s) != std::future_status::ready) {
      auto received = scripted.next(5ms);
      if (!received || !std::holds_alternative<mux_proto::Control>(received->message)) continue;
      std::string json(std::get<mux_proto::Control>(received->message).json);
      auto request = std::get<mux_proto::Request>(mux_proto::decode_control(json).value());
      std::string path = *request.params.find_string("path");
      asked.push_back(path);
      // The path is already recorded, but the work now has to give up by its own deadline, or this
      // loop would not end.
      if (path == "/w/stop") continue;
      send_control(scripted, mux_proto::Response{.id = request.id, .result = stat(path)});
    }
    return result.get();
  }
  // "~" is a folder that exists at "/home/u". Any other path exists only if `files` lists it, so a
  // parent folder has to be listed as well if it matters. A missing path still gets the kind
  // "dir", which leaves "exists" to tell the difference.
  json::Value stat(const std::string& path) {
    json::Value reply = json::Object{{"safe_preview", true}, {"cloud", false}, {"path", path}};
    if (path == "~") reply.set("path", "/home/u");
    auto kind = path == "~" ? files.end() : files.find(path);
    reply.set("exists", path == "~" || kind != files.end());
    reply.set("kind", kind == files.end() ? "dir" : kind->second);
    return reply;
  }
  // The deadline counts from this call, so tests make the probes inside the work that they serve.
  // Nothing but the deadline ends them early, as the callback keeps saying that the answers are
  // wanted.
  PathProbes probes(std::optional<std::string> cwd, std::chrono::milliseconds patience = 10s) {
    return PathProbes(brain->connection, std::move(cwd), base::Instant::clock::now() + patience,
                      [] { return true; });
  }

  headless::ScriptedBrain scripted;
  std::shared_ptr<ConnectedBrain> brain = std::make_shared<ConnectedBrain>();
  std::shared_ptr<AccessGuard> guard = std::make_shared<AccessGuard>();
  // Maps a path to its kind, "file" or "dir".
  std::map<std::string, std::string> files;
  std::vector<std::string> asked;
};

TEST_F(FilesTest, OnlyASafeAnswerForTheSamePathCounts) {
  struct Case {
    const char* asked;
    const char* reply;
    StatOutcome outcome;
  };
  // A reply counts only if it is marked as safe and names the path that was asked for; "C:\\a"
  // matches "C:/a" and keeps its own spelling. A missing file needs no more than that, but an
  // existing one also needs "cloud" to be false, not just absent, and a known kind. Everything
  // else gives the default outcome.
  const Case cases[] = {
      {"C:/a",
       R"({"safe_preview":true,"path":"C:\\a","exists":true,"cloud":false,"kind":"file"})",
       {Kind::File, "C:\\a"}},
      {"~",
       R"({"safe_preview":true,"path":"/home/u/","exists":true,"cloud":false,"kind":"dir"})",
       {Kind::Directory, "/home/u"}},
      {"/a", R"({"safe_preview":true,"path":"/a","exists":false})", {Kind::Missing, ""}},
      {"/a", R"({"safe_preview":true,"path":"/b","exists":false})", {}},
      {"/a", R"({"path":"/a","exists":false})", {}},
      {"/a", R"({"safe_preview":true,"path":"/a","exists":true,"cloud":true,"kind":"file"})", {}},
      {"/a", R"({"safe_preview":true,"path":"/a","exists":true,"kind":"file"})", {}},
      {"/a", R"({"safe_preview":true,"path":"/a","exists":true,"cloud":false,"kind":"link"})", {}},
      {"/a", "[1]", {}},
      {"/a", "null", {}},
  };
  for (const Case& test : cases)
    EXPECT_EQ(parse_fs_stat_reply(test.asked, json::parse(test.reply).value()), test.outcome)
        << test.reply;
  // A request that failed looks the same as a reply that can't be used.
  EXPECT_EQ(parse_fs_stat_reply("/a", std::unexpected("lost")), StatOutcome());
}

TEST_F(FilesTest, NothingIsAskedWhereNoFilesMayBeRead) {
  auto request = [&] {
    return serve([&] {
      return FileQuestions(brain->connection).ask("fs.stat", json::Object{{"path", "/a"}});
    });
  };
  EXPECT_TRUE(request());
  guard->attach_connection(brain->connection, FileAccess::Refused);
  EXPECT_EQ(request().error(), "На сервере не разрешено чтение файлов.");
  EXPECT_EQ(serve([&] { return probes("/w").probe_screen_path("a.c"); }), StatOutcome());
  brain->connection->shut_down();
  // Waits until the loss is noticed, so that the next error is about the connection and not about
  // the refusal that was set above.
  ASSERT_TRUE(brain->connection->wait_lost(10s));
  EXPECT_EQ(request().error(), "Нет связи с исходным сервером.");
  // Only the first request reached the brain; the others were turned down before anything was
  // sent.
  EXPECT_EQ(asked.size(), 1u);
}

TEST_F(FilesTest, AWordIsLookedForInTheFolderAndFromTheRootOfItsRepository) {
  // "/r/.git" makes "/r" the root of the repository around "/r/sub". "src/a.c" isn't in "/r/sub",
  // so it is found from the root as "/r/src/a.c", while the absolute "/src/a.c" is taken literally
  // and is missing.
  files = {{"/r/.git", "dir"},
           {"/r/src/a.c", "file"},
           {"/r/sub/b.c", "file"},
           {"/home/u/c.c", "file"},
           {"/d.c", "file"}};
  struct Case {
    const char* word;
    StatOutcome outcome;
  };
  const Case cases[] = {
      {"b.c", {Kind::File, "/r/sub/b.c"}},    {"src/a.c", {Kind::File, "/r/src/a.c"}},
      {"~/c.c", {Kind::File, "/home/u/c.c"}}, {"/d.c", {Kind::File, "/d.c"}},
      {"/src/a.c", {Kind::Missing, ""}},      {"none.c", {Kind::Missing, ""}},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(serve([&] { return probes("/r/sub").probe_screen_path(test.word); }), test.outcome)
        << test.word;
  }
  // Without a folder there is no place to look for a relative word.
  EXPECT_EQ(serve([&] { return probes({}).probe_screen_path("b.c"); }), StatOutcome());

  auto root_of = [&](std::string folder) {
    return serve([&] { return probes({}).find_repository_root(folder); }).value_or("none");
  };
  // The search looks in twelve folders at most, the first one included. From "/r/2/.../12" the
  // twelfth is "/r"; one level deeper it is out of reach. Trailing slashes don't count as a level.
  EXPECT_EQ(root_of("/r/2/3/4/5/6/7/8/9/10/11/12//"), "/r");
  EXPECT_EQ(root_of("/r/2/3/4/5/6/7/8/9/10/11/12/13"), "none");
  // A ".git" that is a file marks a repository too, and the root of the machine can be one.
  files = {{"/.git", "file"}};
  EXPECT_EQ(root_of("/a"), "/");
}

TEST_F(FilesTest, ABatchAsksOnceAndGivesUpTogether) {
  files = {{"/w/a.c", "file"}};
  // Asks ahead for all the words but reports only on "a.c", whether or not it was among them.
  // `asked` starts empty, so the counts below are for one run.
  auto batch = [&](std::vector<std::string> words, std::chrono::milliseconds patience) {
    asked.clear();
    return serve([=, this] {
      PathProbes batch = probes("/w", patience);
      batch.ask_ahead(words);
      return batch.probe_screen_path("a.c").kind;
    });
  };
  EXPECT_EQ(batch({"a.c", "./a.c", "/w/a.c", "b.c"}, 10s), Kind::File);
  // "a.c", "./a.c" and "/w/a.c" are the same place, so one question serves all three.
  EXPECT_EQ(std::ranges::count(asked, "/w/a.c"), 1);
  // "stop" is never answered, so a run lasts until its patience ends, and "a.c" must still count
  // if its answer came before. A slow machine may need more than 50 ms, so the time doubles up to
  // 6.4 s; the next step, 12.8 s, fails the test.
  auto patience = 50ms;
  while (patience < 10s && batch({"a.c", "stop", "b.c"}, patience) != Kind::File) patience *= 2;
  EXPECT_LT(patience, 10s) << "what was answered in time counts";
  // With no time at all, even a file that exists stays unconfirmed.
  EXPECT_EQ(batch({"stop", "a.c"}, 0ms), Kind::Unconfirmed);

  // So many words in one folder are worth a question about the folder first. Once "/w/gone" is
  // missing, none of its files has to be asked about.
  std::vector<std::string> many;
  for (int i = 0; i < 100; ++i) many.push_back("gone/" + std::to_string(i) + ".c");
  EXPECT_EQ(batch(many, 10s), Kind::File);
  EXPECT_EQ(std::ranges::count(asked, "/w/gone"), 1);
  EXPECT_EQ(std::ranges::count(asked, "/w/gone/7.c"), 0) << "the whole folder is missing";
}

// ---- The pane's folder ----

TEST_F(FilesTest, AFileComesFromThePaneAsItIsNow) {
  // Stores a session in which "p" is the only pane, described by `record`, and then asks for the
  // origin of the given pane. The result is flattened to the folder, with a mark if it is
  // confirmed, or to the error.
  auto origin = [&](PaneForFiles pane, const std::string& record) -> std::string {
    auto state = session_state(1, "w[t:p,]", {{"p", record}});
    brain->session->store(headless::decode_session_states(
        headless::SessionState::from_value(std::move(state), "1", {}).value()));
    pane.brain = brain;
    auto origin = file_origin(pane);
    return origin ? origin->cwd + (origin->cwd_confirmed ? " confirmed" : "") : origin.error();
  };
  const PaneForFiles pane{.pane_id = "p", .cwd = "/w", .is_attached = true};
  PaneForFiles gone = pane, detached = pane, confirmed = pane, unknown = pane;
  gone.pane_id = "q";
  detached.is_attached = false;
  confirmed.had_confirmed_cwd = true;
  unknown.cwd = "";
  const std::string changed = "The originating session changed directory. No file was opened.";
  const std::string left = "The originating session is no longer attached. No file was opened.";

  EXPECT_EQ(file_origin({}).error(), "No attached session");
  EXPECT_EQ(origin(detached, "{}"), "Исходная сессия недоступна.");
  EXPECT_EQ(origin(gone, "{}"), left);
  EXPECT_EQ(origin(pane, R"({"dormant":true})"), left);
  EXPECT_TRUE(origin(pane, R"({"host_remote":true})").starts_with("This shell is on another"));
  EXPECT_EQ(origin(pane, R"({"cwd":"/w"})"), "/w confirmed");
  // The folder of the foreground process outweighs the one of the shell.
  EXPECT_EQ(origin(pane, R"({"cwd":"/w","foreground_cwd":"/x"})"), changed);
  // Without a folder in the record, the pane's own is used but stays unconfirmed. If it had been
  // confirmed before, the lack of one counts as a change.
  EXPECT_EQ(origin(pane, "{}"), "/w");
  EXPECT_EQ(origin(confirmed, "{}"), changed);
  EXPECT_EQ(origin(unknown, "{}"), "");
  // The pane showed no folder, so one that turns up in the record is a change as well.
  EXPECT_EQ(origin(unknown, R"({"cwd":"/w"})"), changed);
  guard->attach_connection(brain->connection, FileAccess::Refused);
  EXPECT_EQ(origin(pane, "{}"), "На сервере не разрешено чтение файлов.");
}

// ---- The words on a screen ----

class ScreenPathChecksTest : public FilesTest {
 protected:
  // Makes a new list each time. The checks compare lists by pointer, so a test passes the same one
  // again to mean an unchanged screen.
  static ScreenPathChecks::Words words(std::vector<std::string> words) {
    return std::make_shared<const std::vector<std::string>>(std::move(words));
  }
  /// The words that are asked about next.
  std::vector<std::string> next(const ScreenPathChecks::Words& on_screen) {
    // Replaces the last batch even if there is no new one, so a test that still needs the old one
    // copies it first.
    batch = checks.next_batch(pane, FileOrigin{brain, cwd, true}, on_screen);
    return batch ? batch->words : std::vector<std::string>();
  }
  using Words = std::vector<std::string>;

  ActivePaneKey pane{.epoch = 1};
  std::string cwd = "/w";
  ScreenPathChecks checks;
  std::optional<PathBatch> batch;
};

TEST_F(ScreenPathChecksTest, EachWordIsAskedAboutOnce) {
  auto screen = words({"a.c", "b.c"});
  EXPECT_EQ(next(screen), (Words{"a.c", "b.c"}));
  PathBatch first = *batch;
  EXPECT_EQ(next(screen), Words()) << "one at a time";
  EXPECT_TRUE(checks.finish(first, {{"a.c", "/w/a.c"}}));
  // The first finish() has dropped the token, so the same batch can't be finished twice, and "b.c"
  // doesn't get into the files.
  EXPECT_FALSE(checks.finish(first, {{"b.c", "/w/b.c"}}));
  // "b.c" named no file, but it was asked about and isn't asked about again.
  EXPECT_EQ(next(screen), Words());
  EXPECT_EQ(next(words({"c.c", "a.c", "b.c"})), Words{"c.c"});
  EXPECT_EQ(checks.files(), (FoundPaths{{"a.c", "/w/a.c"}}));

  FileOrigin origin{brain, cwd, true};
  EXPECT_EQ(checks.file_for("a.c", pane, origin), "/w/a.c");
  EXPECT_EQ(checks.file_for("b.c", pane, origin), "b.c");
  // A file found in "/w" says nothing about the same word in "/x", so the word itself comes back.
  EXPECT_EQ(checks.file_for("a.c", pane, FileOrigin{brain, "/x", true}), "a.c");
}

TEST_F(ScreenPathChecksTest, WhatHasLeftTheScreenIsForgotten) {
  next(words({"a.c", "b.c"}));
  checks.finish(*batch, {{"a.c", "/w/a.c"}, {"b.c", "/w/b.c"}});
  // "a.c" has left and is forgotten, "b.c" is known already, and only "c.c" is new.
  EXPECT_EQ(next(words({"b.c", "c.c"})), Words{"c.c"});
  EXPECT_EQ(checks.files(), (FoundPaths{{"b.c", "/w/b.c"}}));
  PathBatch outdated = *batch;
  EXPECT_EQ(next(words({"b.c", "d.c"})), Words{"d.c"}) << "the batch is about a word that has left";
  EXPECT_TRUE(outdated.token.expired());
  EXPECT_FALSE(checks.finish(outdated, {{"c.c", "/w/c.c"}}));
  // "a.c" is back and was forgotten, but it has to wait: the batch for "d.c" is still under way,
  // and its word is still on the screen.
  EXPECT_EQ(next(words({"a.c", "b.c", "d.c"})), Words());
}

TEST_F(ScreenPathChecksTest, AnotherPaneOrFolderBeginsAnew) {
  auto screen = words({"a.c"});
  next(screen);
  checks.finish(*batch, {{"a.c", "/w/a.c"}});
  cwd = "/x";
  // The same list of words is asked about again, since nothing found in "/w" holds in "/x".
  EXPECT_EQ(next(screen), Words{"a.c"});
  EXPECT_TRUE(checks.files().empty());
  ++pane.epoch;
  EXPECT_EQ(next(screen), Words{"a.c"});
  // A copy keeps only the weak token, so it can show below that the checks have let go of the
  // batch.
  PathBatch last = *batch;
  EXPECT_FALSE(checks.next_batch(pane, FileOrigin{brain, "/w", false}, screen)) << "uncertain";
  EXPECT_FALSE(checks.next_batch(pane, std::unexpected("gone"), screen));
  EXPECT_TRUE(last.token.expired());
  // An empty folder isn't uncertain, so it needs no confirmation.
  EXPECT_TRUE(checks.next_batch(pane, FileOrigin{brain, "", false}, screen));
}

TEST_F(ScreenPathChecksTest, TheBrainTellsWhichWordsNameFiles) {
  files = {{"/w/a.c", "file"}, {"/w/dir/b", "dir"}, {"/w/x/y.c", "file"}};
  // "x\\y.c" is found through its spelling with slashes and reported under the one on the screen.
  // "\\z.c" begins with a backslash and gets no second try.
  next(words({"a.c", "b.c", "dir/b", "x\\y.c", "\\z.c"}));
  EXPECT_EQ(serve([&] { return check_screen_paths(*batch); }),
            (FoundPaths{{"a.c", "/w/a.c"}, {"dir/b", "/w/dir/b"}, {"x\\y.c", "/w/x/y.c"}}));
  // The window lets go of the token while the test still holds the batch, so the check ends
  // without a single question.
  checks.clear();
  asked.clear();
  EXPECT_EQ(serve([&] { return check_screen_paths(*batch); }), FoundPaths()) << "nobody waits";
  EXPECT_TRUE(asked.empty());
}

}  // namespace
}  // namespace corvel
