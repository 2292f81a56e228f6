/*
 * Finds the bindings for a run of keystrokes in a stack of contexts, and tells whether a longer
 * one may still follow. `KeyBinding::create` parses the text of a binding, `Keymap::add` appends
 * it, and `bindings_for_input` goes through the whole list. Bindings that hold further inside come
 * before those further out, and later ones before earlier ones at the same depth, so the order of
 * `add` calls matters.
 */
#include "vantor/keymap/keymap.h"

#include <algorithm>

#include "base/trim.h"
#include "base/utf8.h"
#include "vantor/keymap/action_registry.h"

namespace vantor {
namespace {

std::vector<std::string_view> words(std::string_view text) {
  std::vector<std::string_view> found;
  size_t start = 0;
  // The extra round at the end of the text lets a length of 0 close the last word; stepping by at
  // least 1 keeps the loop moving.
  for (size_t at = 0; at <= text.size();) {
    base::DecodedChar c = base::decode_char(text.substr(at));
    if (c.length == 0 || base::is_white_space(c.code)) {
      if (at > start) found.push_back(text.substr(start, at - start));
      start = at + c.length;
    }
    at += std::max<size_t>(c.length, 1);
  }
  return found;
}

/// The press types the character that the binding names, whatever modifiers that
/// took, or it is the same key with the same modifiers.
bool matches(const Keystroke& input, const Keystroke& bound) {
  // A binding for `?` takes shift with `/` where that types `?`, though key and modifiers differ.
  if (input.key_char && *input.key_char != input.key && !bound.modifiers.any() &&
      bound.key == *input.key_char) {
    return true;
  }
  return input.modifiers == bound.modifiers && input.key == bound.key;
}

bool starts_with(const KeyBinding& binding, std::span<const Keystroke> input) {
  if (binding.keystrokes.size() < input.size()) return false;
  for (size_t i = 0; i < input.size(); ++i) {
    if (!matches(input[i], binding.keystrokes[i].keystroke)) return false;
  }
  return true;
}

/// How far inside the window the binding holds; none where it doesn't.
std::optional<size_t> depth_of(const KeyBinding& binding, std::span<const KeyContext> contexts) {
  // Without a condition it counts as deep as the innermost context, so it ties with bindings for
  // that one and wins if added later.
  if (!binding.context) return contexts.size();
  for (size_t length = contexts.size(); length > 0; --length) {
    if (binding.context->holds(contexts.first(length))) return length;
  }
  return std::nullopt;
}

}  // namespace

std::expected<KeyBinding, InvalidKeystrokeError> KeyBinding::create(
    std::string_view keystrokes, UiAction action, std::optional<ContextPredicate> context,
    const KeyboardMapper& mapper, bool use_key_equivalents) {
  KeyBinding binding{.keystrokes = {}, .action = std::move(action), .context = std::move(context)};
  for (std::string_view word : words(keystrokes)) {
    auto keystroke = Keystroke::parse(word);
    if (!keystroke) return std::unexpected(std::move(keystroke).error());
    binding.keystrokes.push_back(mapper.map(*std::move(keystroke), use_key_equivalents));
  }
  return binding;
}

void Keymap::add(std::vector<KeyBinding> bindings) {
  std::ranges::move(bindings, std::back_inserter(bindings_));
  ++version_;
}

KeyMatch Keymap::bindings_for_input(std::span<const Keystroke> input,
                                    std::span<const KeyContext> contexts) const {
  struct Exact {
    size_t depth;
    size_t index;
  };
  std::vector<Exact> exact;
  std::vector<size_t> longer;  // bindings that go on, by rising index
  for (size_t index = 0; index < bindings_.size(); ++index) {
    const KeyBinding& binding = bindings_[index];
    if (!starts_with(binding, input)) continue;
    std::optional<size_t> depth = depth_of(binding, contexts);
    if (!depth) continue;
    if (binding.keystrokes.size() == input.size()) {
      exact.push_back({*depth, index});
    } else {
      longer.push_back(index);
    }
  }
  std::ranges::sort(exact, [](const Exact& a, const Exact& b) {
    return a.depth != b.depth ? a.depth > b.depth : a.index > b.index;
  });

  KeyMatch match;
  std::optional<size_t> first_taken;
  for (const Exact& candidate : exact) {
    const KeyBinding& binding = bindings_[candidate.index];
    // `NoAction` ends the list here: added after an ordinary binding of equal depth, it hides that
    // one and whatever sorts behind it, while deeper ones are already taken. With a `meta` other
    // than 0 it is passed over.
    if (is_no_action(binding.action)) {
      if (binding.meta.value_or(0) != 0) continue;
      break;
    }
    if (!first_taken) first_taken = candidate.index;
    match.bindings.push_back(binding);
  }

  // A `NoAction` for the same keystrokes takes an earlier binding back.
  std::vector<const std::vector<BindingKeystroke>*> pending;
  for (size_t index : longer) {
    // With binding 5 taken first, a longer one at 3 gives way, while one at 8 can still set
    // `pending`.
    if (first_taken && index < *first_taken) continue;
    const KeyBinding& binding = bindings_[index];
    std::erase_if(pending, [&](auto* known) { return *known == binding.keystrokes; });
    if (!is_no_action(binding.action)) pending.push_back(&binding.keystrokes);
  }
  match.pending = !pending.empty();
  return match;
}

}  // namespace vantor
