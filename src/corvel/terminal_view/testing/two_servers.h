// Somebody who works in the session "Проект[Сборка: make vim] Игры[: bash]", whose first pane is
// shown, and who may have a second server with "Работа[: mail | : irc]".
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/terminal_view/testing/desk.h"

namespace corvel {

/// As the worker of a brain with this id tells of it (sample_session.h).
std::shared_ptr<const ProjectedSession> session(std::string_view text, const std::string& brain);

struct PaletteStory : ::testing::Test {
  explicit PaletteStory(Servers others = {});

  /// The palette.
  void open();
  std::string asked();
  void enter();
  void escape();
  /// Long enough that a key isn't what was typed before.
  void pause();

  Terminal terminal;
  Desk& desk = terminal.desk;
};

/// Made before the window, which is told of it.
struct OtherServer {
  Worker work{"w"};
};

struct TwoServers : OtherServer, PaletteStory {
  TwoServers();
  /// The worker shows this pane, where `request` is what it was asked for.
  void arrives(Worker& worker, const std::string& id, std::string_view screen,
               std::optional<uint64_t> request);

  std::vector<std::unique_ptr<Pane>> panes;
};

}  // namespace corvel
