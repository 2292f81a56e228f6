// What buttons and keys do.
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/decimal.h"
#include "corvel/viewer/viewer.h"
#include "vantor/elements/prompt.h"
#include "vantor/platform/receive.h"

namespace corvel {

using Kind = ViewerCommand::Kind;

// None while opening or after a failure. A picture answers by the state alone, as the reader's
// document has a mode of its own.
std::optional<ViewMode> Viewer::shown_mode() const {
  if (is_watching()) return ViewMode::Media;
  return is_reading() ? std::optional(reader_.document()->mode) : std::nullopt;
}

// Goes by the reader's document and not by Reading, so a picture, or a failure that left a
// document in place, still has modes to offer.
std::vector<ViewMode> Viewer::modes() const {
  if (std::holds_alternative<Opening>(state_) || !reader_.document()) return {};
  auto modes = modes_of(reader_.document()->file->file_class());
  return {modes.begin(), modes.end()};
}

void Viewer::run(ViewerCommand command, Window& window, Context& cx) {
  // Cleared before the command runs, so that a notice set by the command itself stays until the
  // next one.
  notice_.clear();
  // Below a picture, only the toolbar has room for what copying says.
  const bool shows_notice = is_watching() && command.kind == Kind::CopyPath;
  // ExpandToolbar is left out because it flips the old value below; reset to false here, it could
  // only ever expand.
  if (command.kind != Kind::ExpandToolbar) is_toolbar_expanded_ = shows_notice;
  cx.notify();
  switch (command.kind) {
    case Kind::SetMode:
      if (!std::ranges::count(modes(), command.mode)) break;
      if (command.mode == ViewMode::Media) {
        // modes() is empty while opening, so a state other than Reading means a picture or a
        // failure here. Only a reader that shows its document can have it changed to another mode.
        show_media(window, cx);
      } else if (!is_reading()) {
        show_bytes(cx);
      } else {
        change_document(command.mode, cx);
      }
      break;
    case Kind::Back:
    case Kind::Forward: step_history(command.kind == Kind::Back, window, cx); break;
    case Kind::Reload: reload(window, cx); break;
    case Kind::CopyPath: copy_path(cx); break;
    case Kind::ToggleWrap:
      // Turns the default of the mode into a fixed choice: a preview wraps at first, so the first
      // toggle stores false, which then holds for the other modes too.
      if (is_reading()) wraps_ = !wraps(*reader_.mode());
      break;
    case Kind::ToggleFold:
      if (auto fold = fold_in_sight()) toggle_fold(*fold, cx);
      break;
    case Kind::OpenSearch: open_field(Field::Search, window, cx); break;
    case Kind::OpenLine: open_field(Field::Line, window, cx); break;
    case Kind::PreviousMatch:
    case Kind::NextMatch: reader_.step_match(command.kind == Kind::NextMatch); break;
    case Kind::SmallerText: set_font_size(-1); break;
    case Kind::UsualText: set_font_size(0); break;
    case Kind::LargerText: set_font_size(1); break;
    case Kind::ExpandToolbar: is_toolbar_expanded_ = !is_toolbar_expanded_; break;
    case Kind::ToggleCase:
      matches_case_ = !matches_case_;
      query_changed(cx);
      break;
    case Kind::ToggleHexSearch:
      searches_hex_ = !searches_hex_;
      query_changed(cx);
      break;
    case Kind::SubmitField: submit_field(window, cx); break;
    case Kind::CloseField: close_field(window); break;
    case Kind::CopySelection: copy_selection(false, cx); break;
    case Kind::SelectAll:
      if (is_reading()) reader_.selection.select_all(*reader_.document());
      break;
  }
}

// ---- The fields ----

void Viewer::open_field(Field field, Window& window, Context& cx) {
  if (!is_reading()) return;
  // True if another field, or none, was open. Opening the search once more only selects the query
  // and keeps its text.
  const bool is_new = std::exchange(field_, field) != field;
  window.focus(field_focus_);
  if (field == Field::Line) return line_.set_text("");
  if (!is_new) return query_.select_all();

  // What is selected is what one looks for.
  const Document& document = *reader_.document();
  const std::optional<Range>& selected = reader_.selection.items();
  searches_hex_ = document.mode == ViewMode::Hex;
  constexpr size_t longest = 256, longest_hex = 28;  // that of a byte takes three characters
  // A selection that is too long or spans several lines leaves the former query in place.
  if (selected && selected->size() <= (searches_hex_ ? longest_hex : longest)) {
    std::string text = document.copy(*selected, searches_hex_ ? Side::Digits : Side::Text);
    if (text.find_first_of("\r\n") == text.npos) query_.set_text(text);
  }
  query_.select_all();
  // Comes last, when the text and `searches_hex_` belong together.
  query_changed(cx);
}

void Viewer::close_field(Window& window) {
  field_ = Field::None;
  // Only the typed line is cleared; the query is still there when the search is opened again.
  line_.set_text("");
  window.focus(focus_);
}

/// A number from 1 on; none for any other text.
static std::optional<uint64_t> read_number(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  if (text.empty() || !std::ranges::all_of(text, base::is_digit)) return std::nullopt;
  auto number = base::decimal<uint64_t>(text);
  // An empty optional compares as less than 0, so both a failed conversion and "0" end as none.
  return number > 0 ? number : std::nullopt;
}

void Viewer::submit_field(Window& window, Context& cx) {
  if (field_ == Field::Line) return go_to_typed_line(window, cx);
  reader_.step_match(true);
}

// Takes "12" or "12:3"; "12:" and ":3" are refused with a notice. After a notice the field stays
// open with its text, so that it can be corrected.
void Viewer::go_to_typed_line(Window& window, Context& cx) {
  if (!is_reading()) return;
  std::string_view text = line_.text();
  const size_t colon = text.find(':');
  // Without a colon the position is npos, and substr takes the whole text.
  std::optional<uint64_t> line = read_number(text.substr(0, colon));
  std::optional<uint64_t> column;
  if (colon != text.npos) column = read_number(text.substr(colon + 1));
  if (!line || (colon != text.npos && !column)) {
    notice_ = "Нужен номер";
    return;
  }
  const Document& document = *reader_.document();
  // A dump goes by rows: the line is looked up as a row, and a typed column has no effect.
  if (document.mode != ViewMode::Hex) return go_to_line(line, column, window, cx);
  std::optional<size_t> row = document.row_of_line(*line);
  if (!row) {
    notice_ = "Нет строки";
    return;
  }
  reader_.go_to_row(*row);
  close_field(window);
}

// ---- The text ----

void Viewer::set_font_size(int step) {
  // Measured before the size changes, as the ratio of both heights keeps the same row on top: an
  // offset of 300 at height 20 is row 15, which at height 24 lies at 360.
  const float before = ReaderSurface::row_height(font_size_);
  font_size_ = step == 0 ? 14 : std::clamp(font_size_ + static_cast<float>(step), 8.0f, 48.0f);
  vantor::ScrollHandle scroll = surface_.scroll();
  vantor::Point offset = scroll.offset();
  offset.y *= ReaderSurface::row_height(font_size_) / before;
  scroll.set_offset(offset);
}

std::optional<size_t> Viewer::fold_in_sight() const {
  if (!is_reading()) return std::nullopt;
  const Document& document = *reader_.document();
  const Reader::Search& search = reader_.search();
  // The current match wins over the top row, so that the callout follows what was found even if
  // the view has been scrolled elsewhere.
  if (search.current) return document.next_fold(search.matches->ranges[*search.current].start);
  return document.next_fold(document.row(surface_.top_row()).text.start);
}

void Viewer::toggle_fold(size_t fold, Context& cx) {
  // Works on a copy, since `folds_` points to a const set that a HistoryEntry can share. erase
  // returns 0 for a fold that wasn't in the set, and only then is it inserted, so two calls cancel
  // each other out.
  Folds folds = folds_ ? *folds_ : Folds();
  if (!folds.erase(fold)) folds.insert(fold);
  folds_ = std::make_shared<const Folds>(std::move(folds));
  change_document(ViewMode::Preview, cx);
}

void Viewer::copy_path(Context& cx) {
  cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(location_.path));
  notice_ = "Скопировано";
}

// An automatic copy is more reserved than one by command: it says nothing without a selection,
// skips a single byte of a dump, and leaves a selection of more than 4194304 items to the user.
void Viewer::copy_selection(bool is_automatic, Context& cx) {
  constexpr size_t most_by_itself = 4 << 20;
  const std::optional<Range>& selected = reader_.selection.items();
  if (!is_reading() || !selected) {
    if (!is_automatic) notice_ = "Нет выделения";
    return;
  }
  const Document& document = *reader_.document();
  const bool is_dump = document.mode == ViewMode::Hex;
  if (is_automatic && is_dump && selected->size() == 1) return;
  if (is_automatic && selected->size() > most_by_itself) {
    notice_ = "Большое выделение — нажмите Ctrl+C";
    return;
  }
  std::string text = document.copy(*selected, reader_.selection.side());
  // In UTF-8 each byte after the first of a character has 10 as its top bits, so this counts
  // characters: "é" has two bytes and counts once. The count has to be taken before the text is
  // moved to the clipboard.
  auto begins_character = [](char c) { return (c & 0xC0) != 0x80; };
  const size_t count = is_dump ? selected->size()
                               : static_cast<size_t>(std::ranges::count_if(text, begins_character));
  if (!text.empty()) cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(std::move(text)));
  notice_ = fmt::format("Скопировано: {} {}", count, is_dump ? "байт" : "симв.");
}

// ---- The file ----

void Viewer::show_details(Window& window, Context& cx) {
  // Tests and sets the flag in one step, so a second call returns while the first prompt waits.
  // The task at the end lowers it again.
  if (std::exchange(is_prompt_open_, true)) return;
  shelf_.dismiss();
  // Stays for a failure; the states exclude each other, so at most one line below replaces it.
  std::string status = "Preview unavailable";
  if (std::holds_alternative<Opening>(state_)) status = "Чтение…";
  if (is_reading()) status = status_text(*reader_.document());
  if (is_watching()) status = media_.info();
  std::string detail = fmt::format("{} / {}{}\nОткрыто из: {}\n{}", location_.origin,
                                   location_.path, location_.position(), location_.cwd, status);
  auto answer = vantor::open_prompt(window, cx.app(), vantor::PromptLevel::Info, "File details",
                                    std::move(detail), {"OK"});
  // Detached, so the wait isn't tied to a handle in the viewer. It holds the viewer weakly, and
  // the result of the update is dropped because the viewer may be gone when the answer comes.
  cx.spawn([answer = std::move(answer)](vantor::WeakEntity<Viewer> view,
                                        vantor::AsyncContext cx) -> vantor::Future<void> {
      co_await vantor::next(answer);
      (void)view.update(cx, [](Viewer& self, Context&) { self.is_prompt_open_ = false; });
    }).detach();
}

}  // namespace corvel
