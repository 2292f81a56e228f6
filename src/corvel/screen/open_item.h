// What a click on a link or a path leads to. The screen may have changed since the button went
// down, and again while a question was open, so everything is looked at once more before.
#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <variant>

#include "corvel/backend/active_pane_key.h"
#include "corvel/files/file_origin.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/screen_item.h"
#include "headless/terminal/screen_content.h"

namespace corvel {

struct PressedFile {
  /// Empty: the path as it stands on the screen.
  std::string path;
  /// None where no file could be opened at that time.
  std::optional<FileOrigin> origin;
};

/// An item that was clicked.
struct OpenItem {
  ScreenItem item;
  ScreenCellPlace cell;
  ActivePaneKey pane;
  PressedFile file;
};

/// Does the same pane still show the same item there?
bool is_still_there(const OpenItem& pressed, const ActivePaneKey& shown,
                    const headless::ScreenContent& content);

// What is to be done.

struct OpenUrl {
  std::string url;
};
/// The text of the link doesn't say where it leads. Keep the item until the answer is there, and
/// then open it only where it `is_still_there`.
struct AskAboutLink {
  std::string message;
  std::string detail;
};
/// The viewer opens a file.
struct OpenFile {
  FileOrigin origin;
  /// As it stood on the screen, or absolute.
  std::string path;
  std::optional<uint64_t> line;
  std::optional<uint64_t> column;
  /// What the window calls its server.
  std::optional<std::string> server = {};
};
struct TellProblem {
  std::string text;
};
using Opening = std::variant<std::monostate, OpenUrl, AskAboutLink, OpenFile, TellProblem>;

/// `origin` is that of the pane now. Only asked about for a path.
Opening open_item(const OpenItem& pressed, const std::expected<FileOrigin, std::string>& origin);

}  // namespace corvel
