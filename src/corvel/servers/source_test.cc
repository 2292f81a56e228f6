/*
 * Goes through the kinds of source in tables and compares labels, keys and error texts exactly.
 * Since keys are stored in other records, a changed key in the table means that existing records
 * no longer match. The checks tell a bad source from a bad WSL name by the text alone.
 */
#include "corvel/servers/source.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

using headless::FarSsh;
using headless::FarWss;
using headless::FleetPlace;
using headless::LocalMux;
using headless::WslMux;

// A fleet place holds its parent by shared pointer; this wraps one, and can be nested.
SourceKind place(SourceKind parent, std::string route) {
  return FleetPlace{std::make_shared<SourceKind>(std::move(parent)), std::move(route)};
}

TEST(Source, IsNamedForPeopleAndForRecords) {
  struct Case {
    SourceKind source;
    const char* label;
    const char* key;
  };
  // Both Debian rows have one label but two keys, as the label leaves the instance out.
  const Case cases[] = {
      {LocalMux{}, "Локально", "local"},
      {LocalMux{"work"}, "Локально (work)", "local:work"},
      {WslMux{"Debian", ""}, "WSL Debian", "wsl:Debian"},
      {WslMux{"Debian", "work"}, "WSL Debian", "wsl:Debian:work"},
      {FarWss{"id"}, "id", "far_wss:id"},
      {FarSsh{"route"}, "route", "far_ssh:route"},
      {place(FarSsh{"route"}, "p1"), "p1", "fleet:far_ssh:route/p1"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(source_display_label(c.source), c.label);
    EXPECT_EQ(source_key(c.source), c.key);
  }
}

TEST(Source, IsCalledWhatTheUserCallsIt) {
  const std::map<std::string, std::string> names = {{"ssh:r", "Дом"}, {"wss:s", "Работа"}};
  EXPECT_EQ(pool_entry_label(FarSsh{"r"}, "host", names), "Дом");
  EXPECT_EQ(pool_entry_label(FarWss{"s"}, "host", names), "Работа");
  // "r" is named only as an SSH route, so a WSS server with the same id falls back to the stored
  // label.
  EXPECT_EQ(pool_entry_label(FarWss{"r"}, "host", names), "host");
  EXPECT_EQ(pool_entry_label(LocalMux{}, "", names), "Локально");
}

TEST(Source, IsCheckedBeforeItIsUsed) {
  const char* bad = "Invalid Corvel server pool record.";
  const char* bad_wsl =
      "Недопустимое имя WSL: укажите имя дистрибутива, не путь, опции или команду.";
  struct Case {
    SourceKind source;
    const char* error;
  };
  // The rows stand in pairs around the limits where they can: 64 characters pass and 65 don't.
  // "Debian" with the instance "a/b" gets the general error, because its distribution is fine. A
  // place within a place fails although its parent alone would pass.
  const Case cases[] = {
      {LocalMux{}, ""},
      {LocalMux{std::string(64, 'a')}, ""},
      {LocalMux{std::string(65, 'a')}, bad},
      {LocalMux{"a.b"}, bad},
      {LocalMux{"имя"}, bad},
      {FarWss{" \u00A0 "}, bad},
      {FarSsh{""}, bad},
      {FarSsh{"r"}, ""},
      {place(FarWss{"s"}, "p1"), ""},
      {place(FarWss{" "}, "p1"), bad},
      {place(FarWss{"s"}, "local"), bad},
      {place(LocalMux{}, "p1"), bad},
      {place(place(FarWss{"s"}, "p1"), "p2"), bad},
      {FleetPlace{nullptr, "p1"}, bad},
      {WslMux{"Ubuntu 22.04_x-1", "work"}, ""},
      {WslMux{"Дистрибутив é", ""}, ""},
      {WslMux{"Debian", "a/b"}, bad},
      {WslMux{"", ""}, bad_wsl},
      {WslMux{"-d", ""}, bad_wsl},
      {WslMux{"Debian -- sh", ""}, bad_wsl},
      {WslMux{"a/b", ""}, bad_wsl},
      {WslMux{"a..b", ""}, bad_wsl},
      {WslMux{"Debian.", ""}, bad_wsl},
      {WslMux{"a\u0085b", ""}, bad_wsl},
      {WslMux{"a\u3000b", ""}, bad_wsl},
      {WslMux{"a\xFF", ""}, bad_wsl},
  };
  for (const Case& c : cases) {
    base::Result<> checked = validate_source(c.source);
    // An accepted source counts as an empty error text, and a failure prints the source as JSON to
    // show which row it was.
    EXPECT_EQ(checked ? "" : checked.error().text, c.error) << json::to_text(c.source);
  }
}

}  // namespace
}  // namespace corvel
