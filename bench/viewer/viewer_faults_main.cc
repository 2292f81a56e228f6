// viewer_faults
//
// What a viewer says when its brain or its file fails in the middle of something, and how long its
// window is deaf meanwhile. Ends with an error where it says nothing, or the wrong thing.
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "bench/viewer/desk.h"
#include "platform/os/process_setup.h"

namespace {

using namespace std::chrono_literals;
using bench::Desk;

constexpr size_t largest = 16 << 20;

std::string repeated(std::string_view part) {
  std::string text;
  while (text.size() + part.size() <= largest) text += part;
  return text;
}

// Taking the longest pause also resets it, so each line tells of the time since the last one was
// taken.
void report(Desk& desk, std::string_view fault, std::string_view said, double after) {
  fmt::print("{:<52} {:<67} {:>5.0f} ms {:>5.1f} ms\n", fault, said, after,
             desk.take_longest_pause());
}

// ---- The file changes between two questions ----

void change_files(Desk& desk) {
  const std::string name = "file.cc", path = desk.path_of(name);
  const std::string old_text = repeated("the old text\n");
  struct Change {
    const char* what;
    std::function<void()> happens;
    const char* before_preview;
    const char* before_read;
  };
  // Must match the window's words exactly: await() ends the program when they don't appear within
  // a minute.
  constexpr char size[] = "The file changed size or the mux returned an inconsistent prefix.";
  constexpr char changed[] = "The file changed during the read. Reopen it to retry.";
  // A change before the preview shows in the size, one before the read only later. A file replaced
  // by one of the same length has no wrong size before the preview, so there the new text simply
  // opens.
  const Change changes[] = {
      {"grows", [&] { std::filesystem::resize_file(path, old_text.size() + 9); }, size, changed},
      {"shrinks", [&] { std::filesystem::resize_file(path, 100'000); }, size, changed},
      {"becomes empty", [&] { std::filesystem::resize_file(path, 0); }, size, changed},
      {"is replaced by one as long",
       [&] {
         // Written beside the file and then renamed over it, so the path leads to the old file or
         // to the whole new one, never to half of it.
         desk.write("new", std::string(old_text.size(), 'n'));
         std::filesystem::rename(desk.path_of("new"), path);
       },
       "nnnnnnnn", changed},
      {"is deleted", [&] { std::filesystem::remove(path); }, "No such file", "No such file"},
  };
  for (const Change& change : changes) {
    for (bool is_read : {false, true}) {
      // The round before has changed or removed the file, so each one starts from the old text.
      desk.write(name, old_text);
      desk.line.watch({.before_question = [&](std::string_view verb) {
        // Runs on the line's thread before the question is passed on, so the brain meets the file
        // as it is after the change.
        if (verb == (is_read ? "fs.read" : "fs.preview")) change.happens();
      }});
      desk.open(name);
      const char* text = is_read ? change.before_read : change.before_preview;
      const double after = desk.await({text});
      report(desk,
             fmt::format("the file {} before fs.{}", change.what, is_read ? "read" : "preview"),
             text, after);
      desk.close();
    }
  }
  // The callback refers to variables of this function and must not outlive them.
  desk.line.watch({});
}

// ---- The brain fails ----

void fail_brain(Desk& desk) {
  desk.write("shown.txt", "a text that stays");
  desk.write("large.cc", repeated("int a;\n"));
  // Counted before the large file opens: closing its window has to bring the number back to this.
  const size_t threads = bench::thread_count();

  std::atomic<bool> is_stopped = false;
  desk.line.watch({.in_the_middle = [&] {
    // The callback comes with each further piece of the answer, too. Only the first may stop the
    // brain, or it would be stopped again after SIGCONT.
    if (!is_stopped.exchange(true)) kill(desk.stand.brain(), SIGSTOP);
  }});
  desk.open("large.cc");
  while (!is_stopped) desk.step();
  // Lets the window deal with what had arrived before the brain stopped.
  for (int i = 0; i < 100; ++i) desk.step();
  report(desk, "the brain stops in the middle of a file", "Открытие файла",
         desk.await({"Открытие файла"}));
  // The brain is still stopped here, so the threads have to end without any answer from it. The
  // wait has no limit.
  const auto closed = std::chrono::steady_clock::now();
  desk.close();
  while (bench::thread_count() > threads) std::this_thread::sleep_for(1ms);
  const std::chrono::duration<double, std::milli> ended = std::chrono::steady_clock::now() - closed;
  report(desk, "its window closes", "no thread is left", ended.count());
  // The same brain has to answer for the next file.
  kill(desk.stand.brain(), SIGCONT);

  desk.line.watch({});
  desk.open("shown.txt");
  report(desk, "the brain goes on, and the next file opens", "a text that stays",
         desk.await({"a text that stays"}));

  // Its window is the older one.
  auto shown = desk.platform->windows.back();
  // Nothing starts the brain again, so what follows can only test a lost connection.
  desk.line.watch({.in_the_middle = [&] { kill(desk.stand.brain(), SIGKILL); }});
  desk.open("large.cc");
  constexpr char lost[] = "Нет связи с исходным сервером.";
  report(desk, "the brain is killed in the middle of a file", lost, desk.await({lost}));
  desk.close();
  // window() is the last in the list, so this makes the older window the current one again.
  desk.platform->windows.push_back(shown);
  desk.press("ctrl-r");
  report(desk, "the older text is read again", lost, desk.await({lost}));
  // A failed reload may add its message but must leave the old text on the screen.
  if (!desk.seen().contains("a text that stays")) base::fatal("the text has gone");
  desk.close();
}

// ---- Texts that nobody writes ----

void read_strange_text(Desk& desk, std::string_view what, const std::string& name,
                       std::string_view row) {
  desk.open(name);
  const double opened = desk.await({row});
  double changed = 0;
  for (const char* key : {"ctrl-2", "ctrl-3", "alt-z", "ctrl-1"}) {
    desk.press(key);
    // Keeps the slowest of the four switches. Either text will do, as not each mode has to show
    // the row itself.
    changed = std::max(changed, desk.await({row, "00000000"}));
    // Work that a switch leaves behind still counts towards the time that the window is deaf.
    for (int i = 0; i < 20; ++i) desk.step();
  }
  report(desk, fmt::format("16 MiB of {}", what),
         fmt::format("the text, and {:.0f} ms later each other mode", changed), opened);
  desk.close();
  // Pauses from closing must not count for the next text.
  desk.take_longest_pause();
}

void read_strange_texts(Desk& desk) {
  // None of these has a line feed, so each file is a single line of 16 MiB.
  for (const char* part : {">", "[", "(", "|", "a word "}) {
    for (const std::string name : {"strange.cc", "strange.md"}) {
      desk.write(name, repeated(part));
      read_strange_text(desk, fmt::format("'{}' in {}", part, name), name,
                        repeated(part).substr(0, 8));
    }
  }
  desk.write("strange.cc", repeated("\n"));
  // Empty lines have no text to wait for, so another text in the window has to do.
  read_strange_text(desk, "line feeds", "strange.cc", "16");
  // Each line takes the highlighter half a second.
  desk.write("strange.py", repeated(std::string(16'000, '1') + "\n"));
  read_strange_text(desk, "digits, 16,000 in a line", "strange.py", "11111111");
}

}  // namespace

int main() {
  platform::set_up_process();
  Desk desk;
  fmt::print("{:<52} {:<67} {:>8} {:>8}\n", "", "the window says", "after", "deaf for");
  change_files(desk);
  read_strange_texts(desk);
  // Has to be the last, because it kills the brain that the others need.
  fail_brain(desk);
}
