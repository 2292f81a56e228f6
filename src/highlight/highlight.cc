/*
 * Looks up the module's function on the first call and keeps the pointer, or null, for all later
 * ones.
 */
#include "highlight/highlight.h"

#include "base/log.h"
#include "platform/os/module.h"

namespace highlight {

static ChooseGrammar* load_grammars() {
  auto function = platform::load_function("corvel_grammars.so", choose_grammar_name);
  if (function) return reinterpret_cast<ChooseGrammar*>(*function);
  base::log(base::LogLevel::Warn, "highlight", "code has no colours: {}", function.error().text);
  return nullptr;
}

LineHighlighter choose_grammar(std::string_view name, std::string_view text) {
  static ChooseGrammar* const choose = load_grammars();
  LineHighlighter chosen;
  // Without the module `chosen` stays empty, which callers can test like a null pointer.
  if (choose) choose(name, text, chosen);
  return chosen;
}

}  // namespace highlight
