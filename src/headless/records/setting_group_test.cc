/*
 * Runs pairs of id and note through upgrade_setting and compares the resulting codes as one line
 * of text. The cases cover the section and kind phrases, the fallbacks by id and the settings
 * without a route.
 */
#include "headless/records/setting_group.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace headless::owner {
namespace {

TEST(SettingGroup, WordsBecomeCodes) {
  const std::string form = "Применение в указанной форме без перезапуска";
  struct Case {
    std::string id;
    std::string note;
    // Section, kind and route, parted by spaces, with "-" for no route.
    std::string codes;
  };
  // Some rows pin down precedence and near misses. The second has two section phrases, and the one
  // earlier in the table wins over the one earlier in the note. "--" alone makes a host setting
  // while "-" does not, and a trailing space turns a known host id into an Overview one.
  const Case cases[] = {
      {"x", "", "Overview Read -"},
      {"x", "локальный CLI, Headless → SSH-машины", "Machines Read Machines"},
      {"x", "Разовое действие: обновить", "Overview Once Overview"},
      {"x", "Разовое действие: Headless → SSH-машины", "Machines Once Machines"},
      {"x", "Headless → AI-подписи. " + form, "Ai Form Ai"},
      {"x", "Headless → AI-подписи. Параметр запуска, не живая запись", "Ai Next -"},
      {"x", "Headless → Сопряжение и устройства", "Access Read Access"},
      {"x", "профиль SSH владельца → подключить эту Corvel", "PairHere Read PairHere"},
      {"x", "профиль SSH владельца → Служба, доставка и обновления", "Service Read Service"},
      {"x", "Сессии → выбранная машина", "Sessions Read Sessions"},
      {"x", "на стороне владельца конкретного mux", "MuxOwner Read -"},
      {"x", "локальный CLI. Вывод или поведение CLI", "Cli Format -"},
      {"x", "за запуск отвечает владелец установки", "Host Read -"},
      {"--", "", "Host Read -"},
      {"-", "", "Overview Read -"},
      {"Бинарник локального mux", "Только проверенная операция по SSH", "Host Transaction -"},
      {"Бинарник локального mux ", "", "Overview Read -"},
      {"Адрес приглашения", form, "Overview Form ServerPrefs"},
      {"Имя в приглашении", "Защищено: редактора или записи из Corvel нет", "Overview Protected -"},
  };
  // These three lists are indexed by the enumerators' values, so they must be kept in the order of
  // the enums.
  constexpr const char* sections[] = {"Overview", "Host",    "PairHere", "Access",   "Machines",
                                      "Ai",       "Service", "Sessions", "MuxOwner", "Cli"};
  constexpr const char* kinds[] = {"Read",        "Next",      "Form",  "Once",
                                   "Transaction", "Protected", "Format"};
  constexpr const char* routes[] = {"Overview", "ServerPrefs", "Machines", "Ai",
                                    "Access",   "PairHere",    "Service",  "Sessions"};
  for (const Case& c : cases) {
    SettingV3 setting = upgrade_setting({c.id, "value", "source", c.note});
    EXPECT_EQ(fmt::format("{} {} {}", sections[static_cast<size_t>(setting.section)],
                          kinds[static_cast<size_t>(setting.kind)],
                          setting.route ? routes[static_cast<size_t>(*setting.route)] : "-"),
              c.codes)
        << c.id << ": " << c.note;
    // The four texts must pass through unchanged, whatever codes were found.
    EXPECT_EQ(setting.id + setting.value + setting.source + setting.note,
              c.id + "valuesource" + c.note);
  }
}

}  // namespace
}  // namespace headless::owner
