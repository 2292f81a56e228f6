/*
 * Turns what a transport delivers into frames, without copying their bodies out. What held() shows
 * lies between begin_ and end_; next() looks for a whole frame there, and read_more() adds bytes
 * behind it after make_room() has moved or replaced the buffer where needed. There is no lock, so
 * calls must not overlap.
 */
#include "headless/mux/frame_reader.h"

#include <fmt/format.h>

#include <algorithm>

namespace headless {

using base::ErrorKind;
using mux_proto::Frame;

namespace {
constexpr size_t usual_size = 256 << 10;
constexpr size_t first_long_size = 1 << 20;
constexpr size_t longest_preamble = 65'536;
}  // namespace

/// Leaves room behind what is held, for `wanted` bytes in a row if they are few. A
/// long frame gets its memory step by step, as its bytes really come.
void FrameReader::make_room(size_t wanted) {
  size_t length = end_ - begin_;
  size_t size = size_;
  if (wanted <= usual_size) {
    // Also shrinks the buffer again after a long frame. What is held still fits, as callers ask
    // for more bytes than they hold.
    size = usual_size;
  } else if (length == size_ || size_ < first_long_size) {
    // The longest body gets 1 MiB first, then twice as much whenever the buffer is full, and at
    // last the exact size. A frame of 600,009 bytes gets just that at once.
    size = std::min(wanted, std::max(2 * size_, first_long_size));
  }
  if (size == size_ && (begin_ == 0 || begin_ + wanted <= size_)) return;

  std::unique_ptr<char[]> old;
  if (size != size_) {
    old = std::exchange(buffer_, std::make_unique_for_overwrite<char[]>(size));
    size_ = size;
  }
  const char* from = (old ? old : buffer_).get() + begin_;
  std::copy(from, from + length, buffer_.get());
  begin_ = 0;
  end_ = length;
}

/// False at the end of the stream.
base::Result<bool> FrameReader::read_more(size_t wanted) {
  make_room(wanted);
  while (true) {
    auto count = transport_->read({buffer_.get() + end_, size_ - end_});
    if (count) {
      end_ += *count;
      return *count > 0;
    }
    if (count.error().kind != ErrorKind::Interrupted) return std::unexpected(count.error());
  }
}

base::Result<> FrameReader::skip_to_line(std::string_view line) {
  size_t skipped = 0;
  while (true) {
    size_t place = held().find(line);
    if (place != std::string_view::npos) {
      begin_ += place + line.size();
      return {};
    }
    // The line may have begun at the end.
    size_t useless = held().size() - std::min(held().size(), line.size() - 1);
    // With 1000 bytes held and a line of 11, 990 go and 10 stay.
    begin_ += useless;
    skipped += useless;
    if (skipped > longest_preamble) {
      return base::fail(ErrorKind::InvalidData,
                        "the multiplexer printed something else instead of its first line");
    }
    if (!TRY(read_more(line.size()))) {
      return base::fail(ErrorKind::UnexpectedEnd, "the multiplexer ended before its first line");
    }
  }
}

base::Result<std::optional<Frame>> FrameReader::next(const std::function<void()>& part_came) {
  // The body of the last frame lay in the buffer until now, so its bytes are given up here and not
  // when it was returned.
  begin_ += std::exchange(given_, 0);
  if (begin_ == end_) begin_ = end_ = 0;
  for (bool is_part = false;; is_part = true) {
    size_t wanted = mux_proto::header_size;
    if (auto header = mux_proto::read_header(held())) {
      // Checked before make_room() hears of the length.
      if (header->length > mux_proto::longest_body) {
        return base::fail(
            ErrorKind::InvalidData,
            fmt::format("a multiplexer frame of {} bytes is over the limit", header->length));
      }
      wanted += header->length;
      if (held().size() >= wanted) {
        given_ = wanted;
        return Frame{header->stream, header->kind,
                     held().substr(mux_proto::header_size, header->length)};
      }
    }
    if (is_part && part_came) part_came();
    if (TRY(read_more(wanted))) continue;
    // Nothing held means that the stream ended between two frames.
    if (held().empty()) return std::nullopt;
    return base::fail(ErrorKind::UnexpectedEnd, "the multiplexer ended mid-frame");
  }
}

}  // namespace headless
