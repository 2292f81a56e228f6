/*
 * Puts a question to the user and returns a channel on which the index of the chosen answer
 * arrives. open_prompt prefers a builder set by the application, then the platform window, and
 * last a view drawn inside the window. The sending end travels into that view within a
 * PromptHandle, whose answer and close both give up the sender and defer the removal of the view.
 * The builder and the in_use flag live in one global of the App; the flag is held while
 * open_prompt runs, so a builder must not ask a question itself.
 */
#include "vantor/elements/prompt.h"

#include <algorithm>

#include "base/fatal.h"
#include "vantor/elements/div.h"

namespace vantor {
namespace {

/// The application's own way to ask, if it has one.
struct PromptBuilderSlot {
  PromptBuilder builder;
  // True from the moment open_prompt starts until it returns, not for as long as the question is
  // on the screen.
  bool in_use = false;
};

struct PromptColors {
  Hsla page, rim, ink, soft_ink, key, lit_key, accent;
};
const PromptColors by_day{
    .page = color_from_rgb_hex(0xF7F7F8),
    .rim = color_from_rgb_hex(0xC9CBD1),
    .ink = color_from_rgb_hex(0x1E2026),
    .soft_ink = color_from_rgb_hex(0x5A5F6B),
    .key = color_from_rgb_hex(0xE4E6EB),
    .lit_key = color_from_rgb_hex(0xD3D6DE),
    .accent = color_from_rgb_hex(0x3B6FE0),
};
const PromptColors by_night{
    .page = color_from_rgb_hex(0x23262C),
    .rim = color_from_rgb_hex(0x474C57),
    .ink = color_from_rgb_hex(0xECEEF2),
    .soft_ink = color_from_rgb_hex(0xB2B7C2),
    .key = color_from_rgb_hex(0x363A43),
    .lit_key = color_from_rgb_hex(0x474C57),
    .accent = color_from_rgb_hex(0x7FA5F8),
};
// Black with an alpha of 0x66, which is 102 of 255 or 40 %, so the page stays visible behind the
// panel.
const Hsla veil = color_from_rgba_hex(0x00000066);

class FallbackPromptRenderer {
 public:
  // Makes a focus handle for every answer, with the answer's index as tab index, so Tab walks the
  // buttons in the order of the request.
  FallbackPromptRenderer(EntityContext<FallbackPromptRenderer>& cx, const PromptRequest& request,
                         PromptHandle handle)
      : request_(request), handle_(std::move(handle)), focus_(cx.app().new_focus_handle()) {
    for (size_t i = 0; i < request.answers.size(); ++i) {
      buttons_.push_back(cx.app().new_focus_handle());
      buttons_.back().set_tab_index(static_cast<int64_t>(i)).set_tab_stop(true);
    }
  }

  // The first button gets the focus, so Enter picks answer 0 at once. Without answers the panel
  // itself takes it, which keeps Escape working.
  const FocusHandle& focus_handle() const { return buttons_.empty() ? focus_ : buttons_.front(); }

  AnyElement render(Window&, EntityContext<FallbackPromptRenderer>& cx);

 private:
  using Context = EntityContext<FallbackPromptRenderer>;

  AnyElement render_answer(size_t index, const PromptColors& colors, Context& cx);
  /// Escape means no, in whatever words.
  void dismiss(Context& cx);

  // A copy, since the view is still drawn after the caller's request may be gone.
  const PromptRequest request_;
  PromptHandle handle_;
  const FocusHandle focus_;
  std::vector<FocusHandle> buttons_;
};

// The colors are chosen anew in each render, so an open prompt follows a change between light and
// dark when it is next drawn.
AnyElement FallbackPromptRenderer::render(Window& window, Context& cx) {
  const PromptColors& colors = is_dark(window.appearance()) ? by_night : by_day;
  Div& answers = div().row().gap(8).mt(8).justify_content(AlignContent::End);
  for (size_t i = 0; i < request_.answers.size(); ++i) answers.child(render_answer(i, colors, cx));

  Div& panel = div()
                   .column()
                   .gap(8)
                   .p(20)
                   .min_w(260)
                   .max_w(420)
                   .bg(colors.page)
                   .rounded(8)
                   .border()
                   .border_color(colors.rim)
                   .child(div().font_weight(FontWeight::semibold).child(request_.message));
  if (request_.detail) panel.child(div().text_color(colors.soft_ink).child(*request_.detail));
  panel.child(answers).track_focus(focus_).on_key_down(cx.listener(
      [](FallbackPromptRenderer& self, const KeyPress& press, Window& window, auto& cx) {
        // The listener sits on the panel, around the buttons, and so hears keys whichever button
        // has the focus. Shift with Tab goes back even if other modifiers are down, while going
        // forward needs Tab alone.
        const std::string& pressed = press.keystroke.key;
        if (pressed == "escape") self.dismiss(cx);
        if (pressed == "tab" && press.keystroke.modifiers.shift) window.focus_previous();
        if (pressed == "tab" && !press.keystroke.modifiers.any()) window.focus_next();
      }));
  return div()
      .size_full()
      .center()
      .flex()
      .bg(veil)
      .text_color(colors.ink)
      .text_size(14)
      .child(panel);
}

// The same index names the element, picks its focus handle and label, and is sent as the answer,
// so buttons_ and request_.answers must stay equally long and in the same order.
AnyElement FallbackPromptRenderer::render_answer(size_t index, const PromptColors& colors,
                                                 Context& cx) {
  return div()
      .id(index)
      .px(14)
      .py(6)
      .rounded(5)
      .bg(colors.key)
      .border()
      .border_color(colors.rim)
      .hover(style().bg(colors.lit_key))
      .focus(style().border_color(colors.accent))
      .track_focus(buttons_[index])
      .child(request_.answers[index].label)
      .on_click(cx.listener([index](FallbackPromptRenderer& self, const ClickEvent&, Window&,
                                    auto& cx) { self.handle_.answer(index, cx.entity(), cx); }));
}

void FallbackPromptRenderer::dismiss(Context& cx) {
  // Takes the first answer whose kind is Cancel. With "Yes" and "Cancel" that sends 1; with "Yes"
  // and "No" there is none, and the channel closes without an index.
  auto cancel =
      std::ranges::find(request_.answers, PromptAnswer::Kind::Cancel, &PromptAnswer::kind);
  if (cancel == request_.answers.end()) {
    handle_.close(cx.entity(), cx);
  } else {
    handle_.answer(static_cast<size_t>(cancel - request_.answers.begin()), cx.entity(), cx);
  }
}

}  // namespace

void PromptHandle::answer(size_t index, const AnyEntity& view, App& app) {
  // close empties the sender, so a second call finds none and sends nothing.
  if (sender_) (void)sender_.send(std::move(index));
  close(view, app);
}

void PromptHandle::close(const AnyEntity& view, App& app) {
  // Letting go of the sender closes the channel. An index that was sent before can still be
  // received.
  sender_ = {};
  // Later: the window may be the one that is being updated.
  app.defer([window = window_, view](App& app) {
    (void)app.update_window(window, [&](Window& window, App&) { window.close_prompt(view); });
  });
}

// Has the signature of a PromptBuilder, so it can be handed to prompt_in_window or
// set_prompt_builder like one of the application's.
PromptView build_fallback_prompt(const PromptRequest& request, PromptHandle handle, Window&,
                                 App& app) {
  auto view = app.create_entity<FallbackPromptRenderer>(request, std::move(handle));
  FocusHandle focus = view.read(app)->focus_handle();
  return {view, focus};
}

base::Receiver<size_t> prompt_in_window(const PromptBuilder& builder, const PromptRequest& request,
                                        Window& window, App& app) {
  // Room for one index is enough, as a PromptHandle sends no more than that.
  auto [sender, receiver] = base::channel<size_t>(1);
  PromptView prompt = builder(request, PromptHandle(window.id, std::move(sender)), window, app);
  window.show_prompt(prompt.view, prompt.focus_handle, app);
  // A structured binding isn't moved from by itself on return, hence the explicit move.
  return std::move(receiver);
}

// Counts from the next open_prompt on. An empty builder brings the platform's prompts back,
// because open_prompt tests it before use.
void set_prompt_builder(PromptBuilder builder, App& app) {
  app.default_global<PromptBuilderSlot>().builder = std::move(builder);
}

base::Receiver<size_t> open_prompt(Window& window, App& app, const PromptRequest& request) {
  PromptBuilderSlot& slot = app.default_global<PromptBuilderSlot>();
  if (slot.in_use)
    base::fatal(
        "internal error: entered unreachable code: Re-entrant window prompting is not "
        "supported by VANTOR");
  Scoped busy(slot.in_use, true);
  // A copy: it may set another one.
  if (PromptBuilder builder = slot.builder) return prompt_in_window(builder, request, window, app);
  // An empty result means that the platform shows no prompt, and the window has to draw it.
  auto native = window.platform_window->prompt(request.level, request.message, request.detail,
                                               request.answers);
  return native ? std::move(*native)
                : prompt_in_window(build_fallback_prompt, request, window, app);
}

base::Receiver<size_t> open_prompt(Window& window, App& app, PromptLevel level, std::string message,
                                   std::optional<std::string> detail,
                                   std::initializer_list<SharedText> answers) {
  // The kinds come from the labels here. A "Cancel" gets the kind that Escape looks for, so the
  // wording matters.
  PromptRequest request{level, std::move(message), std::move(detail), {}};
  for (const SharedText& answer : answers)
    request.answers.push_back(PromptAnswer::from_label(answer));
  return open_prompt(window, app, request);
}

}  // namespace vantor
