// The receiving side of XDND, the way in which programs on X11 drag things to
// each other.
#include "platform/desktop/drag_drop.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <optional>

#include "base/percent.h"
#include "platform/desktop/drop_events.h"
#include "platform/desktop/incoming_data.h"
#include "platform/desktop/input_method_events.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/window_record.h"

namespace platform {
namespace {

/// What is being dragged over a window of ours.
struct Drag {
  XWindow source = 0;
  XWindow window = 0;
  Atom type = no_atom;  // the kind of file list that the source offers
  bool data_asked = false;
  // Also set when the source offers no file list, refuses or sends too much; `files` then stays
  // empty and the drag goes on as one without files.
  bool data_arrived = false;
  IncomingData incoming;
  std::vector<std::string> files;
  POINT place{};
  bool place_waits = false;  // the source wants to hear about it
  bool entered = false;
  bool drop_waits = false;
  DWORD effect = DROPEFFECT_NONE;
};
// One drag at a time. tell_place, tell_drop, ask_for_files and take_data use it unchecked, so
// their callers check it first.
std::optional<Drag> drag;

// Xlib takes the five items of a format 32 message as `long`. The flush sends them at once, since
// the source waits for them.
void answer(const Drag& drag, Atom message, std::array<long, 5> values) {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = drag.source;
  event.xclient.message_type = message;
  event.xclient.format = 32;
  std::ranges::copy(values, event.xclient.data.l);
  XSendEvent(x11()->display, drag.source, false, 0, &event);
  XFlush(x11()->display);
}

// Looked up for each call, since the window can close or revoke its target during a drag.
DropTarget* target_of(const Drag& drag) {
  WindowRef window = find_native(drag.window);
  return window ? window->drop_target : nullptr;
}

// The first place told becomes drag_enter, later ones drag_over. What the target leaves in
// `effect` is kept for tell_drop.
void tell_place() {
  const Atoms& atoms = x11()->atoms;
  DropTarget* target = target_of(*drag);
  POINT place = drag->place;
  drag->place_waits = false;
  drag->effect = DROPEFFECT_COPY;  // a source that offers files lets them be copied
  if (!target) {
    drag->effect = DROPEFFECT_NONE;
  } else if (!std::exchange(drag->entered, true)) {
    // This copy of the names ends with the branch, so the handle is good only during drag_enter.
    OwnedFileList files(drag->files);
    target->drag_enter(drag->files.empty() ? nullptr : files.handle(), place, &drag->effect);
  } else {
    target->drag_over(place, &drag->effect);
  }
  bool accepts = drag->effect != DROPEFFECT_NONE;
  constexpr long want_all_places = 2;
  // Bit 0 says that a drop is welcome, bit 1 that further places are wanted: 3 when accepted, 2
  // when not. The empty rectangle names no area in which the source may stay silent.
  answer(*drag, atoms.XdndStatus,
         {static_cast<long>(drag->window), accepts | want_all_places, 0, 0,
          accepts ? static_cast<long>(atoms.XdndActionCopy) : 0});
}

// Starts from the effect of the last place, which stands if the target leaves it alone. The source
// hears of the end even when nothing was taken, and `drag` is cleared last because the answer
// reads it.
void tell_drop() {
  const Atoms& atoms = x11()->atoms;
  DWORD effect = drag->effect;
  if (DropTarget* target = target_of(*drag); target && drag->entered)
    target->drop(drag->place, &effect);
  bool taken = effect != DROPEFFECT_NONE;
  answer(*drag, atoms.XdndFinished,
         {static_cast<long>(drag->window), taken,
          taken ? static_cast<long>(atoms.XdndActionCopy) : 0, 0, 0});
  drag.reset();
}

/// Tells the window what it can be told by now. The source waits for each answer, so
/// that nothing piles up.
void go_on() {
  // Places that come before the data overwrite each other, so the window hears just the newest.
  // The place goes before the drop, since tell_drop passes over a target that was never entered.
  if (!drag || !drag->data_arrived) return;
  if (drag->place_waits) tell_place();
  if (drag && drag->drop_waits) tell_drop();
}

void ask_for_files(Time time) {
  // One request serves the whole drag, made by the first place or by a drop that comes without
  // one.
  if (std::exchange(drag->data_asked, true)) return;
  const Atoms& atoms = x11()->atoms;
  if (drag->type == no_atom) {
    drag->data_arrived = true;
    return;
  }
  XConvertSelection(x11()->display, atoms.XdndSelection, drag->type, atoms.CORVEL_DROP,
                    drag->window, time);
}

void entered(const XClientMessageEvent& event) {
  const Atoms& atoms = x11()->atoms;
  static const Atom uri_list = XInternAtom(x11()->display, "text/uri-list", false);
  // If the drag before ended without a leave, its target is told now, while `drag` still names the
  // old window.
  if (drag && drag->entered) {
    if (DropTarget* target = target_of(*drag)) target->drag_leave();
  }
  drag = Drag{.source = static_cast<XWindow>(event.data.l[0]), .window = event.window};
  std::vector<long> types(event.data.l + 2, event.data.l + 5);
  // The message has room for three types. Bit 0 of its second item says that the full list is in a
  // property of the source.
  if (event.data.l[1] & 1) types = read_longs(drag->source, atoms.XdndTypeList, XA_ATOM);
  if (std::ranges::count(types, static_cast<long>(uri_list))) drag->type = uri_list;
}

bool is_this_machine(std::string_view host) {
  // The last byte stays zero, so that even a name that fills the rest is terminated.
  char own[256] = "";
  return host.empty() || host == "localhost" ||
         (gethostname(own, sizeof own - 1) == 0 && host == own);
}

void take_data() {
  X11& x = *x11();
  IncomingData& incoming = drag->incoming;
  switch (incoming.take(x.display, drag->window, x.atoms.CORVEL_DROP)) {
    case IncomingData::Progress::Waits: return;
    case IncomingData::Progress::Complete: drag->files = files_of_uris(incoming.bytes); break;
    case IncomingData::Progress::TooLarge: break;
  }
  drag->data_arrived = true;
  go_on();
}

}  // namespace

// ---- Events ----

void drag_message(const XClientMessageEvent& event) {
  const Atoms& atoms = x11()->atoms;
  if (event.message_type == atoms.XdndEnter) {
    queue().notify([event] { entered(event); });
    return;
  }
  auto take = [event, &atoms] {
    // Each of these messages names its source first; one left over from another drag is ignored.
    if (!drag || drag->source != static_cast<XWindow>(event.data.l[0])) return;
    if (event.message_type == atoms.XdndPosition) {
      // x is in the upper 16 bits, y in the lower, both signed for screens left of or above the
      // origin: 0xFFF60014 is x -10, y 20.
      drag->place = {static_cast<int16_t>(event.data.l[2] >> 16),
                     static_cast<int16_t>(event.data.l[2] & 0xFFFF)};
      drag->place_waits = true;
      ask_for_files(static_cast<Time>(event.data.l[3]));
      go_on();
    } else if (event.message_type == atoms.XdndDrop) {
      x11()->last_input = static_cast<Time>(event.data.l[2]);
      drag->drop_waits = true;
      ask_for_files(static_cast<Time>(event.data.l[2]));
      go_on();
    } else if (event.message_type == atoms.XdndLeave) {
      // The target is found while `drag` still exists, but called after the reset, so that
      // whatever it sets off finds no drag. One that was never entered hears nothing.
      DropTarget* target = drag->entered ? target_of(*drag) : nullptr;
      drag.reset();
      if (target) target->drag_leave();
    }
  };
  // What was typed before the drop stands before the files. All else is answered at once, or the
  // source takes them back.
  event.message_type == atoms.XdndDrop ? add_behind_keys(without_message(take))
                                       : queue().notify(take);
}

void dragged_data_arrived(const XSelectionEvent& event) {
  if (event.selection != x11()->atoms.XdndSelection) return;
  queue().notify([event] {
    if (!drag || drag->window != event.requestor || drag->data_arrived) return;
    // No property means that the source refused. The drag still goes on, or the source would get
    // no answer.
    if (event.property) return take_data();
    drag->data_arrived = true;
    go_on();
  });
}

void dragged_piece_arrived(const XPropertyEvent& event) {
  queue().notify([window = event.window] {
    // The property's first value is announced here too, but is left to dragged_data_arrived:
    // comes_in_pieces() turns true only once that has read the announcement of pieces.
    bool waits = drag && drag->window == window && !drag->data_arrived;
    if (waits && drag->incoming.comes_in_pieces()) take_data();
  });
}

// ---- Calls ----

HRESULT RegisterDragDrop(HWND handle, DropTarget* target) {
  WindowRef window = find_window(handle);
  // A window has one target at most; a second must wait until the first is revoked.
  if (!window || !window->native || window->drop_target) return E_INVALIDARG;
  window->drop_target = target;
  long version = 5;
  // This property is how sources recognise a window that takes drops. Its one item is a `long`, as
  // Xlib expects for format 32.
  XChangeProperty(x11()->display, window->native, x11()->atoms.XdndAware, XA_ATOM, 32,
                  PropModeReplace, reinterpret_cast<const unsigned char*>(&version), 1);
  return S_OK;
}

HRESULT RevokeDragDrop(HWND handle) {
  WindowRef window = find_window(handle);
  if (!window || !window->drop_target) return E_INVALIDARG;
  window->drop_target = nullptr;
  XDeleteProperty(x11()->display, window->native, x11()->atoms.XdndAware);
  return S_OK;
}

UINT DragQueryFileW(HDROP files, UINT index, char* name, UINT size) {
  const auto& names = *reinterpret_cast<const std::vector<std::string>*>(files);
  if (index == 0xFFFFFFFF) return static_cast<UINT>(names.size());
  if (index >= names.size()) return 0;
  const std::string& found = names[index];
  if (!name) return static_cast<UINT>(found.size());
  if (size == 0) return 0;
  // One byte is kept for the NUL: "/a/bc" with a size of 4 gives "/a/" and returns 3. A size of 0
  // would wrap around here, hence the return above.
  size_t length = std::min(found.size(), size_t{size} - 1);
  std::copy_n(found.data(), length, name);
  name[length] = '\0';
  return static_cast<UINT>(length);
}

std::vector<std::string> files_of_uris(std::string_view lines) {
  std::vector<std::string> files;
  while (!lines.empty()) {
    // The length is given because the NUL is itself a separator. "\r\n" yields an empty line in
    // between, which the check of the scheme skips.
    size_t end = std::min(lines.find_first_of(std::string_view("\r\n\0", 3)), lines.size());
    std::string_view uri = lines.substr(0, end);
    lines.remove_prefix(std::min(end + 1, lines.size()));
    constexpr std::string_view scheme = "file://";
    if (!uri.starts_with(scheme)) continue;
    uri.remove_prefix(scheme.size());
    std::string_view host = uri.substr(0, uri.find('/'));
    uri.remove_prefix(host.size());
    std::string path = base::percent_decode(uri);
    if (is_this_machine(host) && path.starts_with('/') && !path.contains('\0'))
      files.push_back(std::move(path));
  }
  return files;
}

std::string uri_of_file(std::string_view path) {
  std::string uri = "file://";
  for (char c : path) {
    bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                 std::string_view("/-_.~").contains(c);
    if (plain) {
      uri += c;
    } else {
      // Without the cast a byte above 0x7F could be negative where `char` is signed. The byte 0xC3
      // becomes "%C3", a space "%20".
      uri += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
  }
  return uri;
}

}  // namespace platform
