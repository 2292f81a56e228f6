// How long it takes to clean a picture from the clipboard, and the most memory it takes:
// clean_picture
#include <fmt/format.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>

#include "base/fatal.h"
#include "bench/pictures/screenshot.h"
#include "platform/image/clipboard_image.h"

namespace {

/// Of this process, in megabytes: "VmRSS", or "VmHWM" for the most that it had.
double memory(const std::string& what) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(what)) return std::stod(line.substr(what.size() + 1)) / 1024;
  }
  return 0;
}

void measure(uint32_t width, uint32_t height) {
  const std::string png = bench::make_screenshot(width, height);
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << "5";  // forgets the most
  const double before = memory("VmRSS");
  double best = 1e9;
  size_t size = 0;
  for (int i = 0; i < 5; ++i) {
    const auto start = std::chrono::steady_clock::now();
    auto image = platform::clipboard_image_from_png(
        {reinterpret_cast<const uint8_t*>(png.data()), png.size()});
    if (!image) base::fatal("{}", image.error().text);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
    size = image->png.size();
  }
  fmt::print("{} x {}: {:.1f} MB become {:.1f} in {:.0f} ms, with {:.0f} MB more at most\n", width,
             height, static_cast<double>(png.size()) / 1e6, static_cast<double>(size) / 1e6, best,
             memory("VmHWM") - before);
}

}  // namespace

int main() {
  measure(3840, 2160);
  measure(8000, 8000);
}
