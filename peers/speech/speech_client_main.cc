// speech-client FOLDER PORT
//
// Opens the ordinary client, which dictates with the speech service at that port of this machine:
// the folder is the one that `speech-service` writes into. There are three microphones. "Файл"
// plays the folder's speech.raw (mono, 16 bits, 16,000 a second) and silence after it, "Занятый"
// belongs to somebody else, and "Оборванный" falls silent after three seconds. Without that file
// it is as if there were none.
#include <fmt/format.h>

#include <string>

#include "base/decimal.h"
#include "corvel/launch/run_client.h"
#include "peers/speech/microphone/played_microphones.h"
#include "platform/os/disk.h"
#include "platform/os/process_setup.h"

int main(int count, char** arguments) {
  using namespace std::chrono_literals;
  platform::set_up_process();
  auto port = count == 3 ? base::decimal<uint16_t>(arguments[2]) : std::nullopt;
  if (!port) {
    fmt::print(stderr, "usage: speech-client FOLDER PORT\n");
    return 2;
  }
  const std::string folder = arguments[1];
  auto root = platform::read_file(folder + "/root.pem");
  if (!root) {
    fmt::print(stderr, "speech-client: {}\n", root.error().text);
    return 1;
  }
  const std::string sound = folder + "/speech.raw";
  speech::PlayedMicrophones microphones(
      folder, {{.name = "Файл", .file = sound},
               {.name = "Занятый", .file = sound, .is_busy = true},
               {.name = "Оборванный", .file = sound, .silent_after = 3s}});
  corvel::end_program(corvel::run_client(
      {.speech = {.host = "localhost", .port = *port, .roots = *std::move(root)}}));
}
