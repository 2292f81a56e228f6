#include "peers/brain/screen.h"

#include <algorithm>

#include "corvel/profile/config_dir.h"
#include "corvel/screen/palette/window_palette.h"
#include "corvel/settings/appearance_file.h"
#include "headless/terminal/theme.h"
#include "mux_proto/frame.h"
#include "ondrel_vt/serialize_screen.h"

namespace brain {
namespace {

using brindle_terminal::Term;
using parvex::NamedColor;

/// What a client keeps of a pane.
constexpr int history_lines = 1000;

std::optional<headless::ProgramStatus> status_of(const ondrel_vt::AgentStatus& report) {
  using enum headless::ProgramState;
  constexpr headless::ProgramState states[] = {Idle, Working, Done, Blocked, Error};
  constexpr const char* kinds[] = {"permission", "question", "auth"};
  if (report.state == ondrel_vt::AgentState::Clear) return {};
  headless::ProgramStatus status{.state = states[static_cast<size_t>(report.state)],
                                 .msg = report.msg,
                                 .app = report.app,
                                 .title = report.title,
                                 .progress = report.progress};
  if (report.kind != ondrel_vt::AgentAskKind::None) {
    status.kind = kinds[static_cast<size_t>(report.kind)];
  }
  return status;
}

/// The brain serves the user of this machine, and reads what their windows look like.
const corvel::WindowPalette& palette_of_window() {
  base::Result<std::string> folder = corvel::resolve_config_dir();
  return folder && corvel::are_windows_dark(*folder) ? corvel::dark_palette : corvel::light_palette;
}

}  // namespace

Screen::Screen(platform::TerminalSize size)
    : term_(size.columns, size.lines, {.history = history_lines, .kitty_keyboard = true}, *this),
      shadow_(ondrel_vt::OscInterest::Agent) {}

bool Screen::feed(std::string_view output) {
  window_ = nullptr;  // the user may have chosen another
  feed_shadow_bytes(shadow_, output);
  bool has_reported = false;
  for (const ondrel_vt::ShadowEvent& event : shadow_.output.events) {
    auto* report = std::get_if<ondrel_vt::AgentStatus>(&event);
    if (!report) continue;
    status_ = status_of(*report);
    has_reported = true;
  }
  shadow_.output.events.clear();
  parser_.feed(term_, output);
  // Nobody looks at this screen, so that half an update does no harm. And a client that
  // comes in the middle of one must be shown something.
  parser_.stop_sync(term_);
  return has_reported;
}

bool Screen::resize(platform::TerminalSize size, CellSize cell) {
  if (!term_.resize(size.columns, size.lines)) return false;
  cell_ = cell;
  return true;
}

bool Screen::takes_bracketed_paste() const {
  return any(term_.mode() & brindle_terminal::TermMode::BracketedPaste);
}

Screen::Drawing Screen::draw(int history) const {
  while (true) {
    auto screen = serialize_screen(term_, parser_, shadow_, history);
    if (screen && screen->bytes.size() < mux_proto::longest_body / 2) {
      return {std::move(screen->bytes), screen->history_rows};
    }
    // Colours for each of some million cells: the program draws them again sooner or later.
    if (history == 0) return {"\033c", 0};
    history /= 2;
  }
}

// ---- Questions that the terminal passes on ----
//
// It is at work then, but not on its colours or its size.

void Screen::color_request(int index, std::function<std::string(parvex::Rgb)> reply) {
  const auto& changed = term_.colors()[static_cast<size_t>(index)];
  pty_write(reply(changed ? *changed : window_color(index)));
}

/// The colour in which the user's window draws it: `vim` chooses light or dark ones by that.
parvex::Rgb Screen::window_color(int index) {
  if (!window_) window_ = &palette_of_window();
  const auto slot = static_cast<NamedColor>(index);
  if (slot == NamedColor::Background) return window_->background;
  // On a ground of the program's own the window has other colours too.
  const bool is_on_window = !term_.colors()[static_cast<size_t>(NamedColor::Background)];
  if (is_on_window && index < std::ssize(window_->colors)) return window_->colors[index];
  return headless::Theme::active().palette_color(slot).value_or(window_->foreground);
}

void Screen::text_area_size_request(
    std::function<std::string(brindle_terminal::TextAreaSize)> reply) {
  pty_write(reply({term_.columns(), term_.lines(), cell_.width, cell_.height}));
}

}  // namespace brain
