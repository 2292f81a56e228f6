/*
 * Implements the clipboard functions of Win32 on top of the desktop's own clipboard. OpenClipboard
 * gives the thread a Session, which keeps what was read and written until CloseClipboard. New
 * content is collected there after EmptyClipboard, and others are offered it on closing. Reading
 * looks at that content first, then at what this program offers already, and only then asks
 * another program.
 */
#include "platform/desktop/clipboard.h"

#include <algorithm>
#include <chrono>
#include <memory>

#include "platform/desktop/clipboard_connection.h"
#include "platform/desktop/clipboard_formats.h"
#include "platform/desktop/drag_drop.h"
#include "platform/desktop/incoming_data.h"

namespace platform {

// An HGLOBAL points to one of these. Locks are merely counted, and the bytes stay where they are.
struct GlobalBlock {
  std::string bytes;
  int locks = 0;
};

namespace {

/// What a thread that has the clipboard open has seen and written.
struct Session {
  /// The content to be, once it was emptied.
  std::optional<std::vector<ClipboardEntry>> written;
  // How long to wait for the program that owns the content.
  std::chrono::milliseconds patience{500};
  // Asked for once and then kept, so EnumClipboardFormats finds its place in the same list each
  // time.
  std::optional<std::vector<std::pair<UINT, std::string>>> offered;  // formats and their types
  // Tells a missing answer from an empty clipboard; both leave `offered` empty.
  bool is_owner_silent = false;
  // Blocks made by GetClipboardData and those that SetClipboardData took over. They are deleted
  // with the session, so their handles are good until the clipboard is closed.
  std::vector<std::unique_ptr<GlobalBlock>> given;
  std::unique_ptr<OwnedFileList> files;
};
thread_local std::unique_ptr<Session> session;  // null while it is closed

/// Null where this thread doesn't have the clipboard.
Session* my_session() {
  if (!session) SetLastError(ERROR_ACCESS_DENIED);
  return session.get();
}

const std::vector<std::pair<UINT, std::string>>& offered(Session& session) {
  if (session.offered) return *session.offered;
  std::vector<std::pair<UINT, std::string>> formats;
  auto add = [&](UINT format, std::string type) {
    // Several types can mean the same format, and the first one wins. A 0 is left out, as
    // EnumClipboardFormats needs it for the start and the end.
    auto same = std::ranges::find(formats, format, &std::pair<UINT, std::string>::first);
    if (format != 0 && same == formats.end()) formats.emplace_back(format, std::move(type));
  };
  if (ClipboardContent own = own_clipboard()) {
    // No type is needed: memory_of takes own content by its format before it looks at this list.
    for (const ClipboardEntry& entry : *own) add(entry.format, "");
  } else {
    auto types = offered_types(session.patience);
    session.is_owner_silent = !types;
    if (!types) types.emplace();
    for (const std::string& type : *types) {
      const UINT format = format_of_type(type);
      // Programs on Wayland name "text/plain" first, and that has "\u043f" in place of "п".
      const std::vector<std::string> best_first = types_of_format(format);
      // Searches in the order of `best_first`, so the order in which the other program names its
      // types doesn't matter.
      const auto best = std::ranges::find_first_of(best_first, *types);
      add(format, best == best_first.end() ? type : *best);
    }
  }
  return session.offered.emplace(std::move(formats));
}

base::Result<std::string> memory_of(Session& session, UINT format, size_t most_bytes) {
  auto in = [&](const std::vector<ClipboardEntry>& content) -> base::Result<std::string> {
    auto found = std::ranges::find(content, format, &ClipboardEntry::format);
    if (found == content.end()) return base::fail(base::ErrorKind::NotFound, "");
    if (found->memory.size() > most_bytes) return base::fail(base::ErrorKind::TooLarge, "");
    return found->memory;
  };
  // Once the clipboard was emptied, the older content is out of sight for this thread, even if
  // nothing has been written yet.
  if (session.written) return in(*session.written);
  if (ClipboardContent own = own_clipboard()) return in(*own);
  for (auto& [known, type] : offered(session)) {
    if (known == format)
      return from_exchanged(format, type,
                            TRY(fetch_from_clipboard(type, most_bytes, session.patience)));
  }
  // Without an answer nobody knows whether the format is there, so that is reported as a timeout.
  const auto kind = session.is_owner_silent ? base::ErrorKind::TimedOut : base::ErrorKind::NotFound;
  return base::fail(kind, "");
}

DWORD error_of(base::ErrorKind kind) {
  switch (kind) {
    case base::ErrorKind::TimedOut: return ERROR_TIMEOUT;
    case base::ErrorKind::TooLarge: return ERROR_FILE_TOO_LARGE;
    default: return ERROR_NOT_FOUND;
  }
}

}  // namespace

// ---- Memory ----

HGLOBAL GlobalAlloc(UINT, size_t bytes) {
  // The bytes are zero whatever the flags say.
  return new GlobalBlock{std::string(bytes, '\0')};
}

HGLOBAL GlobalFree(HGLOBAL memory) {
  // Only for memory that is still the caller's: the session deletes what it took over or gave out.
  delete memory;
  return nullptr;
}

void* GlobalLock(HGLOBAL memory) {
  if (!memory) {
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
  }
  ++memory->locks;
  return memory->bytes.data();
}

BOOL GlobalUnlock(HGLOBAL memory) {
  // False is also the answer when the last lock goes, as 0 > 0 is false. The cleared error says
  // that nothing failed.
  SetLastError(ERROR_SUCCESS);
  return --memory->locks > 0;
}

size_t GlobalSize(HGLOBAL memory) {
  return memory ? memory->bytes.size() : 0;
}

// ---- The clipboard ----

BOOL OpenClipboard(HWND) {
  // A second opening fails on the same thread too. Other threads have sessions of their own.
  if (session) {
    SetLastError(ERROR_ACCESS_DENIED);
    return false;
  }
  session = std::make_unique<Session>();
  return true;
}

BOOL SetClipboardPatience(DWORD milliseconds) {
  Session* mine = my_session();
  if (!mine) return false;
  mine->patience = std::chrono::milliseconds(milliseconds);
  return true;
}

BOOL CloseClipboard() {
  Session* mine = my_session();
  if (!mine) return false;
  // A session that only read leaves the clipboard alone. One that was emptied and got nothing new
  // offers empty content.
  if (mine->written) {
    offer_on_clipboard(
        std::make_shared<const std::vector<ClipboardEntry>>(std::move(*mine->written)));
  }
  session.reset();
  return true;
}

BOOL EmptyClipboard() {
  Session* mine = my_session();
  if (!mine) return false;
  // Also drops what was written since an earlier call. Other programs notice nothing before the
  // clipboard is closed.
  mine->written.emplace();
  return true;
}

HGLOBAL SetClipboardData(UINT format, HGLOBAL memory) {
  Session* mine = my_session();
  // EmptyClipboard has to come first. Where this returns null, the memory still belongs to the
  // caller.
  if (!mine || !mine->written || !memory) return nullptr;
  // A format has one entry at most, and the last one written counts.
  std::erase_if(*mine->written,
                [&](const ClipboardEntry& entry) { return entry.format == format; });
  mine->written->push_back({format, memory->bytes});
  mine->given.emplace_back(memory);
  return memory;
}

HGLOBAL GetClipboardData(UINT format) {
  return GetClipboardDataWithin(format, IncomingData::usual_limit);
}

HGLOBAL GetClipboardDataWithin(UINT format, size_t most_bytes) {
  Session* mine = my_session();
  if (!mine) return nullptr;
  base::Result<std::string> memory = memory_of(*mine, format, most_bytes);
  if (!memory) {
    SetLastError(error_of(memory.error().kind));
    return nullptr;
  }
  if (format == CF_HDROP) {
    // This handle belongs to a file list and not to a GlobalBlock, so GlobalLock can't take it.
    // Asking again replaces the list and ends the earlier handle.
    mine->files = std::make_unique<OwnedFileList>(files_of_uris(*memory));
    return reinterpret_cast<HGLOBAL>(mine->files->handle());
  }
  mine->given.push_back(std::make_unique<GlobalBlock>(std::move(*memory)));
  return mine->given.back().get();
}

UINT EnumClipboardFormats(UINT after) {
  Session* mine = my_session();
  if (!mine) return 0;
  const auto& formats = offered(*mine);
  auto next = formats.begin();
  // With the formats 13 and 15, 0 gives 13, 13 gives 15, and 15 gives 0. A format that isn't in
  // the list ends it as well.
  if (after) {
    next = std::ranges::find(formats, after, &std::pair<UINT, std::string>::first);
    if (next != formats.end()) ++next;
  }
  // Tells the end of the list from a clipboard that isn't open, which gives 0 too.
  SetLastError(ERROR_SUCCESS);
  return next == formats.end() ? 0 : next->first;
}

int CountClipboardFormats() {
  Session* mine = my_session();
  return mine ? static_cast<int>(offered(*mine).size()) : 0;
}

BOOL IsClipboardFormatAvailable(UINT format) {
  // Lives for this call only, so each call without an open clipboard asks the owner anew.
  Session asking;  // needs no open clipboard
  Session& asked = session ? *session : asking;
  const auto& formats = offered(asked);
  // After false, ERROR_TIMEOUT means that the owner didn't answer, and not that the format is
  // missing.
  SetLastError(asked.is_owner_silent ? ERROR_TIMEOUT : ERROR_SUCCESS);
  return std::ranges::count(formats, format, &std::pair<UINT, std::string>::first) > 0;
}

DWORD GetClipboardSequenceNumber() {
  return clipboard_sequence();
}

}  // namespace platform
