// What is underlined on a screen because it can be opened. Lines are looked through when
// somebody asks, and again only once they have changed:
//
//   links.apply_damage(*export_screen(terminal, content), content.rows.size());
//   for (const LinkRange& range : links.underlined(content)) ...
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "corvel/files/screen_path_checks.h"
#include "corvel/screen/find_items.h"
#include "headless/terminal/export_screen.h"

namespace corvel {

class ScreenLinks {
 public:
  /// The terminal has changed.
  void apply_damage(const headless::ExportResult& changes, size_t row_count);

  /// All that belongs to some item.
  std::span<const LinkRange> underlined(const headless::ScreenContent& content);
  /// The item that a cell belongs to, if it's underlined.
  std::optional<LinkRanges> item_at(const headless::ScreenContent& content, ScreenCellPlace cell);

  /// Each word once that may name a file. They are only looked for once this was asked. The same
  /// list, as long as the screen is the same.
  ScreenPathChecks::Words path_words(const headless::ScreenContent& content);
  /// These words do name files. Returns whether they are others than before.
  bool set_files(const FoundPaths& files);

 private:
  struct Item {
    size_t ranges_end = 0;
    size_t path_end = 0;  // in `paths`; as that of the item before for a link
  };
  /// What a line holds that begins in a row. Rows are counted from there, so that scrolling
  /// changes nothing.
  struct Line {
    int row_count = 0;  // 0: no line begins here, or it wasn't looked through yet
    LinkRanges ranges;
    std::string paths;
    std::vector<Item> items;
  };

  void update(const headless::ScreenContent& content);
  void look_through(const headless::ScreenContent& content, int row, Line& line);
  /// Puts the items of all lines together.
  void collect();

  std::vector<Line> lines_;  // one for each row
  std::vector<uint8_t> is_changed_;
  bool is_current_ = false;
  FindPaths find_paths_ = FindPaths::No;
  FoundPaths files_;
  ScreenPathChecks::Words path_words_;  // null after a change

  LinkRanges underlined_;
  std::vector<size_t> item_ends_;  // in `underlined_`
  // Memory to work with.
  LogicalLine text_;
  std::vector<FoundItem> found_;
};

}  // namespace corvel
