#include "corvel/provision/prepare_account.h"

#include <gtest/gtest.h>

#include "corvel/provision/server_programs.h"

namespace corvel {
namespace {

constexpr std::string_view key =
    "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIFAvxq2BwLnj6EGLzhcxOt8B3uOjlRkTVUCX0mnXwOju";

struct PrepareAccount : testing::Test {
  RunOnServer run = [this](const RemoteCall& call) -> base::Result<std::string> {
    program = call.program;
    request = call.request;
    std::string op = call.program == bootstrap_program() ? "bootstrap" : "persistence";
    return R"({"version":1,"op":")" + op + R"(","result":true,"error":null})";
  };
  std::string prepare(std::string_view login, std::string_view public_key) {
    request.clear();
    auto prepared = prepare_service_owner(run, target, login, public_key, {});
    return prepared ? "fine" : prepared.error().text;
  }

  ProvisionTarget target{.target = {.host = "far", .port = 22, .login = "root"},
                         .key = {},
                         .instance = "main",
                         .port = 7000,
                         .uid = 0};
  std::string_view program;
  std::string request;
};

TEST_F(PrepareAccount, GivesRootOneKeyForANewLogin) {
  EXPECT_EQ(prepare("svc_user-1", " \t" + std::string(key) + "  me@home, work \n"), "fine");
  EXPECT_EQ(program, bootstrap_program());
  EXPECT_TRUE(request.ends_with(R"("uid":0,"new_login":"svc_user-1","public_key":")" +
                                std::string(key) + "\"}\n"))
      << request;

  EXPECT_EQ(prepare("a", key), "fine");
  for (std::string login : {"", "root", "1abc", "Root", "a.b", "-a"})
    EXPECT_EQ(prepare(login, key), "Choose a new, non-root Linux login") << login;
  EXPECT_EQ(prepare(std::string(33, 'a'), key), "Choose a new, non-root Linux login");

  const std::string text(key);
  for (const std::string& bad :
       {std::string(), text + "\n" + text, "restrict " + text, std::string("ssh-ed25519"),
        text + "=", text.substr(0, text.size() - 4), "ssh-rsa" + text.substr(text.find(' ')),
        text + std::string(1, '\0')}) {
    EXPECT_EQ(prepare("a", bad), "Expected one OpenSSH public key without options") << bad;
    EXPECT_EQ(request, "");
  }
  target.target.login = "deck";
  EXPECT_EQ(prepare("a", key), "Account preparation requires an initial root connection");
}

TEST_F(PrepareAccount, LetsOnlyTheConfirmedOwnerKeepItsServices) {
  auto persist = [&](uint32_t uid) {
    auto done = run_persistence_op(run, target, uid, {});
    return done ? "fine" : done.error().text;
  };
  const std::string refusal = "Expected the verified non-root service owner";
  EXPECT_EQ(persist(0), refusal);
  EXPECT_EQ(persist(1000), refusal);
  target.uid.reset();
  EXPECT_EQ(persist(1000), refusal);
  target.uid = 1000;
  EXPECT_EQ(persist(1000), "Reconnect as the unprivileged service owner");
  target.target.login = "deck";
  EXPECT_EQ(persist(1000), "fine");
  EXPECT_EQ(program, persistence_program());
}

}  // namespace
}  // namespace corvel
