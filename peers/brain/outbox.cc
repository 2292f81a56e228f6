#include "peers/brain/outbox.h"

namespace brain {

/// Memory that is kept when everything is written.
static constexpr size_t usual_size = 1 << 20;

base::Result<> Outbox::write_to(const platform::Socket& socket) {
  while (!empty()) {
    auto count = socket.write(bytes());
    if (!count && count.error().kind == base::ErrorKind::WouldBlock) break;
    written_ += TRY(std::move(count));
  }
  // A client that always lags a little must not make the text longer and longer.
  if (written_ > bytes_.size() / 2) bytes_.erase(0, std::exchange(written_, 0));
  if (bytes_.empty() && bytes_.capacity() > usual_size) bytes_.shrink_to_fit();
  return {};
}

}  // namespace brain
