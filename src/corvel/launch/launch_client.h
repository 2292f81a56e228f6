// Opens the client's window, and everything that has to be there before.
#pragma once
#include "corvel/launch/start_state.h"
#include "corvel/speech/speech_service.h"
#include "vantor/app/app.h"

namespace corvel {

struct LaunchOptions {
  /// The window takes the keyboard, and comes back maximized if it was left so. Not on the test
  /// stand.
  bool in_front = true;
  /// Where dictation turns speech into text. It receives the user's key, so nothing else sets it.
  SpeechService speech = {};
};

/// On the main thread, once the platform runs. The client ends when its last window is closed,
/// or when there can be none.
void launch_client(vantor::App& app, StartState state, LaunchOptions options = {});

}  // namespace corvel
