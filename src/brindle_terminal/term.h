// The complete state of one terminal: two screens, modes, titles, colours, selection.
//
//   Term term(80, 24, Config{.history = 1000}, listener);
//   parvex::Processor processor;
//   processor.feed(term, bytes);
//   term.grid().row(0).cells();
//
// Has no lock and no thread: whoever uses it holds the lock of the terminal that owns it,
// for reading too.
#pragma once
#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "brindle_terminal/config.h"
#include "brindle_terminal/damage.h"
#include "brindle_terminal/grid.h"
#include "brindle_terminal/listener.h"
#include "brindle_terminal/selection.h"
#include "brindle_terminal/term_mode.h"
#include "parvex/handler.h"

namespace brindle_terminal {

/// Shared, because the title stack holds a title many times. Null for no title.
using Title = std::shared_ptr<const std::string>;

class Term final : public parvex::Handler {
 public:
  /// At least 2 columns and 1 line, at most 4,096 columns and 2 million cells.
  static bool accepts_size(int columns, int lines);

  /// The size must be one that `accepts_size`. The listener must outlive the terminal.
  Term(int columns, int lines, Config config, TermListener& listener);

  // The screens.
  const Grid& grid() const { return grid_; }                    // the one that is shown
  const Grid& inactive_grid() const { return inactive_grid_; }  // the other one
  int columns() const { return grid_.columns(); }
  int lines() const { return grid_.lines(); }
  /// Changes nothing and returns false for a size that isn't accepted.
  bool resize(int columns, int lines);

  // State that programs set.
  TermMode mode() const { return mode_; }
  bool win32_input() const { return win32_input_; }
  /// [top, bottom): the lines that scroll.
  int region_top() const { return region_top_; }
  int region_bottom() const { return region_bottom_; }
  bool is_tab_stop(int column) const { return tab_stops_[column]; }
  /// Which of the cursor's charsets is in force.
  int active_charset() const { return active_charset_; }
  const Title& title() const { return title_; }
  const std::deque<Title>& title_stack() const { return title_stack_; }  // bottom first
  std::span<const parvex::KeyboardModes> keyboard_mode_stack() const { return keyboard_stack_; }
  /// The stack of the other screen.
  std::span<const parvex::KeyboardModes> inactive_keyboard_mode_stack() const {
    return inactive_keyboard_stack_;
  }
  /// Colours that the program changed, by slot.
  const std::array<std::optional<Rgb>, parvex::color_count>& colors() const { return colors_; }
  /// None where the program chose none and the configured one applies.
  std::optional<parvex::CursorStyle> cursor_style() const { return cursor_style_; }
  const Config& config() const { return config_; }

  // The view.
  /// Scrolls back by `delta` lines, forward where negative. Returns the part of `delta`
  /// that the history had no lines for.
  int scroll_display(int delta);
  void set_selection(std::optional<Selection> selection) { selection_ = selection; }
  const std::optional<Selection>& selection() const { return selection_; }
  Point vi_cursor() const { return vi_cursor_; }

  // Changes since the last drawing.
  Damage damage();
  void reset_damage() { damage_.reset(); }
  void damage_fully() { damage_.damage_fully(); }
  /// Rows that the whole screen moved up by, ever.
  uint64_t scrolled_lines() const { return damage_.scrolled_lines; }
  /// Grows whenever lines move.
  uint64_t scroll_generation() const { return damage_.scroll_generation; }
  /// Grows whenever the screen or the history is cleared as a whole.
  uint64_t clear_generation() const { return damage_.clear_generation; }

  /// Sees the rows that the primary screen's history loses; an empty one ends that.
  void set_eviction_observer(EvictionObserver observer);

  // What programs do: see parvex/handler.h.
  void print(parvex::AsciiText text) override;
  void print_wide(std::span<const char32_t> characters) override;
  void repeat(char32_t character, int count) override;

  void bell() override;
  void backspace() override;
  void put_tab() override;
  void linefeed() override;
  void carriage_return() override;
  void substitute() override;
  void set_active_charset(int slot) override;
  void configure_charset(int slot, Charset charset) override;

  void go_to(int line, int column) override;
  void goto_line(int line) override;
  void goto_col(int column) override;
  void move_up(int lines) override;
  void move_down(int lines) override;
  void move_forward(int columns) override;
  void move_backward(int columns) override;
  void move_up_and_cr(int lines) override;
  void move_down_and_cr(int lines) override;
  void move_forward_tabs(int count) override;
  void move_backward_tabs(int count) override;
  void save_cursor_position() override;
  void restore_cursor_position() override;
  void reverse_index() override;
  void set_cursor_style(std::optional<parvex::CursorStyle> style) override;
  void set_cursor_shape(parvex::CursorShape shape) override;

  void clear_line(parvex::ClearLine what) override;
  void clear_screen(parvex::ClearScreen what) override;
  void erase_chars(int count) override;
  void delete_chars(int count) override;
  void insert_blank(int count) override;
  void insert_blank_lines(int count) override;
  void delete_lines(int count) override;
  void scroll_up(int count) override;
  void scroll_down(int count) override;
  void set_scrolling_region(int top, std::optional<int> bottom) override;
  void decaln() override;

  void set_horizontal_tabstop() override;
  void clear_tabs(parvex::ClearTabs what) override;
  void set_title(std::optional<std::string_view> title) override;
  void push_title() override;
  void pop_title() override;
  void terminal_attribute(parvex::Attribute attribute) override;
  void set_hyperlink(std::string_view id, std::string_view uri) override;
  void set_color(int index, Rgb color) override;
  void reset_color(int index) override;

  void set_mode(parvex::Mode mode) override;
  void unset_mode(parvex::Mode mode) override;
  void set_private_mode(parvex::PrivateMode mode) override;
  void unset_private_mode(parvex::PrivateMode mode) override;
  void set_keypad_application_mode() override;
  void unset_keypad_application_mode() override;
  void set_keyboard_mode(parvex::KeyboardModes modes, parvex::KeyboardModeChange change) override;
  void push_keyboard_mode(parvex::KeyboardModes modes) override;
  void pop_keyboard_modes(int count) override;
  void reset_state() override;

  void identify_terminal(char intermediate) override;
  void report_setting(std::string_view name) override;
  void device_status(int kind) override;
  void report_mode(parvex::Mode mode) override;
  void report_private_mode(parvex::PrivateMode mode) override;
  void report_keyboard_mode() override;
  void text_area_size_pixels() override;
  void text_area_size_chars() override;
  void dynamic_color_sequence(std::string_view prefix, int index,
                              std::string_view terminator) override;

  void clipboard_store(char clipboard, std::string_view base64) override;
  void clipboard_load(char clipboard, std::string_view terminator) override;

  void mark_line(parvex::SemanticMark mark) override;

 private:
  Cursor& cursor() { return grid_.cursor; }
  bool has_mode(TermMode mode) const { return any(mode_ & mode); }
  void set_switch(TermMode mode, bool on) { mode_ = on ? mode_ | mode : mode_ & ~mode; }
  void keep_vi_cursor_in_view();

  // term_print.cc
  bool draws_lines() const { return grid_.cursor.charsets[active_charset_] != Charset::Ascii; }
  void print_parts(parvex::AsciiText text);
  template <class Character>
  void print_line_drawing(const Character* text, size_t size);
  void print_characters(std::span<const char32_t> text);
  void leave_last_column();
  void put_zero_width(char32_t character);
  Cell look_in(Row& row);
  Row& prepare(int width);
  void clear_spacer_above(Row& row);
  void advance(int width);
  void wrap_line();

  // term_cursor.cc
  void move_to(int line, int column);
  void move_to_column(int column);
  int next_tab_stop(int column) const;
  void add_tab_stops(int columns);

  // term_scroll.cc
  bool in_region(int line) const { return line >= region_top_ && line < region_bottom_; }
  void scroll_lines_up(int top, int count);
  void scroll_lines_down(int top, int count);

  // term_erase.cc
  void erase(int first, int last);
  void clear_viewport();
  void drop_selection_in(int first_line, int last_line);

  // term_modes.cc
  void change_mode(parvex::Mode mode, bool on);
  void change_private_mode(parvex::PrivateMode mode, bool on);
  void clear_for_column_mode();
  void swap_alt();
  parvex::CursorStyle shown_cursor_style() const;
  parvex::KeyboardModes top_keyboard_modes() const;
  void show_keyboard_modes(parvex::KeyboardModes modes);

  // term_reports.cc
  void show_title(Title title);
  void change_color(int index, std::optional<Rgb> color);

  Grid grid_;
  Grid inactive_grid_;
  TermMode mode_ = TermMode::Initial;
  bool win32_input_ = false;
  int region_top_ = 0;
  int region_bottom_;
  int active_charset_ = 0;
  TermDamage damage_;
  std::optional<Selection> selection_;
  Point vi_cursor_;
  std::vector<bool> tab_stops_;
  std::optional<parvex::CursorStyle> cursor_style_;
  std::vector<parvex::KeyboardModes> keyboard_stack_;
  std::vector<parvex::KeyboardModes> inactive_keyboard_stack_;
  Title title_;
  std::deque<Title> title_stack_;
  std::array<std::optional<Rgb>, parvex::color_count> colors_{};
  Config config_;
  TermListener* listener_;
};

}  // namespace brindle_terminal
