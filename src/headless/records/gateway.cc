/*
 * Describes the JSON form of the messages between client and gateway, and checks that a catalog is
 * consistent. The three kinds of reply are variants: the key "t" holds a name, and its position in
 * the list selects the alternative, so list and variant must keep the same order. Most fields are
 * plain table entries; an error's code and a receipt's size and pixels have readers of their own.
 * Reading tests only the form, so the references within a catalog need the separate check.
 */
#include "headless/records/gateway.h"

#include <algorithm>
#include <string_view>
#include <unordered_set>

#include "base/trim.h"

namespace headless::gateway {

using json::optional;
using json::required;
using enum json::Unknown;

// Both fields must be there and unknown keys are refused, as in the other records of the catalog.
const json::Record& describe(json::For<Place>) {
  static constexpr json::Field fields[] = {
      required<&Place::route>("route"),
      required<&Place::name>("name"),
  };
  static constexpr json::Record record{"struct Place", Refused, fields};
  return record;
}

const json::Record& describe(json::For<Caption>) {
  static constexpr json::Field fields[] = {
      required<&Caption::key>("key"),
      required<&Caption::text>("text"),
      required<&Caption::updated>("updated"),
  };
  static constexpr json::Record record{"struct Caption", Refused, fields};
  return record;
}

// The three switches are required too: a missing one is an error and does not count as false.
const json::Record& describe(json::For<Catalog>) {
  static constexpr json::Field fields[] = {
      required<&Catalog::places>("places"), required<&Catalog::captions>("captions"),
      required<&Catalog::tree>("tree"),     required<&Catalog::status>("status"),
      required<&Catalog::scroll>("scroll"),
  };
  static constexpr json::Record record{"struct Catalog", Refused, fields};
  return record;
}

const json::Record& describe(json::For<AskedDevice>) {
  static constexpr json::Field fields[] = {
      required<&AskedDevice::id>("id"),
      required<&AskedDevice::name>("name"),
      required<&AskedDevice::platform>("platform"),
  };
  static constexpr json::Record record{"struct AskedDevice", Refused, fields};
  return record;
}

// The first loop collects the ids and the second step looks captions up in them, so places must be
// complete before captions are judged. An empty catalog passes.
bool validate_catalog(const Catalog& catalog) {
  // Views into the catalog's own strings, valid because the catalog outlives this set and is not
  // changed meanwhile.
  std::unordered_set<std::string_view> ids;
  for (const Place& place : catalog.places) {
    const std::string& id = place.route.id;
    // Trimming serves only to find blank ids. Ids are compared as they stand, so "a" and "a " are
    // two places. The insertion reports false for an id that is already there.
    if (base::trim(id).empty() || !ids.insert(id).second) return false;
  }
  return std::ranges::all_of(catalog.captions, [&](const Caption& caption) {
    // "local" needs no entry among the places. With places "a" and "b", a caption for "c" makes
    // the whole catalog invalid.
    return caption.key.place == "local" || ids.contains(caption.key.place);
  });
}

// ---- Replies to the greeting that asks for admission ----

static const json::Record& describe(json::For<HelloOwnerPending>) {
  static constexpr json::Field fields[] = {required<&HelloOwnerPending::nonce>("nonce")};
  // The replies to this greeting skip unknown keys, while those to the catalog and open greetings
  // further down refuse them.
  static constexpr json::Record record{"struct variant HelloReply::OwnerPending", Ignored, fields};
  return record;
}

// The token alone may be missing or null; rights and files must be there.
static const json::Record& describe(json::For<HelloDeck>) {
  static constexpr json::Field fields[] = {
      required<&HelloDeck::rights>("rights"),
      required<&HelloDeck::files>("files"),
      optional<&HelloDeck::token>("token"),
  };
  static constexpr json::Record record{"struct variant HelloReply::Deck", Ignored, fields};
  return record;
}

static const json::Record& describe(json::For<HelloError>) {
  // An error may have no code, but null is none either.
  static constexpr auto read_code = [](const json::Value& value, void* error,
                                       json::Problem& problem) {
    // Emplacing first makes the value be read as a string and not as an optional one. That is why
    // null fails here, where the usual reader would take it as unset.
    return json::read(value, static_cast<HelloError*>(error)->code.emplace(), problem);
  };
  // Without the key the reader is not called and the code stays unset: {"t":"error"} is valid.
  // Writing is borrowed from the ordinary optional field.
  static constexpr json::Field code = {"code", json::Field::Absent::Unset, read_code,
                                       optional<&HelloError::code>("code").write};
  static constexpr json::Field fields[] = {code};
  static constexpr json::Record record{"struct variant HelloReply::Error", Ignored, fields};
  return record;
}

static const json::Record& describe(json::For<HelloRefused>) {
  // No fields are expected, and keys beside "t" are skipped.
  static constexpr json::Record record{"struct variant HelloReply::Refused", Ignored, {}};
  return record;
}

const json::Choices& describe(json::For<HelloReply>) {
  // Position selects the type: "pending" is 0 and "refused" is 5. "mux_ready" and "refused" also
  // occur among the open replies, where "mux_ready" carries data, so the caller must know which
  // greeting was answered.
  static constexpr std::string_view names[] = {"pending",   "owner_pending", "deck",
                                               "mux_ready", "error",         "refused"};
  static constexpr json::Choices table =
      json::choices<HelloReply>("t", names, "internally tagged enum HelloReply");
  return table;
}

// ---- Replies to the greetings that ask for the catalog or open a place ----

static const json::Record& describe(json::For<OpenCatalog>) {
  static constexpr json::Field fields[] = {required<&OpenCatalog::bytes>("bytes")};
  static constexpr json::Record record{"struct variant Reply::Catalog", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<OpenMuxReady>) {
  static constexpr json::Field fields[] = {
      required<&OpenMuxReady::route>("route"),
      required<&OpenMuxReady::rights>("rights"),
      required<&OpenMuxReady::files>("files"),
  };
  static constexpr json::Record record{"struct variant Reply::MuxReady", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<OpenConfine>) {
  // Unknown keys are refused in this record, so the field has to be listed for a reply with
  // "bytes" to be read at all.
  static constexpr json::Field fields[] = {optional<&OpenConfine::bytes>("bytes")};
  static constexpr json::Record record{"struct variant Reply::Confine", Refused, fields};
  return record;
}

const json::Choices& describe(json::For<OpenReply>) {
  // Seven names for seven alternatives, from "catalog" at 0 to "confine" at 6.
  static constexpr std::string_view names[] = {"catalog", "complete",    "mux_ready", "refused",
                                               "stale",   "unavailable", "confine"};
  static constexpr json::Choices table =
      json::choices<OpenReply>("t", names, "internally tagged enum Reply");
  return table;
}

// ---- Pasted images ----

const json::Record& describe(json::For<ImageOffer>) {
  // All six are required, so a zero in a member after reading was sent as zero.
  static constexpr json::Field fields[] = {
      required<&ImageOffer::token>("token"),   required<&ImageOffer::binding>("binding"),
      required<&ImageOffer::stream>("stream"), required<&ImageOffer::attempt>("attempt"),
      required<&ImageOffer::length>("length"), required<&ImageOffer::digest>("digest"),
  };
  static constexpr json::Record record{"struct ImageOffer", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<ReceiptAllowed>) {
  static constexpr json::Field fields[] = {required<&ReceiptAllowed::attempt>("attempt")};
  static constexpr json::Record record{"struct variant Receipt::Allowed", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<ReceiptReady>) {
  // Gateways differ in which of the two names is whose: the pair tells.
  static constexpr auto read_either = [](const json::Value& value, void* record,
                                         json::Problem& problem) {
    // Each of the two keys may fill either member, so the reader gets the whole record and picks
    // by the value: an array is the width and height, anything else is read as the size.
    // {"pixels":[640,480],"size":9000} and {"pixels":9000,"size":[640,480]} give the same record.
    auto& ready = *static_cast<ReceiptReady*>(record);
    return value.array() ? json::read(value, ready.pixels, problem)
                         : json::read(value, ready.size, problem);
  };
  // Reading accepts both layouts, but writing keeps to one: the dimensions go out under "pixels"
  // and the bytes under "size". Both keys must be present.
  static constexpr json::Field pixels = {"pixels", json::Field::Absent::Refused, read_either,
                                         required<&ReceiptReady::pixels>("pixels").write};
  static constexpr json::Field size = {"size", json::Field::Absent::Refused, read_either,
                                       required<&ReceiptReady::size>("size").write};
  static constexpr json::Field fields[] = {
      required<&ReceiptReady::attempt>("attempt"),
      required<&ReceiptReady::id>("id"),
      pixels,
      size,
  };
  static constexpr json::Record record{"struct variant Receipt::Ready", Refused, fields};
  return record;
}

const json::Choices& describe(json::For<Receipt>) {
  // "available" is 0 and "refused" is 3, as in the variant.
  static constexpr std::string_view names[] = {"available", "allowed", "ready", "refused"};
  static constexpr json::Choices table =
      json::choices<Receipt>("t", names, "internally tagged enum Receipt");
  return table;
}

}  // namespace headless::gateway
