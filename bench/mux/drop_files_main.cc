// How long it takes to drop a gigabyte on a local terminal, beside what `sha256sum` needs for it,
// and how late another client's keys come back meanwhile: drop_files
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <random>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "bench/mux/stand.h"
#include "corvel/file_drop/space_drop.h"
#include "corvel/file_drop/testing/brain_pane.h"

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;
using Microseconds = std::chrono::duration<double, std::micro>;

// Makes one random mebibyte and writes it again and again, with its number in the first eight
// bytes so that no two blocks are the same. The fixed seed gives the same file on every run.
void write_noise(const std::string& path, size_t megabytes) {
  std::mt19937_64 random(1);
  std::vector<uint64_t> block((1 << 20) / sizeof(uint64_t));
  std::ranges::generate(block, random);
  std::ofstream file(path, std::ios::binary);
  for (size_t i = 0; i < megabytes; ++i) {
    block[0] = i;
    file.write(reinterpret_cast<const char*>(block.data()), 1 << 20);
  }
}

// Includes the start of the shell and of the program, which matters little beside a gigabyte.
double sum_time(const std::string& path) {
  Clock::time_point start = Clock::now();
  if (std::system(("sha256sum " + path + " > /dev/null").c_str()) != 0)
    base::fatal("there is no sha256sum");
  return Seconds(Clock::now() - start).count();
}

/// The median, for as long as `goes_on`.
double echo_time(const bench::Stand::Pane& pane, const std::function<bool()>& goes_on) {
  std::vector<double> times;
  // Asked before every key. In main() the same question also takes in the news of the copy, so its
  // end is noticed only between two keys.
  while (goes_on()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    Clock::time_point start = Clock::now();
    // Has to be read before the key is typed: an echo that came first would be counted in it, and
    // the wait would be for one byte too many.
    uint64_t before = pane.output();
    pane.type("a");
    pane.await_output(before + 1);
    times.push_back(Microseconds(Clock::now() - start).count());
  }
  return bench::median(std::move(times));
}

}  // namespace

int main() {
  bench::Stand stand;
  const std::string file = stand.home() + "/dropped/noise";
  // The folder must be there before write_noise(), since opening a file for writing doesn't create
  // its folder.
  std::ignore = std::system(("mkdir " + stand.home() + "/dropped").c_str());
  write_noise(file, 1 << 10);

  bench::Stand::Pane other = stand.open_pane();
  other.type("exec cat\n");
  // Time for cat to take the shell's place, so that no key is answered by the shell.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  int keys = 1000;
  const double quiet = echo_time(other, [&] { return keys-- > 0; });
  const double sum = sum_time(file);

  corvel::BrainPane pane(bench::Stand::instance);
  Clock::time_point start = Clock::now();
  auto drop = corvel::start_space_drop(corvel::find_drop_target(pane.in_use, "").value(), {file});
  std::string end;
  // Takes all the news there is without waiting. The text of the last one doubles as the sign of
  // the end, so it must not be empty.
  auto is_copying = [&] {
    while (auto news = drop->news.try_recv()) {
      if (news->is_last) end = news->text;
    }
    return end.empty();
  };
  // Returns only when the copy has ended, which is why the whole time can be taken on the next
  // line.
  const double busy = echo_time(other, is_copying);
  const double time = Seconds(Clock::now() - start).count();
  fmt::print("{}\n", end);
  fmt::print("1 GiB in {:.2f} s; sha256sum takes {:.2f} s: {:.1f} times as long\n", time, sum,
             time / sum);
  fmt::print("another client's key, median: {:.0f} µs; meanwhile {:.0f}: {:.1f} times as late\n",
             quiet, busy, busy / quiet);
}
