/*
 * Speaks the X input method protocol as a client, over messages between a window of its own and
 * one of the partner's. take() unpacks what arrives and handle() sorts it by kind; each answer of
 * the beginning triggers the next question: connect, open, encoding, styles, then a context for
 * the window with the keyboard. From then on give_key() sends keys off, and returned keys,
 * finished text and the text so far go to the listener. No call waits for an answer. A context's
 * id of 0 means that it has been asked for but not made, and expected_ holds those requests in
 * order.
 */
#include "platform/desktop/input_method_link.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <clocale>
#include <utility>

#include "base/utf8.h"
#include "platform/desktop/input_method_wire.h"

namespace platform {
namespace {

// Kinds of messages.
enum : uint8_t {
  CONNECT = 1,
  CONNECT_REPLY = 2,
  ERROR = 20,
  OPEN = 30,
  OPEN_REPLY = 31,
  REGISTER_TRIGGERKEYS = 34,
  TRIGGER_NOTIFY = 35,
  SET_EVENT_MASK = 37,
  ENCODING_NEGOTIATION = 38,
  ENCODING_NEGOTIATION_REPLY = 39,
  GET_IM_VALUES = 44,
  GET_IM_VALUES_REPLY = 45,
  CREATE_IC = 50,
  CREATE_IC_REPLY = 51,
  DESTROY_IC = 52,
  SET_IC_VALUES = 54,
  SET_IC_FOCUS = 58,
  UNSET_IC_FOCUS = 59,
  FORWARD_EVENT = 60,
  SYNC = 61,
  SYNC_REPLY = 62,
  COMMIT = 63,
  PREEDIT_START = 73,
  PREEDIT_START_REPLY = 74,
  PREEDIT_DRAW = 75,
  PREEDIT_CARET = 76,
  PREEDIT_CARET_REPLY = 77,
  PREEDIT_DONE = 78,
};
// Flags of what is said about a key. Whoever sets the first one waits for SYNC_REPLY.
constexpr uint16_t synchronous = 1, has_text = 2, has_symbol = 4;

Atom atom(const std::string& name) {
  return XInternAtom(x11()->display, name.c_str(), false);
}

/// For long messages. Some partners read all that a property has at once, so no two that may be
/// unread share one. Xlib doesn't remember so many names, and would ask the X server for each.
Atom message_property(size_t number) {
  // All 1000 names are looked up once, in a single request. The longest, "_client999", takes 11 of
  // the 16 bytes with its final zero. Message 1000 uses the first name again.
  static const auto properties = [] {
    std::array<std::array<char, 16>, 1000> names;
    std::array<char*, names.size()> list;
    for (size_t i = 0; i < names.size(); ++i) {
      *fmt::format_to(names[i].data(), "_client{}", i) = 0;
      list[i] = names[i].data();
    }
    std::array<Atom, names.size()> found;
    XInternAtoms(x11()->display, list.data(), static_cast<int>(list.size()), false, found.data());
    return found;
  }();
  return properties[number % properties.size()];
}

// The protocol counts places in the text so far in characters, not bytes. 가 is three bytes of
// UTF-8 but one element here, so such places can be used as indices.
std::u32string characters_of(std::string_view text) {
  std::u32string characters;
  while (!text.empty()) {
    base::DecodedChar next = base::decode_char(text);
    characters += next.code;
    text.remove_prefix(next.length);
  }
  return characters;
}

WireWriter number(uint32_t value) {
  return WireWriter().add<uint32_t>(value);
}

}  // namespace

// The window is never mapped; it is the address to which the partner sends its messages. Its
// number goes out in the greeting, and the partner's answer, with its own window, comes to take().
InputMethodLink::InputMethodLink(XWindow server, Listener listener)
    : listener_(std::move(listener)),
      window_(XCreateSimpleWindow(x11()->display, x11()->root, 0, 0, 1, 1, 0, 0, 0)) {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = server;
  event.xclient.message_type = atom("_XIM_XCONNECT");
  event.xclient.format = 32;
  event.xclient.data.l[0] = static_cast<long>(window_);
  XSendEvent(x11()->display, server, false, NoEventMask, &event);
}

// ---- Messages ----

void InputMethodLink::send(uint8_t kind, const WireWriter& body) {
  // The header counts the body in units of 4 bytes, so callers must pad it to a multiple of 4, or
  // the partner would miss the rest. A forwarded key has 40 bytes and is sent with 10.
  const size_t length = body.bytes().size() / 4;
  WireWriter message;
  message.add<uint8_t>(kind).add<uint8_t>(0).add<uint16_t>(static_cast<uint16_t>(length));
  message.add(body.bytes());
  const std::string& bytes = message.bytes();

  ::Display* display = x11()->display;
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = partner_;
  event.xclient.message_type = atom("_XIM_PROTOCOL");
  if (bytes.size() <= sizeof event.xclient.data.b) {
    event.xclient.format = 8;
    std::ranges::copy(bytes, event.xclient.data.b);
  } else {
    const Atom property = message_property(sent_++);
    // The property is written before the event that announces it, so the partner finds it there.
    // Appending keeps what is still unread under this name when the names come round again.
    XChangeProperty(display, partner_, property, XA_STRING, 8, PropModeAppend,
                    reinterpret_cast<const unsigned char*>(bytes.data()),
                    static_cast<int>(bytes.size()));
    event.xclient.format = 32;
    event.xclient.data.l[0] = static_cast<long>(bytes.size());
    event.xclient.data.l[1] = static_cast<long>(property);
  }
  XSendEvent(display, partner_, false, NoEventMask, &event);
}

void InputMethodLink::send_about(uint8_t kind, Id context) {
  send(kind, WireWriter().add<Id>(method_).add<Id>(context));
}

std::string InputMethodLink::read_property(Atom property, size_t size) {
  // Reading deletes the property, and the partner may have appended several messages to it by
  // then. If 44 and 24 bytes are there, the first call fetches 68, returns 44 and keeps 24, which
  // the second returns without asking the X server.
  std::string& unread = unread_[property];
  if (unread.size() < size) {
    constexpr long most = 1 << 20;
    Atom type;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* bytes = nullptr;
    XGetWindowProperty(x11()->display, window_, property, 0, most, true, AnyPropertyType, &type,
                       &format, &count, &left, &bytes);
    if (format == 8) unread.append(reinterpret_cast<const char*>(bytes), count);
    if (bytes) XFree(bytes);
  }
  std::string message = unread.substr(0, size);
  unread.erase(0, size);
  constexpr size_t most_unread = 1 << 20, most_properties = 100;  // no honest one is so far ahead
  // Clearing destroys the string that unread refers to, so the message is copied out before and
  // unread isn't used afterwards.
  if (unread.size() > most_unread || unread_.size() > most_properties) {
    unread_.clear();
  } else if (unread.empty()) {
    unread_.erase(property);
  }
  return message;
}

bool InputMethodLink::take(const XClientMessageEvent& message) {
  if (message.window != window_) return false;
  const auto& data = message.data;
  if (message.message_type == atom("_XIM_XCONNECT")) {
    if (partner_) return true;
    partner_ = static_cast<XWindow>(data.l[0]);
    // The partner is told this machine's byte order and uses it as well, so numbers need no
    // swapping on this side.
    const uint8_t byte_order = std::endian::native == std::endian::little ? 'l' : 'B';
    WireWriter body;
    send(CONNECT, body.add<uint8_t>(byte_order).add<uint8_t>(0).add<uint16_t>(1).add<uint32_t>(0));
    return true;
  }
  const std::string bytes = message.format == 8 ? std::string(data.b, sizeof data.b)
                                                : read_property(static_cast<Atom>(data.l[1]),
                                                                static_cast<size_t>(data.l[0]));
  WireReader reader(bytes);
  // A property may hold several messages one after the other. An event holds a single one, and
  // what follows it in the 20 bytes is padding that must not be read as another.
  do {
    const auto kind = reader.take<uint8_t>();
    reader.take<uint8_t>();
    const size_t length = reader.take<uint16_t>() * size_t{4};
    // Each body gets a reader of its own, so one with wrong sizes inside can't run on into the
    // message behind it.
    handle(kind, WireReader(reader.take_text(length)));
  } while (message.format == 32 && !reader.at_end());
  return true;
}

void InputMethodLink::handle(uint8_t kind, WireReader body) {
  if (kind == CONNECT_REPLY) {
    // With its encoding: for scim "ja_JP" is another language than "ja_JP.UTF-8".
    std::string locale = std::setlocale(LC_CTYPE, nullptr);
    // The length goes into a single byte. "ja_JP.UTF-8" makes 12 bytes with it and needs no
    // padding.
    locale.resize(std::min(locale.size(), size_t{255}));
    const auto length = static_cast<uint8_t>(locale.size());
    return send(OPEN, WireWriter().add<uint8_t>(length).add(locale).pad());
  }
  const auto method = body.take<Id>();
  if (kind == OPEN_REPLY) {
    method_ = method;
    return opened(body);
  }
  if (kind == ENCODING_NEGOTIATION_REPLY) {
    body.take<uint16_t>();
    // The answer is an index into the list that opened() sends, where UTF-8 is number 0. Anything
    // else is taken as COMPOUND_TEXT.
    encoding_ = body.take<uint16_t>() == 0 ? x11()->atoms.UTF8_STRING : atom("COMPOUND_TEXT");
    WireWriter question;
    question.add<Id>(method_).add<uint16_t>(sizeof(Id)).add<Id>(attributes_["queryInputStyle"]);
    return send(GET_IM_VALUES, question.pad());
  }
  if (kind == GET_IM_VALUES_REPLY) return styles_told(body);

  const auto id = body.take<Id>();
  if (kind == REGISTER_TRIGGERKEYS) return triggers_told(body);
  if (kind == SET_EVENT_MASK) return wishes_told(id, body);
  if (kind == CREATE_IC_REPLY) return context_made(id);
  constexpr uint16_t names_context = 2;
  // An error that names no context is taken as the answer to the oldest request for one, so that
  // the queue stays in step. With no request waiting, context_made() ignores it.
  if (kind == ERROR && !(body.take<uint16_t>() & names_context)) return context_made(0);
  // Contexts still being made have the id 0, so a message with 0 must match none of them. The loop
  // is left after a match, as the listener may change contexts_.
  for (auto& [window, context] : contexts_) {
    if (id && context.id == id) return handle_of_context(kind, window, context, body);
  }
}

void InputMethodLink::handle_of_context(uint8_t kind, XWindow window, Context& context,
                                        WireReader& body) {
  switch (kind) {
    case FORWARD_EVENT: key_returned(window, body); break;
    case COMMIT: text_finished(window, body); break;
    case SYNC: send_about(SYNC_REPLY, context.id); break;
    case PREEDIT_START: {
      WireWriter any_length;
      any_length.add<Id>(method_).add<Id>(context.id).add<int32_t>(-1);
      send(PREEDIT_START_REPLY, any_length);
      break;
    }
    case PREEDIT_DRAW:
    case PREEDIT_CARET:
    case PREEDIT_DONE:
      if (kind == PREEDIT_DRAW) composition_changed(context, body);
      if (kind == PREEDIT_CARET) move_caret(context, body);
      if (kind == PREEDIT_DONE) context.composition = {};
      // The listener gets the whole text and caret each time, not the change; an empty text means
      // that the composition is over.
      listener_({window, context.composition});
      break;
  }
}

// ---- The beginning ----

void InputMethodLink::opened(WireReader& body) {
  attributes_.clear();
  // What the input method itself has and what windows have, each list after its size in bytes.
  for (int list = 0; list < 2; ++list) {
    // The second list has two more bytes between its size and its entries. A name that occurs in
    // both lists keeps the id from the second.
    const size_t size = body.take<uint16_t>();
    if (list == 1) body.take<uint16_t>();
    WireReader attributes(body.take_text(size));
    while (!attributes.at_end()) {
      const auto id = attributes.take<Id>();
      attributes.take<uint16_t>();  // its type
      const size_t length = attributes.take<uint16_t>();
      attributes_.insert_or_assign(std::string(attributes.take_text(length)), id);
      attributes.skip_pad();
    }
  }
  // Each after its length. Most choose the second one, but uim crashes without the first.
  constexpr std::string_view encodings =
      "\x05UTF-8\x0D"
      "COMPOUND_TEXT";
  // The list takes 20 bytes: 1 and 5 for UTF-8, 1 and 13 for COMPOUND_TEXT. Its literal is split
  // because "\x0DC" would be read as one escape, with the C as a third digit.
  WireWriter question;
  question.add<Id>(method_).add<uint16_t>(encodings.size()).add(encodings).pad().add<uint32_t>(0);
  send(ENCODING_NEGOTIATION, question);
}

void InputMethodLink::styles_told(WireReader& body) {
  body.take<uint16_t>();  // the answer's size
  body.take<Id>();
  body.take<uint16_t>();
  const size_t count = body.take<uint16_t>();
  body.take<uint16_t>();
  // The fallback, with which the input method shows the text in a place of its own. From here on
  // style_ isn't 0, which tells set_focus() that contexts can be asked for.
  style_ = XIMPreeditNothing | XIMStatusNothing;
  // Best of all the window shows the text so far, else the input method does, at the caret.
  for (size_t i = 0; i < count && !body.at_end(); ++i) {
    const auto style = body.take<uint32_t>();
    // Callbacks win wherever they stand in the list, and a style with a position is taken only
    // while no callbacks were found.
    const bool is_better =
        style == (XIMPreeditCallbacks | XIMStatusNothing) ||
        (style == (XIMPreeditPosition | XIMStatusNothing) && !(style_ & XIMPreeditCallbacks));
    if (is_better) style_ = style;
  }
  if (focused_) ask_for_context(focused_);
}

// ---- Contexts ----

std::string InputMethodLink::attribute(std::string_view name, const WireWriter& value) const {
  auto found = attributes_.find(name);
  if (found == attributes_.end()) return {};
  const std::string& bytes = value.bytes();
  WireWriter attribute;
  attribute.add<Id>(found->second).add<uint16_t>(static_cast<uint16_t>(bytes.size()));
  return attribute.add(bytes).pad().bytes();
}

std::string InputMethodLink::place_attribute(XPoint place) const {
  // One attribute inside another: the point's 4 bytes become 8 with the inner id and size, and 12
  // with the outer ones.
  const WireWriter point = WireWriter().add<int16_t>(place.x).add<int16_t>(place.y);
  return attribute("preeditAttributes", WireWriter().add(attribute("spotLocation", point)));
}

void InputMethodLink::ask_for_context(XWindow window) {
  if (!contexts_.try_emplace(window, Context{.wishes = usual_wishes_}).second) return;
  // The reply doesn't say for which window it is, so replies are matched to requests by their
  // order.
  expected_.push_back(window);
  const auto name = static_cast<uint32_t>(window);
  std::string attributes = attribute("inputStyle", number(style_)) +
                           attribute("clientWindow", number(name)) +
                           attribute("focusWindow", number(name));
  if (style_ & XIMPreeditPosition) attributes += place_attribute({0, 0});
  const auto size = static_cast<uint16_t>(attributes.size());
  send(CREATE_IC, WireWriter().add<Id>(method_).add<uint16_t>(size).add(attributes));
}

/// 0 where it could not be made.
void InputMethodLink::context_made(Id id) {
  if (expected_.empty()) return;
  const XWindow window = expected_.front();
  expected_.pop_front();
  auto found = contexts_.find(window);
  // The request was taken off the queue all the same, so the next reply still finds its own
  // window.
  if (found == contexts_.end()) {
    if (id) send_about(DESTROY_IC, id);  // the window has closed
  } else if (!id) {
    // Leaves no entry behind, so that the next set_focus() for this window asks again.
    contexts_.erase(found);
  } else {
    found->second.id = id;
    if (window == focused_) send_about(SET_IC_FOCUS, id);
    listener_(
        {window, InputMethodNews::Ready{.shows_composition = !(style_ & XIMPreeditCallbacks)}});
  }
}

// A window's loss of the keyboard has to be told before another's gain, since it clears focused_
// whichever window it names. While the context is being made nothing is sent; context_made() then
// looks at focused_.
void InputMethodLink::set_focus(XWindow window, bool focused) {
  focused_ = focused ? window : no_xid;
  auto found = contexts_.find(window);
  if (found == contexts_.end()) {
    if (focused && style_) ask_for_context(window);
  } else if (found->second.id) {
    send_about(focused ? SET_IC_FOCUS : UNSET_IC_FOCUS, found->second.id);
  }
}

void InputMethodLink::forget(XWindow window) {
  if (focused_ == window) focused_ = no_xid;
  auto context = contexts_.extract(window);
  // A context still being made has no id to send. Its request stays in expected_, and
  // context_made() destroys the context when the reply comes.
  if (context && context.mapped().id) send_about(DESTROY_IC, context.mapped().id);
}

void InputMethodLink::set_place(XWindow window, XPoint place) {
  auto found = contexts_.find(window);
  // A place told too early is dropped, not remembered, so it has to be told again once the
  // listener got Ready.
  if (found == contexts_.end() || !found->second.id) return;
  const std::string attributes = place_attribute(place);
  WireWriter body;
  body.add<Id>(method_).add<Id>(found->second.id);
  body.add<uint16_t>(static_cast<uint16_t>(attributes.size())).add<uint16_t>(0).add(attributes);
  send(SET_IC_VALUES, body);
}

// ---- Keys and text ----

/// Without an id they are meant for all windows.
void InputMethodLink::wishes_told(Id id, WireReader& body) {
  Wishes wishes;
  wishes.events = body.take<uint32_t>();
  wishes.synchronous = body.take<uint32_t>();
  if (!id) usual_wishes_ = wishes;
  for (auto& [window, context] : contexts_) {
    if (!id || context.id == id) context.wishes = wishes;
  }
}

void InputMethodLink::triggers_told(WireReader& body) {
  for (std::vector<Trigger>* triggers : {&turn_on_, &turn_off_}) {
    triggers->clear();
    WireReader list(body.take_text(body.take<uint32_t>()));
    while (!list.at_end()) {
      const auto symbol = list.take<uint32_t>(), modifiers = list.take<uint32_t>();
      triggers->push_back({symbol, modifiers, list.take<uint32_t>()});
    }
  }
}

/// Some input methods want to see no keys until one of these was pressed.
bool InputMethodLink::is_trigger(const Context& context, XKeyEvent key) {
  // Whether it is on shows in its wishes: an input method that asks for presses is on, and then
  // the keys that turn it off count.
  const bool is_on = context.wishes.events & KeyPressMask;
  const std::vector<Trigger>& triggers = is_on ? turn_off_ : turn_on_;
  if (key.type != KeyPress || triggers.empty()) return false;
  KeySym symbol = NoSymbol;
  XLookupString(&key, nullptr, 0, &symbol, nullptr);
  auto found = std::ranges::find_if(triggers, [&](const Trigger& trigger) {
    // Modifiers outside looked_at don't matter. If Control, 4, is both looked at and wanted, a
    // state of 20 with Num Lock fits too, as 20 & 4 is 4.
    return trigger.symbol == symbol && (key.state & trigger.looked_at) == trigger.modifiers;
  });
  if (found == triggers.end()) return false;
  WireWriter body;
  body.add<Id>(method_).add<Id>(context.id).add<uint32_t>(is_on);
  body.add<uint32_t>(static_cast<uint32_t>(found - triggers.begin())).add<uint32_t>(0);
  send(TRIGGER_NOTIFY, body);
  return true;
}

bool InputMethodLink::give_key(const XKeyEvent& key) {
  auto found = contexts_.find(key.window);
  if (found == contexts_.end()) return false;
  const Context& context = found->second;
  const uint32_t mask = key.type == KeyPress ? KeyPressMask : KeyReleaseMask;
  if (!context.id) return false;
  // Comes before the look at the wishes, as an input method that is off asks for no keys and would
  // never hear of the trigger.
  if (is_trigger(context, key)) return true;
  if (!(context.wishes.events & mask)) return false;
  WireWriter body;
  body.add<Id>(method_).add<Id>(context.id);
  body.add<uint16_t>(context.wishes.synchronous & mask ? synchronous : 0);
  // The serial number is split: its upper 16 bits go here and the lower ones into the event.
  // 0x12345 becomes 1 and 0x2345.
  body.add<uint16_t>(static_cast<uint16_t>(key.serial >> 16));
  // The event as the X server sends it.
  body.add<uint8_t>(static_cast<uint8_t>(key.type)).add<uint8_t>(static_cast<uint8_t>(key.keycode));
  body.add<uint16_t>(static_cast<uint16_t>(key.serial));
  for (unsigned long number : {key.time, key.root, key.window, key.subwindow})
    body.add<uint32_t>(static_cast<uint32_t>(number));
  for (int number : {key.x_root, key.y_root, key.x, key.y})
    body.add<int16_t>(static_cast<int16_t>(number));
  body.add<uint16_t>(static_cast<uint16_t>(key.state));
  body.add<uint8_t>(static_cast<uint8_t>(key.same_screen)).add<uint8_t>(0);
  send(FORWARD_EVENT, body);
  return true;
}

void InputMethodLink::key_returned(XWindow window, WireReader& body) {
  // Answered first, as the partner waits for it. handle() found the context in contexts_, so the
  // lookup adds no entry.
  if (body.take<uint16_t>() & synchronous) send_about(SYNC_REPLY, contexts_[window].id);
  XKeyEvent key{};
  body.take<uint16_t>();
  // X sets the top bit in the type of events that a program sent. Without it 0x82 is 2, a
  // KeyPress.
  key.type = body.take<uint8_t>() & 0x7F;
  key.send_event = true;
  key.keycode = body.take<uint8_t>();
  body.take<uint16_t>();  // its number, which some change
  key.display = x11()->display;
  key.time = body.take<uint32_t>();
  key.root = body.take<uint32_t>();
  key.window = window;
  body.take<uint32_t>();
  key.subwindow = body.take<uint32_t>();
  for (int* number : {&key.x_root, &key.y_root, &key.x, &key.y}) *number = body.take<int16_t>();
  key.state = body.take<uint16_t>();
  key.same_screen = body.take<uint8_t>();
  if (key.type == KeyPress || key.type == KeyRelease)
    listener_({window, InputMethodNews::Key{key}});
}

/// In UTF-8.
std::string InputMethodLink::text_of(std::string_view encoded) const {
  std::string bytes(encoded);
  XTextProperty property{reinterpret_cast<unsigned char*>(bytes.data()), encoding_, 8,
                         bytes.size()};
  char** texts = nullptr;
  int count = 0;
  // An input of unusable text leaves texts null and gives an empty string. Of several texts the
  // first is taken, and it is copied before the list is freed.
  Xutf8TextPropertyToTextList(x11()->display, &property, &texts, &count);
  if (!texts) return {};
  std::string text = count > 0 ? texts[0] : "";
  XFreeStringList(texts);
  return text;
}

void InputMethodLink::text_finished(XWindow window, WireReader& body) {
  const auto flags = body.take<uint16_t>();
  if (flags & synchronous) send_about(SYNC_REPLY, contexts_[window].id);
  if (!(flags & has_text)) return;
  // When a symbol comes along with the text it stands first; its 6 bytes, padding included, are
  // passed over to reach the text's size.
  if (flags & has_symbol) {
    body.take<uint16_t>();
    body.take<uint32_t>();
  }
  const size_t size = body.take<uint16_t>();
  listener_({window, InputMethodNews::Text{text_of(body.take_text(size))}});
}

// Replaces a range of characters by new ones and then sets the caret. With ㄱ in the text, first 0,
// length 1 and 가 inserted, the text becomes 가. Without a string the range is just deleted.
void InputMethodLink::composition_changed(Context& context, WireReader& body) {
  auto& [text, caret] = context.composition;
  // Limits a place to the text as it is at the moment of the call: the range is measured before
  // the replacement, the caret after it and after the cut to the longest size.
  auto place = [&](int64_t at) {
    return static_cast<size_t>(std::clamp<int64_t>(at, 0, static_cast<int64_t>(text.size())));
  };
  // In 64 bits the sum of two 32-bit numbers can't overflow, whatever the partner sends.
  const int64_t new_caret = body.take<int32_t>(), first = body.take<int32_t>();
  const int64_t end = first + body.take<int32_t>();
  constexpr uint32_t no_string = 1;
  const bool has_string = !(body.take<uint32_t>() & no_string);
  const size_t size = body.take<uint16_t>();
  const std::string inserted = has_string ? text_of(body.take_text(size)) : "";
  const size_t begin = place(first);
  text.replace(begin, std::max(place(end), begin) - begin, characters_of(inserted));
  constexpr size_t longest = 1000;  // a broken one may add to it without end
  if (text.size() > longest) text.resize(longest);
  caret = place(new_caret);
}

void InputMethodLink::move_caret(Context& context, WireReader& body) {
  auto& [text, caret] = context.composition;
  const auto position = body.take<int32_t>();
  // Other directions than an absolute position leave the caret alone. The answer goes out either
  // way and tells where the caret is now.
  if (body.take<uint32_t>() == uint32_t{XIMAbsolutePosition})
    caret = std::min(static_cast<size_t>(std::max(position, 0)), text.size());
  WireWriter answer;
  answer.add<Id>(method_).add<Id>(context.id).add<uint32_t>(static_cast<uint32_t>(caret));
  send(PREEDIT_CARET_REPLY, answer);
}

}  // namespace platform
