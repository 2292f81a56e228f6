// Shows the whole client in a picture: a terminal with somebody's work in it, and in front of it
// the list of the terminals of all servers.
//
//   client_picture client.png [--light] [--scale 1.5]
#include <fmt/format.h>

#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/palette/testing/sample_session.h"
#include "corvel/servers/pool_file.h"
#include "corvel/terminal_view/testing/desk.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "vantor/paper/paper_view.h"

namespace corvel {
namespace {

// Lines end in \r\n because these bytes go straight to the terminal, where \n alone would not
// bring the cursor back to the first column. The last prompt has no line end, so the cursor stays
// behind it.
constexpr std::string_view output =
    "\x1b[32m~/moons\x1b[0m $ git log --oneline -2\r\n"
    "\x1b[33m7c1f0aa\x1b[0m Callisto\r\n"
    "\x1b[33m52be913\x1b[0m Ganymede\r\n"
    "\r\n"
    "\x1b[32m~/moons\x1b[0m $ ninja && ctest\r\n"
    "[14/14] Linking CXX executable bin/moons_test\r\n"
    "\x1b[32m100% tests passed\x1b[0m, 0 tests failed out of 48\r\n"
    "\r\n"
    "\x1b[32m~/moons\x1b[0m $ bin/moons jupiter.csv\r\n"
    "\x1b[1mmoon            a, km     T, days    error\x1b[0m\r\n"
    "\x1b[36mIo\x1b[0m            421 800       1.769   0.01 %\r\n"
    "\x1b[36mEuropa\x1b[0m        671 100       3.551   0.01 %\r\n"
    "\x1b[36mGanymede\x1b[0m    1 070 400       7.155   0.02 %\r\n"
    "\x1b[36mCallisto\x1b[0m    1 882 700      16.689   0.01 %\r\n"
    "\r\n"
    "A moon goes round once in\r\n"
    "\r\n"
    "\\[\r\nT = 2\\pi \\sqrt{\\frac{a^3}{G M}}\r\n\\]\r\n"
    "\r\n"
    "so that Jupiter has the mass \\(M = \\frac{4 \\pi^2 a^3}{G T^2}\\) of 1.898e27 kg.\r\n"
    "\r\n"
    "\x1b[32m~/moons\x1b[0m $ ";

/// A server in the picture, with the worker that the window gets for it.
struct Server {
  headless::LocalMux source;
  const char* label;
  const char* panes;
  // Built from source, which therefore has to be declared before it: "ssh" gives "brainssh".
  Worker worker{"brain" + source.instance};

  // The sample rows are given the instance of this worker's connection, so that they belong to
  // this server. It reads worker.connected, which is why draw() attaches every worker before it
  // calls this.
  void tell_sessions() {
    std::shared_ptr<ProjectedSession> session = sample_session(panes);
    for (ProjectedRow& row : session->rows) row.instance_uuid = worker.connected->instance_uuid();
    worker.tell(std::move(session));
  }
};

/// The size that the window wants its terminal to have.
headless::PaneSize grid_size(Worker& worker) {
  // Empties the queue of commands and keeps the last Resize, since a later one replaces those
  // before it. Other commands are dropped, and without a Resize the size stays as default
  // constructed.
  headless::PaneSize size;
  while (auto command = worker.commands.try_recv()) {
    if (auto* resize = std::get_if<FarCommand::Resize>(&command->what)) size = resize->size;
  }
  return size;
}

/// Draws several frames, because one may start something that only the next one shows.
void settle(vantor::PaperView& view) {
  for (int i = 0; i < 3; ++i) view.settle();
}

base::Result<> draw(const std::string& file, const vantor::PaperOptions& paper) {
  // Declared before the view, and so destroyed after it: open_worker refers to these servers and
  // hands out their workers.
  Server servers[] = {{{""}, "Локально", "moons[tests: bash | code: vim]"},
                      {{"ssh"}, "build.example.org", "nightly[builds: ninja! | logs: journalctl]"},
                      {{"gateway"}, "Офис", "db[: psql]"}};
  const testing::TempFolder folder;
  // The pool is written before the window is created, which gets the same folder as its
  // configuration. A failure here ends the drawing with that error.
  for (const Server& server : servers)
    TRY(add_to_pool(folder.path(), {server.source, server.label}));
  // Stands in for real connections: the window asks for a source and gets the prepared worker of
  // the server that has it. Any other source is refused.
  auto open_worker = [&](const SourceKind& source, const auto&) -> base::Result<WorkerHandle> {
    for (Server& server : servers) {
      if (SourceKind(server.source) == source) return server.worker.start();
    }
    return base::refuse("");
  };
  Worker& here = servers[0].worker;
  auto view = TRY(vantor::PaperView::create(paper, [&](vantor::Window& window, vantor::App& app) {
    auto fonts = platform::text::embedded_fonts();
    (void)app.text_system->add_fonts({fonts.begin(), fonts.end()});
    install_appearance_and_keys(app, folder.path());
    return vantor::AnyView(app.create_entity<Corvel>(
        window, Corvel::Start{.config_dir = folder.path(),
                              .remembered = RememberedTerminal{here.binding(), here.start()},
                              .open_worker = open_worker}));
  }));
  // Only the remembered terminal's server is attached at first. The frames after that let the
  // window lay itself out and send the size it wants, which grid_size() can then read.
  here.attach();
  settle(*view);
  const headless::PaneSize size = grid_size(here);
  Pane pane(here, "p1", "");
  // The snapshot has exactly the size that the window asked for, and is applied before the pane is
  // opened, so the pane comes with its content.
  pane.glass->apply_output(
      mux_proto::Snapshot{.cols = size.cols, .rows = size.rows, .bytes = output});
  pane.title = "moons";
  pane.open();
  settle(*view);
  // Once a terminal is shown, the window connects to the other servers.
  for (Server& server : std::span(servers).subspan(1)) server.worker.attach();
  // A second round, after all workers are attached, because each session needs the instance of its
  // connection.
  for (Server& server : servers) server.tell_sessions();
  settle(*view);
  // Pressed last, once the sessions have been drawn, so that the list opens over a terminal and
  // has the rows of all servers.
  view->input(vantor::KeyPress{.keystroke = vantor::Keystroke::parse("ctrl-shift-o").value()});
  return view->save(file);
}

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  // Without options the picture has 900 * 1.5 by 560 * 1.5, that is 1350 by 840 pixels.
  vantor::PaperOptions paper{.size = {900, 560}, .scale = 1.5};
  std::string file;
  for (int i = 1; i < count; ++i) {
    const std::string_view argument = arguments[i];
    if (argument == "--light") {
      paper.appearance = vantor::WindowAppearance::Light;
    } else if (argument == "--scale" && i + 1 < count) {
      paper.scale = std::strtof(arguments[++i], nullptr);
    } else {
      // If several names are given, the last one counts.
      file = argument;
    }
  }
  if (file.empty()) {
    fmt::print(stderr, "client_picture: name the picture to write\n");
    // 2 stands for a wrong call and 1 for a drawing that failed; running off the end of main
    // returns 0.
    return 2;
  }
  if (auto drawn = corvel::draw(file, paper); !drawn) {
    fmt::print(stderr, "client_picture: {}\n", drawn.error().text);
    return 1;
  }
}
