/*
 * Opens a pane over a connection under a new stream number. open_pane() first makes the pane known
 * to the mirror, the connection and the host's list, then sends the open request and, where asked,
 * the size. At last resend_input() types what was left unconfirmed. The order matters: answers
 * need a subscriber, and input needs a pane that was opened.
 */
#include "headless/mux/open_pane.h"

#include <fmt/format.h>

#include "headless/mux/trace_log.h"

namespace headless {
namespace {

/// Types what an upgrade of the brain left unconfirmed.
void resend_input(PaneStream& pane, uint32_t stream, const platform::Clock& clock) {
  // Held until the write is done, so that new typing can't get ahead of the old.
  PaneStream::InputLock input = pane.lock_input();
  auto unacknowledged = pane.resend()->take_unacknowledged(pane.pane_id(), clock.now());
  if (unacknowledged.lost)
    trace_event("mux-resend", fmt::format("{}: unacknowledged input is lost", pane.pane_id()));
  size_t count = unacknowledged.inputs.size();
  if (count == 0) return;
  for (const PendingInput& pending : unacknowledged.inputs) {
    // The inputs keep their sequence numbers, though the stream is a new one.
    append_frame(input.batch, stream, mux_proto::Input{pending.seq, pending.bytes});
  }
  // A failure here is just logged; open_pane() still returns the pane.
  if (auto written = pane.write_frames(input, input.batch); !written) {
    trace_event("mux-resend", fmt::format("{}: {}", pane.pane_id(), written.error().text));
  }
  trace_event("mux-resend", fmt::format("{}: {} input{} the upgrade left unacknowledged sent again",
                                        pane.pane_id(), count, count == 1 ? "" : "s"));
}

}  // namespace

base::Result<OpenedPane> open_pane(const PaneHost& host, std::shared_ptr<PaneMirror> mirror,
                                   const std::string& pane_id, const PaneSize& size, uint64_t epoch,
                                   OpenSize how) {
  MuxConnection& connection = *host.connection;
  auto pane = std::make_shared<PaneStream>(pane_id, host.connection, host.resend, mirror);
  auto link = std::make_shared<PaneLink>(host.connection, pane);

  uint32_t stream = connection.next_stream();
  pane->attach(stream);
  mirror->set_stream(host.connection, stream);
  connection.subscribe(stream, pane);
  host.panes->add(pane);

  // The open request leads the batch, and a size goes out in the same write behind it.
  std::string batch =
      encode_frame(mux_proto::Open{json::to_text(mux_proto::OpenRecord{.pane = pane_id})}, stream);
  switch (how) {
    case OpenSize::Claim:
    case OpenSize::Report:
      // Both cases send the size now and differ in the flag, which is true for a claim.
      append_frame(batch, stream, link->resize(size, how == OpenSize::Claim));
      break;
    // Neither this case nor the next adds to the batch.
    case OpenSize::Remember: link->remember_size(size); break;
    case OpenSize::ClaimNext: link->force_next_resize(); break;
  }
  if (auto written = connection.write_frames(batch); !written) {
    // Takes back the subscription made above, since the request was not written.
    connection.unsubscribe(stream);
    pane->close();
    return base::fail(written.error().kind,
                      fmt::format("pane {} could not be opened: {}", pane_id, written.error().text),
                      written.error().number);
  }
  resend_input(*pane, stream, connection.clock());
  return OpenedPane{pane_id, std::move(link), std::move(pane), std::move(mirror), epoch};
}

}  // namespace headless
