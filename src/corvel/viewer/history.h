// What a viewer has shown before, to go back to and forth.
#pragma once
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "corvel/reader/file_text.h"
#include "corvel/reader/markdown_preview.h"
#include "corvel/viewer/location.h"
#include "vantor/values/geometry.h"

namespace corvel {

/// A place as it was left.
struct HistoryEntry {
  ViewerLocation location;
  vantor::Point scroll;
  /// None where nothing was shown yet.
  std::optional<ViewMode> mode;
  std::shared_ptr<const Folds> folds;
};

class History {
 public:
  bool can_go(bool back) const { return !(back ? back_ : forward_).empty(); }
  /// The user follows a link away from here.
  void leave(HistoryEntry here) {
    back_.push_back(std::move(here));
    forward_.clear();
  }
  /// None where there is nothing in this direction.
  std::optional<HistoryEntry> go(bool back, HistoryEntry here) {
    auto& from = back ? back_ : forward_;
    if (from.empty()) return std::nullopt;
    HistoryEntry there = std::move(from.back());
    from.pop_back();
    (back ? forward_ : back_).push_back(std::move(here));
    return there;
  }

 private:
  std::vector<HistoryEntry> back_;
  std::vector<HistoryEntry> forward_;
};

}  // namespace corvel
