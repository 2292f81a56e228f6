/*
 * Reads a server line word by word over the defaults of ServerLine, so words left out keep them
 * and blank text passes with an empty entry.
 */
#include "corvel/server_jobs/server_line.h"

#include "base/decimal.h"
#include "corvel/server_jobs/words.h"
#include "headless/mux/local_mux.h"

namespace corvel {

base::Result<ServerLine> parse_server_line(std::string_view text) {
  const std::vector<std::string_view> words = split_words(text);
  ServerLine line;
  if (words.size() > 0) line.entry = words[0];
  if (words.size() > 1) line.instance = words[1];
  if (words.size() > 2) {
    auto port = base::decimal<uint16_t>(words[2]);
    if (!port) return base::fail(base::ErrorKind::InvalidData, "Неверный порт шлюза");
    line.port = *port;
  }
  // A typed port of 0 parses as a number but is refused here, as is a fourth word.
  bool is_whole =
      line.port != 0 && headless::validate_instance_name(line.instance) && words.size() <= 3;
  if (is_whole) return line;
  return base::fail(base::ErrorKind::InvalidData,
                    "Формат: user@host:port [экземпляр [порт шлюза]]");
}

}  // namespace corvel
