// A brain that answers as none should.
#include "corvel/file_drop/space_drop.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/base64.h"
#include "base/sha256.h"
#include "corvel/backend/testing/scripted_session.h"
#include "headless/session/snapshot.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

// A scripted brain with one space, tab and pane, and a local file to drop. Each test line builds a
// new one, so no state passes from one drop to the next.
struct Story {
  explicit Story(std::string os = "linux", std::string name = "main") {
    mux_proto::ServerHello hello = headless::ScriptedBrain::usual_hello();
    hello.features.emplace_back(mux_proto::features::space_drop);
    hello.machine.os = std::move(os);
    hello.instance = std::move(name);
    brain.say_hello(hello);
    auto session = std::make_shared<headless::SessionMirror>();
    headless::DecodedSnapshot snapshot;
    // The folder is a Windows path whatever the system. The system decides the separator, hence
    // "C:\work\file" in the confirmation that is accepted below.
    snapshot.spaces.push_back(std::make_shared<headless::WorkspaceInfo>(
        headless::WorkspaceInfo{.workspace_id = "s", .cwd = "C:\\work"}));
    snapshot.tabs.push_back(
        std::make_shared<headless::TabInfo>(headless::TabInfo{.tab_id = "t", .workspace_id = "s"}));
    snapshot.panes.push_back(std::make_shared<headless::PaneInfo>(
        headless::PaneInfo{.pane_id = "p", .workspace_id = "s", .tab_id = "t"}));
    session->store(std::make_shared<headless::DecodedSnapshot>(std::move(snapshot)));
    // The registry of panes stays empty, so type_paths() finds no live pane: even a perfect upload
    // ends with a refused paste.
    pane.brain = std::make_shared<ConnectedBrain>(
        ConnectedBrain{.connection = brain.connect(),
                       .panes = std::make_shared<headless::PaneRegistry>(),
                       .session = std::move(session)});
    pane.key.pane.pane_id = "p";
    pane.glass = std::make_shared<headless::GlassPane>(
        headless::PaneIdentity{.pane_id = "p"}, 80, 24,
        std::make_shared<headless::WakeSignal>([] { return true; }));
    pane.glass->set_stream(pane.brain->connection, 2);
    // Turns bracketed paste on; without it start_space_drop() refuses at once.
    pane.glass->apply_output(mux_proto::Snapshot{.cols = 80, .rows = 24, .bytes = "\x1b[?2004h"});
    // Seven bytes, the number that "written" and "size" have to match.
    testing::write_file(folder / "file", "content");
  }

  // Gives the final text, whether the start failed or the job ended. The answers go to the
  // requests in order; the cancel after a failed upload needs none, as the job doesn't wait for
  // it.
  std::string drop(std::vector<std::string> answers) {
    auto running = start_space_drop(find_drop_target(pane, "").value(), {folder / "file"});
    if (!running) return running.error();
    for (const std::string& reply : answers)
      answer(brain, "space.drop", json::parse(reply).value());
    while (auto news = running->news.recv()) {
      if (news->is_last) return news->text;
    }
    return "no word";
  }

  testing::TempFolder folder;
  headless::ScriptedBrain brain;
  PaneInUse pane;
};

TEST(SpaceDrop, WhatABrainSaysIsNeverACommand) {
  const std::string changed = drop_target_changed;
  EXPECT_EQ(Story().drop({R"({"approval":"0123-5678_abcdef"})"}),
            "Вне панелей на машине назначения: ondrel-mux --instance main space-drop allow "
            "0123-5678_abcdef <каталог Space>. Затем повторите перенос");
  // Also 16 characters long, so it is the alphabet that rejects it and not the length.
  EXPECT_EQ(Story().drop({R"({"approval":"x; rm -rf ~; :::"})"}), changed);
  // Here the code is fine and the instance name isn't.
  EXPECT_EQ(Story("linux", "$(date)").drop({R"({"approval":"0123456789abcdef"})"}), changed);
  EXPECT_EQ(Story().drop({R"({"ticket":"short"})"}), changed);
}

TEST(SpaceDrop, OnlyARightConfirmationCounts) {
  const std::string ticket = R"({"ticket":"0123456789abcdef0123456789abcdef"})";
  const std::string sha256 = base::sha256_hex("content");
  const std::string wrong = "Проверьте Space: получено неверное подтверждение";
  // One byte short of the seven sent.
  EXPECT_EQ(Story().drop({ticket, R"({"written":6})"}), drop_target_changed);
  // Size and digest are right, so the path alone makes this fail.
  EXPECT_EQ(Story().drop({ticket, R"({"written":7})",
                          R"({"path":"C:\\work/other","size":7,"sha256":")" + sha256 + "\"}"}),
            wrong);
  // The confirmation is accepted and the file counted; just the typing fails.
  EXPECT_EQ(
      Story("windows").drop({ticket, R"({"written":7})",
                             R"({"path":"C:\\work\\file","size":7,"sha256":")" + sha256 + "\"}"}),
      "Загружено: 1. Терминал отклонил вставку");
  // The script is empty: the drop has to end before it asks the brain anything.
  EXPECT_EQ(Story("plan9").drop({}), "Неизвестная система назначения");
}

}  // namespace
}  // namespace corvel
