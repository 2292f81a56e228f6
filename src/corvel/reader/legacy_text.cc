/*
 * Turns the bytes of a file in an unknown encoding into UTF-8 text with a label for the encoding.
 * Byte order marks are looked at first, then whether the bytes pass for UTF-8, then whether they
 * hold a run of Cyrillic letters; what is left is read as ISO-8859-1. The order matters, for the
 * later guesses are weaker and the last one takes anything. Both one-byte encodings go through a
 * table of 256 characters, which is built from ICU at first use and then kept.
 */
#include "corvel/reader/legacy_text.h"

#include <unicode/ucnv.h>

#include <array>
#include <bit>
#include <cstdint>
#include <memory>

#include "base/fatal.h"
#include "base/utf16.h"
#include "base/utf8.h"

namespace corvel {

namespace {

// The byte order mark has to be gone already. With little endian the bytes 41 04 become the unit
// 0x0441, with big endian 0x4104.
std::string decode_utf16(std::string_view bytes, std::endian order) {
  std::u16string units;
  units.reserve(bytes.size() / 2 + 1);
  auto byte = [&](size_t i) { return static_cast<uint8_t>(bytes[i]); };
  const bool is_little = order == std::endian::little;
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    int unit = is_little ? byte(i) | byte(i + 1) << 8 : byte(i) << 8 | byte(i + 1);
    units.push_back(static_cast<char16_t>(unit));
  }
  // An odd byte at the end is half a unit. It becomes a replacement character, so the reader sees
  // that something was there; the reserve above has room for it.
  if (bytes.size() % 2) units.push_back(static_cast<char16_t>(base::replacement_character));
  return base::from_utf16(units);
}

/// The character for each byte.
using CodePage = std::array<char32_t, 256>;

CodePage read_code_page(const char* name) {
  UErrorCode error = U_ZERO_ERROR;
  // When opening fails, the error keeps the loop below from touching the null converter, and
  // `unique_ptr` doesn't call its deleter for null.
  std::unique_ptr<UConverter, void (*)(UConverter*)> converter(ucnv_open(name, &error), ucnv_close);
  CodePage page{};
  for (size_t i = 0; i < page.size() && U_SUCCESS(error); ++i) {
    auto byte = static_cast<char>(i);
    const char* source = &byte;
    // `source` points at one byte and the limit just behind it, so each byte is converted by
    // itself.
    page[i] = static_cast<char32_t>(ucnv_getNextUChar(converter.get(), &source, &byte + 1, &error));
  }
  if (U_FAILURE(error)) base::fatal("the tables for old encodings are missing");
  return page;
}

std::string decode_bytes(std::string_view bytes, const CodePage& page) {
  // The UTF-8 form of each byte is made once. The bytes are then gone through twice, first to add
  // up the size and then to append, so that the text is allocated only once.
  std::array<std::string, 256> texts;
  for (size_t i = 0; i < texts.size(); ++i) base::append_char(texts[i], page[i]);
  size_t size = 0;
  for (char c : bytes) size += texts[static_cast<uint8_t>(c)].size();
  std::string text;
  text.reserve(size);
  for (char c : bytes) text += texts[static_cast<uint8_t>(c)];
  return text;
}

/// No language of Western Europe has three such letters in a row.
bool has_cyrillic_word(std::string_view bytes) {
  int run = 0;
  for (char c : bytes) {
    auto byte = static_cast<uint8_t>(c);
    // In windows-1251 the letters from А to я fill 0xC0 to 0xFF, while Ё and ё stand apart at 0xA8
    // and 0xB8. CF F0 E8 is a run of three; a space or an ASCII letter starts the count anew.
    run = byte >= 0xC0 || byte == 0xA8 || byte == 0xB8 ? run + 1 : 0;
    if (run == 3) return true;
  }
  return false;
}

/// Whether the text is UTF-8, though a few bytes may be broken, as in a log that was cut within a
/// letter. In older texts hardly any two letters look like a character of UTF-8.
bool is_utf8(std::string_view bytes) {
  size_t whole = 0, broken = 0;
  while (!bytes.empty()) {
    const base::DecodedChar next = base::decode_char(bytes);
    // ASCII counts for neither side. Text of ASCII alone, or none at all, thus has nothing broken
    // and is UTF-8, while a single broken byte among ASCII makes 0 against 1 and is not.
    if (next.length > 1 || !next.valid) ++(next.valid ? whole : broken);
    bytes.remove_prefix(next.length);
  }
  return broken == 0 || whole > broken;
}

/// Leaves out a character at the end that is only begun.
std::string_view without_cut_character(std::string_view bytes) {
  // Three bytes are enough: a character whose first byte is four from the end is complete. For a
  // text that ends in E2 82, the second step finds E2, which wants 3 bytes where only 2 are left,
  // and both are dropped. C3 A9 at the end stays.
  for (size_t back = 1; back <= 3 && back <= bytes.size(); ++back) {
    auto byte = static_cast<uint8_t>(bytes[bytes.size() - back]);
    if ((byte & 0xC0) == 0x80) continue;
    size_t length = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
    return length > back ? bytes.substr(0, bytes.size() - back) : bytes;
  }
  return bytes;
}

}  // namespace

DecodedText decode_legacy_text(std::string_view bytes, bool is_truncated) {
  if (bytes.starts_with("\xFF\xFE"))
    return {decode_utf16(bytes.substr(2), std::endian::little), " · UTF-16LE"};
  if (bytes.starts_with("\xFE\xFF"))
    return {decode_utf16(bytes.substr(2), std::endian::big), " · UTF-16BE"};

  // Only the test for UTF-8 and its result use the shortened text. In the one-byte encodings no
  // character can be cut, so they get all bytes.
  std::string_view whole = is_truncated ? without_cut_character(bytes) : bytes;
  if (is_utf8(whole)) {
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    if (!whole.starts_with(mark)) return {base::repair_utf8(whole), ""};
    return {base::repair_utf8(whole.substr(mark.size())), " · UTF-8 BOM"};
  }
  if (has_cyrillic_word(bytes)) {
    static const CodePage cyrillic = read_code_page("windows-1251");
    return {decode_bytes(bytes, cyrillic), " · CP1251"};
  }
  // This encoding has a character for every byte, so it can't fail and has to come last.
  static const CodePage latin = read_code_page("iso-8859-1");
  return {decode_bytes(bytes, latin), " · ISO-8859-1 fallback"};
}

}  // namespace corvel
