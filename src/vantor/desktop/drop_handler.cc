#include "vantor/desktop/drop_handler.h"

#include <utility>

#include "vantor/desktop/system_call.h"

namespace vantor {

using namespace platform;

std::vector<std::string> file_names(HDROP files) {
  std::vector<std::string> names;
  UINT count = files ? DragQueryFileW(files, 0xFFFFFFFF, nullptr, 0) : 0;
  for (UINT i = 0; i < count; ++i) {
    std::string name(DragQueryFileW(files, i, nullptr, 0), '\0');
    bool read = DragQueryFileW(files, i, name.data(), static_cast<UINT>(name.size() + 1)) != 0;
    if (log_failure(read, "unable to read file name of dragged file"))
      names.push_back(std::move(name));
  }
  return names;
}

bool DropHandler::accept(DWORD* effect) const {
  bool accepts = has_files_ && (*effect & DROPEFFECT_COPY);
  *effect = accepts ? DROPEFFECT_COPY : DROPEFFECT_NONE;
  return accepts;
}

void DropHandler::drag_enter(HDROP files, POINT place, DWORD* effect) {
  std::vector<std::string> names = file_names(files);
  has_files_ = !names.empty() && (*effect & DROPEFFECT_COPY);
  if (accept(effect)) send_({FileDragging::Phase::Enter, position_(place), {std::move(names)}});
}

void DropHandler::drag_over(POINT place, DWORD* effect) {
  if (accept(effect)) send_({FileDragging::Phase::Over, position_(place), {}});
}

void DropHandler::drag_leave() {
  if (std::exchange(has_files_, false)) send_({FileDragging::Phase::Leave, {}, {}});
}

void DropHandler::drop(POINT place, DWORD* effect) {
  if (!accept(effect)) return drag_leave();
  has_files_ = false;
  send_({FileDragging::Phase::Drop, position_(place), {}});
}

}  // namespace vantor
