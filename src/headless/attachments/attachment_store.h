// Where a pasted picture can be put so that the programs in a pane can read it. Each connection
// offers the place that belongs to it (MuxTransport::side_handle).
//
//   std::string receipt = TRY(store->store(stream, png, still_wanted));
//   std::string path = TRY(paste_receipt_path(receipt));   // "~/.ondrel-paste-v1/….png"
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace headless {

class MuxTransport;

/// The folder in the home folder of whoever runs the brain.
inline constexpr std::string_view paste_folder = ".ondrel-paste-v1";

/// Exactly 32 lower-case hexadecimal digits.
bool is_paste_receipt(std::string_view text);
/// The picture's path as a shell beside the brain reads it. A receipt comes from another machine,
/// and must not be able to name anything else.
base::Result<std::string> paste_receipt_path(std::string_view receipt);

inline constexpr std::string_view png_start = "\x89PNG\r\n\x1A\n";
struct PngSize {
  uint32_t width = 0;
  uint32_t height = 0;
};
/// The size that the file's header has; none where the bytes are no PNG.
std::optional<PngSize> png_size(std::string_view png);

/// Asked again and again from the thread that stores, until it gives up.
using StillWanted = std::function<bool()>;

/// Any thread. Errors are English texts, which the user doesn't see.
class AttachmentStore {
 public:
  virtual ~AttachmentStore() = default;

  /// One more pipe to the same place.
  virtual base::Result<std::shared_ptr<MuxTransport>> as_tunnel();
  /// Waits until the picture is there, for the pane with this stream on the store's connection.
  /// Gives the receipt that names it.
  virtual base::Result<std::string> store(uint32_t stream, std::string_view png,
                                          const StillWanted& still_wanted) = 0;
};

}  // namespace headless
