// file_viewer
//
// What somebody waits for who reads a file of 16 MiB: until its first row is there, until a word in
// it is found, and for each frame. And what it leaves behind.
#include <fmt/format.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <thread>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "bench/viewer/desk.h"
#include "corvel/reader/view/reader_surface.h"
#include "corvel/viewer/viewer.h"
#include "highlight/highlight.h"
#include "platform/os/process_setup.h"
#include "vantor/elements/div.h"
#include "vantor/paper/paper_view.h"

namespace {

using namespace corvel;
using Clock = std::chrono::steady_clock;

// 16 << 20 is 16,777,216 bytes. It is also the limit that measure_loading() sends with fs.read, so
// a text from repeated() always fits into it.
constexpr size_t file_size = 16 << 20;

// Adds whole lines only, so the text may end a little short of file_size but is never cut inside a
// line: "int a;\n" has 7 bytes, which makes 2,396,745 lines and 16,777,215 bytes. An empty line
// would never end the loop.
std::string repeated(std::string_view line) {
  std::string text;
  while (text.size() + line.size() <= file_size) text += line;
  return text;
}

/// Milliseconds, the middle of some tries.
double median_time(const std::function<void()>& work, int tries = 9) {
  std::vector<double> times;
  for (int i = 0; i < tries; ++i) {
    // Each try has its own start, so the median is one of single runs, and one slow try doesn't
    // move it.
    Clock::time_point start = Clock::now();
    work();
    times.push_back(bench::time_since(start));
  }
  return bench::median(std::move(times));
}

/// Without what the program has freed already.
double megabytes() {
  malloc_trim(0);
  return bench::resident_megabytes();
}

/// Shows a document, and draws whenever the pointer moves.
struct Page {
  // Refers to the caller's variable, which must outlive the page. A document assigned there later
  // is found by the next render().
  std::shared_ptr<const Document>& document;
  Reader reader;
  ReaderSurface surface;

  Page(std::shared_ptr<const Document>& document, Page** self) : document(document) {
    // The page is made deep inside the window, so this is how frame_times() gets at its reader.
    // The pointer is good only as long as the page lives.
    if (self) *self = this;
  }
  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Page>& cx) {
    // Compares pointers, not contents: the reader opens again only after the caller has put
    // another document into its variable.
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
std::unique_ptr<vantor::PaperView> show(std::shared_ptr<const Document>& document,
                                        Page** page = nullptr) {
  // std::ref keeps the page bound to the caller's variable. Without it, a document assigned later
  // would not show.
  return bench::must(vantor::PaperView::create({}, [&](vantor::Window&, vantor::App& app) {
    return app.create_entity<Page>(std::ref(document), page);
  }));
}

// Takes the file by value and moves it on, so that no second copy of 16 MiB is made here.
std::shared_ptr<const Document> make_code(LoadedFile file) {
  return make_document(std::make_shared<FileText>(std::move(file)), ViewMode::Code, {},
                       {.choose = highlight::choose_grammar});
}

/// Waits until the last line has its colours.
void await_colors(const Document& document) {
  // The text has to end with a line feed: the last row is then empty, and the one before it is the
  // last with words in it.
  const Row row = document.row(document.row_count() - 2);
  std::string buffer;
  StyleRuns runs;
  // Without them there is no type.
  while (std::ranges::count(runs, TokenStyle::Type, &StyleRun::style) == 0) {
    // The colours are made in the background, so this only looks again every few milliseconds. A
    // last line without a type name would keep it waiting forever.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    runs.clear();
    document.add_styles(row, document.text(row.text, buffer), runs);
  }
}

/// With and without as many matches as there can be.
std::pair<double, double> frame_times(const std::string& text) {
  std::shared_ptr<const Document> document =
      make_code({"/a.cc", text, text.size(), false, FileClass::Text});
  // Otherwise the highlighter would still be at work during the first frames and add to their
  // times.
  await_colors(*document);
  Page* page = nullptr;
  auto paper = show(document, &page);
  float x = 0;
  auto frames = [&] {
    // x goes 1, 0, 1, and so on, so each input is a real move and draws a frame.
    return median_time([&] { paper->input(vantor::PointerMove{.position = {x = 1 - x, 5}}); }, 301);
  };
  // Has to come before the search, whose matches stay in the reader for all later frames.
  const double plain = frames();
  // A source line holds "r" four times or more. The search runs to its end right here, so the
  // second round draws with all its matches in place.
  if (auto job = page->reader.start_search({"r"})) page->reader.finish_search(*job, job->run({}));
  return {plain, frames()};
}

std::shared_ptr<const Document> load(const bench::Desk& desk, const std::string& name) {
  FileQuestions questions(desk.brain->connection);
  auto file = read_origin_file({desk.stand.home(), name}, questions);
  if (!file) base::fatal("{}", file.error());
  return make_code(*std::move(file));
}

// Other steps count on these 72 bytes: await_colors() needs the type, the windows wait for "for",
// and the searches look for "r" and "total".
constexpr char source_line[] =
    "  for (const Row& row : rows) total += int(row.size());  // all of them\n";

// ---- What is measured ----

void measure_loading(bench::Desk& desk) {
  struct Text {
    const char* name;
    std::string line;
    std::string word;
  };
  // None of the words occurs in its text, so the search has no match to stop at and must go
  // through to the end.
  const Text texts[] = {
      {"source", source_line, "nowhere"},
      {"Cyrillic", "Съешь же ещё этих мягких французских булок, да выпей чаю.\n", "нигде"},
      {"tabs", "\t\t\tx\t\ty\t\t\t\n", "nowhere"},
      {"line feeds", "\n", "nowhere"},
      {"one line", "x", "nowhere"},
  };
  fmt::print("16 MiB of        fs.read   loaded and painted   word found\n");
  for (const Text& text : texts) {
    desk.write("file.cc", repeated(text.line));
    FileQuestions questions(desk.brain->connection);
    // The bare answer of the brain is the yardstick for the time until the text is painted.
    const double read = median_time([&] {
      auto reply = questions.ask(
          "fs.read", json::Object{{"path", desk.path_of("file.cc")}, {"limit", file_size}});
      if (!reply) base::fatal("{}", reply.error());
    });
    std::shared_ptr<const Document> document = load(desk, "file.cc");
    auto paper = show(document);
    // Assigning to the variable that the page refers to and then moving the pointer makes render()
    // open the new document. The window exists already, so making it isn't counted.
    const double shown = median_time([&] {
      document = load(desk, "file.cc");
      paper->input(vantor::PointerMove{.position = {5, 5}});
    });
    const double found = median_time([&] { document->find({text.word}, {}); });
    // With 20 ms for the read and 30 ms until painted, the factor is 1.5.
    fmt::print("{:<14} {:>6.0f} ms   {:>6.0f} ms = {:.1f} x   {:>6.0f} ms\n", text.name, read,
               shown, shown / read, found);
  }
}

// 100 lines are 7,200 bytes. Where a frame costs only what is on the screen, both columns come out
// alike.
void measure_frames() {
  std::string few;
  for (int i = 0; i < 100; ++i) few += source_line;
  const auto small = frame_times(few), large = frame_times(repeated(source_line));
  fmt::print("frame              {:.2f} ms with 100 lines, {:.2f} ms with 16 MiB\n", small.first,
             large.first);
  fmt::print("the same, searched {:.2f} ms with 100 lines, {:.2f} ms with 16 MiB\n", small.second,
             large.second);
}

/// How long the window is deaf while a word is typed into the search field, before all colours are
/// there.
void measure_typing(bench::Desk& desk) {
  desk.open("file.cc");
  desk.await({"for"});
  desk.press("ctrl-f");
  // Throws away the pauses of opening the file and the search field, so that only typing counts.
  desk.take_longest_pause();
  for (const char* letter : {"t", "o", "t", "a", "l"}) {
    desk.type(letter);
    // Lets the program act on each shorter word before the next letter comes.
    for (int i = 0; i < 10; ++i) desk.step();
  }
  // "total" stands once in each of the 233,016 lines, so the counter goes past 100,000.
  desk.await({"1/100000+"});
  fmt::print("a word is typed    {:.1f} ms without an answer at most\n", desk.take_longest_pause());
  desk.close();
}

void measure_waits(bench::Desk& desk) {
  constexpr auto delay = std::chrono::milliseconds(200);
  const std::string folder = "a/path/that/is/rather/deep/for/a/file";
  std::filesystem::create_directories(desk.path_of(folder));
  // The cut at 100,000 bytes leaves 14,285 whole lines and "int a".
  desk.write(folder + "/file.cc", repeated("int a;\n").substr(0, 100'000));
  desk.line.delay = delay;
  desk.open("~/" + folder + "/file.cc");
  const double shown = desk.await({"int"});
  // The desk's line also serves the later measurements, which must not wait.
  desk.line.delay = std::chrono::milliseconds(0);
  // 600 ms would be 3.0 waits. Questions that are sent together share one wait.
  fmt::print("over a slow line   {:.0f} ms = {:.1f} waits for the brain\n", shown,
             shown / static_cast<double>(delay.count()));
  desk.close();
}

void measure_memory(bench::Desk& desk) {
  desk.write("empty.cc", "");
  // With an empty document loaded first, whatever is set up only once is in the earlier number
  // already.
  auto kept = load(desk, "empty.cc");
  const double before = megabytes();
  kept = load(desk, "file.cc");
  // The colours take memory, too, so they must be complete before it is measured.
  await_colors(*kept);
  fmt::print("an open source     {:.0f} MB more than an empty one\n", megabytes() - before);
}

void open_and_close_windows(bench::Desk& desk) {
  double memory = 0;
  size_t running = 0;
  // The first ten windows fill whatever is kept for reuse. What the next 50 add to that is what
  // windows leave behind.
  constexpr int first = 10;
  for (int i = 0; i < first + 50; ++i) {
    desk.open("file.cc");
    // Every other one closes while it loads, each at another moment.
    if (i % 2) {
      for (int wait = 0; wait < i; ++wait) desk.step();
    } else {
      desk.await({"for"});
    }
    desk.close();
    if (i + 1 != first && i + 1 != first + 50) continue;
    // Threads of closed windows may need a moment to end. The first time running is 0, so this
    // waits for all 1000 rounds; the last time it stops after 100 or more, once no more threads
    // run than before.
    for (int wait = 0; wait < 1000 && (wait < 100 || bench::thread_count() > running); ++wait)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (i + 1 == first) {
      memory = megabytes();
      running = bench::thread_count();
    }
  }
  // Both counts are unsigned. Subtracted without the casts, 12 threads after 14 would give a huge
  // number, not -2.
  fmt::print("50 windows more    {:+.1f} MB, {:+} threads\n", megabytes() - memory,
             static_cast<int>(bench::thread_count()) - static_cast<int>(running));
}

}  // namespace

int main() {
  platform::set_up_process();
  bench::Desk desk;
  measure_loading(desk);
  measure_frames();
  // measure_loading() has left the text without line feeds in file.cc, and each step from here on
  // but measure_waits() opens that file.
  desk.write("file.cc", repeated(source_line));
  measure_typing(desk);
  measure_waits(desk);
  measure_memory(desk);
  open_and_close_windows(desk);
}
