/*
 * Tests run_admin_request() against profile and pool files in a temporary folder. The fixture
 * saves one profile without a pairing, and a test changes it and saves again to stand for another
 * client's write. Outcomes are flattened to text, so pages and errors are compared in the same
 * way. The cases do without a server, except the last, which starts an SSH server of its own and
 * is skipped where that fails.
 */
#include "corvel/server_jobs/run_admin_request.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/servers/pool_file.h"
#include "corvel/servers/ssh_profiles.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using ::testing::HasSubstr;
using Request = AdminRequest;

class AdminRequests : public testing::Test {
 protected:
  AdminRequests() {
    profile_.route = {.id = std::string(32, 'a'),
                      .uid = 1000,
                      .target = {.host = "host", .port = 22, .login = "me"},
                      .key = nobodys_host_key(),
                      .instance = "main",
                      .port = 7000};
    save();
  }
  // Writes the file with profile_ as its single entry, so calling it again replaces what was saved
  // before.
  void save() {
    EXPECT_TRUE(
        write_ssh_profiles_file(lock_server_list(config_).value(), {.entries = {profile_}}));
  }

  // An empty ServerWork is enough, since no request in these tests gets as far as using it.
  AdminOutcome run(Request request) {
    return run_admin_request(config_, ServerWork(), request, {});
  }
  /// The page's lines, or the error.
  std::string text(const AdminOutcome& outcome) {
    if (auto* failed = std::get_if<Failed>(&outcome)) return failed->text;
    auto* page = std::get_if<ManagePage>(&outcome);
    // Another kind of outcome gives an empty text, so a comparison fails with a readable message
    // instead of an exception.
    if (!page) return "";
    std::string text = page->title;
    for (const PageLine& line : page->lines) text += "\n" + line.text;
    return text;
  }

  // Must be declared before config_, which is initialized from its path.
  testing::TempFolder folder_;
  const std::string config_ = folder_.path();
  profile::Entry profile_;
};

constexpr const char* changed = "Профиль SSH изменён или недоступен. Откройте список заново.";

TEST_F(AdminRequests, APairedServerOpensAtOnce) {
  // The pair's port is 7000 like the route's. The id and fingerprint are fillers, as nothing
  // connects here.
  profile_.pair = {std::string(32, 'b'), *platform::SocketAddress::parse("127.0.0.1:7000"),
                   std::string(64, 'f')};
  save();
  AdminOutcome outcome = run({Request::OpenSessions{profile_.route.id}});
  ASSERT_TRUE(std::holds_alternative<PairedRoute>(outcome)) << text(outcome);
  EXPECT_EQ(std::get<PairedRoute>(outcome).source,
            headless::SourceKind(headless::FarSsh{profile_.route.id}));
  // An existing pairing is used as it is, so the route must not ask for a new one.
  EXPECT_FALSE(std::get<PairedRoute>(outcome).pairing);
}

TEST_F(AdminRequests, AProfileShowsHowItsServerIsReached) {
  EXPECT_EQ(text(run({Request::ProfileDetails{profile_.route.id}})),
            "Параметры подключения\nme@host:22\nHeadless: main · порт 7000\n"
            "Профиль SSH: Без имени Host\nФайл ключа: не задан\nSSH-агент: не используется\n"
            "Ключ сервера: " +
                profile_.route.key.fingerprint);
  // No profile has this id. The answer is the same as for a changed one.
  EXPECT_EQ(text(run({Request::ProfileDetails{std::string(32, 'c')}})), changed);
}

TEST_F(AdminRequests, AServerIsForgottenOnceSomebodyHasSeenWhichOne) {
  // Puts the server into the pool too, so that the test can see forgetting clear both files.
  ASSERT_TRUE(add_to_pool(config_, {headless::FarSsh{profile_.route.id}, "host"}));
  AdminOutcome outcome = run({Request::ForgetServer{profile_.route.id}});
  EXPECT_THAT(text(outcome), HasSubstr("Забыть сервер?\nme@host:22 · main:7000"));
  // Taken from the button, so it holds the profile as it was when the page was made.
  Request forget = std::get<ManagePage>(outcome).actions.at(0).request;

  profile_.alias = "other";  // another client has changed it meanwhile
  save();
  EXPECT_EQ(text(run(forget)), changed);
  // The refusal must come before anything is removed, so the pool still has its one entry.
  EXPECT_EQ(read_pool_file(config_)->entries.size(), 1u);

  // A new page holds the changed profile, so this time the button's request matches what is saved.
  outcome = run({Request::ForgetServer{profile_.route.id}});
  outcome = run(std::get<ManagePage>(outcome).actions.at(0).request);
  EXPECT_TRUE(std::holds_alternative<Forgotten>(outcome)) << text(outcome);
  EXPECT_TRUE(read_management_profiles(config_)->entries.empty());
  EXPECT_TRUE(read_pool_file(config_)->entries.empty());
}

TEST_F(AdminRequests, WhatNobodyHereCanDoIsRefused) {
  EXPECT_EQ(text(run({Request::RunTask{"{}", ""}})), changed);
  EXPECT_EQ(text(run({Request::OpenSshForm()})), changed);
  // The trailing 0 stands where the gateway's port belongs, and is refused as a mistake in the
  // format.
  EXPECT_EQ(text(run({Request::CheckEntry{"me@host work 0"}})),
            "Формат: user@host:port [экземпляр [порт шлюза]]");
  EXPECT_EQ(text(run({Request::CheckEntry{" "}})), "Введите SSH-адрес или имя профиля");
  // Blank input gets a request to type something, not the text about the format.
  std::stop_source stop;
  // Stopped before the call, so the answer must be the cancellation and not the result of a check.
  stop.request_stop();
  EXPECT_EQ(text(run_admin_request(config_, ServerWork(), {Request::CheckEntry{"me@host"}},
                                   stop.get_token())),
            "Операция отменена");
}

TEST_F(AdminRequests, AServerShowsItsKeyBeforeItIsTrusted) {
  auto server = SshServer::start();
  if (!server) GTEST_SKIP() << server.error().text;
  const SshTarget& target = server->target;
  Request check{
      Request::CheckEntry{fmt::format("{}@{}:{}", target.login, target.host, target.port)}};
  std::string page = text(run(check));
  EXPECT_THAT(page, HasSubstr("Проверьте ключ SSH"));
  EXPECT_THAT(page, HasSubstr(server->key.fingerprint));

  // The saved profile keeps the fixture's key but now names this server's host and port, so the
  // key the server presents contradicts the saved one.
  profile_.route.target.host = target.host;  // known by another key
  profile_.route.target.port = target.port;
  save();
  // The same request as before now ends in a refusal, without a page that offers to trust the key.
  EXPECT_EQ(text(run(check)), "Ключ SSH изменился. Вход отменён, профиль не заменён.");
}

}  // namespace
}  // namespace corvel
