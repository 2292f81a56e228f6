#include "corvel/ssh/key_exchange.h"

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <ranges>
#include <span>
#include <utility>

#include "base/base64.h"
#include "base/result.h"
#include "base/utf8.h"
#include "corvel/ssh/wire.h"
#include "platform/os/network.h"
#include "platform/os/random.h"
#include "platform/os/thread_pool.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;
using platform::Socket;
using platform::Want;

namespace {

std::unexpected<base::Error> bad_answer() {
  return refuse("Некорректный ответ SSH при запросе ключа сервера");
}
std::unexpected<base::Error> hung_up() {
  return refuse("SSH: сервер прервал проверку ключа");
}

// ---- The connection ----

Result<Socket> connect(const std::string& host, uint16_t port, base::Instant deadline) {
  for (const auto& address : TRY(platform::network().resolve(host, port))) {
    if (auto socket = platform::network().connect(address, deadline)) return socket;
  }
  return base::fail(ErrorKind::NotConnected, "no address answers");
}

/// A connection that is looked for in the background: nothing calls off the system's search for a
/// name.
struct Search {
  explicit Search(platform::Wake ended) : ended(std::move(ended)) {}

  const platform::Wake ended;
  std::mutex lock;
  std::optional<Socket> found;  // under the lock
};

Result<Socket> connect(const SshTarget& target, const SshDeadline& deadline) {
  auto search = std::make_shared<Search>(TRY(platform::Wake::create()));
  platform::pool().run([search, host = target.host, port = target.port, until = deadline.deadline] {
    if (auto socket = connect(host, port, until)) {
      std::lock_guard held(search->lock);
      search->found = *std::move(socket);
    }
    search->ended.set();
  });
  TRY(deadline.await(search->ended.descriptor(), Want::Read));
  std::lock_guard held(search->lock);
  if (!search->found) return refuse("SSH: не удалось подключиться для проверки ключа");
  TRY(search->found->set_blocking(false));
  return *std::move(search->found);
}

/// The server, as far as one can speak with it before anything is secret.
class Server {
 public:
  Server(Socket socket, const SshDeadline& deadline)
      : socket_(std::move(socket)), deadline_(deadline) {}

  Result<> write(std::string_view bytes) {
    while (!bytes.empty()) {
      auto count = socket_.write(bytes);
      if (count) {
        bytes.remove_prefix(*count);
      } else if (count.error().kind == ErrorKind::WouldBlock) {
        TRY(deadline_.await(socket_.descriptor(), Want::Write));
      } else {
        return hung_up();
      }
    }
    return {};
  }

  /// The next so many bytes.
  Result<std::string> read(size_t count) {
    while (unread_.size() < count) {
      std::array<char, 8192> buffer;
      auto came = socket_.read(buffer);
      if (came && *came > 0) {
        unread_.append(buffer.data(), *came);
      } else if (!came && came.error().kind == ErrorKind::WouldBlock) {
        TRY(deadline_.await(socket_.descriptor(), Want::Read));
      } else {
        return hung_up();
      }
    }
    std::string taken = unread_.substr(0, count);
    unread_.erase(0, count);
    return taken;
  }

 private:
  Socket socket_;
  const SshDeadline& deadline_;
  std::string unread_;
};

// ---- What both say ----

enum Message : char { KeyExchangeOffer = 20, ExchangeBegins = 30, ExchangeAnswer = 31 };

/// Skips what a server may say before it names its version.
Result<> read_version(Server& server) {
  constexpr int most_lines = 32;
  constexpr size_t longest_line = 255;
  for (int skipped = 0; skipped <= most_lines; ++skipped) {
    std::string line;
    while (!line.ends_with('\n')) {
      if (line.size() == longest_line) return bad_answer();
      line += TRY(server.read(1));
    }
    if (line.starts_with("SSH-2.0-")) return {};
    if (line.starts_with("SSH-")) return bad_answer();
  }
  return bad_answer();
}

Result<> send_packet(Server& server, std::string_view payload) {
  // The whole packet is a multiple of 8 bytes.
  size_t padding = 11 - payload.size() % 8;
  std::string packet;
  append_u32(packet, static_cast<uint32_t>(1 + payload.size() + padding));
  packet += static_cast<char>(padding);
  packet += payload;
  packet += TRY(platform::random_bytes(padding));
  return server.write(packet);
}

/// What follows the message's number.
Result<std::string> read_packet(Server& server, Message expected) {
  constexpr size_t shortest = 12;
  constexpr size_t longest = 35'000;
  // Who hangs up in the middle of a packet has answered badly, too.
  auto read = [&](size_t count) -> Result<std::string> {
    auto bytes = server.read(count);
    if (!bytes && bytes.error() == hung_up().error()) return bad_answer();
    return bytes;
  };
  size_t size = *WireReader(TRY(read(4))).u32();
  if (size < shortest || size > longest || size % 8 != 4) return bad_answer();
  std::string packet = TRY(read(size));
  size_t padding = static_cast<unsigned char>(packet[0]);
  if (padding < 4 || size < padding + 2 || packet[1] != expected) return bad_answer();
  return packet.substr(2, size - padding - 2);
}

/// What we offer for each purpose, the best first. Nothing will be encrypted, but a server wants an
/// offer.
constexpr std::array<std::string_view, 8> offer = {
    "curve25519-sha256,curve25519-sha256@libssh.org",
    "ssh-ed25519,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,rsa-sha2-512,"
    "rsa-sha2-256",
    "aes128-ctr,aes256-ctr",
    "aes128-ctr,aes256-ctr",
    "hmac-sha2-256,hmac-sha2-512",
    "hmac-sha2-256,hmac-sha2-512",
    "none",
    "none",
};
constexpr size_t host_key_list = 1;
constexpr size_t cookie_size = 16;

Result<std::string> make_offer() {
  std::string payload(1, KeyExchangeOffer);
  payload += TRY(platform::random_bytes(cookie_size));
  for (std::string_view list : offer) append_string(payload, list);
  append_string(payload, "");  // languages, both ways
  append_string(payload, "");
  payload.append(5, '\0');
  return payload;
}

std::optional<std::string_view> first_common(std::string_view ours, std::string_view theirs) {
  for (auto mine : std::views::split(ours, ',')) {
    for (auto other : std::views::split(theirs, ',')) {
      if (std::ranges::equal(mine, other)) return std::string_view(mine);
    }
  }
  return std::nullopt;
}

/// The kind of signature that the server will show its key with.
Result<std::string_view> choose_signature(std::string_view answer) {
  if (answer.size() < cookie_size) return bad_answer();
  WireReader lists(answer.substr(cookie_size));
  std::array<std::string_view, 10> theirs;
  for (std::string_view& list : theirs) {
    auto read = lists.string();
    if (!read || !base::is_valid_utf8(*read)) return bad_answer();
    list = *read;
  }
  // The server has not guessed what we choose, and the bytes without a meaning are 0.
  if (lists.rest() != std::string_view("\0\0\0\0\0", 5)) return bad_answer();
  std::array<std::string_view, offer.size()> chosen;
  for (size_t kind = 0; kind < offer.size(); ++kind) {
    auto common = first_common(offer[kind], theirs[kind]);
    if (!common) return refuse("SSH: нет общего алгоритма для проверки ключа сервера");
    chosen[kind] = *common;
  }
  return chosen[host_key_list];
}

/// The key that the server shows in the exchange. Its signature is not checked: whether the key is
/// the right one is for a person to say.
Result<HostKey> read_host_key(std::string_view answer, std::string_view signature_type) {
  WireReader parts(answer);
  auto key = parts.string();
  auto point = parts.string();
  auto signature = parts.string();
  bool has_point = point && point->size() == 32 && std::ranges::count(*point, '\0') < 32;
  if (!key || !has_point || !signature || !parts.rest().empty()) return bad_answer();

  WireReader signature_parts(*signature);
  bool has_type = signature_parts.string() == signature_type;
  auto bytes = signature_parts.string();
  if (!has_type || !bytes || bytes->empty() || !signature_parts.rest().empty()) return bad_answer();

  bool is_rsa = signature_type.starts_with("rsa-sha2-");
  return normalize_host_key(is_rsa ? "ssh-rsa" : signature_type, base::encode_base64(*key));
}

}  // namespace

Result<HostKey> ask_host_key(const SshTarget& target, const SshDeadline& deadline) {
  Server server(TRY(connect(target, deadline)), deadline);
  TRY(server.write("SSH-2.0-CorvelKeyProbe\r\n"));
  TRY(read_version(server));
  TRY(send_packet(server, TRY(make_offer())));
  std::string answer = TRY(read_packet(server, KeyExchangeOffer));
  std::string_view signature_type = TRY(choose_signature(answer));

  // Any 32 bytes are a point of the curve, and the secret behind it is never needed.
  auto point = platform::random_bytes(32);
  if (!point) return refuse("SSH: ошибка создания разового ключа");
  std::string begin(1, ExchangeBegins);
  append_string(begin, *point);
  TRY(send_packet(server, begin));
  return read_host_key(TRY(read_packet(server, ExchangeAnswer)), signature_type);
}

}  // namespace corvel
