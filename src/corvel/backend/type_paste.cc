/*
 * Sends a paste as a single frame and returns a channel for the brain's verdict. The input lock is
 * held from numbering to writing, so pastes go out in the order of their numbers.
 */
#include "corvel/backend/type_paste.h"

#include <utility>

#include "base/utf8.h"
#include "headless/mux/connection.h"
#include "headless/mux/resend_store.h"

namespace corvel {

using headless::PaneStream;
using headless::PasteVerdict;

std::optional<VerdictReceiver> type_paste(PaneStream& pane,
                                          const headless::MuxConnection& connection, uint8_t reader,
                                          std::string_view text,
                                          const std::function<bool()>& claim) {
  if (!base::is_valid_utf8(text)) return {};
  PaneStream::InputLock input = pane.lock_input();
  uint64_t seq = headless::next_input_seq();
  auto [waiter, verdict] = base::channel<PasteVerdict>(1);
  {
    PaneStream::StateLock state = pane.lock_state();
    bool is_open = !state->closed && !state->ended && state->connection.lock().get() == &connection;
    // `claim` stands last, so it is asked only once the pane and connection are found open.
    if (!is_open || !connection.is_open() || !claim()) return {};
    // The waiter is registered before the frame is written, so even an immediate verdict finds it.
    state->await_verdict(seq, std::move(waiter));
    append_frame(input.batch, state->stream, mux_proto::Text{seq, reader, text});
  }
  // Where writing fails, the waiter sees its channel close: nobody knows how much got through.
  if (!pane.write_frames(input, input.batch)) pane.lock_state()->forget_verdict(seq);
  return std::move(verdict);
}

}  // namespace corvel
