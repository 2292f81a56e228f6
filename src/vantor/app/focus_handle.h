// What the keyboard can be turned to: a text field, a list, a pane. An element
// keeps its handle across frames; a window remembers which one has the focus.
#pragma once
#include <cstdint>
#include <memory>

#include "vantor/app/entity.h"
#include "vantor/values/ids.h"

namespace vantor {

namespace detail {
struct FocusToken {
  ~FocusToken() { dropped->push(id); }

  FocusId id;
  std::shared_ptr<DroppedIds<FocusId>> dropped;
  int64_t tab_index = 0;
  bool is_tab_stop = false;
};
}  // namespace detail

/// Copies stand for the same place. Once the last one is gone, windows that had
/// the focus there lose it. `App::new_focus_handle` makes one.
///
/// While nothing has the focus, keys reach nobody. So whoever closes, or hides what has it,
/// hands it on: `window.focus(previous)`.
class FocusHandle {
 public:
  explicit FocusHandle(std::shared_ptr<detail::FocusToken> token) : token_(std::move(token)) {}

  FocusId id() const { return token_->id; }
  int64_t tab_index() const { return token_->tab_index; }
  bool is_tab_stop() const { return token_->is_tab_stop; }
  /// Where the Tab key finds it.
  FocusHandle& set_tab_index(int64_t index) {
    token_->tab_index = index;
    return *this;
  }
  FocusHandle& set_tab_stop(bool is_stop) {
    token_->is_tab_stop = is_stop;
    return *this;
  }

  friend bool operator==(const FocusHandle& a, const FocusHandle& b) { return a.id() == b.id(); }

 private:
  friend class WeakFocusHandle;
  std::shared_ptr<detail::FocusToken> token_;
};

class WeakFocusHandle {
 public:
  WeakFocusHandle() = default;
  WeakFocusHandle(const FocusHandle& handle) : token_(handle.token_) {}

  std::optional<FocusHandle> upgrade() const {
    auto token = token_.lock();
    return token ? std::optional(FocusHandle(std::move(token))) : std::nullopt;
  }

 private:
  std::weak_ptr<detail::FocusToken> token_;
};

}  // namespace vantor
