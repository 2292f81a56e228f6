/*
 * Exercises the pool functions against a real file in a temporary folder, then the removal helpers
 * on a plain vector. The file tests compare the parsed pool and often the bytes on disk too,
 * because what a refused or needless call leaves behind matters as much as its result. One test
 * lets two threads write to the same file at once.
 */
#include "corvel/servers/pool_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <thread>

#include "testing/temp_folder.h"

namespace corvel {
namespace {

using headless::FarSsh;
using headless::FarWss;
using headless::FleetPlace;
using headless::LocalMux;
using testing::read_file;
using testing::write_file;

class PoolFile : public testing::Test {
 protected:
  // Some tests write path_ directly before any pool function has run, so its folder has to be
  // there.
  PoolFile() { std::filesystem::create_directory(folder_ / "far-v1"); }

  testing::TempFolder folder_;
  const std::string path_ = folder_ / "far-v1/pool-v1.json";
};

TEST_F(PoolFile, HoldsEachSourceOnce) {
  EXPECT_EQ(read_pool_file(folder_.path()), PoolConfig{});
  std::filesystem::remove(folder_ / "far-v1");
  // Of two rows with the same source the first stays, so "Локально" wins over "x". An empty label
  // gets no field in the JSON.
  std::vector<PoolEntry> entries{{LocalMux{}, "Локально"}, {FarSsh{"r"}, ""}, {LocalMux{}, "x"}};
  ASSERT_TRUE(write_pool_file(folder_.path(), entries));
  EXPECT_EQ(read_file(path_), R"({
  "version": 1,
  "entries": [
    {
      "source": {
        "kind": "local_mux"
      },
      "label": "Локально"
    },
    {
      "source": {
        "kind": "far_ssh",
        "route_id": "r"
      }
    }
  ]
})");
  entries.pop_back();
  EXPECT_EQ(read_pool_file(folder_.path())->entries, entries);
  EXPECT_EQ(write_pool_file(folder_.path(), {{FarSsh{""}, ""}}).error().text,
            "Invalid Corvel server pool record.");
  EXPECT_EQ(read_pool_file(folder_.path())->entries, entries);
}

TEST_F(PoolFile, ABadFileIsAnErrorAndMakesWayForANewEntry) {
  PoolEntry local{LocalMux{}, "Локально"};
  const char* invalid = "Invalid Corvel server pool record.";
  struct Case {
    std::string text;
    const char* read;
    const char* added;
  };
  // Each row gives the text on disk, then the errors of reading and of adding, where "" is
  // success. The first row already holds the local source, so adding succeeds without rewriting
  // the file. Version 2 is refused by both and stays in place. The last row is 5 MiB of spaces.
  const Case cases[] = {
      {R"([1,[[{"kind":"local_mux"},"a"],[{"kind":"local_mux"},"b"]]])", "", ""},
      {R"({"version":1,"entr)", invalid, ""},
      {R"({"version":1,"entries":[]}x)", invalid, ""},
      {R"({"version":1,"entries":[{"source":{"kind":"far_ssh","route_id":" "}}]})", invalid, ""},
      {R"({"version":2,"entries":[]})", invalid, invalid},
      {std::string(5 << 20, ' '), "Cannot read the Corvel pool file: the file is too large", ""},
  };
  for (const Case& c : cases) {
    write_file(path_, c.text);
    auto pool = read_pool_file(folder_.path());
    EXPECT_EQ(pool ? "" : pool.error().text, c.read);
    auto added = add_to_pool(folder_.path(), local);
    EXPECT_EQ(added ? "" : added.error().text, c.added);
    if (added)
      EXPECT_TRUE(pool_contains_source(read_pool_file(folder_.path())->entries, LocalMux{}));
    // The old text has moved aside only where reading failed and adding succeeded; otherwise it is
    // still at path_.
    EXPECT_EQ(read_file(added && !pool ? path_ + ".damaged" : path_), c.text);
  }
  std::filesystem::remove(path_);
  std::filesystem::create_symlink("elsewhere", path_);
  EXPECT_EQ(read_pool_file(folder_.path()).error().text, "Expected a regular Corvel pool file.");
  EXPECT_FALSE(add_to_pool(folder_.path(), local));
}

TEST_F(PoolFile, ASourceGoesInAndOutUnlessTheFileIsBad) {
  const PoolEntry server{FarWss{"s"}, "s"};
  ASSERT_TRUE(write_pool_file(folder_.path(), {{LocalMux{}, "Локально"}}));
  // Each direction is asked for twice, and the repeat succeeds without effect: the sizes are 2, 2,
  // 1, 1.
  for (const bool is_kept : {true, true, false, false}) {
    EXPECT_TRUE(keep_in_pool(folder_.path(), server, is_kept));
    EXPECT_EQ(read_pool_file(folder_.path())->entries.size(), is_kept ? 2u : 1u);
  }
  EXPECT_FALSE(keep_in_pool(folder_.path(), {FarWss{""}, ""}, true));

  // Unlike add_to_pool, this call doesn't move a damaged file away.
  write_file(path_, "{");
  EXPECT_FALSE(keep_in_pool(folder_.path(), server, true));
  EXPECT_EQ(read_file(path_), "{");
}

TEST_F(PoolFile, TwoClientsLoseNoneOfTheirChanges) {
  constexpr int changes = 20;
  auto add_all = [&](const char* client) {
    for (int i = 0; i < changes; ++i) {
      const PoolEntry server{FarWss{client + std::to_string(i)}, ""};
      // A failed call has changed nothing, so it can simply be repeated.
      while (!keep_in_pool(folder_.path(), server, true)) {  // the other one is at it
      }
    }
  };
  {
    // The thread is joined at the end of this block, before the entries are counted: 20 from each
    // client, 40 in all.
    std::jthread other([&] { add_all("a"); });
    add_all("b");
  }
  EXPECT_EQ(read_pool_file(folder_.path())->entries.size(), 2u * changes);
}

TEST(Pool, LosesASourceWithOrWithoutThePlacesBehindIt) {
  SourceKind server = FarWss{"s"};
  SourceKind place = FleetPlace{std::make_shared<SourceKind>(server), "p"};
  const std::vector<PoolEntry> all{{server, ""}, {LocalMux{}, ""}, {place, ""}};
  std::vector<PoolEntry> entries = all;
  EXPECT_TRUE(remove_exact_source(entries, server));
  EXPECT_FALSE(remove_exact_source(entries, server));
  EXPECT_EQ(entries, (std::vector<PoolEntry>{all[1], all[2]}));
  // The server's own row is already gone, but the place behind it still counts as a removal.
  EXPECT_TRUE(remove_source(entries, server));
  EXPECT_FALSE(remove_source(entries, server));
  EXPECT_EQ(entries, (std::vector<PoolEntry>{all[1]}));
  EXPECT_EQ(server_binding_json({"i\"", "h:1", "f"}),
            R"({"id":"i\"","dial":"h:1","fingerprint":"f"})");
}

}  // namespace
}  // namespace corvel
