// What the user reads when a release can't be used.
#pragma once
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"

namespace headless {

inline constexpr std::string_view check_cancelled = "Проверка Headless отменена";
inline constexpr std::string_view unknown_machine = "Нужен Linux x86_64 или aarch64";
inline constexpr std::string_view not_a_folder = "Нужен обычный каталог Headless";
inline constexpr std::string_view unsafe_file = "Не удалось безопасно прочитать файл Headless";
inline constexpr std::string_view wrong_file_size = "Недопустимый размер файла Headless";
inline constexpr std::string_view wrong_archive = "Неверный размер или SHA-256 архива Headless";

// The kind is Other for each text, so only the text itself tells one failure from another.
inline std::unexpected<base::Error> release_error(std::string_view text) {
  return base::fail(base::ErrorKind::Other, std::string(text));
}

// Only looks at the token: a stop that comes during a step is noticed at the next call, as between
// two reads in read_bounded_file. An empty token can never be stopped.
inline base::Result<> check_not_cancelled(const std::stop_token& stop) {
  if (stop.stop_requested()) return release_error(check_cancelled);
  return {};
}

}  // namespace headless
