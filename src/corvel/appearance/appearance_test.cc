/*
 * Drives the look's choices through a fake platform and checks them in three places: the app's
 * global, the files in a temporary folder, and the window. Client sets up an app with one open
 * window, and the tests dispatch actions to it or call the setters. Without a profile a choice is
 * on disk when the dispatch returns. With one, the test must wait for the writer before it reads
 * the files, and run the dispatcher before it looks for errors.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "corvel/appearance/appearance_menu.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"
#include "vantor/platform/fake/fake_platform.h"
#include "vantor/window/open_window.h"

namespace corvel {
namespace {

struct Page {
  vantor::AnyElement render(vantor::Window&, vantor::EntityContext<Page>&) {
    return vantor::make_element<vantor::EmptyElement>();
  }
};

// The members are built in this order because each needs the one before: the app takes the
// platform, the window takes the app.
struct Client {
  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app = vantor::App::create(platform);
  vantor::WindowId window =
      vantor::open_window(
          *app, {}, [](vantor::Window&, vantor::App& app) { return app.create_entity<Page>(); })
          .value()
          .id;

  // Tests look at the window right after this, so they count on the deferred window updates having
  // run when update() returns.
  void dispatch(const vantor::UiAction& action) {
    platform->active.reset();
    app->update([&](vantor::App& app) { app.dispatch_action(action); });
  }
  // Asks for one frame and gives the total drawn so far; tests compare two readings.
  int frames() {
    platform->windows[0]->request_frame({.must_present = true});
    return platform->windows[0]->frames_drawn;
  }
};

TEST(Appearance, ZoomIsSavedAndDrawsEveryWindowAgain) {
  testing::TempFolder folder;
  Client client;
  install_appearance_and_keys(*client.app, folder.path());
  int before = client.frames();
  client.dispatch(corvel_appearance::ZoomIn{});
  // One step above the default of 14.
  EXPECT_EQ(appearance_font_size(*client.app), 15);
  EXPECT_EQ(client.frames(), before + 1);
  EXPECT_EQ(load_appearance(folder.path()).font_size, 15);

  // Twenty steps down from 15 would end at -5; the clamp stops them at 10.
  for (int i = 0; i < 20; ++i) client.dispatch(corvel_appearance::ZoomOut{});
  EXPECT_EQ(appearance_font_size(*client.app), 10);
  client.dispatch(corvel_appearance::ZoomReset{});
  // A reset is saved as no size at all, not as the number 14.
  EXPECT_EQ(load_appearance(folder.path()).font_size, std::nullopt);
}

TEST(Appearance, NobodyWaitsForASlowDisk) {
  struct CountingDisk : platform::Disk {
    base::Result<> sync(const platform::File& file) override {
      ++syncs;
      return Disk::sync(file);
    }
    // Atomic, because the writer counts up while the test reads from its own thread.
    std::atomic<int> syncs = 0;
  } disk;
  testing::TempFolder folder;
  Client client;
  std::shared_ptr<ProfileState> profile = take_start_locks(folder.path());
  install_appearance_and_keys(*client.app, folder.path(), profile);
  // Put in place only now, so that what the locks and the installation do on disk isn't counted.
  platform::StandIn<platform::Disk> in_force(disk);
  auto [allow, allowed] = base::channel<std::monostate>(1);
  // Stands in for the slow disk: the writer is stuck in this first job until `allow` sends, and
  // all later saves queue behind it.
  profile->writer.write([allowed = std::move(allowed)] { (void)allowed.recv(); });
  for (int i = 0; i < 3; ++i) client.dispatch(corvel_appearance::ZoomIn{});
  client.dispatch(corvel_appearance::ChooseBlack{});
  // All three steps, 14 to 17, are in force although nothing has been written yet.
  EXPECT_EQ(appearance_font_size(*client.app), 17);
  EXPECT_EQ(disk.syncs, 0);
  allow.send({});
  profile->writer.wait();  // as at the client's end
  EXPECT_EQ(load_appearance(folder.path()).font_size, 17);
  EXPECT_EQ(load_appearance(folder.path()).tone, Tone::Black);
  // The three zooms share one counter, so the first two find a newer number and skip the disk. The
  // tone has a counter of its own, and tell_terminals_look() writes outside the counters.
  EXPECT_EQ(disk.syncs, 3) << "the last size, the tone, and what the window looks like";

  // With this file in place the next save fails.
  testing::write_file(folder / "appearance.json", R"({"version":2})");
  client.dispatch(corvel_appearance::ZoomIn{});
  profile->writer.wait();
  // The error is sent by the writer but stored by a task of the app, which needs the dispatcher to
  // run after the writer is done.
  client.platform->fake_dispatcher->run();
  EXPECT_TRUE(client.app->global<appearance_menu::Settings>().look.appearance_error);
}

TEST(Appearance, TheToneReachesWindowsThatAreOpenAndThoseToCome) {
  testing::TempFolder folder;
  Client client;
  // Before the installation there is no global, and the tone counts as System.
  EXPECT_EQ(window_appearance_from_settings(*client.app), std::nullopt);
  install_appearance_and_keys(*client.app, folder.path());
  client.dispatch(corvel_appearance::ChooseBlack{});
  EXPECT_EQ(client.platform->windows[0]->appearance_preference, vantor::WindowAppearance::Dark);
  EXPECT_EQ(window_appearance_from_settings(*client.app), vantor::WindowAppearance::Dark);
  client.dispatch(corvel_appearance::FollowSystem{});
  EXPECT_EQ(client.platform->windows[0]->appearance_preference, std::nullopt);
}

TEST(Appearance, TerminalsHearThatAWindowIsLightAgain) {
  testing::TempFolder folder;
  Client client;
  const std::shared_ptr<ProfileState> profile = take_start_locks(folder.path());
  install_appearance_and_keys(*client.app, folder.path(), profile);
  // Begins with dark on record, so that the final "light" can only come from a write made below.
  ASSERT_TRUE(tell_window_is_dark(folder.path(), true));
  EXPECT_TRUE(are_windows_dark(folder.path()));
  client.dispatch(corvel_appearance::ChooseBlack{});
  // Following the system again makes the window report its own appearance, which is light on the
  // fake platform.
  client.dispatch(corvel_appearance::FollowSystem{});
  profile->writer.wait();
  EXPECT_FALSE(are_windows_dark(folder.path()));
}

TEST(Appearance, TheTerminalsFontIsChosenAndSaved) {
  testing::TempFolder folder;
  Client client;
  install_appearance_and_keys(*client.app, folder.path());
  // Gives back what is on disk after the choice, so these expectations cover the file and not just
  // memory.
  auto choose = [&](auto choice, auto value) {
    client.app->update([&](vantor::App& app) { choice(value, app); });
    return load_appearance(folder.path());
  };
  EXPECT_FALSE(choose(appearance_set_ligatures, true).ligatures);  // the system's font has none
  int before = client.frames();
  EXPECT_EQ(choose(appearance_set_face, Face::FiraCode).face, Face::FiraCode);
  EXPECT_TRUE(choose(appearance_set_ligatures, true).ligatures);
  EXPECT_EQ(terminal_face_setting(*client.app), (TerminalFace{Face::FiraCode, true}));
  EXPECT_GT(client.frames(), before);
  use_system_font_fallback(*client.app, "broken");
  // Hack is embedded too, so with the notice set the choice is refused and the file keeps Fira
  // Code. The system's face on the next line still goes through.
  EXPECT_EQ(choose(appearance_set_face, Face::Hack).face, Face::FiraCode);
  EXPECT_EQ(choose(appearance_set_face, Face::System).face, Face::System);
}

TEST(Appearance, WithoutAConfigurationFolderChoicesHoldForThisRun) {
  Client client;
  install_appearance_and_keys(*client.app, base::fail(base::ErrorKind::NotFound, "no folder"));
  ::testing::internal::CaptureStderr();
  // choose() warns on the spot instead of saving, so both messages are out before the capture
  // ends.
  client.dispatch(corvel_appearance::ZoomIn{});
  client.dispatch(corvel_appearance::ChooseWhite{});
  EXPECT_EQ(::testing::internal::GetCapturedStderr(),
            "Corvel: Размер шрифта действует только в этом запуске: no folder\n"
            "Corvel: Оформление действует только в этом запуске: no folder\n");
  EXPECT_EQ(appearance_font_size(*client.app), 15);
  EXPECT_EQ(appearance_tone(*client.app), Tone::White);
}

TEST(Appearance, WithoutTheEmbeddedFontsTerminalsHaveTheSystemsFont) {
  testing::TempFolder folder;
  testing::write_file(folder / "terminal-font.json", R"({"face":"fira_code","ligatures":true})");
  Client client;
  install_appearance_and_keys(*client.app, folder.path());
  EXPECT_EQ(terminal_face_setting(*client.app), (TerminalFace{Face::FiraCode, true}));
  EXPECT_EQ(terminal_font({Face::FiraCode, true}).family.view(), "Corvel Embedded Mono F");
  use_system_font_fallback(*client.app, "broken");
  // The face read from the file is passed over, ligatures included.
  EXPECT_EQ(terminal_face_setting(*client.app), TerminalFace());
  EXPECT_EQ(terminal_font(terminal_face_setting(*client.app)).family.view(), "Consolas");
}

}  // namespace
}  // namespace corvel
