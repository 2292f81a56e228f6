/*
 * Turns a clicked link or path into an Opening for the caller to carry out; nothing is opened
 * here. A link needs no more than its own address, while a path is held against the origin at the
 * press and the one now. The empty Opening stands for doing nothing.
 */
#include "corvel/screen/open_item.h"

#include <fmt/format.h>

#include "base/unicode/url.h"
#include "corvel/files/fs_request.h"
#include "corvel/screen/find_items.h"

namespace corvel {

bool is_still_there(const OpenItem& pressed, const ActivePaneKey& shown,
                    const headless::ScreenContent& content) {
  return pressed.pane == shown && find_screen_item(content, pressed.cell) == pressed.item;
}

static Opening open_link(const ScreenLink& link) {
  // A longer one would push the answers off the window. The host is told in full.
  constexpr size_t most_shown = 200;
  if (!link.confirm) return OpenUrl{link.url};
  std::optional<base::Url> url = base::read_url(link.url);
  // The question names the host, so an address without one, such as mailto:a@b, leads to nothing.
  if (!url || url->host.text.empty()) return {};
  std::string shown = link.url;
  if (shown.size() > most_shown) shown.replace(most_shown, shown.npos, "…");
  return AskAboutLink{"Открыть ссылку?", fmt::format("Сайт: {}\n\n{}", url->host.text, shown)};
}

Opening open_item(const OpenItem& pressed, const std::expected<FileOrigin, std::string>& origin) {
  if (auto* link = std::get_if<ScreenLink>(&pressed.item)) return open_link(*link);
  const auto& path = std::get<ScreenPath>(pressed.item);
  const std::optional<FileOrigin>& pressed_origin = pressed.file.origin;
  // The error is told only where there was no origin at the press either. An origin lost since
  // then drops the click in silence.
  if (!origin) return pressed_origin ? Opening() : TellProblem{origin.error()};
  const ConnectedBrain& brain = *origin->brain;
  // A missing origin at the press is unequal too. Access is asked for again because it may have
  // been refused since.
  if (pressed_origin != *origin || pressed.pane.pane.instance_uuid != brain.instance_uuid() ||
      file_access_problem(*brain.connection))
    return {};
  return OpenFile{*origin, pressed.file.path.empty() ? path.path : pressed.file.path, path.line,
                  path.column};
}

}  // namespace corvel
