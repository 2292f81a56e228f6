/*
 * Runs the file dialogs against a portal on a bus of the test's own, which answers with prepared
 * URIs and notes what it was asked.
 */
#include "platform/desktop/shell.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/desktop/robot/portal.h"

namespace platform {
namespace {

using testing::ElementsAre;

TEST(Shell, ChoosesFilesInTheDesktopsDialogs) {
  robot::MessageBus bus;
  setenv("DBUS_SESSION_BUS_ADDRESS", bus.address().c_str(), true);
  {
    robot::Portal portal(bus.address());
    portal.uris = {"file:///home/a%20b", "file:///home/c"};
    auto chosen = choose_files({.folders = true, .several = true});
    ASSERT_TRUE(chosen) << chosen.error().text;
    EXPECT_THAT(chosen->value(), ElementsAre("/home/a b", "/home/c"));
    EXPECT_EQ(portal.asked, "OpenFile directory multiple");

    auto saved = choose_new_file({.folder = "/home", .name = "new.txt"});
    ASSERT_TRUE(saved);
    // The portal still offers two files; the first one counts.
    EXPECT_EQ(saved->value(), "/home/a b");
    EXPECT_EQ(portal.asked, "SaveFile current_folder new.txt");

    // Both codes mean that nothing was chosen, which is no error.
    for (uint32_t closed : {1, 2}) {
      portal.code = closed;
      chosen = choose_files({});
      ASSERT_TRUE(chosen);
      EXPECT_EQ(*chosen, std::nullopt);
    }
  }
  // Nobody offers dialogs.
  EXPECT_FALSE(choose_files({}));
  // The root has no parent, so this fails before the desktop is asked.
  EXPECT_EQ(reveal_in_folder("/").error().text, "No parent folder found");
}

}  // namespace
}  // namespace platform
