// The pages of the settings, with their tabs. Whoever adds one to `Page` is asked by the compiler
// for its row here and for what stands on it (`page_of` in view/palette_view.cc), and is done.
#pragma once
#include <span>
#include <vector>

#include "corvel/palette/control.h"
#include "vantor/values/shared_text.h"

namespace corvel {

struct SettingsPage {
  Page page = Page::Sessions;
  // The tab that opens it.
  vantor::SharedText id;
  vantor::SharedText label;
  /// Has the focus when the page opens.
  Control start;
  /// What stands on it, in the order in which the Tab key goes.
  std::span<const Control> controls;
};

/// All pages, in the order of their tabs.
const std::vector<SettingsPage>& settings_pages();
const SettingsPage& settings_page(Page page);

}  // namespace corvel
