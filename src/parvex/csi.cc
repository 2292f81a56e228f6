// CSI sequences: a table of what each one does.
#include <algorithm>
#include <array>
#include <optional>

#include "parvex/control_functions.h"
#include "parvex/log.h"

namespace parvex {
namespace {

/// A control function: false when it doesn't know what to do with the numbers.
using Run = bool (*)(Performer& to, const Params& numbers);

/// For the many functions that need one count, 1 where none is given.
template <auto function>
bool with_count(Performer& to, const Params& numbers) {
  (to.handler.*function)(numbers.first_of(0, 1));
  // A given 0 counts as absent, since the parser stores 0 for a missing parameter: both ESC[A and
  // ESC[0A move by 1.
  return true;
}

// For functions without arguments. Numbers that come along are ignored rather than refused.
template <auto function>
bool plain(Performer& to, const Params&) {
  (to.handler.*function)();
  return true;
}

bool go_to(Performer& to, const Params& numbers) {
  to.handler.go_to(numbers.first_of(0, 1) - 1, numbers.first_of(1, 1) - 1);
  return true;
}

bool goto_line(Performer& to, const Params& numbers) {
  to.handler.goto_line(numbers.first_of(0, 1) - 1);
  return true;
}

bool goto_col(Performer& to, const Params& numbers) {
  to.handler.goto_col(numbers.first_of(0, 1) - 1);
  return true;
}

// The range is checked before the cast, so the handler only gets values from 0 to 3. Refusing
// makes run_csi log the sequence.
bool clear_screen(Performer& to, const Params& numbers) {
  int what = numbers.first_of(0, 0);
  if (what > 3) return false;
  to.handler.clear_screen(static_cast<ClearScreen>(what));
  return true;
}

bool clear_line(Performer& to, const Params& numbers) {
  int what = numbers.first_of(0, 0);
  if (what > 2) return false;
  to.handler.clear_line(static_cast<ClearLine>(what));
  return true;
}

// Unlike the other clearing functions this one has a gap: 1 and 2 are refused, not only what is
// above 3.
bool clear_tabs(Performer& to, const Params& numbers) {
  int what = numbers.first_of(0, 0);
  if (what != 0 && what != 3) return false;
  to.handler.clear_tabs(what == 0 ? ClearTabs::Current : ClearTabs::All);
  return true;
}

bool reset_tabs(Performer&, const Params& numbers) {
  return numbers.first_of(0, 0) == 5;
}

// Both print functions of Performer set last_character, so the repeated character may come from an
// earlier sequence of calls. With none yet, the result is still true, as the case has its own log
// line and run_csi needn't add another.
bool repeat(Performer& to, const Params& numbers) {
  if (to.state.last_character != 0) {
    to.handler.repeat(to.state.last_character, numbers.first_of(0, 1));
  } else {
    log.debug("tried to repeat with no preceding char");
  }
  return true;
}

// A Run isn't told the intermediates, so the table passes the one it matched as a template
// argument, with 0 for none.
template <char intermediate>
bool identify_terminal(Performer& to, const Params& numbers) {
  if (numbers.first_of(0, 0) != 0) return false;
  to.handler.identify_terminal(intermediate);
  return true;
}

// One sequence can set several modes, each with its own call in the order given. Only the first
// number of a group counts; sub-parameters are dropped.
template <auto function>
bool each_mode(Performer& to, const Params& numbers) {
  numbers.for_each(
      [&](Params::Group group) { (to.handler.*function)(static_cast<Mode>(group[0])); });
  return true;
}

bool set_private_modes(Performer& to, const Params& numbers) {
  numbers.for_each([&](Params::Group group) {
    auto mode = static_cast<PrivateMode>(group[0]);
    // Joined with "or", so that a later mode in the same list can't clear it. The parser sees it
    // through terminated() once this dispatch returns, which means the rest of the list is still
    // carried out.
    to.sync_began |= mode == PrivateMode::SyncUpdate;
    to.handler.set_private_mode(mode);
  });
  return true;
}

bool unset_private_modes(Performer& to, const Params& numbers) {
  numbers.for_each([&](Params::Group group) {
    to.handler.unset_private_mode(static_cast<PrivateMode>(group[0]));
  });
  return true;
}

// Nothing reaches the handler. The result only decides whether the sequence is logged as
// unhandled.
bool key_format(Performer&, const Params& numbers) {
  return numbers.first_of(0, 0) <= 2 && numbers.first_of(1, 0) <= 2;
}

/// Key modifier options have no effect; neither has asking for them.
bool key_modifiers(Performer&, const Params& numbers) {
  return numbers.first_of(0, 0) == 4 && numbers.first_of(1, 0) <= 2;
}
bool ask_key_modifiers(Performer&, const Params& numbers) {
  return numbers.size() == 1 && numbers.first_of(0, 0) == 4;
}

bool device_status(Performer& to, const Params& numbers) {
  to.handler.device_status(numbers.first_of(0, 0));
  return true;
}

// Takes the first number only, unlike each_mode: one question, one call.
bool report_mode(Performer& to, const Params& numbers) {
  to.handler.report_mode(static_cast<Mode>(numbers.first_of(0, 0)));
  return true;
}

bool report_private_mode(Performer& to, const Params& numbers) {
  to.handler.report_private_mode(static_cast<PrivateMode>(numbers.first_of(0, 0)));
  return true;
}

// Styles come in pairs, blinking before steady, and the order of CursorShape must match them. 3
// gives shape (3 - 1) / 2 = 1, blinking; 6 gives shape 5 / 2 = 2, steady. 0 or no number passes
// nullopt instead of a style.
bool set_cursor_style(Performer& to, const Params& numbers) {
  int style = numbers.first_of(0, 0);
  if (style > 6) return false;
  if (style == 0) {
    to.handler.set_cursor_style(std::nullopt);
  } else {
    auto shape = static_cast<CursorShape>((style - 1) / 2);
    to.handler.set_cursor_style(CursorStyle{shape, style % 2 == 1});
  }
  return true;
}

// These lines stay counted from 1, unlike those of go_to. A bottom of 0 or none is passed as
// nullopt: 5;0 gives top 5 and no bottom.
bool set_scrolling_region(Performer& to, const Params& numbers) {
  int bottom = numbers.first_of(1, 0);
  to.handler.set_scrolling_region(numbers.first_of(0, 1),
                                  bottom == 0 ? std::nullopt : std::optional(bottom));
  return true;
}

bool window_operation(Performer& to, const Params& numbers) {
  switch (numbers.first_of(0, 0)) {
    case 14: to.handler.text_area_size_pixels(); return true;
    case 18: to.handler.text_area_size_chars(); return true;
    case 22: to.handler.push_title(); return true;
    case 23: to.handler.pop_title(); return true;
    default: return false;
  }
}

// Keeps the five low bits and drops the others without refusing the sequence: 33 becomes 1.
KeyboardModes keyboard_modes(const Params& numbers) {
  return numbers.first_of(0, 0) & 0x1F;
}

// The second number picks the change: 2 adds, 3 removes, and anything else, including none,
// replaces.
bool set_keyboard_mode(Performer& to, const Params& numbers) {
  int change = numbers.first_of(1, 1);
  to.handler.set_keyboard_mode(keyboard_modes(numbers), change == 3 ? KeyboardModeChange::Remove
                                                        : change == 2
                                                            ? KeyboardModeChange::Add
                                                            : KeyboardModeChange::Replace);
  return true;
}

bool push_keyboard_mode(Performer& to, const Params& numbers) {
  to.handler.push_keyboard_mode(keyboard_modes(numbers));
  return true;
}

// A row of the table below. The intermediates must equal the collected bytes as a whole and in
// order, so "?$" is not "$?".
struct ControlFunction {
  std::string_view intermediates;
  char final;
  Run run;
};

// The order of rows has no effect on the lookup, but two rows with the same intermediates and
// final byte would leave only the later one in force. Plain 'm' has no row because csi_dispatch
// takes it before run_csi.
constexpr ControlFunction functions[] = {
    {"", '@', with_count<&Handler::insert_blank>},
    {"", 'A', with_count<&Handler::move_up>},
    {"", 'B', with_count<&Handler::move_down>},
    {"", 'C', with_count<&Handler::move_forward>},
    {"", 'D', with_count<&Handler::move_backward>},
    {"", 'E', with_count<&Handler::move_down_and_cr>},
    {"", 'F', with_count<&Handler::move_up_and_cr>},
    {"", 'G', goto_col},
    {"", 'H', go_to},
    {"", 'I', with_count<&Handler::move_forward_tabs>},
    {"", 'J', clear_screen},
    {"", 'K', clear_line},
    {"", 'L', with_count<&Handler::insert_blank_lines>},
    {"", 'M', with_count<&Handler::delete_lines>},
    {"", 'P', with_count<&Handler::delete_chars>},
    {"", 'S', with_count<&Handler::scroll_up>},
    {"", 'T', with_count<&Handler::scroll_down>},
    {"?", 'W', reset_tabs},
    {"", 'X', with_count<&Handler::erase_chars>},
    {"", 'Z', with_count<&Handler::move_backward_tabs>},
    {"", '`', goto_col},
    {"", 'a', with_count<&Handler::move_forward>},
    {"", 'b', repeat},
    {"", 'c', identify_terminal<0>},
    {">", 'c', identify_terminal<'>'>},
    {"?", 'c', identify_terminal<'?'>},
    {"=", 'c', identify_terminal<'='>},
    {"", 'd', goto_line},
    {"", 'e', with_count<&Handler::move_down>},
    {"", 'f', go_to},
    {"", 'g', clear_tabs},
    {"", 'h', each_mode<&Handler::set_mode>},
    {"?", 'h', set_private_modes},
    {" ", 'k', key_format},
    {"", 'l', each_mode<&Handler::unset_mode>},
    {"?", 'l', unset_private_modes},
    {">", 'm', key_modifiers},
    {"?", 'm', ask_key_modifiers},
    {"", 'n', device_status},
    {"$", 'p', report_mode},
    {"?$", 'p', report_private_mode},
    {" ", 'q', set_cursor_style},
    {"", 'r', set_scrolling_region},
    {"", 's', plain<&Handler::save_cursor_position>},
    {"", 't', window_operation},
    {"", 'u', plain<&Handler::restore_cursor_position>},
    {"?", 'u', plain<&Handler::report_keyboard_mode>},
    {"=", 'u', set_keyboard_mode},
    {">", 'u', push_keyboard_mode},
    {"<", 'u', with_count<&Handler::pop_keyboard_modes>},
};

/// Every mixture of intermediates that means something.
constexpr std::array<std::string_view, 8> known_intermediates = {"",  "?", ">", "<",
                                                                 "=", " ", "$", "?$"};

// Gives the size of the list, 8, for a mixture that isn't in it, which is the index of the extra
// last slot in function_at.
constexpr size_t slot_of(std::string_view intermediates) {
  size_t slot = 0;
  while (slot < known_intermediates.size() && known_intermediates[slot] != intermediates) ++slot;
  return slot;
}

/// The functions by intermediates and final byte. The last slot is for all other intermediates.
constexpr auto function_at = [] {
  // The braces make every entry null, and run_csi takes null for an unknown function.
  std::array<std::array<Run, 128>, known_intermediates.size() + 1> table{};
  for (const ControlFunction& function : functions)
    table[slot_of(function.intermediates)][static_cast<size_t>(function.final)] = function.run;
  return table;
}();
// A row with unlisted intermediates would land in the last slot and then run for every unknown
// mixture. This stops the build instead.
static_assert(std::ranges::all_of(function_at.back(), [](Run run) { return run == nullptr; }),
              "a function has intermediates that aren't among the known ones");

}  // namespace

// Looks the function up by intermediates and final byte and runs it. The shortcut for no
// intermediates relies on "" being the first of known_intermediates.
void Performer::run_csi(const Sequence& sequence, char final) {
  std::string_view intermediates = sequence.intermediates();
  size_t slot = intermediates.empty() ? 0 : slot_of(intermediates);
  // A slot has 128 entries, so the final byte must be 7-bit; read_csi dispatches only 0x40 to
  // 0x7E.
  Run run = function_at[slot][static_cast<size_t>(final)];
  // An ignored sequence has lost some of its parameters or intermediates, so its function must not
  // run, even though one was found.
  if (run && !sequence.ignoring && run(*this, sequence.params)) return;
  // Asked first so that the parameters aren't turned into text for a log that nobody keeps.
  if (!base::log_enabled(base::LogLevel::Debug)) return;
  log.debug("[Unhandled CSI] action={:?}, params={}, intermediates={:?}", final,
            sequence.params.to_string(), intermediates);
}

}  // namespace parvex
