// Typing a paste as one piece: the program in the pane gets all of it or nothing, and its writer
// hears from the brain which. Any thread may type.
#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "base/channel.h"
#include "headless/mux/pane_stream.h"

namespace headless {
class MuxConnection;
}

namespace corvel {

inline constexpr size_t longest_paste = 1 << 20;
/// How long to wait for the brain's word.
inline constexpr std::chrono::seconds verdict_patience{3};

using VerdictReceiver = base::Receiver<headless::PasteVerdict>;

/// `claim` is asked at the last moment whether it may still be typed, and is not asked again.
/// `reader` are the flags of mux_proto::Text. None when it was not typed, as with text that isn't
/// valid UTF-8, which would end the connection.
std::optional<VerdictReceiver> type_paste(headless::PaneStream& pane,
                                          const headless::MuxConnection& connection, uint8_t reader,
                                          std::string_view text,
                                          const std::function<bool()>& claim);

}  // namespace corvel
