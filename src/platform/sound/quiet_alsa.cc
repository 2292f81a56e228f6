#include "platform/sound/quiet_alsa.h"

#include <alsa/asoundlib.h>

#include <mutex>

namespace platform {
namespace {

void drop_message(const char* /*file*/, int /*line*/, const char* /*function*/, int /*error*/,
                  const char* /*format*/, ...) {}

}  // namespace

void quiet_alsa() {
  static std::once_flag once;
  std::call_once(once, [] { snd_lib_error_set_handler(drop_message); });
}

}  // namespace platform
