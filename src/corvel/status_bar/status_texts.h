// The texts on the right of the status bar, and what becomes of them where the window is narrow.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/status_bar/status_chip.h"
#include "corvel/status_bar/status_facts.h"

namespace corvel {

struct StatusTexts {
  static StatusTexts from_facts(const StatusFacts& facts);

  std::optional<std::string> glass;
  std::optional<std::string> zoom;
  std::optional<std::string> grid;
  std::optional<std::string> scrollback;
  std::optional<std::string> resume;
  std::optional<std::string> needs_you;
  std::optional<std::string_view> directory;
  /// The bar has room for icons.
  bool long_path = true;
  /// "Авто" in place of "Тема: Авто".
  bool compact = false;

  /// Leaves out or shortens what can be missed most easily. False when nothing is left to do.
  bool shed_one();
};

std::string needs_you_text(const StatusFacts& facts, bool compact);
std::vector<StatusChip> status_chips(const StatusTexts& texts, const StatusFacts& facts);

}  // namespace corvel
