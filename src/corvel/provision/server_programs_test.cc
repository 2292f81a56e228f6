// The programs on a real server: what they refuse, and which gateways they trust.
#include "corvel/provision/server_programs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "base/json/write.h"
#include "base/sha256.h"
#include "corvel/provision/provision_target.h"
#include "corvel/provision/testing/owned_server.h"
#include "corvel/ssh/run.h"
#include "headless/release/version.h"
#include "platform/os/child.h"

namespace corvel {
namespace {

TEST(ServerProgramTexts, FitIntoOneQuotedArgument) {
  // That is 122,880 bytes, 8 KB below the limit for a single argument.
  constexpr size_t longest = 120 << 10;  // Linux takes 128 KB
  for (std::string_view command : {owner_relay(), admin_program(), transaction_program(),
                                   persistence_program(), bootstrap_program()}) {
    // These two are the shell's own, around the program. An apostrophe inside it would end the
    // argument early and leave the rest to the shell.
    EXPECT_EQ(std::ranges::count(command, '\''), 2);
    EXPECT_EQ(command.find('\r'), command.npos);
    EXPECT_EQ(command.find(R"(\\)"), command.npos) << "fish would take one of them away";
    EXPECT_LT(command.size(), longest);
  }
  EXPECT_FALSE(recovery_program().contains('\''));
  // The admin program carries the checksum of the recovery program as a string, so the two have to
  // change together.
  EXPECT_TRUE(admin_program().contains('"' + base::sha256_hex(recovery_program()) + '"'));
}

TEST(ServerProgramTexts, StartInWhicheverShellTheAccountHas) {
  for (const char* shell : {"/bin/sh", "/bin/bash", "/usr/bin/zsh", "/usr/bin/fish"}) {
    // A shell that isn't installed is passed over, so a machine with fewer shells tests less.
    if (!std::filesystem::exists(shell)) continue;
    SshCommand command = prepare_isolated_ssh_command(shell).value();
    // An SSH server hands a command to the login shell in this same way, with -c.
    command.command.arguments = {"-c", std::string(admin_program())};
    // An empty object is valid JSON but no request. An error in the reply therefore shows that
    // Python has started, read its input and answered.
    auto answer = run_ssh_command(std::move(command), "{}\n",
                                  {base::Instant::clock::now() + std::chrono::seconds(60)});
    ASSERT_TRUE(answer) << shell << ": " << answer.error().text;
    EXPECT_TRUE(json::parse(*answer)->find_string("error")) << shell << ": " << *answer;
  }
}

// Compares each version with each, itself included, once in C++ and once in Python: 19 versions
// give 361 digits, which must agree. A text that is no version is newer than nothing, and nothing
// is newer than it.
TEST(ServerProgramTexts, OrderVersionsAsTheClientDoes) {
  // dev.7 before dev.10 catches a comparison as text. 18446744073709551615 is the largest 64-bit
  // number and the next one no longer fits, while Python's integers have no such limit. The last
  // text ends in an Arabic digit, which Python's int() would accept.
  const std::string_view versions[] = {"0.0.0",
                                       "0.5.57",
                                       "1.2.3-dev.0",
                                       "1.2.3-dev.7",
                                       "1.2.3-dev.10",
                                       "1.2.3",
                                       "1.2.10",
                                       "18446744073709551615.0.0",
                                       "18446744073709551616.0.0",
                                       "",
                                       "1.2",
                                       "01.2.3",
                                       "1.2.3-dev.",
                                       "1.2.3-dev.01",
                                       "+1.2.3",
                                       "1.2.3 ",
                                       "1.2.3-dev.1-dev.2",
                                       "1.2.3-rc.1",
                                       "1.2.٣"};
  std::string list, expected;
  for (std::string_view a : versions) {
    list += json::write(a) + ",";
    for (std::string_view b : versions) {
      const bool is_newer = headless::compare_headless_versions(a, b);
      expected += is_newer ? '1' : '0';
    }
  }
  // The library's part of the program, without the shell's words and the call at its end.
  std::string_view code = persistence_program();
  // Cuts off the final call, so that the program defines its functions without waiting for a
  // request.
  code = code.substr(0, code.rfind("dispatch("));
  // The shell's words end with the first line break, so Python's code begins there.
  code.remove_prefix(code.find('\n'));
  std::string program(code);
  // A refused version becomes None, and a pair with None in it prints 0. The loops run in the same
  // order as those above, a outside and b inside, so the digits line up.
  program +=
      "def key(text):\n    try:\n        return version_key(text)\n"
      "    except Refused:\n        return None\n"
      "keys = [key(text) for text in [" +
      list +
      "]]\n"
      "print(*[int(bool(a and b and a > b)) for a in keys for b in keys], sep=\"\")\n";
  auto python = platform::start_child({.program = "/usr/bin/python3",
                                       .arguments = {"-I", "-c", program},
                                       .output = platform::Stream::Pipe,
                                       .error = platform::Stream::Inherited})
                    .value();
  // Has room for just the expected digits, so the line break that print adds is left out. If
  // Python fails or writes less, the remaining NUL bytes make the comparison fail.
  std::string answer(expected.size(), '\0');
  size_t length = 0;
  while (size_t count = python.output->read(std::span(answer).subspan(length)).value_or(0))
    length += count;
  EXPECT_EQ(answer, expected);
}

// Gives each test a server of its own, with the real SSH client in front of it.
struct ServerPrograms : testing::Test {
  void SetUp() override {
    auto started = OwnedServer::start();
    // A skip in SetUp keeps the test's body from running, so the bodies may use server without
    // checking it.
    if (!started) GTEST_SKIP() << started.error().text;
    server.emplace(*std::move(started));
  }
  // Sends the request as it is written, without the client's checks, so that the server's program
  // has to refuse it. The error's text takes the place of an answer when the call fails.
  std::string ask(std::string_view program, std::string_view request) {
    const headless::profile::Address route = server->route();
    const std::stop_token never;
    auto answer = run({route.target, route.key, program, request, std::chrono::seconds(60), never});
    return answer ? *answer : answer.error().text;
  }
  std::string summary() {
    auto probe = run_probe_op(run, provision_target(server->route()), {});
    return probe ? probe->summary : probe.error().text;
  }

  RunOnServer run = run_over_ssh().value();
  std::optional<OwnedServer> server;
};

TEST_F(ServerPrograms, RefuseWhatIsNoRequestOfTheAccount) {
  constexpr std::string_view usual =
      R"({"version":1,"op":"probe","instance":"main","port":7000,"login":"deck","uid":1000})";
  struct Case {
    std::string_view from, to, error;
  };
  // Each case changes the first match in a request that is otherwise in order. The second one puts
  // a further byte after the request's line, where a probe expects nothing.
  const Case cases[] = {
      {R"("version":1)", R"("version":2)", "Wrong provisioning protocol version"},
      {R"("uid":1000})", "\"uid\":1000}\n.", "Unexpected request body"},
      {"1000", "1001", "SSH login or effective owner changed"},
      {"1000", "true", "SSH login or effective owner changed"},
      {"deck", "root", "SSH login or effective owner changed"},
      {"main", "Current", "Invalid instance"},
      {"main", ".x", "Invalid instance"},
      {"7000", "80", "Expected a non-privileged server port"},
      {"\"login\"", "\"name\"", "Incomplete request or server state; inspect before retrying"},
  };
  for (const Case& c : cases) {
    std::string request(usual);
    request.replace(request.find(c.from), c.from.size(), c.to);
    json::Value reply = json::parse(ask(admin_program(), request + "\n")).value();
    EXPECT_EQ(*reply.find_string("error"), c.error) << request;
  }

  // The relay takes two lines: who the owner is, then the request that it hands on.
  const std::string look =
      R"({"version":1,"instance":"main","boot":"","action":{"action":"snapshot"}})";
  EXPECT_TRUE(ask(owner_relay(), R"({"login":"deck","uid":1000})"
                                 "\n" +
                                     look)
                  .contains("boot"));
  // An extra field, a null uid and root are each refused. The relay writes no receipt for them but
  // exits with status 1, which the client turns into this text.
  for (const char* identity : {R"({"login":"deck","uid":1000,"op":"probe"})",
                               R"({"login":"deck","uid":null})", R"({"login":"root","uid":0})"}) {
    EXPECT_EQ(ask(owner_relay(), identity + ("\n" + look)), "Ошибка команды SSH (1)");
  }
}

TEST_F(ServerPrograms, AreNotToBeHeardBesideAChattyShell) {
  // The single quotes keep $USER from being expanded here. The login shell expands it at the next
  // connection, hence "Welcome, deck" in the quoted line.
  server->run("printf 'echo Welcome, $USER\\n' >.bashrc");
  EXPECT_EQ(summary(),
            "Вход по SSH выполнен, но оболочка на сервере печатает лишнее: «Welcome, deck». "
            "Уберите эту строку из ~/.bashrc или другого файла запуска либо выводите её только в "
            "терминале.");
}

TEST_F(ServerPrograms, RunAManagedGatewayOnlyWithItsChecksums) {
  server->signal_gateway("KILL");
  EXPECT_EQ(summary(), "Existing unmanaged installation, not on PATH; gateway 0.6.0");
  server->run("mv .local/bin/ondrel-gateway .local/bin/good");
  struct Loader {
    std::string error, text;
  };
  // Two shells' quotes lie around these texts. The outer printf makes one backslash of two, and
  // the script's own printf then reads \140 as a backtick and \047 as an apostrophe. Written
  // plainly, the apostrophe would end the outer quotes and the backtick would start a command.
  const Loader loaders[] = {
      {R"(version \\140GLIBC_2.99\\047 not found)",
       "загрузчик Linux не нашёл требуемую версию glibc для Gateway."},
      {"ondrel-gateway: error while loading shared libraries: libfmt.so.9: cannot open shared "
       "object file: No such file or directory",
       "на сервере нет библиотеки libfmt.so.9. Установите там её пакет."},
  };
  // Puts a script in the gateway's place that writes the loader's message to stderr and fails, as
  // a binary does that can't be loaded.
  for (const Loader& loader : loaders) {
    server->run("cd .local/bin; printf '#!/bin/sh\nprintf \"" + loader.error +
                "\" >&2; exit 1\n' >ondrel-gateway; chmod 700 ondrel-gateway");
    EXPECT_EQ(summary(), "Установленный Headless: " + loader.text);
  }
  server->run("mv .local/bin/good .local/bin/ondrel-gateway");
  // Builds a managed installation by hand, its generation named by 64 times the letter a. umask
  // keeps group and others out from the start. The checksums come last, when both files are final,
  // and are taken in the root so that their paths are relative to it.
  server->run(R"(set -e
umask 077
generation=$(printf 'a%.0s' $(seq 64))
root=.local/share/ondrel-managed/main
mkdir -p $root/versions/$generation/bin
cd $root
ln -s versions/$generation current
echo '"Official"' >source.json
cp ~/.local/bin/ondrel-gateway current/bin
printf '#!/bin/sh\necho ondrel-mux 0.6.0\n' >current/bin/ondrel-mux
chmod 700 current/bin/*
sha256sum versions/$generation/bin/ondrel-gateway versions/$generation/bin/ondrel-mux >pair-$generation.sha256)");
  // It gets as far as the service, which isn't there.
  EXPECT_EQ(summary(), "Incomplete request or server state; inspect before retrying");
  // The contents still match their checksums; write permission for the group is enough for a
  // refusal.
  server->run("chmod g+w .local/share/ondrel-managed/main/current/bin/ondrel-mux");
  EXPECT_EQ(summary(), "Unsafe path, permissions, symlink or wrong file owner");
  // Takes the permission back first, so that the added line break is all that differs. One byte
  // then breaks the checksum.
  server->run(
      "cd .local/share/ondrel-managed/main/current/bin; chmod g-w ondrel-mux; echo >>ondrel-mux");
  EXPECT_EQ(summary(), "Managed pair SHA-256 mismatch");
}

}  // namespace
}  // namespace corvel
