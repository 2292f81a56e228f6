/*
 * Builds the table of settings pages once, on first use, and hands out references to it. Each row
 * names the control that gets the focus first and a span of the page's controls, whose storage
 * lives as long as the program. The table is indexed by the value of `Page`, so these values must
 * run from 0 without gaps.
 */
#include "corvel/palette/settings_pages.h"

#include <cstddef>
#include <cstdint>
#include <optional>

#include "corvel/palette/appearance_options.h"

namespace corvel {

namespace {

constexpr Control of_sessions[] = {
    Button::Filter, Button::NewSpace,  Button::ExpandAll, Button::CollapseAll, Button::NewTab,
    Button::More,   Button::ResumeAll, Button::Favorite,  Button::Servers,     Button::Window};

std::span<const Control> of_appearance() {
  // The page keeps a span into this vector, so it has to be static and must not grow after it is
  // made.
  static const std::vector<Control> controls = [] {
    std::vector<Control> controls;
    for (const AppearanceOption& option : appearance_options) controls.push_back(option.choice);
    return controls;
  }();
  return controls;
}

constexpr Control of_dictation[] = {
    Speech::Off,     Speech::On,      Speech::Standard,  Speech::Shifted,
    Speech::Russian, Speech::Auto,    Speech::English,   Speech::System,
    Speech::Next,    Speech::Refresh, Speech::Tessaly,   Speech::Own,
    Speech::Key,     Speech::Store,   Speech::Temporary, Speech::Forget};

/// None behind the last page.
std::optional<SettingsPage> make_row(Page page) {
  // There is no default case, so that the compiler can warn of a page without a row. Values behind
  // the last page fall through to nullopt, which ends the loop in settings_pages().
  switch (page) {
    case Page::Sessions:
      return SettingsPage{page, "settings-sessions", "Сессии", Button::Filter, of_sessions};
    case Page::Appearance:
      return SettingsPage{page, "session-appearance", "Оформление", AppearanceChoice(Tone::System),
                          of_appearance()};
    case Page::Dictation:  // whoever believes to be among the sessions must not switch it on
      return SettingsPage{page, "settings-dictation", "Диктовка", Speech::Off, of_dictation};
    case Page::Headless:  // what stands there has the keys by itself
      return SettingsPage{page, "settings-headless", "Headless", page, {}};
  }
  return std::nullopt;
}

}  // namespace

const std::vector<SettingsPage>& settings_pages() {
  static const std::vector<SettingsPage> pages = [] {
    std::vector<SettingsPage> pages;
    for (uint8_t next = 0; auto row = make_row(Page{next}); ++next) pages.push_back(*row);
    return pages;
  }();
  return pages;
}

const SettingsPage& settings_page(Page page) {
  // The index isn't checked: `page` must be one that make_row knows.
  return settings_pages()[static_cast<size_t>(page)];
}

}  // namespace corvel
