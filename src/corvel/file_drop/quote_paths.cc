/*
 * Joins paths with spaces into one line, each quoted for the shell that reads it, or bare for an
 * agent. Paths are walked by decoded characters, because some that must be doubled or refused take
 * several bytes. One bad path fails the whole call, so no partial list comes out.
 */
#include "corvel/file_drop/quote_paths.h"

#include <string_view>

#include "base/control_chars.h"
#include "base/utf8.h"
#include "corvel/backend/type_paste.h"

namespace corvel {
namespace {

/// PowerShell ends a text at any of these.
bool is_power_quote(char32_t code) {
  return code == '\'' || (code >= 0x2018 && code <= 0x201B);
}

// Quotes don't help against these: a terminal may act on them before a shell sees the text.
bool breaks_line(char32_t code) {
  return base::is_control(code) || code == 0x2028 || code == 0x2029;
}

/// False where the path can't be typed.
bool append_path(std::string& line, std::string_view path, PathReader reader) {
  if (path.empty()) return false;
  if (reader != PathReader::Agent) line += '\'';
  while (!path.empty()) {
    const base::DecodedChar next = base::decode_char(path);
    const std::string_view text = path.substr(0, next.length);
    path.remove_prefix(next.length);
    if (breaks_line(next.code)) return false;
    // A Posix shell has no escape within single quotes, so the text is closed, a quote added and
    // the text opened again: it's becomes 'it'\''s'.
    if (reader == PathReader::Posix && next.code == '\'') {
      line += R"('\'')";
    } else {
      line += text;
      // PowerShell reads a doubled quote as one, and the double must be the same character: ’
      // becomes ’’.
      if (reader == PathReader::PowerShell && is_power_quote(next.code)) line += text;
    }
  }
  if (reader != PathReader::Agent) line += '\'';
  return true;
}

}  // namespace

std::expected<std::string, std::string> quote_paths(std::span<const std::string> paths,
                                                    PathReader reader) {
  if (paths.empty()) return std::unexpected("No paths to paste");
  std::string line;
  for (const std::string& path : paths) {
    if (!line.empty()) line += ' ';
    if (!append_path(line, path, reader)) return std::unexpected("Unsafe path for paste");
  }
  // Measured at the end, since quotes and spaces count too.
  if (line.size() > longest_paste)
    return std::unexpected("Список путей превышает предел вставки терминала");
  return line;
}

}  // namespace corvel
