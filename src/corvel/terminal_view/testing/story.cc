/*
 * Draws a story's chances and reads what its window shows. Every choice here takes its numbers
 * from the story's one generator, so a draw added, dropped or moved changes what a given story
 * number tells. Trouble strikes a machine at once, while its end and the next trouble wait in the
 * typist's later().
 */
#include "corvel/terminal_view/testing/story.h"

#include <chrono>

namespace corvel {

using Milliseconds = std::chrono::milliseconds;

std::vector<Text> texts_in(const std::string& scene) {
  std::vector<Text> texts;
  for (size_t at = 0; at < scene.size();) {
    // Without a last newline, find() gives npos and substr() stops at the end of the scene.
    const std::string line = scene.substr(at, scene.find('\n', at) - at);
    at += line.size() + 1;
    Text text;
    int length = 0;
    // %n does not count in the result; it sets length to where the words begin, 9 for "text 5,7
    // ls".
    if (std::sscanf(line.c_str(), "text %f,%f %n", &text.place.x, &text.place.y, &length) != 2)
      continue;
    text.place = text.place + vantor::Point{3, -3};
    text.text = line.substr(static_cast<size_t>(length));
    if (!text.text.contains('\0')) texts.push_back(std::move(text));  // no picture
  }
  return texts;
}

std::string Story::word() {
  std::string word;
  for (int length = 1 + below(7); length > 0; --length) word += static_cast<char>('a' + below(26));
  return word;
}

bool Story::has_left() {
  Desk& desk = typist_.desk();
  // Stays true once set, even when a later call finds nothing to receive.
  has_left_ |= desk.system->closed || desk.left.try_recv();
  return has_left_;
}

void Story::begin_trouble() {
  FarShells& machine = is_chosen(50) ? typist_.machine_in_use() : *one_of(typist_.machines());
  // Six in ten last 100 to 3099 ms, the others 3000 to 17,999 ms.
  const Milliseconds time(is_chosen(60) ? 100 + below(3000) : 3000 + below(15'000));
  auto end_after = [&](const char* what, auto end) {
    typist_.note(fmt::format("          {} {} for {} ms", machine.name, what, time.count()));
    // Holds the machine itself by reference, so it must outlive the wait.
    typist_.later(time, [this, end, &machine] {
      typist_.note(fmt::format("          {} is well again", machine.name));
      end(machine);
    });
  };
  switch (below(6)) {
    case 0:
      machine.stop();
      end_after("stands still", [](FarShells& of) { of.go_on(); });
      break;
    case 1:
      machine.cut();
      end_after("is cut off", [](FarShells& of) { of.mend(); });
      break;
    case 2:
      machine.silence();
      end_after("is silent", [](FarShells& of) { of.mend(); });
      break;
    case 3:
      machine.delay = Milliseconds(100 + below(700));
      end_after("is slow", [](FarShells& of) { of.delay = FarShells::usual_delay; });
      break;
    case 4:
      machine.refuses_pictures = true;
      end_after("stores no pictures", [](FarShells& of) { of.refuses_pictures = false; });
      break;
    case 5:
      machine.kill();
      end_after("has no brain", [](FarShells& of) { of.start_anew(); });
      break;
  }
  // Counted from now, hence the added time: the next trouble is due 0 to 11,999 ms after this
  // one's end.
  if (!is_over_) typist_.later(time + Milliseconds(below(12'000)), [this] { begin_trouble(); });
}

}  // namespace corvel
