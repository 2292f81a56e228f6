/*
 * Drives the store with made-up times and no connection: input is recorded, then an upgrade, a
 * break or an answer is reported, and the tests look at what a reopened pane would get. A pane can
 * get its input, nothing, or the word that something was lost, and the helper take() folds these
 * into one string. Most cases sit right at a limit of age, size or count.
 */
#include "headless/mux/resend_store.h"

#include <gtest/gtest.h>

#include <chrono>

#include "testing/moment.h"

namespace headless {
namespace {

using std::chrono::seconds;
using ::testing::start;

/// What an opened pane gets: the inputs in a row, or "lost".
std::string take(ResendStore& store, base::Instant now = start) {
  // Taking changes the store: it marks the pane as reopened or empties a lost entry. A second call
  // in a test is therefore a check of its own.
  auto taken = store.take_unacknowledged("p1", now);
  if (taken.lost) return "lost";
  std::string bytes;
  for (const PendingInput& input : taken.inputs) bytes += input.bytes;
  return bytes;
}

TEST(ResendStore, OnlyAnUpgradeMakesInputGoAgain) {
  ResendStore store;
  for (int i = 1; i <= 4; ++i) store.record("p1", i, std::to_string(i), start);
  store.record("p2", 5, "other", start);
  EXPECT_EQ(take(store), "");
  EXPECT_FALSE(store.in_upgrade_window("p1", start));

  store.acknowledge("p1", 1);
  // Of the pieces 1 to 4, the first is confirmed and the third refused, so "24" remains. A refused
  // piece leaves no gap.
  store.forget("p1", 3);
  store.mark_upgrade("p1", start);
  EXPECT_TRUE(store.in_upgrade_window("p1", start + seconds(9)));
  // The window is open for less than ten seconds, so the tenth no longer belongs to it.
  EXPECT_FALSE(store.in_upgrade_window("p1", start + seconds(10)));
  EXPECT_FALSE(store.in_upgrade_window("p2", start));
  EXPECT_EQ(take(store), "24");
  // From now on nothing waits for another opening.
  EXPECT_FALSE(store.in_upgrade_window("p1", start));

  // The new connection broke before the brain confirmed anything.
  store.mark_broken("p1");
  // The break doesn't count while the upgrade is under way, and the inputs were only copied, so
  // the same ones come again.
  EXPECT_EQ(take(store), "24");
  store.acknowledge("p1", 4);
  store.clear_upgrade("p1");
  EXPECT_EQ(take(store), "");
}

TEST(ResendStore, ABrainMayShowThePaneBeforeItsInputIsTaken) {
  ResendStore store;
  store.record("p1", 1, "ls\n", start);
  store.mark_upgrade("p1", start);
  store.clear_upgrade("p1");
  EXPECT_EQ(take(store), "ls\n");
  // The record is still unconfirmed, but the upgrade ended when the input was taken, as the brain
  // had already shown the pane. That is also why the break below leads to a loss.
  EXPECT_EQ(take(store), "");
  store.mark_broken("p1");  // no longer an upgrade
  EXPECT_EQ(take(store), "lost");
}

TEST(ResendStore, InputThatLacksAPartIsNotSentAgain) {
  struct Case {
    const char* name;
    std::function<void(ResendStore&)> before;
  };
  const Case cases[] = {
      {"too old", [](ResendStore& store) { store.record("p1", 1, "rm -r", start - seconds(10)); }},
      {"dropped for newer input",
       [](ResendStore& store) {
         store.record("p1", 1, "rm -r", start);
         // This fills the store to its limit, so the 5 bytes before it are pushed out. The filler
         // is then refused, which leaves only the gap.
         store.record("p1", 2, std::string(ResendStore::most_bytes, 'x'), start);
         store.forget("p1", 2);
       }},
      {"too many",
       [](ResendStore& store) {
         // The loop runs one step past the limit, and so the oldest record has to go.
         for (size_t i = 0; i <= ResendStore::most_inputs; ++i)
           store.record("p1", 1 + i, "", start);
       }},
      {"too long",
       [](ResendStore& store) {
         store.record("p1", 1, std::string(ResendStore::most_bytes + 1, 'x'), start);
       }},
      {"a paste", [](ResendStore& store) { store.record_unrepeatable("p1", 1, start); }},
      {"never written",
       [](ResendStore& store) {
         store.record("p1", 1, "rm -r", start);
         store.give_up("p1", 1);
       }},
  };
  for (const Case& c : cases) {
    ResendStore store;
    c.before(store);
    // What follows the missing part would be dangerous alone. Its number, 9000, is higher than
    // those of the cases, which end at 4097.
    store.record("p1", 9000, " /\n", start);
    store.mark_upgrade("p1", start);
    EXPECT_EQ(take(store), "lost") << c.name;
    // Reporting the loss emptied the entry, and with it the upgrade mark.
    EXPECT_EQ(take(store), "") << c.name;

    // Once the brain has confirmed the missing part, the rest makes sense again.
    ResendStore confirmed;
    c.before(confirmed);
    // Number 5000 lies above all numbers of the cases and below the 9000 that comes next, so it
    // closes every gap without touching the new input.
    confirmed.acknowledge("p1", 5000);
    confirmed.record("p1", 9000, "ls\n", start);
    confirmed.mark_upgrade("p1", start);
    EXPECT_EQ(take(confirmed), "ls\n") << c.name;
  }
}

TEST(ResendStore, APaneThatComesBackTooLateGetsNothing) {
  ResendStore store;
  store.mark_upgrade("p1", start);
  store.record("p1", 1, "ls\n", start + seconds(5));
  // The input is only 5 s old and still kept, but the upgrade is 10 s old, and that alone is
  // enough to refuse it.
  EXPECT_EQ(take(store, start + seconds(10)), "lost");

  store.mark_upgrade("p1", start);
  // The loss above emptied the entry. With nothing typed since then, coming back late loses
  // nothing.
  EXPECT_EQ(take(store, start + seconds(10)), "");
}

TEST(ResendStore, ABrokenConnectionLeavesOnlyTheQuestion) {
  ResendStore store;
  store.record("p1", 1, "ls", start);
  store.mark_broken("p1");
  store.record("p1", 2, "\n", start);
  store.give_up("p1", 2);
  EXPECT_EQ(take(store), "lost");
  EXPECT_EQ(take(store), "");

  // Old input counts, although it isn't kept.
  store.record("p1", 1, "ls", start - seconds(10));
  // Adding this piece drops the first one, which is exactly ten seconds older. Once 2 is given up
  // the queue is empty, and only the remembered number 1 leads to the loss.
  store.record("p1", 2, "\n", start);
  store.give_up("p1", 2);
  store.mark_broken("p1");
  EXPECT_EQ(take(store), "lost");

  // What the person knows to be lost is not told twice.
  store.record("p1", 3, "ls", start);
  store.mark_broken("p1");
  // Giving up works after the break too: it removes the only record, so nothing is left to report.
  store.give_up("p1", 3);
  EXPECT_EQ(take(store), "");
}

TEST(ResendStore, ALossIsToldOnce) {
  using enum ResendStore::Loss;
  ResendStore store;
  EXPECT_EQ(store.take_loss("p1"), None);
  store.record("p1", 1, "ls", start);
  EXPECT_EQ(store.take_loss("p1"), None) << "it may still be confirmed";
  store.mark_broken("p1");
  EXPECT_EQ(store.take_loss("p1"), Typing) << "before the pane is opened again";
  EXPECT_EQ(take(store), "");
  EXPECT_EQ(store.take_loss("p1"), None);

  // The end of a paste stands in two pieces.
  store.record("p1", 2, "text\x1b[20", start);
  // Neither piece holds the whole end mark, so it is found only when the pieces are joined.
  store.record("p1", 3, "1~", start);
  store.mark_broken("p1");
  EXPECT_EQ(take(store), "lost");
  EXPECT_EQ(store.take_loss("p1"), Paste);

  // The paste's end could not even be written.
  store.record("p1", 4, "text\x1b[201~", start);
  store.give_up("p1", 4);
  // This piece carries no bytes, so it can't show that a paste was cut. That has to be remembered
  // from the input given up before it.
  store.record_unrepeatable("p1", 5, start);
  store.mark_broken("p1");
  EXPECT_EQ(store.take_loss("p1"), Paste);

  // What is sent again isn't lost.
  store.record("p1", 4, "ls", start);
  store.mark_upgrade("p1", start);
  // The upgrade mark keeps the pane from counting as broken, so there is no loss to tell and the
  // input is still there to take.
  store.mark_broken("p1");
  EXPECT_EQ(store.take_loss("p1"), None);
  EXPECT_EQ(take(store), "ls");
}

TEST(ResendStore, APaneThatWasClosedBeforeTheConnectionBrokeMayHaveLostItsEnd) {
  ResendStore store;
  store.record("just left", 1, "ls", start + seconds(60));
  store.record("confirmed", 2, "ls", start + seconds(60));
  store.acknowledge("confirmed", 2);
  store.record("long ago", 3, "ls", start);
  store.record("upgraded", 4, "ls", start + seconds(60));
  store.mark_upgrade("upgraded", start + seconds(60));
  // At 65 s the input of "just left" is 5 s old and may be lost, while that of "long ago" is past
  // the 20 s limit and counts as arrived. The other two are skipped, one for its empty queue and
  // one for its upgrade mark.
  store.mark_closed_broken(start + seconds(65));
  using enum ResendStore::Loss;
  EXPECT_EQ(store.take_loss("just left"), Typing);
  EXPECT_EQ(store.take_loss("confirmed"), None);
  EXPECT_EQ(store.take_loss("long ago"), None);
  EXPECT_EQ(store.take_loss("upgraded"), None);
}

TEST(ResendStore, NumbersGrowFromTheTimeOfDay) {
  uint64_t first = next_input_seq();
  // The bound is in microseconds since 1970, so a counter that began at zero would fail here.
  EXPECT_GT(first, 1'700'000'000'000'000);
  EXPECT_EQ(next_input_seq(), first + 1);
}

}  // namespace
}  // namespace headless
