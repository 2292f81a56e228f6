// Takes the bytes of a transport apart into frames, in place: one buffer is read
// into and reused.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "base/result.h"
#include "headless/mux/transport.h"
#include "mux_proto/frame.h"

namespace headless {

class FrameReader {
 public:
  explicit FrameReader(std::shared_ptr<MuxTransport> transport)
      : transport_(std::move(transport)) {}

  /// Skips everything up to the end of a line; what a login shell prints may come
  /// before it.
  base::Result<> skip_to_line(std::string_view line);

  /// Waits for the next frame; none at the end of the stream. The frame stays
  /// valid until the next call. `part_came` is called when bytes arrived that don't
  /// complete it.
  base::Result<std::optional<mux_proto::Frame>> next(const std::function<void()>& part_came = {});

 private:
  std::string_view held() const { return {buffer_.get() + begin_, end_ - begin_}; }
  base::Result<bool> read_more(size_t wanted);
  void make_room(size_t wanted);

  std::shared_ptr<MuxTransport> transport_;
  std::unique_ptr<char[]> buffer_;
  size_t size_ = 0;
  // What was read and not taken. The frame given last is taken by the next call.
  size_t begin_ = 0;
  size_t end_ = 0;
  size_t given_ = 0;
};

}  // namespace headless
