// Asks the user something and waits for the answer. The system shows the question
// where it can, otherwise the window does, above everything else.
//
//   auto answer = open_prompt(window, app, PromptLevel::Warning, "Close the tab?",
//                             "A program is still running.", {"Close", "Cancel"});
//
// The index of the chosen answer arrives on the channel. It closes without one when
// the question went away unanswered.
#pragma once
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "vantor/window/window.h"

namespace vantor {

/// What is asked.
struct PromptRequest {
  PromptLevel level = PromptLevel::Info;
  std::string message;
  std::optional<std::string> detail;
  std::vector<PromptAnswer> answers;
};

base::Receiver<size_t> open_prompt(Window& window, App& app, const PromptRequest& request);
base::Receiver<size_t> open_prompt(Window& window, App& app, PromptLevel level, std::string message,
                                   std::optional<std::string> detail,
                                   std::initializer_list<SharedText> answers);

/// The answer of a prompt, which its view gives. Only the first one counts; the prompt
/// then closes.
class PromptHandle {
 public:
  PromptHandle(WindowId window, base::Sender<size_t> sender)
      : window_(window), sender_(std::move(sender)) {}

  /// `view` is the prompt's own.
  void answer(size_t index, const AnyEntity& view, App& app);
  void close(const AnyEntity& view, App& app);

 private:
  WindowId window_;
  base::Sender<size_t> sender_;
};

/// Makes the view of a question, with the place that gets the keys.
struct PromptView {
  AnyView view;
  FocusHandle focus_handle;
};
using PromptBuilder = std::function<PromptView(const PromptRequest&, PromptHandle, Window&, App&)>;

/// The application asks with this builder from now on, in place of the system's prompts.
void set_prompt_builder(PromptBuilder builder, App& app);

/// Asks inside of the window, whatever the system could do.
base::Receiver<size_t> prompt_in_window(const PromptBuilder& builder, const PromptRequest& request,
                                        Window& window, App& app);
/// The view for those who have none of their own.
PromptView build_fallback_prompt(const PromptRequest& request, PromptHandle handle, Window& window,
                                 App& app);

}  // namespace vantor
