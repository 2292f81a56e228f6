/*
 * Builds the page of the voice dictation settings. The stored preferences, or defaults where none
 * can be read, decide which options are ticked, and each option carries a Speech value that serves
 * both as its focus and as the action it sends. The key field and its buttons join the list only
 * when the user's own key is the source. Scrolling to the focus works through a row number derived
 * from that Speech value, so the rows, their order and the enum have to change together. A notice,
 * if there is one, stands below the list.
 */
#include <initializer_list>
#include <string>

#include "corvel/controls/controls.h"
#include "corvel/dictation/voice_settings.h"
#include "corvel/palette/view/pages.h"

namespace corvel {

using vantor::App;
using vantor::Div;
using vantor::div;

namespace {

// Shared by the rows of options and the key field, so that they end at the same edge.
constexpr float widest = 510;

// One chip of a row. Those that do something rather than stand for a state, such as the one for
// the next microphone, leave is_chosen at false and never get a tick.
struct SpeechOption {
  vantor::ElementId id;
  std::string_view label;
  Speech choice;
  bool is_chosen = false;
};

// The list lives only as long as the call, so the chips are built from it right here. Its elements
// are const, and each id is copied.
Div& speech_options(const FrameRef& frame, std::initializer_list<SpeechOption> speech_options) {
  Div& row = div().row().flex_none().w(vantor::part(1)).min_w(0).max_w(widest).flex_wrap().gap(3);
  for (const SpeechOption& option : speech_options)
    row.child(option_chip(frame, option.id, option.choice, option.label, option.is_chosen)
                  .h(frame->metrics.is_short ? 32 : 40));
  return row;
}

Div& speech_setting(const PaletteFrame& frame, vantor::SharedText title, std::string note,
                    Div& content) {
  Div& row = div()
                 .column()
                 .flex_none()
                 .w(vantor::part(1))
                 .min_w(0)
                 .py(frame.metrics.is_short ? 3 : 8)
                 .gap(3)
                 .border_b(frame.metrics.hairline)
                 .border_color(frame.material.divider())
                 .child(div()
                            .line_height(18)
                            .font_weight(vantor::FontWeight::semibold)
                            .child(std::move(title)));
  // Without a note there is no empty line between the title and the options, as in the language
  // row.
  if (!note.empty()) {
    row.child(div()
                  .text_size(12)
                  .line_height(16)
                  .text_color(frame.material.muted_text())
                  .child(std::move(note)));
  }
  return row.child(content);
}

/// The key itself is never seen, nor how long it is.
Div& key_field(const FrameRef& frame) {
  // There may be no voice object at all; the field then shows its placeholder like one in which
  // nothing has been typed.
  const bool is_typed = frame->voice && frame->voice->has_typed_key();
  const bool has_focus = frame->palette->has_focus(Speech::Key);
  // The entry gets a fixed run of dots in place of the key, so neither the key nor its length
  // reaches the layout.
  vantor::TextEntry entry(is_typed ? "••••••••••••" : "");
  entry.is_secret = true;
  // Text that is still being composed belongs to whichever control has the focus, so it is handed
  // to this field only while that is the key.
  if (has_focus) entry.set_marked(frame->composition);
  return focus_frame(*frame, Speech::Key)
      .id("voice-key")
      .row()
      .flex_none()
      .align_items(vantor::AlignItems::Center)
      .w(vantor::part(1))
      .max_w(widest)
      .h(32)
      .px(8)
      .rounded(7)
      .bg(frame->material.card())
      .text_size(13)
      .cursor(vantor::CursorStyle::IBeam)
      .on_click(presses(frame, PaletteAction{Speech::Key}))
      .child(input_line(frame->material, "text", entry)
                 .placeholder("Введите ключ или нажмите Ctrl+V")
                 .shows_caret(has_focus)
                 .track_layout(frame->memory.field())
                 .flex_1()
                 .min_w(0));
}

std::string key_note(KeySource source, const App& app) {
  // This source is settled first, so its note is the same whether or not a temporary key is held.
  // Only for the user's own key does the held one change the text.
  if (source == KeySource::Tessaly) return "Локальный ключ Tessaly без копирования в Corvel.";
  return dictation_key_held(app) ? "Временный ключ. Забыть — убрать его из памяти."
                                 : "Сохранить в системе или использовать до выхода.";
}

/// The row that a choice stands in.
size_t row_of(Speech choice) {
  // Counts the rows whose first value is not above the choice. This needs the enum to be declared
  // in the order of the page: Auto then lies past Standard and Russian but before System, which
  // gives 2, the language row. Off and On lie before Standard and give 0, and Key gives 5, the
  // part that is added for the user's own key.
  size_t row = 0;
  for (Speech first :
       {Speech::Standard, Speech::Russian, Speech::System, Speech::Tessaly, Speech::Key})
    row += choice >= first;
  return row;
}

// The five rows that are shown whatever the source of the key. Their order is the one row_of
// counts in, so a new row in between needs its first value added there.
Div& settings(const FrameRef& frame, const VoicePrefs& prefs, const App& app) {
  const PaletteFrame& shown = *frame;
  return div()
      .id("voice-preferences")
      .column()
      .flex_1()
      .w(vantor::part(1))
      .min_h(0)
      .overflow_y(vantor::Overflow::Scroll)
      .track_scroll(frame->memory.dictation())
      .child(speech_setting(
          shown, "Gemini Transcribe Live 1",
          "Во время записи звук получает Google. В терминал попадает только готовый текст.",
          speech_options(frame, {{"voice-off", "Выкл.", Speech::Off, !prefs.enabled},
                                 {"voice-on", "Вкл.", Speech::On, prefs.enabled}})))
      .child(speech_setting(
          shown, "Начать и закончить",
          prefs.enabled ? "Enter — вставить без отправки · Esc — отменить"
                        : "При выключении Ctrl+Space получает терминал",
          speech_options(frame,
                         {{"voice-space", "Ctrl+Space", Speech::Standard, !prefs.shifted},
                          {"voice-shift", "Ctrl+Shift+Space", Speech::Shifted, prefs.shifted}})))
      .child(speech_setting(
          shown, "Язык", "",
          speech_options(
              frame,
              {{"voice-ru", "Русский", Speech::Russian, prefs.language == Language::Russian},
               {"voice-auto", "Авто", Speech::Auto, prefs.language == Language::Auto},
               {"voice-en", "English", Speech::English, prefs.language == Language::English}})))
      .child(speech_setting(
          shown, "Микрофон",
          prefs.microphone ? shown_name(*prefs.microphone) : "Системный по умолчанию",
          speech_options(frame, {{"voice-system", "Система", Speech::System, !prefs.microphone},
                                 {"voice-next", "Следующий", Speech::Next},
                                 {"voice-refresh", "Обновить", Speech::Refresh}})))
      .child(speech_setting(
          shown, "Ключ Google", key_note(prefs.source, app),
          speech_options(
              frame, {{"voice-tessaly", "Ключ Tessaly", Speech::Tessaly,
                       prefs.source == KeySource::Tessaly},
                      {"voice-own", "Свой ключ", Speech::Own, prefs.source == KeySource::Own}})));
}

}  // namespace

vantor::AnyElement dictation_page(const FrameRef& frame, App& app) {
  // Preferences that can't be read count as the default ones, so the page can be drawn without any
  // being stored.
  const VoicePrefs prefs = read_voice_prefs(app).value_or(VoicePrefs());
  Div& rows = settings(frame, prefs, app);
  // Added as the sixth child, at index 5, just where row_of places the key. The field and its
  // three buttons share one child, so they count as a single row.
  if (prefs.source == KeySource::Own) {
    rows.child(div()
                   .column()
                   .flex_none()
                   .gap(2)
                   .py(4)
                   .child(key_field(frame))
                   .child(speech_options(frame, {{"voice-save", "Сохранить", Speech::Store},
                                                 {"voice-memory", "До выхода", Speech::Temporary},
                                                 {"voice-forget", "Забыть", Speech::Forget}})));
  }
  // Without a voice object there is nothing to report, and the page is the list alone.
  auto notice = frame->voice ? frame->voice->notice() : std::nullopt;
  // The focus may lie on a control that is no Speech value; the list is then left where it is. The
  // scroll is also told of the notice, which takes its height from the list.
  if (const auto* choice = std::get_if<Speech>(&frame->palette->focus()))
    frame->memory.reveal_voice_setting(row_of(*choice), notice.has_value());

  // The notice is a sibling of the list and not its last row, so it stays in view however far the
  // settings are scrolled.
  Div& page = div().column().flex_1().w(vantor::part(1)).min_h(0).child(rows);
  if (!notice) return page;
  return page.child(
      div()
          .flex_none()
          .text_size(12)
          .line_height(16)
          .text_color(notice->is_error ? frame->material.error() : frame->material.muted_text())
          .child(std::string(notice->text)));
}

}  // namespace corvel
