/*
 * Translates between clipboard format numbers, the type names that X11 programs ask for, and the
 * bytes each side expects. A type name becomes a number through the fixed tables or, failing
 * those, by being registered as a new format; types_of_format goes the other way through the same
 * tables. With the number known, to_exchanged and from_exchanged convert the content: texts
 * between UTF-16 and UTF-8, bitmaps by adding or removing a file header, the rest unchanged. The
 * list of registered names is shared state, used under one mutex.
 */
#include "platform/desktop/clipboard_formats.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "base/utf16.h"
#include "base/utf8.h"
#include "platform/desktop/clipboard.h"
#include "platform/desktop/drag_drop.h"

namespace platform {
namespace {

struct Known {
  UINT format;
  const char* type;
};
// Several names for one format: the best first.
constexpr Known known[] = {
    {CF_UNICODETEXT, "UTF8_STRING"}, {CF_UNICODETEXT, "text/plain;charset=utf-8"},
    {CF_UNICODETEXT, "text/plain"},  {CF_UNICODETEXT, "STRING"},
    {CF_UNICODETEXT, "TEXT"},        {CF_HDROP, "text/uri-list"},
    {CF_DIB, "image/bmp"},
};

struct NamedType {
  std::string_view name;
  const char* type;
};
constexpr NamedType named[] = {{"PNG", "image/png"}, {"JFIF", "image/jpeg"}, {"GIF", "image/gif"}};

std::mutex lock;
// A name's place here is its format number less first_registered, so entries may be appended but
// not removed or reordered.
std::vector<std::string> registered;
constexpr UINT first_registered = 0xC000;

std::string name_of(UINT format) {
  std::lock_guard held(lock);
  // A number below first_registered wraps around to a huge index and so fails the size check, as
  // an unregistered one does; both give an empty name. The name is copied while the lock is held,
  // since a growing vector moves its strings.
  size_t index = format - first_registered;
  return index < registered.size() ? registered[index] : "";
}

// ---- Bitmaps ----

constexpr size_t file_header_size = 14;

uint32_t number_at(std::string_view bytes, size_t place) {
  uint32_t value = 0;
  // A field that reaches past the end reads as 0, so a truncated bitmap header can't cause a read
  // outside the bytes.
  if (place + 4 <= bytes.size()) std::memcpy(&value, bytes.data() + place, 4);
  return value;
}

/// Where the pixels begin: behind the header, its masks and its colours.
uint32_t pixels_at(std::string_view bitmap) {
  constexpr size_t depth_place = 14, compression_place = 16, colors_place = 32;
  constexpr uint32_t old_header = 40, masks_follow = 3;
  uint32_t header = number_at(bitmap, 0);
  uint32_t depth = number_at(bitmap, depth_place) & 0xFFFF;
  uint32_t colors = number_at(bitmap, colors_place);
  // Zero colours means a full table at depths up to 8. With a 40-byte header, depth 8 gives 14 +
  // 40 + 256 * 4 = 1078; depth 24 has no table and gives 54.
  if (colors == 0 && depth <= 8) colors = 1u << depth;
  bool has_masks = header == old_header && number_at(bitmap, compression_place) == masks_follow;
  return file_header_size + header + (has_masks ? 12 : 0) + colors * 4;
}

std::string with_file_header(std::string_view bitmap) {
  std::string file = "BM";
  auto add = [&](uint32_t value) { file.append(reinterpret_cast<char*>(&value), 4); };
  // Two letters and three numbers of four bytes make up the 14 bytes of file_header_size: the
  // whole size, a reserved zero and the place of the pixels.
  add(static_cast<uint32_t>(file_header_size + bitmap.size()));
  add(0);
  add(pixels_at(bitmap));
  return file.append(bitmap);
}

// ---- Texts and files ----

std::string text_from_memory(std::string_view memory) {
  std::u16string units(memory.size() / 2, u'\0');
  std::memcpy(units.data(), memory.data(), units.size() * 2);
  // Memory may be larger than its text, so the text ends at the first zero; without one, all units
  // count. An odd last byte was already dropped by the division.
  return base::from_utf16(std::u16string_view(units).substr(0, units.find(u'\0')));
}

std::u16string latin1_to_utf16(std::string_view text) {
  std::u16string units;
  // Without the cast, a signed char 0xE9 would become 0xFFE9 instead of the letter U+00E9.
  for (char c : text) units += static_cast<unsigned char>(c);
  return units;
}

std::string text_to_memory(std::string_view type, std::string_view text) {
  text = text.substr(0, text.find('\0'));
  bool may_be_latin1 = type == "STRING" || type == "TEXT";  // from programs that know no UTF-8
  std::u16string units = may_be_latin1 && !base::is_valid_utf8(text)
                             ? latin1_to_utf16(text)
                             : base::to_utf16(base::repair_utf8(text));
  // One unit more than the text has is copied to include the string's own terminator: "A" gives
  // four bytes.
  return std::string(reinterpret_cast<const char*>(units.data()), (units.size() + 1) * 2);
}

}  // namespace

UINT RegisterClipboardFormatW(const char* name) {
  if (!*name) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  std::lock_guard held(lock);
  auto found = std::ranges::find(registered, std::string_view(name));
  // Taken before the name is appended, which can invalidate the iterator. For a new name it equals
  // the old size, which is the place the name then gets.
  auto index = static_cast<UINT>(found - registered.begin());
  if (found == registered.end()) registered.emplace_back(name);
  return first_registered + index;
}

int GetClipboardFormatNameW(UINT format, char* name, int size) {
  const std::string whole = name_of(format);
  // One byte is kept back for the terminator, so size must be at least 1. The length returned
  // doesn't count that byte.
  std::string_view found = base::cut_utf8(whole, static_cast<size_t>(size - 1));
  std::ranges::copy(found, name);
  name[found.size()] = '\0';
  return static_cast<int>(found.size());
}

UINT format_of_type(std::string_view type) {
  auto found = std::ranges::find(known, type, &Known::type);
  if (found != std::end(known)) return found->format;
  // What the selection itself offers isn't content.
  for (std::string_view service : {"TARGETS", "TIMESTAMP", "MULTIPLE", "SAVE_TARGETS", "DELETE"}) {
    if (type == service) return 0;
  }
  auto by_name = std::ranges::find(named, type, &NamedType::type);
  // "image/png" is registered as "PNG", the name Windows programs use, while an unlisted type
  // keeps its own name. An empty type ends as 0, because registering refuses it.
  std::string name(by_name == std::end(named) ? type : by_name->name);
  return RegisterClipboardFormatW(name.c_str());
}

std::vector<std::string> types_of_format(UINT format) {
  std::vector<std::string> types;
  for (const Known& entry : known) {
    if (entry.format == format) types.emplace_back(entry.type);
  }
  if (!types.empty()) return types;
  std::string name = name_of(format);
  auto by_name = std::ranges::find(named, name, &NamedType::name);
  if (by_name != std::end(named)) return {by_name->type};
  if (name.empty()) return {};
  return {std::move(name)};
}

std::string to_exchanged(UINT format, std::string_view memory) {
  switch (format) {
    case CF_UNICODETEXT: return text_from_memory(memory);
    case CF_DIB: return with_file_header(memory);
  }
  return std::string(memory);
}

std::string from_exchanged(UINT format, std::string_view type, std::string bytes) {
  switch (format) {
    case CF_UNICODETEXT: return text_to_memory(type, bytes);
    case CF_DIB:
      // Content no longer than a file header is passed on as it is.
      if (bytes.size() > file_header_size) bytes.erase(0, file_header_size);
      break;
  }
  return bytes;
}

}  // namespace platform
