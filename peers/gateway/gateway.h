// A gateway: lets paired clients through to the brains of this machine, over TLS on 127.0.0.1.
//
//   auto gateway = TRY(Gateway::start({.folder = folder, .instance = "test"}));
//   std::string reply = TRY(gateway->invite(Invitation::Shared));   // parse_pairing_text() reads
//   it
//   ... a client comes with it ...
//   gateway->answer(Answer::Allow, patience);
//
// Started again with the same folder and port it is the same gateway: its certificate, the keys of
// its devices and its invitations stay. Any thread may call it. When the object goes, so do its
// clients.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/instant.h"
#include "base/result.h"
#include "headless/records/gateway.h"
#include "platform/os/socket.h"

namespace gateway {

using headless::gateway::AskedDevice;

/// Another machine that the gateway leads to. Here that is another brain of this one.
struct Machine {
  std::string name;
  /// The brain's. It names the machine in the catalog, too.
  std::string instance;
  uint64_t revision = 1;
};

struct Options {
  /// Where it keeps what outlives it.
  std::string folder;
  /// 0: any free one.
  uint16_t port = 0;
  /// The brain beside the gateway; empty for the usual one.
  std::string instance;
  /// Starts that brain. Called when somebody comes and it doesn't run, once for all who wait.
  /// Empty: it is somebody else's business.
  std::function<void()> start_mux;
  std::vector<Machine> machines;
  /// Whether clients may read files.
  bool allows_files = true;
  /// Whether panes have captions, though no language model writes them (captions.h).
  bool has_captions = false;
  /// Where its owner's requests arrive; empty: nowhere.
  std::string control_socket;
  /// The newest version of them that it understands.
  uint32_t owner_protocol = 3;
  /// Called on the client's thread when a device waits to be let in.
  std::function<void(const AskedDevice&)> on_ask;
};

enum class Invitation {
  Shared,
  Owner,  // issued over SSH: the client has to have the gateway's nonce answered
};
enum class Answer { Allow, Refuse };

class Gateway {
 public:
  static base::Result<std::unique_ptr<Gateway>> start(Options options);
  ~Gateway();

  platform::SocketAddress address() const;
  /// SHA-256 of the certificate in 64 lower-case hexadecimal digits.
  const std::string& fingerprint() const;

  /// A new invitation for one device, as the reply of a server's command for it. It lasts ten
  /// minutes.
  base::Result<std::string> invite(Invitation kind);
  /// Answers for the device that has waited longest. Where there is none it waits for one, and
  /// gives none when nobody comes in time.
  std::optional<AskedDevice> answer(Answer answer, std::chrono::milliseconds patience = {});
  /// Cuts a device off and forgets its key; false where none has this id.
  base::Result<bool> revoke(std::string_view device_id);
  /// When somebody has last typed or asked for something; at first the gateway's start.
  base::Instant last_input() const;

 private:
  struct State;
  explicit Gateway(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace gateway
