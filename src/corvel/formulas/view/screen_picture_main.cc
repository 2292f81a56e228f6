// Shows what the client makes of a program's output: reads the output from standard input
// and writes a picture of the terminal's screen.
//
//   script -qc 'ls --color /' /dev/null | screen_picture ls.png --light --scale 1.5
//
// Needs neither a display nor a terminal.
#include <fmt/format.h>

#include <charconv>
#include <cstdio>
#include <iostream>
#include <iterator>
#include <string>

#include "corvel/formulas/view/testing/terminal_page.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "vantor/paper/paper_view.h"

namespace corvel {
namespace {

// What a call without arguments draws. parse overwrites only the fields the arguments name, so the
// rest keep these values.
struct Options {
  std::string file = "screen.png";
  float width = 940;
  float height = 600;
  float scale = 1;
  float font_size = 14;
  bool is_light = false;
  TerminalFace face{.face = Face::Hack};
};

constexpr const char* usage =
    "usage: screen_picture [FILE.png] [--width N] [--height N] [--scale N] [--size N] [--light]\n"
    "                      [--system | --fira | --ligatures] < output\n";

// Goes from left to right, so a later argument replaces an earlier one: after --fira --system the
// face is System, and of two file names the second stays. On false, options may be half filled,
// and main doesn't draw with them.
bool parse(int count, char** arguments, Options& options) {
  for (int i = 1; i < count; ++i) {
    std::string_view argument = arguments[i];
    // Moves i past the value, so the loop doesn't take the number for a file name. Behind the last
    // argument the text is empty, which from_chars reports as an error.
    auto number = [&](float& value) {
      std::string_view text = i + 1 < count ? arguments[++i] : "";
      return std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc();
    };
    bool is_known = true;
    if (argument == "--width")
      is_known = number(options.width);
    else if (argument == "--height")
      is_known = number(options.height);
    else if (argument == "--scale")
      is_known = number(options.scale);
    else if (argument == "--size")
      is_known = number(options.font_size);
    else if (argument == "--light")
      options.is_light = true;
    else if (argument == "--system")
      options.face = {.face = Face::System};
    else if (argument == "--fira")
      options.face = {.face = Face::FiraCode};
    else if (argument == "--ligatures")
      options.face = {.face = Face::FiraCode, .ligatures = true};
    else if (argument.starts_with("-"))
      is_known = false;
    else
      options.file = argument;
    if (!is_known) return false;
  }
  return true;
}

base::Result<> draw(const Options& options, std::string output) {
  vantor::PaperOptions paper{.size = {options.width, options.height}, .scale = options.scale};
  if (options.is_light) paper.appearance = vantor::WindowAppearance::Light;
  // The callback must return a view, so the outcome of adding the fonts leaves it through this
  // variable.
  base::Result<> fonts_added;
  auto view = TRY(
      vantor::PaperView::create(paper, [&](vantor::Window&, vantor::App& app) -> vantor::AnyView {
        // The fonts go in before the page exists, and so before its first render measures the
        // cells.
        auto fonts = platform::text::embedded_fonts();
        fonts_added = app.text_system->add_fonts({fonts.begin(), fonts.end()});
        return app.create_entity<TerminalPage>(
            TerminalPage::Options{.font_size = options.font_size, .face = options.face},
            std::move(output));
      }));
  // A failure here returns before the picture is saved.
  TRY(std::move(fonts_added));
  return view->save(options.file);
}

}  // namespace
}  // namespace corvel

// Exits with 2 for wrong arguments and 1 when drawing fails. Arguments are checked before the
// input is read, so a mistake is reported without waiting for its end.
int main(int count, char** arguments) {
  corvel::Options options;
  if (!corvel::parse(count, arguments, options)) {
    fmt::print(stderr, "{}", corvel::usage);
    return 2;
  }
  // These iterators skip no whitespace, so line breaks and escape sequences arrive as written.
  std::string output{std::istreambuf_iterator<char>(std::cin), {}};
  if (auto drawn = corvel::draw(options, std::move(output)); !drawn) {
    fmt::print(stderr, "{}\n", drawn.error().text);
    return 1;
  }
}
