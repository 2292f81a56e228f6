/*
 * Turns the X server's word for a keyboard layout into an eight-digit name and files a readable
 * text under it. layout_code cuts the word out of the published rules; enter_layout takes that
 * word, finds its number in the table or hashes one, writes the registry entry and returns the
 * digits.
 */
#include "platform/desktop/layout_names.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/os/registry.h"

namespace platform {
namespace {

struct Language {
  std::string_view code;
  unsigned id;
};
constexpr Language languages[] = {
    {"ara", 0x401}, {"bg", 0x402}, {"cn", 0x804}, {"cz", 0x405}, {"dk", 0x406},    {"de", 0x407},
    {"gr", 0x408},  {"us", 0x409}, {"es", 0x40A}, {"fi", 0x40B}, {"fr", 0x40C},    {"il", 0x40D},
    {"hu", 0x40E},  {"is", 0x40F}, {"it", 0x410}, {"jp", 0x411}, {"kr", 0x412},    {"nl", 0x413},
    {"no", 0x414},  {"pl", 0x415}, {"br", 0x416}, {"ro", 0x418}, {"ru", 0x419},    {"hr", 0x41A},
    {"sk", 0x41B},  {"al", 0x41C}, {"se", 0x41D}, {"th", 0x41E}, {"tr", 0x41F},    {"ua", 0x422},
    {"by", 0x423},  {"si", 0x424}, {"ee", 0x425}, {"lv", 0x426}, {"lt", 0x427},    {"ir", 0x429},
    {"am", 0x42B},  {"mk", 0x42F}, {"ge", 0x437}, {"in", 0x439}, {"kz", 0x43F},    {"gb", 0x809},
    {"ch", 0x807},  {"be", 0x813}, {"pt", 0x816}, {"rs", 0xC1A}, {"latam", 0x80A}, {"ca", 0x1009},
};

/// Layouts without a number of their own get one outside of the languages'.
unsigned made_up_id(std::string_view code) {
  // Unsigned arithmetic wraps for long words, and the same word gives the same number in each run.
  unsigned hash = 0;
  for (char c : code) hash = hash * 31 + static_cast<unsigned char>(c);
  // Only 28 bits of the hash stay, so the first digit is A, far above the table's numbers. "xx"
  // hashes to 120 * 31 + 120 = 0xF00 and becomes A0000F00.
  return 0xA0000000 | (hash & 0xFFFFFFF);
}

}  // namespace

std::string layout_code(std::string_view rules, unsigned layout) {
  // "evdev", "pc105", "us,ru", variants, options: each ends with a NUL.
  auto cut = [](std::string_view text, char separator, unsigned index) {
    // Each round drops one piece and its separator; too few separators end in an empty view.
    for (; index > 0; --index) {
      size_t end = text.find(separator);
      if (end == text.npos) return std::string_view();
      text.remove_prefix(end + 1);
    }
    return text.substr(0, text.find(separator));
  };
  // From "us,ru", layout 1 gives "ru"; layout 2 finds nothing and falls back to "us".
  std::string_view code = cut(cut(rules, '\0', 2), ',', layout);
  return std::string(code.empty() ? "us" : code);
}

std::string enter_layout(const std::string& code, const std::string& name) {
  auto found = std::ranges::find(languages, code, &Language::code);
  std::string id =
      fmt::format("{:08X}", found == std::end(languages) ? made_up_id(code) : found->id);
  set_registry_text(HKEY_LOCAL_MACHINE,
                    "System\\CurrentControlSet\\Control\\Keyboard Layouts\\" + id, "Layout Text",
                    name.empty() ? code : name);
  return id;
}

}  // namespace platform
