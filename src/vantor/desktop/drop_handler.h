// Files dragged over a window become its input.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "platform/desktop/drag_drop.h"
#include "vantor/values/input_event.h"

namespace vantor {

/// The names in the list. What can't be read is left out.
std::vector<std::string> file_names(platform::HDROP files);

class DropHandler final : public platform::DropTarget {
 public:
  /// `position` turns a place on the screen into one in the window.
  DropHandler(std::function<Point(platform::POINT)> position,
              std::function<void(const FileDragging&)> send)
      : position_(std::move(position)), send_(std::move(send)) {}

  void drag_enter(platform::HDROP files, platform::POINT place, platform::DWORD* effect) override;
  void drag_over(platform::POINT place, platform::DWORD* effect) override;
  void drag_leave() override;
  void drop(platform::POINT place, platform::DWORD* effect) override;

 private:
  /// Whether files are dragged that may be copied; sets what a drop would do.
  bool accept(platform::DWORD* effect) const;

  std::function<Point(platform::POINT)> position_;
  std::function<void(const FileDragging&)> send_;
  bool has_files_ = false;
};

}  // namespace vantor
