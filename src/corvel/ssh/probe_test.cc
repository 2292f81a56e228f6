/*
 * Checks how a report of ssh-keyscan is read and how ask_host_key deals with a server that answers
 * well, badly or not at all. packet, offer and answer build the server's bytes by hand, and ask
 * plays them from a thread on a local port, whatever the client says. The last test runs the
 * installed OpenSSH program too, so it needs one on the machine.
 */
#include "corvel/ssh/probe.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>

#include "base/base64.h"
#include "base/thread.h"
#include "corvel/ssh/key_exchange.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "corvel/ssh/wire.h"
#include "platform/os/network.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;

std::string line_of(const base::Result<HostKey>& key) {
  // Success and failure both become text, so a table needs just one expected string.
  return key ? key->line : key.error().text;
}

std::string bytes_of(const HostKey& key) {
  return *base::decode_base64(key.line.substr(key.line.find(' ') + 1));
}

const HostKey lab_key = nobodys_host_key();
const HostKey lab_rsa_key = normalize_host_key("ssh-rsa", "AAAAB3NzaC1yc2EAAAABAwAAAAFV").value();

TEST(KeyscanReport, GivesTheBestKeyOfTheRightServer) {
  const SshTarget usual{.host = "lab", .port = 22}, other{.host = "lab", .port = 2222};
  constexpr const char* unreadable = "Повреждён или не поддерживается открытый ключ SSH";
  constexpr const char* stranger = "ssh-keyscan вернул ключ другого узла или порта";
  struct Case {
    std::string report;
    std::string result;
    SshTarget target;
  };
  const Case cases[] = {
      {"# lab:22 SSH-2.0\n\nlab " + lab_rsa_key.line + "\r\nLAB " + lab_key.line, lab_key.line,
       usual},
      {"[lab]:22 " + lab_rsa_key.line, lab_rsa_key.line, usual},
      {"[lab]:2222 " + lab_rsa_key.line, lab_rsa_key.line, other},
      {"lab " + lab_rsa_key.line, stranger, other},
      {"lab2 " + lab_rsa_key.line, stranger, usual},
      {"lab " + lab_rsa_key.line + " comment", unreadable, usual},
      {"lab ssh-dss AAAA", unreadable, usual},
      {"lab \xFF", unreadable, usual},
      {"# nothing\n", "Сервер не предложил поддерживаемый ключ SSH", usual},
      {"lab " + lab_rsa_key.line + "\nlab ssh-rsa AAAAB3NzaC1yc2EAAAABAwAAAAFX",
       "Для одного алгоритма SSH получены разные ключи сервера", usual},
  };
  for (const Case& c : cases)
    EXPECT_EQ(line_of(read_keyscan_report(c.report, c.target)), c.result) << c.report;
}

// ---- A server that says what a test wants ----

std::string packet(std::string_view payload) {
  std::string bytes;
  // Length field, padding count, payload and padding must fill a multiple of 8 bytes, with 4 or
  // more of padding. A payload of 20 gets 11 - 4 = 7: 4 + 1 + 20 + 7 = 32.
  size_t padding = 11 - payload.size() % 8;
  append_u32(bytes, static_cast<uint32_t>(1 + payload.size() + padding));
  return (bytes += static_cast<char>(padding)).append(payload).append(padding, '\0');
}

std::string offer(std::string_view exchanges, std::string_view keys) {
  // 0x14 is the number of SSH_MSG_KEXINIT, and a cookie of 16 bytes follows it.
  std::string payload = "\x14" + std::string(16, 'c');
  append_string(payload, exchanges);
  append_string(payload, keys);
  for (const char* list :
       {"aes256-ctr", "aes256-ctr", "hmac-sha2-256", "hmac-sha2-256", "none", "none", "", ""})
    append_string(payload, list);
  // A false flag for a guessed packet and a reserved uint32, both zero.
  return packet(payload.append(5, '\0'));
}

std::string answer(const HostKey& key, std::string_view signature_type) {
  // 0x1F is the server's reply in an elliptic curve exchange: host key, its 32-byte public value,
  // then the signature with its own type inside.
  std::string signature, payload = "\x1F";
  append_string(signature, signature_type);
  append_string(signature, "signed");
  append_string(payload, bytes_of(key));
  append_string(payload, std::string(32, 'q'));
  append_string(payload, signature);
  return packet(payload);
}

std::string ask(std::string speech) {
  platform::Listener listener = platform::network().listen({.ip = {127, 0, 0, 1}}).value();
  SshTarget target{.host = "localhost", .port = listener.address()->port};
  SshDeadline deadline{base::Instant::clock::now() + 20s};
  auto server = base::Thread::start("server", [&] {
    // If the client never connects, the thread ends at the deadline rather than hang in accept.
    if (!deadline.await(listener.descriptor(), platform::Want::Read)) return;
    platform::Socket client = listener.accept().value();
    (void)client.write_all(speech);
    // Only sending ends: the client sees the end of the speech, while reading goes on until it
    // closes. Closing with unread input could reset the connection and lose the answer.
    client.shut_down(platform::Socket::Ways::Sending);
    std::array<char, 1000> heard;
    while (client.read(heard).value_or(0) > 0) continue;
  });
  return line_of(ask_host_key(target, deadline));
}

TEST(KeyExchange, GivesTheKeyThatTheServerShows) {
  const std::string version = "SSH-2.0-x\r\n";
  const std::string exchange = "sntrup761x25519-sha512@openssh.com,curve25519-sha256";
  const std::string usual = offer(exchange, "ssh-ed25519");
  constexpr const char* bad = "Некорректный ответ SSH при запросе ключа сервера";
  constexpr const char* hung_up = "SSH: сервер прервал проверку ключа";
  std::string greeting;
  // 32 lines before the version are accepted; the case with one more is refused.
  for (int i = 0; i < 32; ++i) greeting += "hello\n";
  // The 40,000 bytes behind the length keep a case from failing merely for lack of data. 13 + 4 is
  // no multiple of 8; 35,004 + 4 = 35,008 is one, so only its size is wrong; 0xFFFFFFFC + 4 wraps
  // to 0 in 32 bits.
  auto wrong_length = [](uint32_t length) {
    std::string bytes;
    append_u32(bytes, length);
    return bytes + std::string(40'000, '\x14');
  };
  const std::pair<std::string, std::string> cases[] = {
      {greeting + version + usual + answer(lab_key, "ssh-ed25519"), lab_key.line},
      {version + offer(exchange, "rsa-sha2-256") + answer(lab_rsa_key, "rsa-sha2-256"),
       lab_rsa_key.line},
      {greeting + "hello\n" + version, bad},
      {"SSH-1.99-x\r\n", bad},
      {std::string(256, 'x') + "\n", bad},
      {"hello\n", hung_up},
      {version, bad},
      {version + wrong_length(13), bad},
      {version + wrong_length(35'004), bad},
      {version + wrong_length(0xFFFFFFFC), bad},
      {version + offer("sntrup761x25519-sha512@openssh.com", "ssh-ed25519"),
       "SSH: нет общего алгоритма для проверки ключа сервера"},
      {version + usual + answer(lab_key, "ssh-rsa"), bad},
      {version + usual + answer(lab_rsa_key, "ssh-ed25519"),
       "Повреждён или не поддерживается открытый ключ SSH"},
      {version + usual + usual, bad},
  };
  for (const auto& [speech, result] : cases)
    EXPECT_EQ(ask(speech), result) << &speech - &cases[0].first;
}

TEST(HostKeyProbe, TellsThatNobodyAnswers) {
  // The listener is a temporary and gone after this line, which leaves a port where nobody
  // answers.
  uint16_t port = platform::network().listen({.ip = {127, 0, 0, 1}})->address()->port;
  const SshTarget target{.host = "127.0.0.1", .port = port, .login = "me"};
  EXPECT_EQ(line_of(probe_host_keys(locate_openssh_client().value(), target, nullptr)),
            "SSH: не удалось подключиться для проверки ключа");
  EXPECT_EQ(line_of(ask_host_key(target, {base::Instant::clock::now() + 20s})),
            "SSH: не удалось подключиться для проверки ключа");
}

}  // namespace
}  // namespace corvel
