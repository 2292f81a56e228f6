/*
 * Sorts files into classes in two steps: class_by_name looks the ending up in a table, and
 * classify_content corrects that guess from the first bytes. It also words file sizes for display.
 */
#include "corvel/files/file_class.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "corvel/files/remote_path.h"
#include "platform/image/image.h"

namespace corvel {

namespace {

/// The endings of a class, each between two spaces.
struct Endings {
  FileClass of;
  std::string_view names;
};
// The first row that holds an ending wins, so an ending belongs in one row. The outer spaces
// matter: lookups search for the ending with a space on both sides.
constexpr Endings endings[] = {
    {FileClass::Text,
     " c h rs js ts py cc cs go rb sh kt jsx tsx cpp hpp php zsh ps1 bat cmd css xml yml sql lua"
     " zig toml json java bash html yaml diff jsonc swift patch "},
    {FileClass::Markdown, " md mdown markdown "},
    {FileClass::SvgSource, " svg "},
    {FileClass::Image, " png jpg gif bmp ico tif jpeg tiff webp "},
    {FileClass::Video,
     " mp4 m4v mov mkv avi mpg wmv flv ogv mts vob m2v ivf webm mpeg m2ts h264 hevc "},
    {FileClass::Binary,
     " so gz 7z exe dll zip tar pdf mp3 wav ogg bin psd m4a aac flac wasm avif heic heif svgz opus"
     " dylib class "},
};

bool is_no_text(char byte) {
  // Where char is signed, bytes from 0x80 up would be negative and count as below 0x08. The cast
  // keeps UTF-8 letters text. Tabs, line ends and escape, as in coloured logs, pass too.
  auto code = static_cast<uint8_t>(byte);
  return code < 0x08 || (code >= 0x0E && code <= 0x1F && code != 0x1B);
}

bool is_picture(std::string_view start) {
  auto* bytes = reinterpret_cast<const uint8_t*>(start.data());
  return platform::recognize_image({bytes, start.size()}).has_value();
}

bool is_video(std::string_view start) {
  // The min keeps substr from throwing on a start shorter than four bytes.
  return start.substr(std::min<size_t>(start.size(), 4)).starts_with("ftyp") ||
         start.starts_with("\x1A\x45\xDF\xA3") ||
         (start.starts_with("RIFF") && start.size() > 11 && start.substr(8, 4) == "AVI ");
}

}  // namespace

FileClass class_by_name(std::string_view path) {
  std::string_view name = split_parent_name({}, path).name;
  if (size_t dot = name.rfind('.'); dot != name.npos && dot + 1 < name.size()) {
    const std::string ending = " " + base::to_ascii_lower(name.substr(dot + 1)) + " ";
    // An ending with a space of its own could match two neighbours in the table: "a.c h" gives " c
    // h ", which stands in the Text row.
    if (ending.find(' ', 1) == ending.size() - 1) {
      for (const Endings& each : endings) {
        if (each.names.contains(ending)) return each.of;
      }
    }
  }
  bool is_known = name == "Makefile" || name == "Dockerfile" || name == "Cargo.lock";
  return is_known ? FileClass::Text : FileClass::Unknown;
}

FileClass classify_content(FileClass by_name, std::string_view start) {
  if (by_name == FileClass::Image || by_name == FileClass::Video) return by_name;
  // UTF-16 text is full of zero bytes, which is_no_text would reject, so its byte order mark is
  // looked for first.
  if (start.starts_with("\xFF\xFE") || start.starts_with("\xFE\xFF")) return by_name;
  // An empty start has no such byte either and keeps the class by name.
  if (std::ranges::none_of(start, is_no_text)) return by_name;
  if (is_picture(start)) return FileClass::Image;
  return is_video(start) ? FileClass::Video : FileClass::Binary;
}

std::string format_file_size(uint64_t size) {
  constexpr uint64_t kibi = 1024, mebi = kibi * kibi;
  if (size < kibi) return fmt::format("{} bytes", size);
  // Sizes just below a mebibyte stay in KiB and round up: 1048575 gives "1024.0 KiB (1048575
  // bytes)".
  const bool is_large = size >= mebi;
  return fmt::format("{:.1f} {} ({} bytes)",
                     static_cast<double>(size) / static_cast<double>(is_large ? mebi : kibi),
                     is_large ? "MiB" : "KiB", size);
}

}  // namespace corvel
