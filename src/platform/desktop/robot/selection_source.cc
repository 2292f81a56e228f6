/*
 * Serves a selection to other X clients out of a fixed list of offers. The events of the display
 * have to be passed to handle(), since nothing here reads them. A SelectionRequest is answered at
 * once through give(); data that is too long is only announced there and noted in transfers_. From
 * then on the requestor's deletions of the property drive send_next_piece(), until an empty piece
 * ends the transfer.
 */
#include "platform/desktop/robot/selection_source.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <utility>

#include "base/fatal.h"

namespace platform::robot {

::Display* open_display() {
  ::Display* display = XOpenDisplay(nullptr);
  if (!display) base::fatal("no display");
  return display;
}

SelectionSource::SelectionSource(::Display* display, const char* selection,
                                 std::vector<Offer> offers, size_t piece_size)
    : display_(display),
      offers_(std::move(offers)),
      piece_size_(piece_size),
      window_(XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0)) {
  XSetSelectionOwner(display_, atom(selection), window_, CurrentTime);
  XFlush(display_);
}

void SelectionSource::handle(XEvent& event) {
  if (event.type == PropertyNotify) return send_next_piece(event.xproperty);
  if (event.type != SelectionRequest) return;
  const XSelectionRequestEvent& request = event.xselectionrequest;
  // A property of 0 in the answer tells the requestor that it was refused, here because no offer
  // has the type it wants.
  Atom property = give(request) ? request.property : Atom{0};
  XEvent answer{};
  answer.xselection = {
      SelectionNotify, 0,        True,        display_, request.requestor, request.selection,
      request.target,  property, request.time};
  XSendEvent(display_, request.requestor, False, 0, &answer);
  XFlush(display_);
}

bool SelectionSource::give(const XSelectionRequestEvent& request) {
  auto put = [&](Atom type, int format, const void* items, size_t count) {
    XChangeProperty(display_, request.requestor, request.property, type, format, PropModeReplace,
                    static_cast<const unsigned char*>(items), static_cast<int>(count));
    return true;
  };
  if (request.target == atom("TARGETS")) {
    std::vector<Atom> types;
    for (const Offer& offer : offers_) types.push_back(atom(offer.type));
    return put(XA_ATOM, 32, types.data(), types.size());
  }
  auto offer = std::ranges::find_if(
      offers_, [&](const Offer& offer) { return atom(offer.type) == request.target; });
  if (offer == offers_.end()) return false;
  if (offer->data.size() <= piece_size_)
    return put(request.target, 8, offer->data.data(), offer->data.size());
  // Comes before the property is set: the requestor's deletion of it asks for the first piece, and
  // without this mask it would go unnoticed.
  XSelectInput(display_, request.requestor, PropertyChangeMask);
  transfers_.push_back({request.requestor, request.property, request.target, offer->data});
  // Xlib takes items of format 32 as longs, also where a long has 64 bits.
  long size = static_cast<long>(offer->data.size());
  return put(atom("INCR"), 32, &size, 1);
}

void SelectionSource::send_next_piece(const XPropertyEvent& event) {
  // Setting the property notifies us too; only a deletion says that the last piece was taken.
  if (event.state != PropertyDelete) return;
  auto transfer = std::ranges::find_if(transfers_, [&](const Transfer& transfer) {
    return transfer.to == event.window && transfer.property == event.atom;
  });
  if (transfer == transfers_.end()) return;
  // With pieces of 65536 bytes, 150000 bytes go as 65536, 65536 and 18928, then as an empty piece.
  // The view stays valid because offers_ never changes.
  const std::string_view piece = transfer->rest.substr(0, piece_size_);
  transfer->rest.remove_prefix(piece.size());
  XChangeProperty(display_, transfer->to, transfer->property, transfer->type, 8, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(piece.data()),
                  static_cast<int>(piece.size()));
  XFlush(display_);
  if (piece.empty()) transfers_.erase(transfer);  // which tells the end
}

}  // namespace platform::robot
