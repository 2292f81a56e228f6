/*
 * Sorts the command line into options, keys and texts, builds the view, presses the keys and saves
 * the picture. The first text names the file, and the others go to the function that makes the
 * view. Failing to create the view and failing to save it share one message path and exit code 1;
 * a missing file name gives 2.
 */
#include "vantor/paper/picture_program.h"

#include <fmt/format.h>

#include <cstdlib>
#include <optional>
#include <sstream>
#include <string_view>

#include "base/decimal.h"

namespace vantor {

/// "500x400"
static std::optional<Size> read_size(std::string_view text) {
  size_t cross = text.find('x');
  if (cross == text.npos) return std::nullopt;
  // Each number has to fit 16 bits, so 65535 is the most; otherwise the caller keeps the size it
  // had.
  auto width = base::decimal<uint16_t>(text.substr(0, cross));
  auto height = base::decimal<uint16_t>(text.substr(cross + 1));
  if (!width || !height) return std::nullopt;
  return Size{static_cast<float>(*width), static_cast<float>(*height)};
}

/// Each word is a keystroke.
static void press_keys(PaperView& view, const std::string& keys) {
  view.settle();
  std::istringstream words(keys);
  for (std::string word; words >> word;) {
    // Words that don't parse are skipped. Settling after each one lets what a key set off finish
    // before the next.
    if (auto keystroke = Keystroke::parse(word)) view.input(KeyPress{.keystroke = *keystroke});
    view.settle();
  }
}

int picture_program(int count, char** arguments, PaperOptions paper, const PictureView& make) {
  std::vector<std::string> texts;
  std::string keys;
  for (int i = 1; i < count; ++i) {
    std::string argument = arguments[i];
    if (argument == "--light") {
      paper.appearance = WindowAppearance::Light;
    } else if (argument == "--contrast") {
      paper.glass_status.high_contrast = true;
    } else if (argument == "--scale" && i + 1 < count) {
      paper.scale = std::strtof(arguments[++i], nullptr);
    } else if (argument == "--size" && i + 1 < count) {
      paper.size = read_size(arguments[++i]).value_or(paper.size);
    } else if (argument == "--keys" && i + 1 < count) {
      keys = arguments[++i];
    } else {
      // Also gets an option that needs a value but stands last, such as a closing --size.
      texts.push_back(std::move(argument));
    }
  }
  if (texts.empty()) {
    fmt::print(stderr, "{}: name the picture to write\n", arguments[0]);
    return 2;
  }
  std::string file = texts.front();
  texts.erase(texts.begin());

  auto view = PaperView::create(paper, [&](Window&, App& app) { return make(texts, app); });
  if (view) press_keys(**view, keys);
  base::Result<> saved = view ? (*view)->save(file) : base::Result<>(std::unexpected(view.error()));
  if (saved) return 0;
  fmt::print(stderr, "{}: {}\n", arguments[0], saved.error().text);
  return 1;
}

}  // namespace vantor
