// A speech service on this machine, over TLS on 127.0.0.1.
//
//   auto service = TRY(Service::start({.text = "сделай паузу"}));
//   ... a client connects to service->port(), and trusts service->root() ...
//
// The key "refused" is none, and "spent" has no quota left. Any thread may call it. When the object
// goes, so do its clients.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "base/result.h"

namespace speech {

struct Options {
  /// 0: any free one.
  uint16_t port = 0;
  /// What it understands, whatever is said. Spaces part the words.
  std::string text = "покажи что изменилось с прошлой недели";
  /// Where it writes what it hears, anew for each client. Empty: nowhere.
  std::string sound_file = {};
};

class Service {
 public:
  static base::Result<std::unique_ptr<Service>> start(Options options);
  ~Service();

  uint16_t port() const;
  /// The authority that vouches for it, as a PEM block.
  const std::string& root() const;
  /// What the last client that finished, or went, has said.
  std::string sound() const;

  // ---- Orders ----

  /// For the clients that come from now on.
  void understand(std::string text);
  /// Sends this message, whatever it is, to all clients.
  void say(std::string message);
  /// Clients hear nothing any more, also not those that come. Or they do again.
  void keep_silent(bool silent);
  /// Goes without a word.
  void hang_up();

 private:
  struct State;
  explicit Service(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace speech
