#include "platform/desktop/incoming_data.h"

namespace platform {
IncomingData::Progress IncomingData::take(::Display* display, XWindow window, Atom property) {
  static const Atom pieces_follow = XInternAtom(display, "INCR", false);
  int format = 0;
  unsigned long count = 0, left = 0;
  unsigned char* found = nullptr;
  XGetWindowProperty(display, window, property, 0, static_cast<long>(most_bytes_ / 4 + 1), true,
                     AnyPropertyType, &type_, &format, &count, &left, &found);
  size_t size = count * (format == 32 ? sizeof(long) : static_cast<size_t>(format) / 8);
  bool is_announcement = !in_pieces_ && type_ == pieces_follow;
  if (found && !is_announcement) bytes.append(reinterpret_cast<const char*>(found), size);
  if (found) XFree(found);
  if (left > 0 || bytes.size() > most_bytes_) return Progress::TooLarge;
  if (is_announcement) in_pieces_ = true;
  return in_pieces_ && (is_announcement || size > 0) ? Progress::Waits : Progress::Complete;
}

}  // namespace platform
