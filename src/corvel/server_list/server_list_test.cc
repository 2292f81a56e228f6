/*
 * Checks how ServerLists turns the files of a configuration folder into rows, what stays selected
 * when they are read again, and which actions focus_order offers for a row. The fixture writes
 * gateways and SSH routes into a temporary folder, can damage one file at a time, and reads the
 * rows back as titles. Files count only from the next refresh, so the tests save or damage first
 * and refresh after.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/server_list/door_view.h"
#include "corvel/servers/ssh_profiles.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "headless/records/appearance.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;

class Lists : public testing::Test {
 protected:
  static std::string id(char letter) { return std::string(32, letter); }

  /// A letter for each server.
  void save(std::string_view gateways, std::string_view over_ssh) {
    std::vector<Server> servers;
    for (char letter : gateways)
      servers.push_back({id(letter), std::string(1, letter) + ".example:1", std::string(64, 'f')});
    profile::Catalogue profiles;
    for (char letter : over_ssh) {
      profiles.entries.push_back(
          {.route = {.id = id(letter),
                     .uid = 1000,
                     .target = {.host = std::string(1, letter), .port = 22, .login = "me"},
                     .key = nobodys_host_key(),
                     .instance = "main",
                     .port = 7000}});
    }
    ServerListLock lock = lock_server_list(config_).value();
    // Both files are written anew, so a save also mends a list that damage() broke before it.
    ASSERT_TRUE(write_server_list(lock, std::move(servers)));
    ASSERT_TRUE(write_ssh_profiles_file(lock, profiles));
  }
  // An opening brace alone is not valid JSON: the file is there but can't be parsed, unlike one
  // that is missing.
  void damage(std::string_view file) { testing::write_file(folder_ / file, "{"); }

  /// What each row is called, with a star behind the one that is selected.
  std::vector<std::string> rows() {
    std::vector<std::string> titles;
    for (const DoorRow& row : lists_.rows()) titles.emplace_back(lists_.title(row));
    titles[lists_.selected()] += "*";
    return titles;
  }

  testing::TempFolder folder_;
  // Initialised from folder_, so it has to be declared after it.
  const std::string config_ = folder_.path();
  ServerLists lists_;
};

TEST_F(Lists, TheSameServerStaysSelected) {
  save("ab", "d");
  lists_.refresh(config_);
  EXPECT_THAT(rows(),
              ElementsAre("a.example:1*", "b.example:1", "me@d:22 · main:7000", "Локально"));
  EXPECT_EQ(lists_.saved_count(), 3u);

  // Row 2 is route d. After the save the order is c, a, b, e, d, so d is found again at index 4,
  // by its source.
  lists_.select(2);
  save("cab", "ed");
  lists_.refresh(config_);
  EXPECT_EQ(lists_.selected_row().source, SourceKind(headless::FarSsh{id('d')}));
  // Without the gateways only e and d are left of the saved rows, and d moves from 4 to 1.
  damage("servers.json");
  lists_.refresh(config_);
  EXPECT_THAT(rows(), ElementsAre("me@e:22 · main:7000", "me@d:22 · main:7000*", "Локально"));
  EXPECT_EQ(lists_.notice(), "Список прямых подключений недоступен.");

  save("ab", "");
  lists_.refresh(config_);
  EXPECT_EQ(lists_.selected(), 0u) << "the one that was selected is gone";
  // 99 is cut down to saved_count(), here 2, which is the row of this machine.
  lists_.select(99);
  EXPECT_EQ(lists_.selected_row().source, SourceKind(headless::LocalMux()));
  lists_.refresh(config_, {"Debian"});
  EXPECT_THAT(rows(), ElementsAre("a.example:1", "b.example:1", "Локально*", "WSL · Debian"));
  lists_.select(99);
  EXPECT_EQ(rows().back(), "WSL · Debian") << "those are not opened from here";
}

TEST_F(Lists, ThisMachineIsThereWhateverElseIsMissing) {
  lists_.refresh({});
  EXPECT_FALSE(lists_.is_available());
  EXPECT_THAT(rows(), ElementsAre("Локально*"));
  lists_.refresh(config_);
  EXPECT_TRUE(lists_.is_available()) << "there is nothing yet, which is fine";

  save("a", "d");
  damage("headless-ssh-v1.json");
  lists_.refresh(config_);
  EXPECT_EQ(lists_.notice(), "Список SSH недоступен.");
  // Mends the SSH list, so that the names are all that can't be read.
  save("a", "d");
  damage("connection-names-v1.json");
  lists_.refresh(config_);
  EXPECT_EQ(lists_.notice(), "Названия недоступны. Показаны адреса.");
  // The names are still damaged, but with both lists gone too there is no notice about them.
  damage("servers.json");
  damage("headless-ssh-v1.json");
  lists_.refresh(config_);
  EXPECT_FALSE(lists_.is_available());
  EXPECT_EQ(lists_.notice(), "") << "the page says it";
}

TEST_F(Lists, NamesTakeThePlaceOfAddresses) {
  save("a", "d");
  ASSERT_TRUE(rename_connection(config_, ssh_name_key(id('d')), {}, "Сборка"));
  lists_.refresh(config_);
  EXPECT_THAT(rows(), ElementsAre("a.example:1*", "Сборка", "Локально"));
  EXPECT_FALSE(lists_.set_names({{ssh_name_key(id('d')), "Сборка"}}));
  // The new map replaces the old one whole, so d loses its name and shows its address again.
  EXPECT_TRUE(lists_.set_names({{wss_name_key(id('a')), "Дом"}}));
  EXPECT_THAT(rows(), ElementsAre("Дом*", "me@d:22 · main:7000", "Локально"));
}

TEST_F(Lists, TheTabKeyGoesThroughWhatTheRowOffers) {
  using enum DoorAction::Kind;
  save("a", "d");
  lists_.refresh(config_);
  const DoorView list{DoorView::List()};
  EXPECT_THAT(focus_order(list, lists_, false),
              ElementsAre(DoorAction{Row, 0}, DoorAction{Rename, 0}, DoorAction{Forget, 0},
                          DoorAction{Add}, DoorAction{Theme}, DoorAction{Headless}));
  lists_.select(1);
  EXPECT_THAT(focus_order(list, lists_, true),
              ElementsAre(DoorAction{Sessions, 1}, DoorAction{Manage, 1}, DoorAction{Profile, 1},
                          DoorAction{Rename, 1}, DoorAction{Forget, 1}, DoorAction{Add},
                          DoorAction{Theme}, DoorAction{Headless}, DoorAction{Shelf}));
  // This machine isn't saved, so there is nothing to rename or forget.
  lists_.select(2);
  EXPECT_THAT(
      focus_order(list, lists_, false),
      ElementsAre(DoorAction{Row, 2}, DoorAction{Add}, DoorAction{Theme}, DoorAction{Headless}));
}

}  // namespace
}  // namespace corvel
