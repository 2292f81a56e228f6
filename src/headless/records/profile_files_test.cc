// The records of the configuration folder's files.
#include <gtest/gtest.h>

#include "headless/records/appearance.h"
#include "headless/records/last_active.h"
#include "headless/records/pool.h"
#include "headless/records/servers.h"
#include "headless/records/session_settings.h"
#include "headless/records/testing/reread.h"

namespace headless {
namespace {

TEST(SessionSettings, AreWrittenForPeopleAndInOrder) {
  SessionSettings settings;
  // Compares the whole text, so the indent of two spaces, the order of the fields and the `[]` of
  // an empty list are all fixed.
  EXPECT_EQ(settings.serialize(), "{\n  \"startup\": \"last_panel\",\n  \"favorites\": []\n}");
  // The favorites are given out of order and must be written sorted by PaneKey. Its parts compare
  // as text: "10" comes before "9", and "a" before "ж", whose first byte in UTF-8 is larger.
  settings = {StartupChoice::LocalList, {{"ж", "u", "9"}, {"a\"", "u", "9"}, {"a\"", "u", "10"}}};
  EXPECT_EQ(settings.serialize(), R"({
  "startup": "local_list",
  "favorites": [
    {
      "target": "a\"",
      "instance_uuid": "u",
      "pane_id": "10"
    },
    {
      "target": "a\"",
      "instance_uuid": "u",
      "pane_id": "9"
    },
    {
      "target": "ж",
      "instance_uuid": "u",
      "pane_id": "9"
    }
  ]
})");
  EXPECT_EQ(json::from_text<SessionSettings>(settings.serialize()), settings);
  // Each case is an input and what must come of it, either the text written again or the error.
  // The first gives a favorite as an array, and the fields in the wrong order; both are put right
  // in writing.
  expect_reread<SessionSettings>({
      {R"({"favorites":[["t","u","p"]],"startup":"last_panel"})",
       R"({"startup":"last_panel","favorites":[{"target":"t","instance_uuid":"u","pane_id":"p"}]})"},
      {R"({"startup":"last_panel"})", "missing field `favorites`"},
      {R"({"startup":"panel","favorites":[]})",
       "unknown variant `panel`, expected `last_panel` or `local_list`"},
      {R"({"startup":"last_panel","favorites":[],"theme":1})",
       "unknown field `theme`, expected `startup` or `favorites`"},
  });
}

TEST(SourceKind, IsTaggedByItsKind) {
  // nullptr stands for a text that comes back unchanged. An empty instance is left out in writing,
  // and "kind" moves to the front wherever it stood.
  expect_reread<SourceKind>({
      {R"({"kind":"local_mux","instance":""})", R"({"kind":"local_mux"})"},
      {R"({"route_id":"r","kind":"far_ssh"})", R"({"kind":"far_ssh","route_id":"r"})"},
      {R"({"kind":"wsl_mux","distro":"d","instance":"i"})", nullptr},
      {R"({"kind":"fleet_place","parent":{"kind":"far_wss","server_id":"s"},"route_id":"p"})",
       nullptr},
      {R"({"kind":"far_wss","server_id":"a","label":"x"})",
       "unknown field `label`, expected `server_id`"},
      {R"({"kind":"wsl_mux","instance":"x"})", "missing field `distro`"},
      {R"({"kind":"wsl"})",
       "unknown variant `wsl`, expected one of `far_wss`, `far_ssh`, `fleet_place`, `local_mux`, "
       "`wsl_mux`"},
      {R"("far_wss")",
       "invalid type: string \"far_wss\", expected internally tagged enum SourceKind"},
  });
  // Every call makes a parent of its own. Two equal places therefore share no pointer, and the
  // comparison must look at what the pointers lead to.
  auto place = [](const char* server) {
    return SourceKind(FleetPlace{std::make_shared<SourceKind>(FarWss{server}), "p"});
  };
  EXPECT_EQ(place("s"), place("s"));
  EXPECT_NE(place("s"), place("other"));
  // An empty instance is a value of its own and doesn't match a named one.
  EXPECT_NE(SourceKind(WslMux{"d", ""}), SourceKind(WslMux{"d", "i"}));
}

TEST(Pool, AnEntryWithoutANameIsReadBack) {
  // The first entry has no label and must be written without that field, the second keeps its own.
  PoolConfig pool{.entries = {{LocalMux{}, ""}, {FarSsh{"r"}, "lab"}}};
  std::string text = json::to_text(pool);
  EXPECT_EQ(text, R"({"version":1,"entries":[{"source":{"kind":"local_mux"}},)"
                  R"({"source":{"kind":"far_ssh","route_id":"r"},"label":"lab"}]})");
  EXPECT_EQ(json::from_text<PoolConfig>(text), pool);
  // An entry may also be an array, read in the order of the fields: the source, then the label.
  expect_reread<PoolEntry>({
      {R"([{"kind":"local_mux"},"l"])", R"({"source":{"kind":"local_mux"},"label":"l"})"},
      {R"({"source":{"kind":"local_mux"},"more":1})",
       "unknown field `more`, expected `source` or `label`"},
  });
}

TEST(LastActive, IsOneTerminalOrTheServers) {
  // Builds 32 numbers, a 0 and then 31 times 255, which is the exact length that a binding must
  // have and both ends of a byte's range.
  std::string binding = "[0";
  for (int i = 1; i < 32; ++i) binding += ",255";
  binding += "]";
  // Ends with two braces, as `source` below opens two objects. The cases put the binding and the
  // revision between them or leave them out.
  std::string rest = R"("pinned":true,"instance":"i","uuid":"u","boot":"b","pane":"p"}})";
  std::string source = R"({"Exact":{"source":{"kind":"local_mux"},)";
  // "Servers" has no content, so it may come as a bare string or with null, and is written as the
  // string. "Exact" needs its content. A missing binding or revision is written as null, but a
  // binding of another length is an error.
  expect_reread<LastActive>({
      {R"("Servers")", nullptr},
      {R"({"Servers":null})", R"("Servers")"},
      {R"("Exact")", "invalid type: unit variant, expected struct variant"},
      {source + R"("binding":)" + binding + R"(,"revision":3,)" + rest, nullptr},
      {source + rest, source + R"("binding":null,"revision":null,)" + rest},
      {source + R"("binding":[1],)" + rest, "invalid length 1, expected an array of length 32"},
  });
}

TEST(Servers, AKeyFileHoldsWhatItsStateNeeds) {
  std::string server = R"("server":{"id":"i","dial":"h:1","fingerprint":"f"})";
  // The state decides which other fields are allowed: "issued" takes a token and refuses `check`,
  // while "pending" takes a `check` of 32 numbers. The state is written first, wherever it stood.
  expect_reread<KeyRecord>({
      {"{\"token\":\"t\"," + server + ",\"state\":\"issued\"}",
       "{\"state\":\"issued\"," + server + ",\"token\":\"t\"}"},
      {"{\"state\":\"local_dpapi\"," + server + ",\"protected\":\"p\"}", nullptr},
      {"{\"state\":\"issued\"," + server + ",\"token\":\"t\",\"check\":[]}",
       "unknown field `check`, expected `server` or `token`"},
      {"{\"state\":\"pending\"," + server + ",\"check\":[1,2]}",
       "invalid length 2, expected an array of length 32"},
  });
  // Names of fields must match in case as well: "Dial" isn't "dial".
  expect_reread<ServerList>({
      {"{\"version\":1,\"servers\":[]}", nullptr},
      {R"({"version":1,"servers":[{"id":"i","Dial":"d","fingerprint":"f"}]})",
       "unknown field `Dial`, expected one of `id`, `dial`, `fingerprint`"},
  });
}

TEST(Appearance, KeepsTheFontSizeAsItWasChosen) {
  // 14.1 has no exact binary form. Held as a float and written as a double it would become
  // 14.10000038, so the text must come back unchanged. An unset size is left out in writing, and
  // unlike the records above this one ignores unknown fields.
  expect_reread<Appearance>({
      {R"({"version":1,"mode":"black","font_size":14.1})", nullptr},
      {R"({"version":1,"mode":"white","font_size":null,"more":1})",
       R"({"version":1,"mode":"white"})"},
      {R"({"version":1,"mode":"Black"})",
       "unknown variant `Black`, expected one of `system`, `black`, `white`"},
  });
  // A missing `ligatures` reads as false and is then written out.
  expect_reread<TerminalFont>({
      {R"({"face":"fira_code"})", R"({"face":"fira_code","ligatures":false})"},
  });
}

}  // namespace
}  // namespace headless
