/*
 * Reads a selection's data out of a window property and removes it, which tells the sender to go
 * on. An announcement of pieces switches to gathering one piece per call until an empty one ends
 * the transfer.
 */
#include "platform/desktop/incoming_data.h"

namespace platform {
IncomingData::Progress IncomingData::take(::Display* display, XWindow window, Atom property) {
  static const Atom pieces_follow = XInternAtom(display, "INCR", false);
  int format = 0;
  unsigned long count = 0, left = 0;
  unsigned char* found = nullptr;
  // Counted in units of four bytes, with one more than the limit holds, so that an excess shows.
  // Zero reads nothing, and the property is then deleted below.
  const long most_items = is_dropped_ ? 0 : static_cast<long>(most_bytes_ / 4 + 1);
  XGetWindowProperty(display, window, property, 0, most_items, true, AnyPropertyType, &type_,
                     &format, &count, &left, &found);
  if (left > 0) XDeleteProperty(display, window, property);  // which that does only with all of it
  size_t size = count * (format == 32 ? sizeof(long) : static_cast<size_t>(format) / 8);
  bool is_announcement = !in_pieces_ && type_ == pieces_follow;
  if (found && !is_announcement) bytes.append(reinterpret_cast<const char*>(found), size);
  if (found) XFree(found);
  if (is_announcement) in_pieces_ = true;
  if (!is_dropped_ && (left > 0 || bytes.size() > most_bytes_)) return Progress::TooLarge;
  return in_pieces_ && (is_announcement || size + left > 0) ? Progress::Waits : Progress::Complete;
}

void IncomingData::drop() {
  is_dropped_ = true;
  bytes = {};
}

}  // namespace platform
