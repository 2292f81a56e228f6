// Shows a file of this machine in a picture, as a viewer would:
//
//   reader_picture reader.png [--light] [--contrast] [--scale 1.5] FILE [LINE] [WORD] [hex|preview]
//
// The line is marked, and the word is searched for.
#include <fstream>
#include <iterator>

#include "base/decimal.h"
#include "corvel/reader/view/reader_surface.h"
#include "highlight/highlight.h"
#include "vantor/elements/div.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

// Holds a reader and its surface for one picture. The constructor does what a user would do by
// hand: it opens the file, searches, goes to a line and selects a word. `render` then draws the
// state that this has left.
struct Page {
  Reader reader;
  ReaderSurface surface;

  explicit Page(std::vector<std::string> texts) {
    // Arguments that weren't given become empty strings, so the four can be read without checks.
    texts.resize(4);
    std::ifstream file(texts[0]);
    std::string bytes{std::istreambuf_iterator<char>(file), {}};
    // Taken before the bytes are moved away.
    const uint64_t size = bytes.size();
    auto text = std::make_shared<FileText>(
        LoadedFile{texts[0], std::move(bytes), size, false, class_by_name(texts[0])});
    const ViewMode mode = texts[3] == "hex"       ? ViewMode::Hex
                          : texts[3] == "preview" ? ViewMode::Preview
                                                  : ViewMode::Code;
    reader.open(make_document(text, mode, {.preview = PreviewLayout{67, nullptr}},
                              {.choose = highlight::choose_grammar}));
    // The search is run here and its outcome handed over at once, so the matches are there before
    // the first `render`.
    if (auto job = reader.start_search({texts[2]})) reader.finish_search(*job, job->run({}));
    if (auto line = base::decimal<uint64_t>(texts[1])) reader.go_to({*line, 5});
    // Acts as a double click at place 20, which selects the word there, or one item in a hex view.
    // A shorter document has no such place and keeps no selection.
    if (reader.document()->item_count() > 20)
      reader.selection.press(*reader.document(), Hit{20, 20}, 2, false);
  }
  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Page>&) {
    const Material material = Material::of_window(window);
    // The scroll is taken from the reader before the surface is rendered, so that this picture
    // already shows the place.
    if (auto place = reader.take_scroll()) surface.scroll_to(*place);
    return vantor::div()
        .size_full()
        .bg(material.card())
        .child(surface.render(ReaderFrame(reader, material, 14), window));
  }
};

}  // namespace
}  // namespace corvel

// `picture_program` gets the size of the window and a function that makes the page out of the
// texts it is handed.
int main(int count, char** arguments) {
  return vantor::picture_program(count, arguments, {.size = {700, 400}},
                                 [](const std::vector<std::string>& texts, vantor::App& app) {
                                   return vantor::AnyView(app.create_entity<corvel::Page>(texts));
                                 });
}
