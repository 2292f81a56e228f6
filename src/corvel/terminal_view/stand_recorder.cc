/*
 * Gives a recorder that appends its lines to a file, or null when a variable is missing, the token
 * is malformed or the file can't be opened.
 */
#include "corvel/terminal_view/stand_recorder.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <string>

#include "platform/os/environment.h"

namespace corvel {

std::unique_ptr<BenchRecorder> open_stand_recorder() {
  auto token = platform::environment_variable("ONDREL_CORVEL_STAND_TOKEN");
  auto path = platform::environment_variable("ONDREL_CORVEL_STAND_PROOF");
  bool is_token = token && token->size() == 8 &&
                  std::ranges::all_of(*token, [](unsigned char c) { return std::isxdigit(c); });
  if (!is_token || !path) return nullptr;
  // The callback shares the stream and so keeps it open; flushing makes each line readable at
  // once.
  auto file = std::make_shared<std::ofstream>(*path, std::ios::app | std::ios::binary);
  if (!*file) return nullptr;
  return std::make_unique<BenchRecorder>(
      "QX:" + *token + ":", [file](std::string_view line) { *file << line << std::flush; });
}

}  // namespace corvel
