// What client and gateway tell each other before a terminal opens: the catalog
// of places, the gateway's replies to greetings, and the receipts for pasted
// images. Every message is one JSON text; the key "t" names the kind of a reply.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "headless/records/place.h"

namespace headless::gateway {

struct Place {
  Route route;
  std::string name;
};

/// A short text about what a pane is doing.
struct Caption {
  PlacePane key;
  std::string text;
  uint64_t updated = 0;
};

struct Catalog {
  std::vector<Place> places;
  std::vector<Caption> captions;
  // Where captions are shown, and whether long ones scroll.
  bool tree = false;
  bool status = false;
  bool scroll = false;
};

/// Does every place have a name of its own, and every caption one of these places?
bool validate_catalog(const Catalog& catalog);

/// The device that asks to be admitted.
struct AskedDevice {
  std::string id;
  std::string name;
  std::string platform;
};

// ---- Replies to the greeting that asks for admission ----

struct HelloPending {};
struct HelloOwnerPending {
  std::string nonce;
};
/// The device is admitted.
struct HelloDeck {
  std::string rights;
  std::string files;
  std::optional<std::string> token;
};
struct HelloMuxReady {};
struct HelloError {
  std::optional<std::string> code;
};
struct HelloRefused {};
using HelloReply = std::variant<HelloPending, HelloOwnerPending, HelloDeck, HelloMuxReady,
                                HelloError, HelloRefused>;

// ---- Replies to the greetings that ask for the catalog or open a place ----

/// A catalog of so many bytes follows.
struct OpenCatalog {
  uint64_t bytes = 0;
};
struct OpenComplete {};
struct OpenMuxReady {
  Route route;
  std::string rights;
  std::string files;
};
struct OpenRefused {};
struct OpenStale {};
struct OpenUnavailable {};
/// The brain did not prove that it keeps this client to its files.
struct OpenConfine {
  /// May be there; it has no meaning.
  std::optional<uint64_t> bytes;
};
using OpenReply = std::variant<OpenCatalog, OpenComplete, OpenMuxReady, OpenRefused, OpenStale,
                               OpenUnavailable, OpenConfine>;

// ---- Pasted images ----

struct ImageOffer {
  std::string token;
  std::string binding;
  uint32_t stream = 0;
  uint64_t attempt = 0;
  uint64_t length = 0;
  std::string digest;
};

struct ReceiptAvailable {};
struct ReceiptAllowed {
  uint64_t attempt = 0;
};
/// The image is stored under this id.
struct ReceiptReady {
  uint64_t attempt = 0;
  std::string id;
  /// Width and height.
  std::array<uint32_t, 2> pixels{};
  /// In bytes.
  uint64_t size = 0;
};
struct ReceiptRefused {};
using Receipt = std::variant<ReceiptAvailable, ReceiptAllowed, ReceiptReady, ReceiptRefused>;

const json::Record& describe(json::For<Place>);
const json::Record& describe(json::For<Caption>);
const json::Record& describe(json::For<Catalog>);
const json::Record& describe(json::For<AskedDevice>);
const json::Record& describe(json::For<ImageOffer>);
const json::Choices& describe(json::For<HelloReply>);
const json::Choices& describe(json::For<OpenReply>);
const json::Choices& describe(json::For<Receipt>);

}  // namespace headless::gateway
