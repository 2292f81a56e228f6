// What the fields of the settings take, and what they say to the rest.
#include <gtest/gtest.h>

#include "corvel/server_settings/invite_host.h"
#include "corvel/server_settings/machine_fields.h"
#include "corvel/server_settings/model_server.h"

namespace corvel {
namespace {

TEST(InviteHost, IsOneThatOtherDevicesCanReach) {
  const std::string label(64, 'a');
  const std::pair<std::string, std::string> good[] = {{" Srv1.Lan. ", "Srv1.Lan."},
                                                      {"[fe80::1]", "fe80::1"},
                                                      {"240.0.0.1", "240.0.0.1"},
                                                      {"::ffff:10.0.0.1", "10.0.0.1"},
                                                      {"2001:DB8::1", "2001:db8::1"}};
  for (const auto& [text, host] : good) EXPECT_EQ(validate_invite_host(text).value_or(""), host);
  for (const std::string& text :
       {std::string("[::1]"), std::string("127.0.0.5"), std::string("0.0.0.0"),
        std::string("239.1.1.1"), std::string("::ffff:127.0.0.1"), std::string("a_b.lan"),
        std::string("LOCALHOST.lan"), std::string("a..b"), label, std::string("10.1"),
        std::string("host:7000"), std::string("https://host")}) {
    auto host = validate_invite_host(text);
    ASSERT_FALSE(host) << text << " became " << *host;
    EXPECT_TRUE(host.error().text.starts_with("Укажите доступное устройству")) << text;
  }
  EXPECT_EQ(validate_invite_host(" ").error().text,
            "Введите непустое значение без управляющих символов.");
}

TEST(MachineFields, TakeWhatAnSshClientTakes) {
  struct Case {
    MachineField field;
    std::vector<std::string> good;
    std::vector<std::string> bad;
  };
  const Case cases[] = {
      {MachineField::Host,
       {"a.b", "::1", "10.0.0.1", "my_host"},
       {"a.b.", "-a", "a:22", "ssh://a"}},
      {MachineField::User, {"ci", "a.b_c-d"}, {"-ci", "a@b", std::string(129, 'a')}},
      {MachineField::Port, {"22", "+22", "65535"}, {"0", "65536", "-1", "22a"}},
      {MachineField::Instance, {"main-2"}, {"current", "Current", ".main", "main."}},
      {MachineField::Identity,
       {"/home/u/.ssh/id", "C:/k", R"(C:\k)", "", "/a/..b"},
       {"relative/key", "//share/key", "/a/../b", "/a/", "/a/$HOME", "/", "C:/.."}},
      {MachineField::Name, {"Сервер"}, {std::string(257, 'a'), " ", "a\u202Eb"}},
  };
  for (const Case& c : cases) {
    owner::Target target{.port = 1};
    for (const std::string& text : c.good)
      EXPECT_TRUE(set_machine_field(c.field, target, text)) << text;
    const owner::Target before = target;
    for (const std::string& text : c.bad)
      EXPECT_FALSE(set_machine_field(c.field, target, text)) << text;
    EXPECT_EQ(target, before);
  }
}

TEST(ModelServer, HasAnAddressWithoutSecrets) {
  for (const char* text : {"http://127.0.0.1:8080/v1", "https://models.example", "http://[::1]/"})
    EXPECT_TRUE(validate_model_address(text)) << text;
  for (const char* text : {"HTTP://a/", "ftp://a/", "http://u@a/", "http://a/?key=1", "http://a/#f",
                           "http://a:0/", "http://a/ b", R"(http:\\a)", "http://", "a/v1"})
    EXPECT_FALSE(validate_model_address(text)) << text;
}

TEST(ModelServer, TellsWhoCanReadWhatIsSent) {
  const std::pair<const char*, const char*> cases[] = {
      {"http://127.9.9.9/", "сам Headless, не эта Corvel · без шифрования"},
      {"https://localhost/", "сам Headless, не эта Corvel"},
      {"https://172.31.0.1/", "локальная сеть Headless"},
      {"https://172.32.0.1/", "возможна передача во внешнюю сеть"},
      {"https://[fd00::1]/", "локальная сеть Headless"},
      {"https://models.example/", "возможна передача во внешнюю сеть"},
  };
  for (const auto& [endpoint, reach] : cases) {
    EXPECT_EQ(model_server_line({.endpoint = endpoint}),
              std::string("Сервер модели (API): ") + endpoint + " · " + reach);
  }
}

}  // namespace
}  // namespace corvel
