// What the escape parser asks of a terminal: one function for each control function.
//
// A terminal overrides what it supports; everything else does nothing. Counts are at
// least 1 and positions are counted from 0 unless said otherwise; neither has an upper
// bound, the terminal clamps them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "parvex/color.h"

namespace parvex {

enum class Charset : uint8_t { Ascii, SpecialCharacterAndLineDrawing };

enum class ClearLine : uint8_t { Right, Left, All };
enum class ClearScreen : uint8_t { Below, Above, All, Saved };
enum class ClearTabs : uint8_t { Current, All };

enum class CursorShape : uint8_t { Block, Underline, Beam, HollowBlock, Hidden };

struct CursorStyle {
  CursorShape shape = CursorShape::Block;
  bool blinking = false;

  friend bool operator==(const CursorStyle&, const CursorStyle&) = default;
};

/// As CSI q names it. Shapes that no program can choose have no number.
constexpr std::optional<int> number_of(CursorStyle style) {
  int number = 0;
  switch (style.shape) {
    case CursorShape::Block: number = 2; break;
    case CursorShape::Underline: number = 4; break;
    case CursorShape::Beam: number = 6; break;
    default: return std::nullopt;
  }
  return style.blinking ? number - 1 : number;
}

/// Modes of CSI h and CSI l; the values are the numbers in the sequence. A number
/// without a name is passed on as it came.
enum class Mode : uint16_t { Insert = 4, LineFeedNewLine = 20 };

/// Modes of CSI ? h and CSI ? l.
enum class PrivateMode : uint16_t {
  CursorKeys = 1,
  ColumnMode = 3,
  Origin = 6,
  LineWrap = 7,
  BlinkingCursor = 12,
  ShowCursor = 25,
  ReportMouseClicks = 1000,
  ReportCellMouseMotion = 1002,
  ReportAllMouseMotion = 1003,
  ReportFocusInOut = 1004,
  Utf8Mouse = 1005,
  SgrMouse = 1006,
  AlternateScroll = 1007,
  UrgencyHints = 1042,
  SwapScreenAndSetRestoreCursor = 1049,
  BracketedPaste = 2004,
  SyncUpdate = 2026,
  Win32Input = 9001,
};

/// The five flags of the keyboard protocol, in the low bits.
using KeyboardModes = uint8_t;
enum class KeyboardModeChange : uint8_t { Replace, Add, Remove };

/// One change of how following characters look.
struct Attribute {
  enum Kind : uint8_t {
    Reset,
    Bold,
    Dim,
    Italic,
    Underline,
    DoubleUnderline,
    Undercurl,
    DottedUnderline,
    DashedUnderline,
    BlinkSlow,
    BlinkFast,
    Reverse,
    Hidden,
    Strike,
    CancelBold,
    CancelBoldDim,
    CancelItalic,
    CancelUnderline,
    CancelBlink,
    CancelReverse,
    CancelHidden,
    CancelStrike,
    Foreground,
    Background,
    UnderlineColor,
  };

  Kind kind;
  /// For the last three; `Color::none()` removes the underline's colour.
  Color color = Color::none();

  friend bool operator==(const Attribute&, const Attribute&) = default;
};

/// What a shell says about the line that holds the cursor. The values are bits of the
/// line's marker.
enum class SemanticMark : uint8_t {
  PromptStart = 0x01,
  InputStart = 0x02,
  OutputStart = 0x04,
  CommandEndSucceeded = 0x08,
  CommandEndFailed = 0x10,
  /// A bookmark of the user.
  Mark = 0x20,
  /// The command ended, nobody knows how: leaves no bit.
  CommandEnd = 0,
};

/// Printable ASCII (0x20 to 0x7E). The seven bytes behind its end can be read too: whoever
/// copies the text needn't look at each byte.
struct AsciiText {
  const char* data;
  size_t size;
};

class Handler {
 public:
  virtual ~Handler() = default;

  // Text: ASCII, or any mixture of characters; as many at a time as there are.
  virtual void print(AsciiText) {}
  virtual void print_wide(std::span<const char32_t> /*characters*/) {}
  virtual void repeat(char32_t /*character*/, int /*count*/) {}

  // Single control characters.
  virtual void bell() {}
  virtual void backspace() {}
  virtual void put_tab() {}
  virtual void linefeed() {}
  virtual void carriage_return() {}
  virtual void substitute() {}
  /// Which of the four charsets is in force.
  virtual void set_active_charset(int /*slot*/) {}
  virtual void configure_charset(int /*slot*/, Charset) {}

  // Cursor.
  virtual void go_to(int /*line*/, int /*column*/) {}
  virtual void goto_line(int /*line*/) {}
  virtual void goto_col(int /*column*/) {}
  virtual void move_up(int /*lines*/) {}
  virtual void move_down(int /*lines*/) {}
  virtual void move_forward(int /*columns*/) {}
  virtual void move_backward(int /*columns*/) {}
  virtual void move_up_and_cr(int /*lines*/) {}
  virtual void move_down_and_cr(int /*lines*/) {}
  virtual void move_forward_tabs(int /*count*/) {}
  virtual void move_backward_tabs(int /*count*/) {}
  virtual void save_cursor_position() {}
  virtual void restore_cursor_position() {}
  virtual void reverse_index() {}
  virtual void set_cursor_style(std::optional<CursorStyle>) {}
  virtual void set_cursor_shape(CursorShape) {}

  // Erasing, inserting, deleting, scrolling.
  virtual void clear_line(ClearLine) {}
  virtual void clear_screen(ClearScreen) {}
  virtual void erase_chars(int /*count*/) {}
  virtual void delete_chars(int /*count*/) {}
  virtual void insert_blank(int /*count*/) {}
  virtual void insert_blank_lines(int /*count*/) {}
  virtual void delete_lines(int /*count*/) {}
  virtual void scroll_up(int /*count*/) {}
  virtual void scroll_down(int /*count*/) {}
  /// `top` and `bottom` are counted from 1; without `bottom` the region reaches the last line.
  virtual void set_scrolling_region(int /*top*/, std::optional<int> /*bottom*/) {}
  virtual void decaln() {}

  // Tab stops, titles, looks.
  virtual void set_horizontal_tabstop() {}
  virtual void clear_tabs(ClearTabs) {}
  virtual void set_title(std::optional<std::string_view>) {}
  virtual void push_title() {}
  virtual void pop_title() {}
  virtual void terminal_attribute(Attribute) {}
  /// An empty address ends the link; an empty id is none.
  virtual void set_hyperlink(std::string_view /*id*/, std::string_view /*uri*/) {}
  virtual void set_color(int /*index*/, Rgb) {}
  virtual void reset_color(int /*index*/) {}

  // Modes.
  virtual void set_mode(Mode) {}
  virtual void unset_mode(Mode) {}
  virtual void set_private_mode(PrivateMode) {}
  virtual void unset_private_mode(PrivateMode) {}
  virtual void set_keypad_application_mode() {}
  virtual void unset_keypad_application_mode() {}
  virtual void set_keyboard_mode(KeyboardModes, KeyboardModeChange) {}
  virtual void push_keyboard_mode(KeyboardModes) {}
  virtual void pop_keyboard_modes(int /*count*/) {}
  virtual void reset_state() {}

  // Questions to the terminal.
  /// `intermediate` is '>' for the secondary attributes, 0 for the primary ones.
  virtual void identify_terminal(char /*intermediate*/) {}
  /// `name` is the end of the sequence that changes the setting: " q" is the cursor's style.
  virtual void report_setting(std::string_view /*name*/) {}
  virtual void device_status(int /*kind*/) {}
  virtual void report_mode(Mode) {}
  virtual void report_private_mode(PrivateMode) {}
  virtual void report_keyboard_mode() {}
  virtual void text_area_size_pixels() {}
  virtual void text_area_size_chars() {}
  /// The answer starts with ESC ] and `prefix`, and ends with `terminator`.
  virtual void dynamic_color_sequence(std::string_view /*prefix*/, int /*index*/,
                                      std::string_view /*terminator*/) {}

  // Clipboard: 'c' is the clipboard, 'p' and 's' the selection.
  virtual void clipboard_store(char /*clipboard*/, std::string_view /*base64*/) {}
  virtual void clipboard_load(char /*clipboard*/, std::string_view /*terminator*/) {}

  virtual void mark_line(SemanticMark) {}
};

}  // namespace parvex
