// file_viewer
//
// What somebody waits for who reads a file of 16 MiB: until its first row is there, until a word in
// it is found, and for each frame. And what it leaves behind.
#include <fmt/format.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "base/fatal.h"
#include "bench/mux/stand.h"
#include "corvel/reader/view/reader_surface.h"
#include "corvel/servers/access_guard.h"
#include "corvel/viewer/viewer.h"
#include "headless/mux/local_mux.h"
#include "platform/os/process_setup.h"
#include "vantor/elements/div.h"
#include "vantor/paper/paper_view.h"
#include "vantor/platform/fake/fake_platform.h"

namespace {

using namespace corvel;
using Clock = std::chrono::steady_clock;

constexpr size_t file_size = 16 << 20;

std::string repeated(std::string_view line) {
  std::string text;
  while (text.size() + line.size() <= file_size) text += line;
  return text;
}

/// Milliseconds, the middle of some tries.
double median(const std::function<void()>& work, int tries = 9) {
  std::vector<double> times;
  for (int i = 0; i < tries; ++i) {
    Clock::time_point start = Clock::now();
    work();
    times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
  }
  std::ranges::sort(times);
  return times[times.size() / 2];
}

double resident_megabytes() {
  malloc_trim(0);
  size_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return static_cast<double>(resident * 4096) / 1e6;
}
size_t threads() {
  std::filesystem::directory_iterator all("/proc/self/task");
  return static_cast<size_t>(std::distance(begin(all), end(all)));
}

/// Shows a document, and draws whenever the pointer moves.
struct Page {
  std::shared_ptr<const Document>& document;
  Reader reader;
  ReaderSurface surface;

  explicit Page(std::shared_ptr<const Document>& document) : document(document) {}
  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Page>& cx) {
    if (reader.document() != document) reader.open(document);
    auto moved = [](Page&, const vantor::PointerMove&, vantor::Window&, auto& cx) { cx.notify(); };
    ReaderFrame frame(reader, Material::of_window(window), 14);
    return vantor::div()
        .size_full()
        .on_mouse_move(cx.listener(moved))
        .child(surface.render(std::move(frame), window));
  }
};

/// `document` may change.
std::unique_ptr<vantor::PaperView> show(std::shared_ptr<const Document>& document) {
  auto paper = vantor::PaperView::create({}, [&](vantor::Window&, vantor::App& app) {
    return app.create_entity<Page>(std::ref(document));
  });
  if (!paper) base::fatal("{}", paper.error().text);
  return *std::move(paper);
}

double frame_time(const std::string& text) {
  auto file =
      std::make_shared<FileText>(LoadedFile{"/a.cc", text, text.size(), false, FileClass::Text});
  std::shared_ptr<const Document> document = make_document(file, ViewMode::Code, {});
  auto paper = show(document);
  float x = 0;
  return median([&] { paper->input(vantor::PointerMove{.position = {x = 1 - x, 5}}); }, 301);
}

std::shared_ptr<const Document> load(const std::shared_ptr<headless::MuxConnection>& brain,
                                     const std::string& path) {
  FileQuestions questions(brain);
  auto file = read_origin_file({"/", path}, questions);
  if (!file) base::fatal("{}", file.error());
  return make_document(std::make_shared<FileText>(*std::move(file)), ViewMode::Code, {});
}

void open_and_close_windows(const BrainHandle& brain, const std::string& path) {
  auto platform = std::make_shared<vantor::FakePlatform>();
  auto app = vantor::App::create(platform);
  double memory = 0;
  size_t running = 0;
  for (int i = 0; i < 51; ++i) {
    app->update([&](vantor::App& app) {
      open_viewer({.brain = brain, .location = {.cwd = "/", .path = path}}, app);
    });
    // Every other one closes while it loads.
    for (int wait = 0; wait < (i % 2 ? 3 : 300); ++wait) {
      platform->fake_dispatcher->run();
      platform->windows.back()->request_frame();
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    platform->windows.back()->close();
    platform->fake_dispatcher->run();
    if (i > 0) continue;
    memory = resident_megabytes();
    running = threads();
  }
  for (int i = 0; i < 1000 && threads() > running; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  fmt::print("50 windows more    {:+.1f} MB, {:+} threads\n", resident_megabytes() - memory,
             static_cast<int>(threads()) - static_cast<int>(running));
}

}  // namespace

int main() {
  platform::set_up_process();
  bench::Stand stand;
  auto socket = headless::connect_local_mux(bench::Stand::instance);
  if (!socket) base::fatal("{}", socket.error().text);
  auto connected = std::make_shared<ConnectedBrain>();
  connected->connection =
      bench::Stand::connect(headless::socket_transport(std::move(socket->socket))).connection;
  auto guard = std::make_shared<AccessGuard>();
  register_access_guard(guard, "bench");
  guard->attach_connection(connected->connection, FileAccess::Allowed);

  struct Text {
    const char* name;
    std::string line;
    std::string word;
  };
  const Text texts[] = {
      {"source", "  for (const Row& row : rows) total += row.size();  // all of them\n", "nowhere"},
      {"Cyrillic", "Съешь же ещё этих мягких французских булок, да выпей чаю.\n", "нигде"},
      {"tabs", "\t\t\tx\t\ty\t\t\t\n", "nowhere"},
      {"line feeds", "\n", "nowhere"},
      {"one line", "x", "nowhere"},
  };
  fmt::print("16 MiB of        fs.read   loaded and painted   word found\n");
  const std::string path = stand.home() + "/file.cc";
  for (const Text& text : texts) {
    std::ofstream(path) << repeated(text.line);
    FileQuestions questions(connected->connection);
    const double read = median([&] {
      auto reply = questions.ask("fs.read", json::Object{{"path", path}, {"limit", file_size}});
      if (!reply) base::fatal("{}", reply.error());
    });
    std::shared_ptr<const Document> document = load(connected->connection, path);
    auto paper = show(document);
    const double shown = median([&] {
      document = load(connected->connection, path);
      paper->input(vantor::PointerMove{.position = {5, 5}});
    });
    const double found = median([&] { document->find({text.word}, {}); });
    fmt::print("{:<14} {:>6.0f} ms   {:>6.0f} ms = {:.1f} x   {:>6.0f} ms\n", text.name, read,
               shown, shown / read, found);
  }

  const std::string& line = texts[0].line;
  std::string few;
  for (int i = 0; i < 100; ++i) few += line;
  const double small = frame_time(few), large = frame_time(repeated(line));
  fmt::print("frame              {:.2f} ms with 100 lines, {:.2f} ms with 16 MiB\n", small, large);

  std::ofstream(path) << repeated(line);
  const double before = resident_megabytes();
  auto kept = load(connected->connection, path);
  fmt::print("an open source     {:.0f} MB\n", resident_megabytes() - before);
  kept.reset();
  open_and_close_windows(connected, path);
}
