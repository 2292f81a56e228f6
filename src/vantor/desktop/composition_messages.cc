// Text that an input method is composing, and where it opens its list of words.
#include <algorithm>
#include <cmath>

#include "platform/desktop/input_method.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

using namespace platform;

namespace {

std::optional<std::string> composition_string(HIMC context, LPARAM kind) {
  LONG size = ImmGetCompositionStringW(context, static_cast<DWORD>(kind), nullptr, 0);
  if (size < 0) return std::nullopt;
  std::string text(static_cast<size_t>(size), '\0');
  ImmGetCompositionStringW(context, static_cast<DWORD>(kind), text.data(),
                           static_cast<DWORD>(size));
  return text;
}

LONG truncated(float value) {
  return std::isnan(value) ? 0 : static_cast<LONG>(std::clamp(value, -2e9f, 2e9f));
}

}  // namespace

Answer WindowInner::composition_started(const WindowMessage&) {
  std::optional<Bounds> caret;
  with_input_handler([&](TextInputHandler& input) {
    if (auto selection = input.selection()) caret = input.composition_bounds(selection->range);
  });
  if (!caret) return handled;
  const LONG top = truncated(caret->origin.y * scale_factor);
  const LONG height = truncated(caret->size.height * scale_factor);
  const POINT place{truncated(caret->origin.x * scale_factor), top + height / 2};
  const RECT line{place.x, top, place.x, top + height};
  HIMC context = ImmGetContext(hwnd);
  COMPOSITIONFORM composition{.dwStyle = CFS_POINT, .ptCurrentPos = place, .rcArea = line};
  log_failure(ImmSetCompositionWindow(context, &composition));
  CANDIDATEFORM candidates{
      .dwIndex = 0, .dwStyle = CFS_CANDIDATEPOS, .ptCurrentPos = place, .rcArea = line};
  log_failure(ImmSetCandidateWindow(context, &candidates));
  ImmReleaseContext(hwnd, context);
  return handled;
}

Answer WindowInner::composition_changed(const WindowMessage& message) {
  if (message.lparam == 0) {
    // Called off. What was typed before the composition stays.
    with_input_handler([](TextInputHandler& input) {
      if (input.composition()) input.insert_text(std::nullopt, "");
    });
    return handled;
  }
  HIMC context = ImmGetContext(hwnd);
  Answer answer;
  if (message.lparam & GCS_COMPSTR) {
    std::optional<std::string> text = composition_string(context, GCS_COMPSTR);
    std::optional<Utf16Range> caret;
    if (text && !text->empty() && (message.lparam & GCS_CURSORPOS)) {
      auto place = static_cast<size_t>(
          std::max(0, ImmGetCompositionStringW(context, GCS_CURSORPOS, nullptr, 0)));
      caret = Utf16Range{place, place};
    }
    if (text) {
      with_input_handler(
          [&](TextInputHandler& input) { input.set_composition(std::nullopt, *text, caret); });
    }
  }
  if (message.lparam & GCS_RESULTSTR) {
    std::optional<std::string> text = composition_string(context, GCS_RESULTSTR);
    bool taken = text && with_input_handler([&](TextInputHandler& input) {
                   input.insert_text(std::nullopt, *text);
                 });
    if (taken) answer = handled;
  }
  ImmReleaseContext(hwnd, context);
  return answer;
}

}  // namespace vantor
