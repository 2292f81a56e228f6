/*
 * Drives run_ssh_command with /bin/sh in place of `ssh`, so that replies, error texts and exit
 * codes are scripted and no server is needed. The helper run() folds success and failure into one
 * string, which lets a test compare either with a literal. The last test starts no process and
 * feeds SshDiagnosis directly, in pieces as a pipe might deliver them.
 */
#include "corvel/ssh/run.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

namespace corvel {
namespace {

using namespace std::chrono_literals;

// A negative time gives a deadline that has already passed.
SshDeadline in(std::chrono::milliseconds time) {
  return {base::Instant::clock::now() + time};
}

/// A shell in place of `ssh`.
SshCommand script(std::string text) {
  // Keeps the environment and folder that were prepared for `ssh` and replaces the arguments
  // alone.
  SshCommand command = prepare_isolated_ssh_command("/bin/sh").value();
  command.command.arguments = {"-c", std::move(text)};
  return command;
}

// The 20 seconds are reached only by a hang, which then shows up as the timeout's text.
std::string run(std::string text, std::string_view request = "", SshDeadline deadline = in(20s)) {
  auto reply = run_ssh_command(script(std::move(text)), request, deadline);
  return reply ? *reply : reply.error().text;
}

TEST(SshCommand, SeesNothingOfOurs) {
  // The shell itself sets PWD.
  EXPECT_EQ(run("export -p | grep -v ' PWD\\|OLDPWD'"), "export SSH_ASKPASS_REQUIRE='never'\n");
  std::string folder = run("pwd");
  EXPECT_TRUE(folder.contains("/corvel-ssh-"));
  // pwd ends its line with '\n', which is no part of the path.
  folder.pop_back();
  // The folder belongs to the command, which died inside run().
  EXPECT_FALSE(std::filesystem::exists(folder));
  EXPECT_EQ(prepare_isolated_ssh_command("ssh").error().text,
            "Требуется абсолютный путь к OpenSSH");
}

TEST(SshRun, CarriesRequestAndReply) {
  EXPECT_EQ(run("cat"), "");
  // cat answers while it still reads, so writing the whole request before reading any reply would
  // block both sides.
  std::string request(1'000'000, 'x');
  EXPECT_EQ(run("cat", request), request) << "both more than a pipe holds";
  // Exactly the limit, 4 * 1024 * 1024, is accepted. The endless stream after it returns only
  // because reading stops beyond that.
  EXPECT_EQ(run("head -c 4194304 /dev/zero").size(), 4'194'304u);
  EXPECT_EQ(run("cat /dev/zero"), "Ответ SSH превысил 4 МиБ");
  // The shell closes its input and still exits with 0, so "yes" is dropped for the sake of the
  // unsent request.
  EXPECT_EQ(run("exec <&-; echo yes", request), "Не удалось полностью передать запрос SSH");
}

TEST(SshRun, ExplainsAFailure) {
  constexpr const char* refused =
      "Вход по ключу отклонён. Проверьте логин и ключ SSH. Если ключ задан в ~/.ssh/config, "
      "выберите "
      "«Найти профиль SSH».";
  const std::string large(1'000'000, 'x');
  EXPECT_EQ(run("echo 'deck@host: Permission denied (publickey).' >&2; exit 255"), refused);
  EXPECT_EQ(run("echo 'Permission denied' >&2; exit 255", large), refused)
      << "the request can't be written, but that is not the reason";
  EXPECT_EQ(run("echo 'Warning: whatever' >&2; exit 255"),
            "SSH: соединение завершилось без пояснения (код 255). Проверьте адрес, порт и способ "
            "входа.");
  // The diagnosis speaks for status 255 alone; with 3 the same words may be the remote command's.
  EXPECT_EQ(run("echo 'Permission denied' >&2; exit 3"), "Ошибка команды SSH (3)");
  EXPECT_EQ(run("exit 1"), "Ошибка команды SSH (1)");
  EXPECT_EQ(
      run("echo python3-required; exit 1"),
      "Вход по SSH выполнен. На сервере недоступен /usr/bin/python3. Проверьте установку Python "
      "3 и права на запуск.");
  SshCommand missing = prepare_isolated_ssh_command("/nowhere/ssh").value();
  EXPECT_EQ(run_ssh_command(std::move(missing), "", in(20s)).error().text,
            "Не удалось запустить системный OpenSSH");
}

TEST(SshRun, EndsWithItsDeadlineOrWhenItIsCalledOff) {
  // Had the script run, the text would name status 9.
  EXPECT_EQ(run("exit 9", "", in(-1ms)), "SSH: истекло время ожидания");
  // exec puts sleep in the shell's place, so no grandchild is left holding the pipes.
  EXPECT_EQ(run("exec sleep 100", "", in(50ms)), "SSH: истекло время ожидания");
  platform::Wake cancel = platform::Wake::create().value();
  SshDeadline deadline = in(20s);
  deadline.cancel = &cancel;
  // May fire before the run starts or in the middle of it; both must give the same text.
  std::jthread user([&] { cancel.set(); });
  // It neither reads its request nor closes its output.
  EXPECT_EQ(run("exec sleep 100", std::string(1'000'000, 'x'), deadline), "SSH: операция отменена");
  EXPECT_EQ(run("exit 9", "", deadline), "SSH: операция отменена") << "it stays called off";
}

TEST(SshDiagnosis, FindsTheReasonAmongTheWords) {
  auto text = [](std::initializer_list<std::string_view> pieces) {
    SshDiagnosis diagnosis;
    for (std::string_view piece : pieces) diagnosis.read(piece);
    return diagnosis.failure() ? diagnosis.failure()->text : "";
  };
  constexpr const char* no_network = "SSH: сеть сервера недоступна. Проверьте подключение к сети.";
  // The expected reason comes from the diagnosis itself, so these cases compare which reason was
  // found and not its wording.
  const std::string refused = text({"x: Connection refused"});
  const std::string login = text({"Permission denied"});
  EXPECT_EQ(text({"Connection timed out\nPermission denied\nConnection refused\n"}), login);
  EXPECT_EQ(text({"Connection refused\r\nNo route to host\r\n"}), no_network);
  // A phrase split between two reads still counts.
  EXPECT_EQ(text({"Connection refused\r\n", "No route", " to host"}), no_network);
  // Neither 10,000 bytes before it on the same line nor lower case may hide the phrase.
  EXPECT_EQ(text({std::string(10'000, '-') + "connection re", "fused"}), refused);
  EXPECT_EQ(text({"connection\nrefused"}), "");
  // This refusal was met by the forwarded channel, so it speaks of the gateway and not of the SSH
  // server.
  EXPECT_EQ(text({"channel 0: open failed: connect failed: ", "Connection refused\r\n",
                  "stdio forwarding failed\r\n"}),
            "could not reach the Corvel gateway");
}

}  // namespace
}  // namespace corvel
