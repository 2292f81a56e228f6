#include "corvel/server_settings/testing/sample_server.h"

#include <string>

namespace corvel {

namespace owner = headless::owner;

static owner::DeviceInfo device(std::string id, std::string name, bool corvel,
                                std::string platform) {
  return {.device = {std::move(id), std::move(name), corvel, "full", "none", "guard"},
          .platform = std::move(platform),
          .first = 1'700'000'000,
          .last = 1'799'999'000,
          .address = "203.0.113.7",
          .count = 12,
          .connected = true,
          .letters = true};
}

OpenedOwner sample_server() {
  headless::profile::Address route{.id = std::string(32, 'a'),
                                   .uid = 1000,
                                   .target = {.host = "headless.test", .port = 22, .login = "deck"},
                                   .key = {"ssh-ed25519 AAAA", "SHA256:qwertyuiop"},
                                   .instance = "main",
                                   .port = 7000};
  owner::SnapshotV3 state{
      .server = {.boot = "boot",
                 .instance = "main",
                 .version = "0.6.0",
                 .address = "127.0.0.1",
                 .port = 7000,
                 .fingerprint = std::string(64, 'f'),
                 .clients = 2,
                 .mux_ready = true,
                 .mux_version = "0.6.0",
                 .asks = {{1, "ask-1", "Ноутбук", true, "guard"},
                          {2, "ask-2", "iPhone", false, "g"}}},
      .revision = 5,
      .devices = {device("phone", "Телефон", false, "ios"),
                  device("desk", "Рабочий стол", false, "linux"), device("home", "Дом", true, "")},
      .pairing = {.generation = "g1"},
      .machines = {{.id = "build",
                    .revision = 3,
                    .target = {"Сборка", "10.0.0.5", "ci", 22, "main", ""},
                    .key = {"ssh-ed25519 BBBB", "SHA256:build"},
                    .enabled = true},
                   {.id = "spare",
                    .revision = 1,
                    .target = {"Запас", "fe80::1", "ci", 2222, "main", "/home/deck/.ssh/id"},
                    .key = {"ssh-ed25519 CCCC", "SHA256:spare"}}},
      .policy = {.endpoint = "http://127.0.0.1:8080/v1", .model = "local-model", .seconds = 60},
      .has_key = true,
      .prefs = {"Мой сервер", "headless.test", 600},
      .settings = {{"bind",
                    "127.0.0.1:7000",
                    "unit",
                    "Адрес, который слушает шлюз.",
                    owner::SettingSection::Host,
                    owner::SettingKind::Next,
                    {}},
                   {"captions", "off", "policy", "Короткие подписи панелей.",
                    owner::SettingSection::Ai, owner::SettingKind::Form, owner::SettingRoute::Ai},
                   {"имя", "Мой сервер", "prefs", "Как сервер зовётся в приглашениях.",
                    owner::SettingSection::Overview, owner::SettingKind::Form,
                    owner::SettingRoute::ServerPrefs}}};
  return {.session = {.profile = {.route = std::move(route)},
                      .boot = "boot",
                      .fingerprint = std::string(64, 'f')},
          .reply = {3, std::move(state), owner::Done()}};
}

}  // namespace corvel
