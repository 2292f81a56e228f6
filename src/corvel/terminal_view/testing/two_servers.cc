/*
 * Brings a window with one or two workers to a known starting point, so that a test only has to
 * press keys and compare what the workers were asked. The constructors tell each worker's session,
 * let the desk settle, and call asked() once with its result dropped, before the test's own body
 * begins. Whatever was told or pressed needs a settle before its effect is read.
 */
#include "corvel/terminal_view/testing/two_servers.h"

#include <chrono>
#include <utility>

#include "corvel/palette/testing/sample_session.h"
#include "platform/desktop/keyboard.h"

namespace corvel {

std::shared_ptr<const ProjectedSession> session(std::string_view text, const std::string& brain) {
  // Shared by all calls, so a session told later has a higher revision than one told before,
  // whichever worker tells it.
  static uint64_t revision = 0;
  std::shared_ptr<ProjectedSession> session = sample_session(text, ++revision);
  session->source.instance_uuid = brain;
  for (ProjectedRow& row : session->rows) row.instance_uuid = brain;
  for (SpaceNode& space : session->spaces) {
    for (TabNode& tab : space.tabs) {
      for (PaneNode& pane : tab.panes) pane.row.instance_uuid = brain;
    }
  }
  return session;
}

PaletteStory::PaletteStory(Servers others) : terminal({}, std::move(others)) {
  terminal.worker.tell(session("Проект[Сборка: make vim] Игры[: bash]", "u"));
  desk.settle();
  terminal.worker.asked();
}

void PaletteStory::open() {
  desk.press("ctrl-,", platform::VK_OEM_COMMA);
  desk.settle();
}

std::string PaletteStory::asked() {
  desk.settle();
  return terminal.worker.asked();
}

void PaletteStory::enter() {
  desk.press("enter", platform::VK_RETURN);
  desk.release("enter", platform::VK_RETURN);
}

void PaletteStory::escape() {
  desk.press("escape", platform::VK_ESCAPE);
  desk.release("escape", platform::VK_ESCAPE);
}

void PaletteStory::pause() {
  desk.settle();  // what has changed is to be seen first
  desk.platform->fake_dispatcher->advance(std::chrono::seconds(1));
}

TwoServers::TwoServers()
    : PaletteStory({{headless::LocalMux{"work"}, &work}, {headless::LocalMux{"none"}, nullptr}}) {
  work.attach();
  work.tell(session("Работа[: mail | : irc]", "w"));
  desk.settle();
  terminal.worker.asked();
  work.asked();
}

void TwoServers::arrives(Worker& worker, const std::string& id, std::string_view screen,
                         std::optional<uint64_t> request) {
  panes.push_back(std::make_unique<Pane>(worker, id, screen));
  // Counted after the push, so the first pane has epoch 11 and the second 12, whichever worker
  // shows them.
  panes.back()->epoch = 10 + panes.size();
  panes.back()->open(request);
  desk.settle();
}

}  // namespace corvel
