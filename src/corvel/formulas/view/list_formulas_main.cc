// Tells which formulas the client shows while files are printed: a line for each, with the file, a
// tab and the source. What a file has several times is told once.
//
//   list_formulas 80 24 /usr/share/perl/*/*.pm
//
// Whoever changes what is taken for a formula sees here what that does to real files, most of which
// have none. Needs neither a display nor a terminal.
#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "base/decimal.h"
#include "corvel/formulas/testing/formula_desk.h"
#include "corvel/formulas/typesetting.h"
#include "math/typesetter.h"
#include "platform/os/disk.h"

namespace corvel {
namespace {

/// Those in view, as the file has them.
void take_formulas(const FormulaDesk& desk, std::set<std::string>& formulas) {
  for (const FormulaPlacement& placed : desk.blocks()) {
    for (const FlowItem& item : placed.block->items) {
      if (item.formula && placed.shows(item)) formulas.insert(item.text);
    }
  }
}

class Lister {
 public:
  Lister(int columns, int rows) : columns_(columns), rows_(rows) {}

  base::Result<> list(const std::string& file) {
    std::string text = TRY(platform::read_file(file));
    FormulaDesk desk(columns_, rows_);
    // As with the usual font.
    desk.layout.metrics.cell_width = 8;
    desk.draw = [this](const FormulaKey& key) { return typeset(typesetter_, key); };
    std::set<std::string> formulas;
    for (size_t start = 0; start < text.size();) {
      const size_t end = std::min(text.find('\n', start), text.size() - 1) + 1;
      desk.print(std::string_view(text).substr(start, end - start));
      take_formulas(desk, formulas);
      start = end;
    }
    for (std::string formula : formulas) {
      std::ranges::replace(formula, '\n', ' ');
      fmt::print("{}\t{}\n", file, formula);
    }
    return {};
  }

 private:
  const int columns_;
  const int rows_;
  math::Typesetter typesetter_;
};

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  const std::span<char*> all(arguments, static_cast<size_t>(count));
  if (all.size() < 4) {
    fmt::print(stderr, "usage: list_formulas COLUMNS ROWS FILE...\n");
    return 2;
  }
  const int columns = base::decimal<int>(all[1]).value_or(0);
  const int rows = base::decimal<int>(all[2]).value_or(0);
  if (auto terminal = headless::Terminal::create(columns, rows); !terminal) {
    fmt::print(stderr, "{}\n", terminal.error().text);
    return 2;
  }
  corvel::Lister lister(columns, rows);
  bool all_read = true;
  for (const char* file : all.subspan(3)) {
    if (auto listed = lister.list(file); !listed) {
      fmt::print(stderr, "{}: {}\n", file, listed.error().text);
      all_read = false;
    }
  }
  return all_read ? 0 : 1;
}
