/*
 * Feeds one client from its pane's output, as fast as the client allows. Messages from the client
 * come in through take(): input goes on to the pane, the others change what send_some() decides
 * by. One call of send_some() sends at most a screen, a resize or a piece of output, acks aside,
 * and is to be repeated while it returns true. sent_ is the client's place in the output; where
 * the log can't go on from there, a drawing of the whole screen takes the place of what is
 * missing.
 */
#include "peers/brain/attachment.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "peers/brain/outbox.h"
#include "peers/brain/pane.h"

namespace brain {

using base::Instant;

namespace {

// With enough credit, 150,000 waiting bytes go out as 65,536, 65,536 and 18,928.
constexpr size_t longest_output = 64 << 10;
/// A client that takes nothing for so long no longer holds up the pane. It gets the
/// screen when it goes on.
constexpr std::chrono::seconds patience{2};
constexpr std::chrono::milliseconds longest_ack_delay{2};

}  // namespace

Attachment::Attachment(std::shared_ptr<Pane> pane, Outbox& outbox, uint32_t stream, uint64_t client,
                       int history, Instant now)
    : pane_(std::move(pane)),
      outbox_(outbox),
      stream_(stream),
      client_(client),
      history_(history),
      last_sent_(now) {
  pane_->attach(this);
}

Attachment::~Attachment() {
  // Others may keep the pane alive, and it would be left with a pointer to nothing.
  pane_->detach(this);
}

// ---- From the client ----

void Attachment::take(const mux_proto::Input& input, Instant now) {
  pane_->type({this, input.input_seq, std::string(input.bytes)}, client_, now);
}

void Attachment::take(const mux_proto::Text& text, Instant now) {
  bool fenced = text.reader & mux_proto::Text::fenced;
  pane_->type({this, text.input_seq, std::string(text.text), fenced}, client_, now);
}

void Attachment::take(const mux_proto::Resize& resize, Instant) {
  // resized() puts this number into its answer, so it must be set before the pane is asked.
  resize_gen_ = resize.gen;
  CellSize cell;
  // 800 x 480 pixels for 80 columns and 24 rows give cells of 10 x 20. Zero columns or rows never
  // get to the division, and the cell keeps its default.
  if (resize.px_w >= resize.cols && resize.px_h >= resize.rows && resize.cols && resize.rows) {
    cell = {resize.px_w / resize.cols, resize.px_h / resize.rows};
  }
  // Whoever asks for an impossible size is told the one that there is.
  if (!pane_->resize({resize.cols, resize.rows}, cell)) resized();
}

void Attachment::take(const mux_proto::Credit& credit, Instant) {
  credit_ += credit.bytes;
}

void Attachment::take(const mux_proto::Resume& resume, Instant now) {
  paused_ = false;
  last_sent_ = now;
  sent_ = resume.have_offset;
  // A place beyond the end can't be continued from. One that is too old is noticed by send_some().
  if (sent_ > pane_->output().end()) wants_screen_ = true;
}

void Attachment::take(const mux_proto::Refresh&, Instant) {
  paused_ = false;
  wants_screen_ = true;
}

// ---- To the client ----

void Attachment::send(const mux_proto::Message& message) {
  outbox_.add(stream_, message);
}

void Attachment::send_acks() {
  for (const mux_proto::InputAck& ack : acks_) send(ack);
  acks_.clear();
}

std::optional<Instant> Attachment::due() const {
  if (acks_.empty()) return {};
  return first_ack_ + longest_ack_delay;
}

bool Attachment::send_some(Instant now) {
  // Comes before the check for a pause, so a paused client still gets its acks.
  if (!acks_.empty() && (now >= *due() || pane_->end_text())) send_acks();
  if (over_ || paused_) return false;
  const OutputLog& output = pane_->output();
  if (sent_ < output.begin()) wants_screen_ = true;
  if (wants_screen_) {
    // A screen needs some credit but uses up none.
    if (credit_ == 0) return false;
    last_sent_ = now;
    send_screen();
    return true;
  }
  if (!resizes_.empty() && resizes_.front().at_offset <= sent_) {
    send(resizes_.front());
    resizes_.pop_front();
    return true;
  }
  // Output stops where the size changed, so the client draws each byte at its proper size. With
  // 100 sent, a resize at 150 and the end at 400, it gets 50 bytes, the resize, then 250 bytes.
  uint64_t stop = resizes_.empty() ? output.end() : resizes_.front().at_offset;
  uint64_t length = std::min({stop - sent_, credit_, uint64_t{longest_output}});
  if (length > 0) {
    send(mux_proto::Output{
        .offset = sent_, .input_ack = typed_, .bytes = output.from(sent_).substr(0, length)});
    send_acks();
    sent_ += length;
    credit_ -= length;
    last_sent_ = now;
    return true;
  }
  // A client that has everything isn't slow, so its patience starts anew. The end is told only
  // after the last output.
  if (sent_ == output.end()) {
    last_sent_ = now;
    if (pane_->end_text()) {
      send(mux_proto::StreamEnd{.reason = 1, .text = *pane_->end_text()});
      over_ = true;
    }
  }
  return false;
}

void Attachment::send_screen() {
  Screen::Drawing screen = pane_->screen().draw(history_);
  platform::TerminalSize size = pane_->screen().size();
  // The drawing contains all output up to here, so the next piece has to start at this place.
  sent_ = pane_->output().end();
  wants_screen_ = false;
  send(mux_proto::Snapshot{.offset = sent_,
                           .cols = static_cast<uint16_t>(size.columns),
                           .rows = static_cast<uint16_t>(size.lines),
                           .history = static_cast<uint32_t>(screen.history),
                           .bytes = screen.bytes});
  // The screen has the last size already; only the answer to the client is missing.
  if (resizes_.size() > 1) resizes_.erase(resizes_.begin(), resizes_.end() - 1);
}

// ---- From the pane ----

void Attachment::input_typed(uint64_t seq, uint64_t offset, Instant now) {
  typed_ = seq;
  // Later acks don't move the time, so the first never waits longer than longest_ack_delay.
  if (acks_.empty()) first_ack_ = now;
  acks_.push_back({seq, offset});
}

void Attachment::input_dropped(uint64_t seq, uint32_t limit, std::string_view reason) {
  send(mux_proto::InputDropped{seq, limit, std::string(reason)});
}

void Attachment::resized() {
  constexpr size_t most_resizes = 64;
  platform::TerminalSize size = pane_->screen().size();
  resizes_.push_back({.gen = resize_gen_,
                      .cols = static_cast<uint16_t>(size.columns),
                      .rows = static_cast<uint16_t>(size.lines),
                      .at_offset = pane_->output().end()});
  // A client that takes nothing would let the list grow; the screen cuts it down to the last
  // entry.
  if (resizes_.size() > most_resizes) wants_screen_ = true;
}

Instant Attachment::waits_until() const {
  // True once another read of the pane could push unsent output out of the log. The pane then
  // waits for two seconds after the last sending at most.
  bool lags = !over_ && !paused_ && !wants_screen_ &&
              pane_->output().end() - sent_ > OutputLog::kept - Pane::longest_read;
  return lags ? last_sent_ + patience : Instant();
}

}  // namespace brain
