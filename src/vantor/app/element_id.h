// What an element is called among its siblings. With the names of those around
// it, it finds its state of the last frame again.
//
//   div().id("list"), div().id(3), div().id({"row", 3}), div().id(view.entity_id())
#pragma once
#include <array>
#include <bit>
#include <concepts>
#include <cstdint>
#include <source_location>
#include <string>
#include <utility>

#include "vantor/values/font.h"
#include "vantor/values/ids.h"
#include "vantor/values/shared_text.h"

namespace vantor {

class ElementId {
 public:
  consteval ElementId(const char* name) : ElementId(SharedText(name)) {}
  constexpr ElementId(SharedText name) : ElementId(Kind::Name, std::move(name), 0, 0) {}
  ElementId(const std::string& name) : ElementId(SharedText(name)) {}
  template <std::integral T>
  constexpr ElementId(T number) : ElementId(Kind::Integer, {}, static_cast<uint64_t>(number), 0) {}
  constexpr ElementId(SharedText name, uint64_t number)
      : ElementId(Kind::NamedInteger, std::move(name), number, 0) {}
  constexpr ElementId(EntityId view) : ElementId(Kind::View, {}, view.number(), 0) {}
  constexpr ElementId(FocusId focus) : ElementId(Kind::FocusHandle, {}, focus.number(), 0) {}
  constexpr ElementId(const std::array<uint8_t, 16>& uuid)
      : ElementId(Kind::Uuid, {}, std::bit_cast<std::array<uint64_t, 2>>(uuid)[0],
                  std::bit_cast<std::array<uint64_t, 2>>(uuid)[1]) {}

  /// A name inside of what `parent` names.
  static ElementId child(const ElementId& parent, SharedText name) {
    return {Kind::NamedChild, std::move(name), parent.hash(1), parent.hash(2)};
  }
  static ElementId file(SharedText path) { return {Kind::Path, std::move(path), 0, 0}; }
  /// The place in the code that asks.
  static ElementId here(std::source_location site = std::source_location::current()) {
    return {Kind::CodeLocation, SharedText::copy_of(site.file_name()), site.line(), site.column()};
  }

  constexpr uint64_t hash(uint64_t seed = 0) const {
    uint64_t hash = hash_word(seed, static_cast<uint64_t>(kind_));
    for (char c : text_.view()) hash = hash_word(hash, static_cast<uint8_t>(c));
    return hash_word(hash_word(hash, first_), second_);
  }
  friend constexpr bool operator==(const ElementId&, const ElementId&) = default;

 private:
  enum class Kind : uint8_t {
    View,
    Integer,
    Name,
    Uuid,
    FocusHandle,
    NamedInteger,
    Path,
    CodeLocation,
    NamedChild
  };

  constexpr ElementId(Kind kind, SharedText text, uint64_t first, uint64_t second)
      : text_(std::move(text)), first_(first), second_(second), kind_(kind) {}

  SharedText text_;
  uint64_t first_;
  uint64_t second_;
  Kind kind_;
};

/// The ids of an element and of all around it, as one number that no other
/// element of the window has.
struct ElementPath {
  uint64_t high = 0;
  uint64_t low = 0;

  /// The path of an element inside of this one.
  constexpr ElementPath operator/(const ElementId& id) const {
    return {hash_word(high, id.hash(1)),
            std::rotl((low ^ id.hash(2)) * 0x9e3779b97f4a7c15u, 31) + 1};
  }
  friend constexpr bool operator==(const ElementPath&, const ElementPath&) = default;
};

}  // namespace vantor
