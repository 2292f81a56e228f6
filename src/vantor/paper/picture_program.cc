#include "vantor/paper/picture_program.h"

#include <fmt/format.h>

#include <cstdlib>

namespace vantor {

int picture_program(int count, char** arguments, PaperOptions paper, const PictureView& make) {
  std::vector<std::string> texts;
  for (int i = 1; i < count; ++i) {
    std::string argument = arguments[i];
    if (argument == "--light") {
      paper.appearance = WindowAppearance::Light;
    } else if (argument == "--contrast") {
      paper.glass_status.high_contrast = true;
    } else if (argument == "--scale" && i + 1 < count) {
      paper.scale = std::strtof(arguments[++i], nullptr);
    } else {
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
  base::Result<> saved = view ? (*view)->save(file) : base::Result<>(std::unexpected(view.error()));
  if (saved) return 0;
  fmt::print(stderr, "{}: {}\n", arguments[0], saved.error().text);
  return 1;
}

}  // namespace vantor
