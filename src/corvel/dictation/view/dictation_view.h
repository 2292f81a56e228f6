// The card over the terminal while somebody dictates: how far it is, the keys that apply, and the
// end of what was heard. It keeps clear of the caret.
//
//   if (auto card = dictation_.card()) root.child(dictation_view_.render(*card, place, window));
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "corvel/dictation/dictation.h"
#include "corvel/screen/cell_metrics.h"
#include "platform/os/secret.h"
#include "vantor/window/element.h"
#include "vantor/window/window.h"

namespace corvel {

class DictationView {
 public:
  vantor::AnyElement render(const DictationCard& card, const CellMetrics& metrics,
                            std::optional<int> caret_row, vantor::Window& window);

 private:
  std::string end_of(std::string_view text, float width, vantor::Window& window);

  // Texts are laid out once, however many frames show them.
  platform::Secret text_;
  float width_ = 0;
  platform::Secret end_;
};

}  // namespace corvel
