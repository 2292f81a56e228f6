// The clipboard. It is opened, read or filled, and closed again. Each thread opens it for
// itself; what was written last is in force. Data is a block of memory in the form that
// Windows gives its format:
//
//   CF_UNICODETEXT   UTF-16 with a final NUL
//   CF_DIB           a bitmap without the header of its file
//   CF_HDROP         a list of files, for DragQueryFileW
//   "PNG" and the like, by name: the bytes of the file
//
// A thread of its own answers other programs, so that they never wait for ours.
#pragma once
#include "platform/desktop/types.h"

namespace platform {

// ---- Memory ----

using HGLOBAL = struct GlobalBlock*;

inline constexpr UINT GMEM_MOVEABLE = 0x2;
HGLOBAL GlobalAlloc(UINT flags, size_t bytes);
HGLOBAL GlobalFree(HGLOBAL memory);
void* GlobalLock(HGLOBAL memory);
/// 0 with ERROR_SUCCESS as the last error once nobody has it locked any more.
BOOL GlobalUnlock(HGLOBAL memory);
size_t GlobalSize(HGLOBAL memory);

// ---- Formats ----

inline constexpr UINT CF_DIB = 8;
inline constexpr UINT CF_UNICODETEXT = 13;
inline constexpr UINT CF_HDROP = 15;
inline constexpr UINT CF_DIBV5 = 17;
/// The same number for the same name in the whole process. 0 for an empty one.
UINT RegisterClipboardFormatW(const char* name);
/// The length of a registered format's name; 0 for other formats.
int GetClipboardFormatNameW(UINT format, char* name, int size);

// ---- The clipboard ----

/// Fails where this thread has it open already. `owner` is null.
BOOL OpenClipboard(HWND owner);
/// How long this thread waits, until it closes the clipboard, for a program that has the data and
/// may have to make it first. Without this it is half a second: a window can't stand still longer.
BOOL SetClipboardPatience(DWORD milliseconds);
BOOL CloseClipboard();
/// Makes the clipboard ours.
BOOL EmptyClipboard();
/// Takes the memory over.
HGLOBAL SetClipboardData(UINT format, HGLOBAL memory);
/// Valid until the clipboard is closed.
HGLOBAL GetClipboardData(UINT format);
/// The same for data of unknown size: fails with ERROR_FILE_TOO_LARGE as soon as more has come.
HGLOBAL GetClipboardDataWithin(UINT format, size_t most_bytes);
/// In the owner's order, from 0 on; 0 after the last.
UINT EnumClipboardFormats(UINT after);
int CountClipboardFormats();
/// False with an error where the program that has the clipboard doesn't answer.
BOOL IsClipboardFormatAvailable(UINT format);
/// Another number for every new content, never 0.
DWORD GetClipboardSequenceNumber();

}  // namespace platform
