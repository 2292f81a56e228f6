// A page on which servers are added and managed: lines, fields, and actions with the requests that
// they start. Whoever makes one pushes everything in the order in which it is shown:
//
//   ManagePage page("Параметры подключения");
//   page.lines.push_back("deck@example.org:22");
//   page.push_refresh_action(route_id);
//
// It isn't changed while it is shown: another page takes its place.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"
#include "corvel/server_pages/admin_request.h"
#include "headless/records/admin_step.h"

namespace corvel {

enum class LineStyle : uint8_t { Plain, FixedWidth, Notice };
struct PageLine {
  PageLine(std::string text, std::optional<LineStyle> style = {})
      : text(std::move(text)), style(style) {}
  PageLine(const char* text) : PageLine(std::string(text)) {}

  std::string text;
  /// Without a style the text decides: fingerprints are of fixed width.
  std::optional<LineStyle> style;
};

enum class ActionLook : uint8_t {
  Row,
  Primary,
  Secondary,
  Destructive,
  Switch,
  Option,  // those that follow each other stand side by side
};
struct PageAction {
  std::string label;
  AdminRequest request;
  ActionLook look = ActionLook::Row;
  /// The switch is on, or the option is chosen.
  bool is_on = false;
};

enum class PageTone : uint8_t { Neutral, Accent, Good, Warning, Error };
struct PageBadge {
  std::string text;
  PageTone tone = PageTone::Neutral;
};

/// A tab above the page.
struct RowAction {
  std::string label;
  std::string badge;
  AdminRequest request;
  /// The button leads to the page that is open.
  bool disabled = false;
};

struct PageField {
  std::string label;
  std::string value;
  std::string placeholder;
  std::string hint;
  /// For a secret: it begins empty, and is shown as dots.
  bool keep_empty = false;
  bool is_fixed_width = false;
};

/// Lines that can be folded away.
struct PageDetails {
  std::string label;
  std::vector<std::string> lines;
  /// Opens and closes them.
  AdminRequest request;
  bool is_open = false;
};

/// What most pages don't have.
struct PageExtras {
  std::vector<PageBadge> badges;
  std::vector<RowAction> row_actions;
  std::vector<PageField> fields;
  std::optional<std::string> caption;
  std::optional<PageBadge> status;
  std::optional<PageDetails> featured;
  /// A secret that is shown as a QR code, too.
  std::optional<std::string> invitation;
  /// The first field searches the page while somebody types.
  bool searchable = false;
};

struct ManagePage {
  explicit ManagePage(std::string title, std::vector<PageLine> lines = {})
      : title(std::move(title)), lines(std::move(lines)) {}

  std::string title;
  std::vector<PageLine> lines;
  std::vector<PageAction> actions;
  /// The label of the page's only field. What is typed there goes along with the requests of its
  /// actions.
  std::optional<std::string> prompt;
  PageExtras extras;

  // These two fail where a path of the step is no text.

  base::Result<> push_step_action(std::string label, const headless::admin::Step& step);
  /// Work on the server of a profile.
  base::Result<> push_task_action(std::string label, headless::profile::Entry profile,
                                  headless::admin::Job job);
  /// "Обновить состояние", of the server or of its service.
  void push_refresh_action(std::string profile, bool is_service = false);
};

/// "Недопустимый ответ службы Headless"
std::unexpected<base::Error> invalid_headless_reply();

}  // namespace corvel
