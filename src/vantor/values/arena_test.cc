/*
 * Checks when arena objects are destroyed, how chunks are filled and kept, and that stale
 * references and late allocations end the process. A slot map is tested here too: like the arena,
 * it must tell an old handle from a new one in the same place.
 */
#include "vantor/values/arena.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

#include "vantor/values/slot_map.h"

namespace vantor {
namespace {

struct Tracer {
  std::string* log;
  std::string name;
  Tracer(std::string* log, std::string name) : log(log), name(std::move(name)) {}
  // Takes the log away from the source, so that temporaries write nothing and a name appears once,
  // when the arena destroys its copy.
  Tracer(Tracer&& other) noexcept
      : log(std::exchange(other.log, nullptr)), name(std::move(other.name)) {}
  ~Tracer() {
    if (log) *log += name;
  }
};

TEST(Arena, DestroysInTheOrderOfAllocation) {
  std::string log;
  Arena arena;
  for (const char* name : {"a", "b", "c"}) arena.alloc(Tracer(&log, name));
  EXPECT_EQ(log, "");
  arena.clear();
  EXPECT_EQ(log, "abc");
  arena.clear();
  EXPECT_EQ(log, "abc");
}

TEST(Arena, KeepsItsChunksAndFillsThemToTheEnd) {
  using Half = std::array<char, 32>;
  Arena arena(64);
  for (int frame = 0; frame < 3; ++frame) {
    // Four times 32 bytes fill two chunks of 64 exactly. Later frames must manage with the same
    // 128.
    for (int i = 0; i < 4; ++i) arena.alloc(Half{});
    EXPECT_EQ(arena.capacity(), 128u);
    arena.clear();
  }
  struct alignas(64) Wide {
    char byte;
  };
  Arena other(256);
  // A single byte first, so that the next free place is not already a multiple of 64.
  other.alloc('x');
  EXPECT_EQ(reinterpret_cast<uintptr_t>(&*other.alloc(Wide{})) % 64, 0u);
}

TEST(Arena, AFunctionCanMoveOnToTheNextFrame) {
  Arena old_frame, new_frame;
  ArenaFunction<std::string(int)> greet(
      old_frame, [name = std::string("somebody with a rather long name")](int n) {
        return name + std::to_string(n);
      });
  ArenaFunction<std::string(int)> kept = greet.moved_to(new_frame);
  // The old closure is destroyed before the call, so `kept` works only if it owns the moved
  // string.
  old_frame.clear();
  EXPECT_EQ(kept(7), "somebody with a rather long name7");
}

TEST(Arena, MisuseStopsTheProcess) {
  Arena arena(64);
  ArenaRef<int> stale = arena.alloc(1);
  arena.clear();
  // The new value takes the memory that `stale` points to; only the epoch tells them apart.
  EXPECT_EQ(*arena.alloc(2), 2);
  EXPECT_DEATH((void)*stale, "attempted to dereference an ArenaRef after its Arena was cleared");
  EXPECT_DEATH((arena.alloc(std::array<char, 65>{})),
               "Arena chunk_size of 64 is too small to allocate 65 bytes");
  struct Late {
    Arena* arena;
    explicit Late(Arena* arena) : arena(arena) {}
    Late(Late&& other) noexcept : arena(std::exchange(other.arena, nullptr)) {}
    ~Late() {
      if (arena) arena->alloc(1);
    }
  };
  EXPECT_DEATH(
      {
        arena.alloc(Late(&arena));
        arena.clear();
      },
      "while it was being cleared");
}

TEST(SlotMap, AnOldIdNeverFindsANewEntry) {
  SlotMap<std::string, EntityId> map;
  EntityId first = map.emplace("first");
  EntityId other = map.emplace("other");
  EXPECT_EQ(map.remove(first), "first");
  EXPECT_EQ(map.remove(first), std::nullopt);
  EntityId second = map.emplace("second");
  EXPECT_EQ(second.index, first.index);
  EXPECT_EQ(map.find(first), nullptr);
  EXPECT_EQ(*map.find(second), "second");
  // `second` took over the slot of `first`, so it is listed before the older `other`.
  EXPECT_EQ(map.ids(), (std::vector{second, other}));
  EXPECT_EQ(second.version % 2, 1u);
}

}  // namespace
}  // namespace vantor
