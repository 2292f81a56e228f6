// Titles, colours, the clipboard, and answers to questions of programs.
#include "base/base64.h"
#include "base/utf8.h"
#include "brindle_terminal/log.h"
#include "brindle_terminal/term.h"

namespace brindle_terminal {
namespace {

using parvex::Mode;
using parvex::PrivateMode;

// In titles, not bytes. A push onto a full stack drops the oldest entry.
constexpr size_t max_titles = 4096;
// In bytes, so a title of characters that take three bytes each holds at most 1365 of them.
constexpr size_t max_title_size = 4096;

/// What the secondary device attributes say: version 0.26.0.
constexpr int version = 2600;

// A null title counts as empty text here, so the log can print it. The view borrows from `title`
// and mustn't outlive it.
std::string_view text_of(const Title& title) {
  return title ? std::string_view(*title) : "";
}

// Both 'p' and 's' mean the selection. For other letters there is no value, and both callers then
// return without telling the listener.
std::optional<ClipboardKind> clipboard_of(char letter) {
  switch (letter) {
    case 'c': return ClipboardKind::Clipboard;
    case 'p':
    case 's': return ClipboardKind::Selection;
    default: return {};
  }
}

/// "Set" and "reset" in the answer to a question for a mode; 0 is a mode that isn't known.
int report_state(bool on) {
  return on ? 1 : 2;
}

}  // namespace

// No value takes the title away, whereas an empty string is still a title and reaches the listener
// as one.
void Term::set_title(std::optional<std::string_view> title) {
  if (!title) return show_title(nullptr);
  // The repair comes before the cut because it may change the length; the limit has to hold for
  // what is stored.
  std::string text = base::repair_utf8(*title);
  text.resize(base::cut_utf8(text, max_title_size).size());
  show_title(std::make_shared<const std::string>(std::move(text)));
}

// Both new titles and those from the stack come through here, so the listener hears of each, even
// of one equal to the last.
void Term::show_title(Title title) {
  // Logged before the move below, which leaves `title` null.
  log.trace("Setting title to '{}'", text_of(title));
  title_ = std::move(title);
  title_ ? listener_->title(*title_) : listener_->reset_title();
}

// Entries share their string with `title_`, so pushing a long title often doesn't copy its text. A
// null title is pushed too; popping it later resets the title.
void Term::push_title() {
  log.trace("\tPushing '{}' onto title stack", text_of(title_));
  if (title_stack_.size() >= max_titles) {
    log.trace("\nRemoving '{}' from bottom of title stack that exceeds its maximum depth",
              text_of(title_stack_.front()));
    title_stack_.erase(title_stack_.begin());
  }
  title_stack_.push_back(title_);
}

void Term::pop_title() {
  log.trace("Attempting to pop title from stack...");
  // A pop too many leaves the title as it is, and the listener hears nothing.
  if (title_stack_.empty()) return;
  Title title = std::move(title_stack_.back());
  title_stack_.pop_back();
  log.trace("Title '{}' popped from stack", text_of(title));
  show_title(std::move(title));
}

void Term::set_color(int index, Rgb color) {
  change_color(index, color);
}
void Term::reset_color(int index) {
  change_color(index, {});
}

void Term::change_color(int index, std::optional<Rgb> color) {
  // An equal colour, or the reset of one that was never set, causes no redraw.
  if (colors_[index] == color) return;
  colors_[index] = color;
  // The cursor is drawn anew in any case.
  if (index != static_cast<int>(NamedColor::Cursor)) damage_.damage_fully();
}

void Term::clipboard_store(char clipboard, std::string_view base64) {
  if (config_.osc52 != Osc52::CopyOnly && config_.osc52 != Osc52::CopyAndPaste)
    return log.trace("Denied osc52 store");
  auto kind = clipboard_of(clipboard);
  if (!kind) return;
  auto text = base::decode_base64(base64);
  // Text that isn't base64 or isn't UTF-8 once decoded is dropped: "/w==" is the single byte FF
  // and goes nowhere.
  if (text && base::is_valid_utf8(*text)) listener_->clipboard_store(*kind, std::move(*text));
}

void Term::clipboard_load(char clipboard, std::string_view terminator) {
  if (config_.osc52 != Osc52::PasteOnly && config_.osc52 != Osc52::CopyAndPaste)
    return log.trace("Denied osc52 load");
  auto kind = clipboard_of(clipboard);
  if (!kind) return;
  // The listener may call this after the parser has moved on, so the function owns its copy of the
  // terminator. It also keeps the letter as asked: a question for 's' is answered with 's', though
  // 'p' names the same clipboard.
  listener_->clipboard_load(
      *kind, [clipboard, end = std::string(terminator)](std::string_view text) {
        return fmt::format("\x1b]52;{};{}{}", clipboard, base::encode_base64(text), end);
      });
}

void Term::dynamic_color_sequence(std::string_view prefix, int index, std::string_view terminator) {
  log.trace("Requested write of escape sequence for color code {}: color[{}]", prefix, index);
  listener_->color_request(
      index, [start = std::string(prefix), end = std::string(terminator)](Rgb color) {
        // Each channel has 8 bits but is written with 16 by repeating its two digits: 0x12 becomes
        // 1212 and 0xFF becomes ffff, so full brightness stays full. The answer ends as the
        // question did.
        return fmt::format("\x1b]{0};rgb:{1:02x}{1:02x}/{2:02x}{2:02x}/{3:02x}{3:02x}{4}", start,
                           color.red, color.green, color.blue, end);
      });
}

void Term::identify_terminal(char intermediate) {
  if (intermediate == 0) {
    log.trace("Reporting primary device attributes");
    listener_->pty_write("\x1b[?6c");
  } else if (intermediate == '>') {
    log.trace("Reporting secondary device attributes");
    listener_->pty_write(fmt::format("\x1b[>0;{};1c", version));
  } else {
    log.debug("Unsupported device attributes intermediate");
  }
}

// The name must match exactly; others, and a style without a number, get the refusal that starts
// with 0.
void Term::report_setting(std::string_view name) {
  // Programs wait for an answer, and some drop what is typed until it comes.
  const auto style = name == " q" ? parvex::number_of(shown_cursor_style()) : std::nullopt;
  listener_->pty_write(style ? fmt::format("\x1bP1$r{} q\x1b\\", *style) : "\x1bP0$r\x1b\\");
}

void Term::device_status(int kind) {
  log.trace("Reporting device status: {}", kind);
  if (kind == 5) {
    listener_->pty_write("\x1b[0n");
  } else if (kind == 6) {
    const auto& [line, column] = cursor().point;
    listener_->pty_write(fmt::format("\x1b[{};{}R", line + 1, column + 1));
  } else {
    log.debug("unknown device status query: {}", kind);
  }
}

void Term::report_mode(Mode mode) {
  auto bit = switch_of(mode);
  int state = bit ? report_state(has_mode(*bit)) : 0;
  listener_->pty_write(fmt::format("\x1b[{};{}$y", static_cast<int>(mode), state));
}

void Term::report_private_mode(PrivateMode mode) {
  int state = 0;
  // These two modes are answered before `switch_of` is asked, since their state doesn't come from
  // a mode bit.
  if (mode == PrivateMode::BlinkingCursor) {
    state = report_state(shown_cursor_style().blinking);
  } else if (mode == PrivateMode::SyncUpdate) {
    state = report_state(false);  // never seen while an update is open
  } else if (auto bit = switch_of(mode)) {
    state = report_state(has_mode(*bit));
  }
  listener_->pty_write(fmt::format("\x1b[?{};{}$y", static_cast<int>(mode), state));
}

void Term::report_keyboard_mode() {
  if (config_.kitty_keyboard) listener_->pty_write(fmt::format("\x1b[?{}u", top_keyboard_modes()));
}

void Term::text_area_size_chars() {
  listener_->pty_write(fmt::format("\x1b[8;{};{}t", lines(), columns()));
}

void Term::text_area_size_pixels() {
  // The listener knows the size of a cell, so it fills in the numbers. 24 lines of 16 pixels and
  // 80 columns of 8 give "384;640", height first.
  listener_->text_area_size_request([](TextAreaSize size) {
    return fmt::format("\x1b[4;{};{}t", size.lines * size.cell_height,
                       size.columns * size.cell_width);
  });
}

}  // namespace brindle_terminal
