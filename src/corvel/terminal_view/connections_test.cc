/*
 * Checks which slot the connections begin with, how pool entries and the source that is asked for
 * come together in one slot, and what a command meets at each stage of a worker's life. The pool
 * is a file in a temporary folder, and the test plays the worker's side itself.
 */
#include "corvel/terminal_view/connections.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

using headless::FarSsh;
using headless::LocalMux;

TEST(Connections, BeginWithTheOneThatIsAskedFor) {
  testing::TempFolder folder;
  ASSERT_TRUE(add_to_pool(folder.path(), {FarSsh{"route"}, "Far"}));
  ASSERT_TRUE(add_to_pool(folder.path(), {LocalMux{"work"}, ""}));
  Connections connections(folder.path(), FarSsh{"route"});
  // Only the pool entry carries this label, so the current slot is the pool's own and not a second
  // one for the same source.
  EXPECT_EQ(connections.current().label, "Far");
}

TEST(Connections, ThisMachineIsThereOnceByWhateverNameItIsKnown) {
  const char* variable = std::getenv("ONDREL_MUX_INSTANCE");
  const std::string before = variable ? variable : "";
  // Has to be set before the connections are built: it makes the unnamed `LocalMux{}` the same
  // source as "work".
  setenv("ONDREL_MUX_INSTANCE", "work", 1);
  testing::TempFolder folder;
  ASSERT_TRUE(add_to_pool(folder.path(), {LocalMux{"work"}, ""}));
  ASSERT_TRUE(add_to_pool(folder.path(), {LocalMux{"other"}, ""}));
  Connections connections(folder.path(), LocalMux{});
  // "work" and "other" from the pool; the unnamed one falls together with "work" and adds no
  // third.
  EXPECT_EQ(connections.slots().all().size(), 2u);
  EXPECT_EQ(connections.current().source, SourceKind(LocalMux{"work"}));
  ASSERT_TRUE(add_to_pool(folder.path(), {LocalMux{}, ""}));
  EXPECT_EQ(read_pool_file(folder.path())->entries.size(), 2u);
  setenv("ONDREL_MUX_INSTANCE", before.c_str(), 1);
}

TEST(Connections, ACommandThatNobodyTakesIsLeftAsItWas) {
  using Sent = Connections::Sent;
  Connections connections({}, LocalMux{});
  PaneSlot& slot = connections.current();
  FarCommand command{FarCommand::Input{{}, "ls"}};
  // `std::move` is only a cast here: `send` takes a reference, so the command keeps its bytes and
  // can be sent again below.
  EXPECT_EQ(connections.send(std::move(command)), Sent::NotConnected);

  Worker worker;
  base::Receiver<WorkerEvent> events = connections.follow(slot, worker.start());
  worker.attach();
  base::Receiver<SessionEvent> session =
      connections.attach(slot, std::get<WorkerEvent::Attached>(std::move(events.recv()->what)));
  EXPECT_EQ(connections.send(FarCommand(FarCommand::Input{{}, "cd;"})), Sent::Yes);
  EXPECT_EQ(worker.asked(), "cd;");
  // Differs from the default, so that the reset by the second `attach` shows.
  slot.warm = {.wanted = 2};
  worker.attach();
  session =
      connections.attach(slot, std::get<WorkerEvent::Attached>(std::move(events.recv()->what)));
  EXPECT_EQ(slot.warm, WarmSet()) << "a connection that came back has to be told again";
  // The slot still counts as connected, which makes the answer `Refused` and not `NotConnected`.
  worker.commands.close();
  EXPECT_EQ(connections.send(std::move(command)), Sent::Refused);
  EXPECT_EQ(std::get<FarCommand::Input>(command.what).bytes, "ls");

  connections.fail(slot, "gone");
  EXPECT_EQ(connections.send(std::move(command)), Sent::NotConnected);
  EXPECT_EQ(std::get<FarCommand::Input>(command.what).bytes, "ls");
}

}  // namespace
}  // namespace corvel
