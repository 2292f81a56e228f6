// How long it takes to clean a picture from the clipboard, and the most memory it takes:
// clean_picture
#include <fmt/format.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>

#include "bench/measuring.h"
#include "bench/pictures/screenshot.h"
#include "platform/image/clipboard_image.h"

namespace {

void measure(uint32_t width, uint32_t height) {
  const std::string png = bench::make_screenshot(width, height);
  // Gives the heap memory that drawing the picture left free back to the system. Otherwise the
  // cleaning could reuse it and seem to need less.
  malloc_trim(0);
  // The temporary stream is closed at the end of this statement, so the peak is reset before the
  // resident size is read.
  std::ofstream("/proc/self/clear_refs") << "5";  // forgets the most
  const double before = bench::resident_megabytes();
  double best = 1e9;
  size_t size = 0;
  // The fastest of five runs counts, while the peak covers all five.
  for (int i = 0; i < 5; ++i) {
    const auto start = std::chrono::steady_clock::now();
    auto image = platform::clipboard_image_from_png(
        {reinterpret_cast<const uint8_t*>(png.data()), png.size()});
    best = std::min(best, bench::time_since(start));
    size = bench::must(std::move(image)).png.size();
  }
  fmt::print("{} x {}: {:.1f} MB become {:.1f} in {:.0f} ms, with {:.0f} MB more at most\n", width,
             height, static_cast<double>(png.size()) / 1e6, static_cast<double>(size) / 1e6, best,
             bench::peak_megabytes() - before);
}

}  // namespace

int main() {
  measure(3840, 2160);
  // 64 million pixels, which is 256 MB at four bytes each.
  measure(8000, 8000);
}
