// The clipboard between programs: a thread with a connection of its own to the X
// server. It answers others while our windows are busy, and fetches what they have.
#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/desktop/types.h"

namespace platform {

struct ClipboardEntry {
  UINT format;
  std::string memory;
};
using ClipboardContent = std::shared_ptr<const std::vector<ClipboardEntry>>;

// Any thread. Without a display the clipboard belongs to this program alone.

/// From now on others get this. Null for nothing: the clipboard is then empty.
void offer_on_clipboard(ClipboardContent content);
/// What this program offers; null when another does.
ClipboardContent own_clipboard();
/// What the other program offers, in its order ("image/png"). An error where it doesn't answer
/// before `patience` ends.
base::Result<std::vector<std::string>> offered_types(std::chrono::milliseconds patience);
/// "Not found" when the program has no such data, "timed out" when it doesn't answer, and "too
/// large" as soon as more has come than that.
base::Result<std::string> fetch_from_clipboard(const std::string& type, size_t most_bytes,
                                               std::chrono::milliseconds patience);
DWORD clipboard_sequence();

/// The program ends: a clipboard manager may take over what we offer.
void close_clipboard_connection();

}  // namespace platform
