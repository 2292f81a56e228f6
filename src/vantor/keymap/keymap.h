// The key bindings of the application, and which of them a series of keystrokes
// means.
//
//   keymap.add({KeyBinding::create("cmd-=", ZoomIn{}).value()});
#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "vantor/keymap/key_context.h"
#include "vantor/platform/keyboard.h"
#include "vantor/values/action.h"

namespace vantor {

struct KeyBinding {
  /// Pressed one after the other.
  std::vector<BindingKeystroke> keystrokes;
  UiAction action;
  /// Where it holds; everywhere without one.
  std::optional<ContextPredicate> context = {};
  /// The text that the command was made from.
  std::optional<SharedText> action_input = {};
  /// The settings file that it comes from, as a number of the application's own.
  std::optional<uint32_t> meta = {};

  /// `keystrokes` are separated by white space.
  static std::expected<KeyBinding, InvalidKeystrokeError> create(
      std::string_view keystrokes, UiAction action, std::optional<ContextPredicate> context = {},
      const KeyboardMapper& mapper = {}, bool use_key_equivalents = false);
};

/// What a series of keystrokes means so far.
struct KeyMatch {
  /// The most fitting one first.
  std::vector<KeyBinding> bindings;
  /// More keystrokes could make a longer binding.
  bool pending = false;
};

class Keymap {
 public:
  /// A later binding wins over an earlier one.
  void add(std::vector<KeyBinding> bindings);
  /// Another number after each change of the bindings.
  uint64_t version() const { return version_; }

  /// `contexts` go from the root of the window to the place of the key press.
  KeyMatch bindings_for_input(std::span<const Keystroke> input,
                              std::span<const KeyContext> contexts) const;

 private:
  std::vector<KeyBinding> bindings_;
  uint64_t version_ = 0;
};

}  // namespace vantor
