// Files that are dragged into a window from another program. Nothing is ever
// dragged out.
#pragma once
#include <string>
#include <vector>

#include "platform/desktop/types.h"

namespace platform {

inline constexpr DWORD DROPEFFECT_NONE = 0;
inline constexpr DWORD DROPEFFECT_COPY = 1;

/// A list of files, as drops and the clipboard have them.
using HDROP = struct FileList*;
/// Copies the name with that index and returns its bytes without the final NUL;
/// without a buffer it only tells them. 0xFFFFFFFF asks how many files there are.
UINT DragQueryFileW(HDROP files, UINT index, char* name, UINT size);

/// What is called while something is dragged over a window. Each gets what the
/// source allows in `effect` and leaves what a drop would do.
struct DropTarget {
  virtual ~DropTarget() = default;
  /// `files` is null when something else is dragged. It is valid during the call.
  virtual void drag_enter(HDROP files, POINT on_screen, DWORD* effect) = 0;
  virtual void drag_over(POINT on_screen, DWORD* effect) = 0;
  virtual void drag_leave() = 0;
  virtual void drop(POINT on_screen, DWORD* effect) = 0;
};

/// `target` lives until it is revoked or the window is gone.
HRESULT RegisterDragDrop(HWND window, DropTarget* target);
HRESULT RevokeDragDrop(HWND window);

/// The local files among addresses of the form "file:///a%20b", one a line.
std::vector<std::string> files_of_uris(std::string_view lines);
std::string uri_of_file(std::string_view path);

/// A list for DragQueryFileW, as long as the object lives.
class OwnedFileList {
 public:
  explicit OwnedFileList(std::vector<std::string> names) : names_(std::move(names)) {}
  HDROP handle() { return reinterpret_cast<HDROP>(&names_); }

 private:
  std::vector<std::string> names_;
};

}  // namespace platform
