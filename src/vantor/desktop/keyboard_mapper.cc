// Fits key bindings, which name characters of a US keyboard, to the active layout.
#include <map>

#include "base/log.h"
#include "platform/desktop/keyboard.h"
#include "vantor/desktop/keyboard_input.h"

namespace vantor {
namespace {

using namespace platform;

/// The keys whose characters differ between layouts, with what they type on a US keyboard.
struct Key {
  UINT code;
  const char* us;
  const char* us_shifted;
};
constexpr Key keys[] = {
    {VK_OEM_3, "`", "~"},      {VK_OEM_MINUS, "-", "_"}, {VK_OEM_PLUS, "=", "+"},
    {VK_OEM_4, "[", "{"},      {VK_OEM_5, "\\", "|"},    {VK_OEM_6, "]", "}"},
    {VK_OEM_1, ";", ":"},      {VK_OEM_7, "'", "\""},    {VK_OEM_COMMA, ",", "<"},
    {VK_OEM_PERIOD, ".", ">"}, {VK_OEM_2, "/", "?"},     {VK_OEM_102, "", ""},
    {VK_OEM_8, "", ""},        {0xC1, "", ""},           {'0', "0", ")"},
    {'1', "1", "!"},           {'2', "2", "@"},          {'3', "3", "#"},
    {'4', "4", "$"},           {'5', "5", "%"},          {'6', "6", "^"},
    {'7', "7", "&"},           {'8', "8", "*"},          {'9', "9", "("},
};

class WindowsKeyboardMapper final : public KeyboardMapper {
 public:
  WindowsKeyboardMapper() {
    for (const Key& key : keys) {
      std::optional<std::string> plain = key_char_for_virtual_key(key.code);
      if (!plain) continue;
      plain_[key.code] = *plain;
      by_character_.try_emplace(*plain, Place{key.code, false});
    }
    for (const Key& key : keys) {
      if (!plain_.contains(key.code)) continue;
      std::optional<std::string> shifted = char_for_key(key.code, 0, false, true, false);
      if (!shifted) continue;
      shifted_[key.code] = *shifted;
      by_character_.try_emplace(*shifted, Place{key.code, true});
    }
  }

  /// A press of a key with Shift is named by what it types then, so that the
  /// bindings "shift-1" and "!" mean the same.
  BindingKeystroke map(Keystroke keystroke, bool use_key_equivalents) const override {
    std::optional<Place> place = place_of(keystroke.key, use_key_equivalents);
    if (!place) return KeyboardMapper::map(std::move(keystroke), use_key_equivalents);
    bool shift = keystroke.modifiers.shift || place->shift;
    BindingKeystroke binding{std::move(keystroke), {}, {}};
    binding.keystroke.modifiers.shift = shift;
    binding.display_modifiers = binding.keystroke.modifiers;
    binding.display_key = plain_.at(place->code);
    auto shifted = shifted_.find(place->code);
    binding.keystroke.key =
        shift && shifted != shifted_.end() ? shifted->second : binding.display_key;
    return binding;
  }

 private:
  struct Place {
    UINT code;
    bool shift;
  };

  std::optional<Place> place_of(const std::string& character, bool on_us_keyboard) const {
    if (on_us_keyboard) {
      for (const Key& key : keys) {
        if (!plain_.contains(key.code)) continue;
        if (character == key.us) return Place{key.code, false};
        if (character == key.us_shifted) return Place{key.code, true};
      }
      return std::nullopt;
    }
    auto found = by_character_.find(character);
    if (found != by_character_.end()) return found->second;
    bool is_letter = character.size() == 1 && character[0] >= 'a' && character[0] <= 'z';
    if (character.size() == 1 && !is_letter) {
      base::log(base::LogLevel::Debug, "vantor::platform::windows::keyboard",
                "No key types {} in this layout", character);
    }
    return std::nullopt;
  }

  std::map<UINT, std::string> plain_;
  std::map<UINT, std::string> shifted_;
  std::map<std::string, Place> by_character_;
};

}  // namespace

std::shared_ptr<const KeyboardMapper> make_keyboard_mapper() {
  return std::make_shared<WindowsKeyboardMapper>();
}

}  // namespace vantor
