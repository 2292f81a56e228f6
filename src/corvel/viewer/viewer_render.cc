// What is seen.
#include <fmt/format.h>

#include <cmath>
#include <utility>

#include "corvel/controls/controls.h"
#include "corvel/viewer/location_fit.h"
#include "corvel/viewer/viewer.h"

namespace corvel {

using vantor::AnyElement;
using vantor::App;
using vantor::Div;
using vantor::div;
using vantor::SharedText;
using vantor::style;
using Kind = ViewerCommand::Kind;

/// What all parts of a frame need.
struct Viewer::Look {
  Material material;
  vantor::Size window;
  // Device pixels for one unit of length. render_details divides by it to get the thinnest line,
  // which at 2 is 0.5 wide.
  float scale = 1;
  SheetInsets insets;
  /// There is no room for long labels, nor for all buttons at once.
  bool is_compact = false;
};

/// A listener that calls one of the view's operations.
template <class Event>
static auto call(void (Viewer::*operation)(const Event&, vantor::Window&, Viewer::Context&),
                 Viewer::Context& cx) {
  // The member pointer is captured by value, since the listener runs after this function has
  // returned. Event is deduced from the operation, so the handler's signature decides which events
  // it can take.
  return cx.listener([operation](Viewer& self, const Event& event, vantor::Window& window,
                                 Viewer::Context& cx) { (self.*operation)(event, window, cx); });
}

// ---- The window ----

AnyElement Viewer::render(Window& window, Context& cx) {
  // What took the text away took the field with it, and the keyboard must not stay there.
  if (field_ != Field::None && !is_reading()) close_field(window);
  keep_layout(window, cx);
  const Look look{.material = Material::of_window(window),
                  .window = window.viewport_size(),
                  .scale = window.scale_factor(),
                  .insets = shelf_.insets(window),
                  .is_compact = window.viewport_size().width < 760};
  const Material& material = look.material;

  Div& sheet = div().size_full().column().overflow_hidden().text_color(material.text());
  // While a picture is on show there is no toolbar up here; render_playback_row shows it in its
  // own row when it is expanded.
  if (!is_watching()) sheet.child(render_toolbar(look, cx));
  const std::string notice = is_reading() ? reader_.notice() : "";
  if (!notice.empty()) {
    sheet.child(div()
                    .flex_none()
                    .px(12)
                    .py(4)
                    .border_l(2)
                    .border_color(material.accent())
                    .bg(material.surface())
                    .text_size(14)
                    .line_height(20)
                    .child(notice));
  }
  // The glass around the sheet takes the colours of what it touches.
  const vantor::Hsla behind = media_.has_picture() && is_watching()
                                  ? vantor::Hsla(vantor::color_from_rgb_hex(MediaView::background))
                                  : material.card();
  // Runs once the children have their places, after render has returned, so it captures copies and
  // the handle to the regions. The copied is_watching is the answer that the list of children was
  // built with.
  auto note_regions = [regions = regions_, material, behind, is_watching = is_watching()](
                          std::span<const vantor::Bounds> parts, Window& window, App&) {
    auto region = [](const vantor::Bounds& bounds, const vantor::Hsla& color) {
      return GlassTint::Region{bounds, color};
    };
    // Counted from the end, because a notice may or may not stand before the document. Toolbar,
    // notice, document and details make four parts, so the document is parts[2]. A picture is
    // followed by the playback row and the details, so of three parts it is parts[0].
    const vantor::Bounds &document = parts[parts.size() - (is_watching ? 3 : 2)],
                         &details = parts.back();
    // Has to be compared before the new values are stored. The second region is read without a
    // test of its own, because both are set together below.
    const bool is_new = !regions->first || regions->first->bounds != document ||
                        regions->first->color != behind || regions->second->bounds != details;
    regions->first = region(document, behind);
    regions->second = region(details, material.overlay_fill());
    // This frame was tinted with the old regions, so another one is needed. It is requested on a
    // change alone: the next frame finds equal values and the drawing comes to rest.
    if (is_new) window.request_animation_frame();
  };
  sheet.child(render_document(look, window, cx));
  if (is_watching()) sheet.child(render_playback_row(look, cx));
  sheet.child(render_details(look, window, cx)).on_children_prepainted(note_regions);

  const SheetInsets& insets = look.insets;
  Div& content = div().size_full().pt(insets.top).px(insets.side).pb(insets.bottom).child(sheet);
  // The tint is made from regions_ as an earlier prepaint left it, since the parts of this frame
  // have not been measured yet. Of the two key listeners, the capturing one runs on the way down
  // to the focused element, ahead of a text field, and the other on the way back up.
  return window_frame(shelf_, {.title = location_.title(), .tint = GlassTint{*regions_}}, content,
                      window)
      .id("viewer")
      .track_focus(focus_)
      .capture_key_down(call(&Viewer::on_key_before_fields, cx))
      .on_key_down(call(&Viewer::on_key_down, cx));
}

// ---- The toolbar ----

AnyElement Viewer::toolbar_button(const Look& look, ViewerCommand command, SharedText label,
                                  bool is_selected, Context& cx) {
  const Material& material = look.material;
  const auto marked = style().bg(material.selected_fill()).text_color(material.selected_text());
  Div& button = div()
                    .id(label)
                    .row()
                    .center()
                    .flex_none()
                    .h(26)
                    .min_w(25)
                    .px(5)
                    .rounded(5)
                    .cursor(vantor::CursorStyle::PointingHand)
                    .hover(marked);
  if (is_selected) {
    button.bg(material.selected_fill())
        .text_color(material.selected_text())
        .font_weight(vantor::FontWeight::semibold);
  }
  // The focus is moved before the command runs, so a command that puts it elsewhere has the last
  // word. The other way round, a field that was just opened would lose the keyboard.
  auto click = [command](Viewer& self, const auto&, Window& window, Context& cx) {
    window.focus(self.reading_focus());
    self.run(command, window, cx);
  };
  return button.on_click(cx.listener(click)).child(std::move(label));
}

// Shows either the navigation or the open field, in a row of fixed height that cuts off what does
// not fit. Both render and render_playback_row use it.
AnyElement Viewer::render_toolbar(const Look& look, Context& cx) {
  Div& bar = div()
                 .row()
                 .align_items(vantor::AlignItems::Center)
                 .flex_none()
                 .w(vantor::part(1))
                 .h(34)
                 .px(5)
                 .gap(2)
                 .bg(look.material.surface())
                 .text_size(12)
                 .line_height(16)
                 .overflow_hidden();
  // Below a picture, the row under the toolbar draws the line between them.
  if (!is_watching()) bar.border_b(1).border_color(look.material.divider());
  // Both conditions are needed: render_field reads reader_.document()->mode, which takes a text
  // that is being read. render has already closed a field that was left without one.
  if (field_ == Field::None || !is_reading()) {
    render_navigation(bar, look, cx);
  } else {
    render_field(bar, look, cx);
  }
  return bar;
}

// There is no default case, so compilers can warn when a new ViewMode has no label. The empty
// label at the end is for a value outside the enumeration.
static SharedText mode_label(ViewMode mode, bool is_compact) {
  switch (mode) {
    case ViewMode::Code: return "Код";
    case ViewMode::Raw: return "Raw";
    case ViewMode::Hex: return "Hex";
    case ViewMode::Preview: return is_compact ? SharedText("MD") : SharedText("Просмотр");
    case ViewMode::Media: return "Медиа";
  }
  return "";
}

// Adds the buttons from left to right with the notice between two groups. A compact window shares
// them out between two states: folded shows the modes, the line and the search, while expanded
// shows wrapping, text size, path and reload. A wide window has both sets at once.
void Viewer::render_navigation(Div& bar, const Look& look, Context& cx) {
  auto add = [&](ViewerCommand command, SharedText label, bool is_selected = false) {
    bar.child(toolbar_button(look, command, std::move(label), is_selected, cx));
  };
  const bool is_expanded = look.is_compact && is_toolbar_expanded_;
  if (history_.can_go(true)) add(Kind::Back, "←");
  if (history_.can_go(false)) add(Kind::Forward, "→");
  if (!is_expanded) {
    for (ViewMode mode : modes())
      add(ViewerCommand(mode), mode_label(mode, look.is_compact), mode == shown_mode());
  }
  // Takes the width that is left over and so pushes the later buttons to the right. min_w(0) lets
  // a long notice be truncated instead of driving them out of the bar.
  bar.child(div()
                .flex_1()
                .min_w(0)
                .px(5)
                .truncate()
                .text_color(look.material.muted_text())
                .child(reader_.is_preparing() ? std::string("Подготовка…") : notice_));

  if (!look.is_compact || is_expanded) {
    // *reader_.mode() below relies on a text being there. Path and reload stand outside this test,
    // so a file that failed to open can still be tried again.
    if (is_reading()) {
      add(Kind::ToggleWrap, look.is_compact ? SharedText("↩") : SharedText("Перенос"),
          wraps(*reader_.mode()));
      add(Kind::SmallerText, "−");
      add(Kind::UsualText, "1:1");
      add(Kind::LargerText, "+");
    }
    add(Kind::CopyPath, "Путь");
    add(Kind::Reload, "↻");
  }
  if (!is_expanded && is_reading()) {
    add(Kind::OpenLine, look.is_compact ? SharedText("№") : SharedText("Строка"));
    add(Kind::OpenSearch, "Поиск");
  }
  if (look.is_compact) add(Kind::ExpandToolbar, is_expanded ? SharedText("‹") : SharedText("…"));
}

/// "3/17"
static std::string match_counter(const Reader::Search& search) {
  // Tested first, so that matches is not dereferenced while the search still runs. current counts
  // from zero: 2 of 17 becomes "3/17", no current match gives "0/17", and a capped list gives
  // "3/17+".
  if (search.is_running) return "…";
  return fmt::format("{}/{}{}", search.current ? *search.current + 1 : 0,
                     search.matches->ranges.size(), search.matches->is_capped ? "+" : "");
}

void Viewer::render_field(Div& bar, const Look& look, Context& cx) {
  const Material& material = look.material;
  auto add = [&](ViewerCommand command, SharedText label, bool is_selected = false) {
    bar.child(toolbar_button(look, command, std::move(label), is_selected, cx));
  };
  const bool searches = field_ == Field::Search;
  // Typing removes the last notice, such as a refused line number. A query is passed on as it
  // changes, while a line number waits for SubmitField.
  auto changed = [searches](Viewer& self, Context& cx) {
    self.notice_.clear();
    if (searches) self.query_changed(cx);
  };
  vantor::TextField& field =
      searches ? text_field(material, "viewer-query", *this, &Viewer::query_, cx, changed)
                     .placeholder("Поиск")
               : text_field(material, "viewer-line", *this, &Viewer::line_, cx, changed)
                     .placeholder("Строка:столбец");
  bar.child(field.track_focus(field_focus_)
                .flex_1()
                .min_w(0)
                .min_h(26)
                .h(26)
                .px(5)
                .py(4)
                .rounded(4)
                .border_color(material.accent()));

  const Reader::Search& search = reader_.search();
  const std::string& notice = search.problem.empty() ? notice_ : search.problem;
  if (!notice.empty()) bar.child(div().flex_none().max_w(118).px(5).truncate().child(notice));
  if (searches) {
    if (notice.empty() && !query_.text().empty()) {
      bar.child(
          div().flex_none().px(5).text_color(material.muted_text()).child(match_counter(search)));
    }
    const bool is_dump = reader_.document()->mode == ViewMode::Hex;
    if (is_dump) add(Kind::ToggleHexSearch, "HEX", searches_hex_);
    // Bytes have no upper and lower case, so this button goes away while a dump is searched for
    // hex.
    if (!is_dump || !searches_hex_) add(Kind::ToggleCase, "Aa", matches_case_);
    add(Kind::PreviousMatch, "↑");
    add(Kind::NextMatch, "↓");
  } else {
    add(Kind::SubmitField, "Перейти");
  }
  add(Kind::CloseField, "×");
}

// ---- The document ----

/// What stands in place of a document.
static AnyElement message(const Material& material, SharedText title, std::string detail,
                          bool is_error) {
  // Auto margins centre the card from top to bottom while there is room, and a longer text scrolls
  // in the outer div. The card grows with the place up to 640.
  Div& card = div()
                  .w(vantor::part(1))
                  .max_w(640)
                  .flex_none()
                  .my(vantor::auto_length)
                  .p(16)
                  .column()
                  .gap(6)
                  .child(div()
                             .text_size(20)
                             .line_height(26)
                             .font_weight(vantor::FontWeight::semibold)
                             .text_color(is_error ? material.error() : material.text())
                             .child(std::move(title)))
                  .child(div()
                             .text_size(14)
                             .line_height(20)
                             .text_color(is_error ? material.error() : material.muted_text())
                             .child(std::move(detail)));
  if (is_error) card.bg(material.surface()).border_l(2).border_color(material.error());
  return div()
      .id("document-message")
      .size_full()
      .column()
      .align_items(vantor::AlignItems::Center)
      .overflow_y(vantor::Overflow::Scroll)
      .p(12)
      .child(card);
}

// Fills the middle of the sheet with a failure, the wait for a file, a picture or a text, tested
// in this order. The text comes last and relies on the others having returned.
AnyElement Viewer::render_document(const Look& look, Window& window, Context& cx) {
  const Material& material = look.material;
  Div& place = div().flex_1().min_h(0).min_w(0).overflow_hidden().bg(material.card());
  if (auto* failed = std::get_if<Failed>(&state_))
    return place.child(message(material, "Ошибка просмотра", failed->text, true));
  if (std::holds_alternative<Opening>(state_)) {
    return place.child(message(material, "Открытие файла", "Чтение из исходного mux…", false));
  }
  if (is_watching()) return place.child(media_.render_picture(material, media_owner(cx), window));
  // Taken past the branches above, so that it is not spent on a frame without a text. It has to
  // reach the surface before surface_.render below, or this frame would show the old place.
  if (std::optional<ScrollTo> wanted = reader_.take_scroll()) surface_.scroll_to(*wanted);
  return place.id("document")
      .cursor(vantor::CursorStyle::IBeam)
      .on_mouse_down(vantor::MouseButton::Left, call(&Viewer::on_press, cx))
      // Called also where the pointer has left the text.
      .on_any<vantor::PointerMove>(
          [move = call(&Viewer::on_move, cx)](const vantor::PointerMove& event,
                                              vantor::DispatchPhase phase, vantor::HitboxId,
                                              Window& window, App& app) {
            // The listener is called in the capture phase as well; without this test one movement
            // would be handled twice.
            if (phase == vantor::DispatchPhase::Bubble) move(event, window, app);
          })
      .on_any<vantor::ButtonRelease>(
          [release = call(&Viewer::on_release, cx)](const vantor::ButtonRelease& event,
                                                    vantor::DispatchPhase phase, vantor::HitboxId,
                                                    Window& window, App& app) {
            if (phase == vantor::DispatchPhase::Bubble) release(event, window, app);
          })
      .child(surface_.render(ReaderFrame(reader_, material, font_size_), window));
}

AnyElement Viewer::render_playback_row(const Look& look, Context& cx) {
  const bool is_expanded = is_toolbar_expanded_;
  // With is_compact left set, render_navigation would apply is_toolbar_expanded_ to itself: the
  // modes would be missing, and a second "‹" would stand beside the one that this row adds.
  Look wide = look;
  wide.is_compact = false;
  return div()
      .row()
      .align_items(vantor::AlignItems::Center)
      .flex_none()
      .w(vantor::part(1))
      .h(34)
      .bg(look.material.surface())
      .text_size(13)
      .child(div().flex_1().min_w(0).overflow_hidden().child(
          is_expanded ? render_toolbar(wide, cx)
                      : media_.render_bar({look.material, look.is_compact}, media_owner(cx))))
      .child(toolbar_button(look, Kind::ExpandToolbar,
                            is_expanded ? SharedText("‹") : SharedText("…"), is_expanded, cx));
}

// ---- Where it comes from ----

static float text_width(std::string_view text, vantor::Window& window) {
  if (text.empty()) return 0;
  const vantor::TextRun run{.len = text.size()};
  // 13 is the text size that render_details gives the chip, and the two must change together.
  // Rounding up, say from 41.2 to 42, keeps the last letter from being cut.
  return std::ceil(window.text_system.shape_line(text, 13, {&run, 1}).layout->width);
}

/// Machine and path in one line, or else in two.
static void fill_location(Div& chip, const ViewerLocation& location, const Material& material,
                          float room, vantor::Window& window) {
  const std::string folder(location.folder()), name(location.name());
  const std::string position = location.position();
  // The widths that the parts would take with endless room. The slash gets 12 more and is centred
  // in that box, so 6 stay free on either side.
  const LocationWidths natural{.origin = text_width(location.origin, window),
                               .separator = text_width("/", window) + 12,
                               .folder = text_width(folder, window),
                               .name = text_width(name, window),
                               .position = text_width(position, window)};
  const LocationFit fit = fit_location(natural, room);

  chip.child(div().min_w(0).max_w(vantor::part(1)).truncate().child(location.origin));
  // On two lines the line break parts the machine from the path, and the slash is left out.
  if (fit.is_one_line) {
    chip.row()
        .align_items(vantor::AlignItems::Center)
        .child(div()
                   .flex_none()
                   .w(natural.separator)
                   .text_align(vantor::TextAlign::Center)
                   .text_color(material.muted_text())
                   .child("/"));
  } else {
    chip.column().align_items(vantor::AlignItems::Start);
  }
  // Hands out a pointer, because a lambda's deduced return type drops the reference and the caller
  // would then change a copy.
  auto piece = [](std::string text) { return &div().flex_none().child(std::move(text)); };
  Div& path = div().row().min_w(0);
  if (fit.folder > 0)
    path.child(piece(folder)->w(fit.folder).truncate().text_color(material.muted_text()));
  // The name can be cut to the width that the fit gave it, but the position has no width set and
  // stays whole.
  path.child(piece(name)->w(fit.name).truncate()).child(*piece(position));
  chip.child(path);
}

AnyElement Viewer::render_details(const Look& look, Window& window, Context& cx) {
  const Material& material = look.material;
  // The border is there from the start, though transparent, so that hover and focus colour it
  // without moving the text.
  Div& chip = div()
                  .id("source-details")
                  .track_focus(details_focus_)
                  .flex_none()
                  .max_w(vantor::part(1))
                  .min_w(0)
                  .min_h(24)
                  .rounded(4)
                  .border(2)
                  .border_color(vantor::transparent)
                  .hover(style().border_color(material.accent()))
                  .focus(style().border_color(material.accent()))
                  .text_size(13)
                  .line_height(18)
                  .cursor(vantor::CursorStyle::PointingHand)
                  .on_click(cx.listener([](Viewer& self, const auto&, Window& window, Context& cx) {
                    self.show_details(window, cx);
                  }));
  // 24 is what the row and the chip take on both sides: padding 10 and border 2, twice. A window
  // 740 wide with side insets of 8 leaves 740 - 16 - 24 = 700 for the location.
  fill_location(chip, location_, material, look.window.width - 2 * look.insets.side - 24, window);

  return div()
      .row()
      .flex_wrap()
      .flex_none()
      .align_items(vantor::AlignItems::Center)
      .justify_content(vantor::AlignContent::SpaceBetween)
      .min_h(32)
      .gap_x(12)
      .px(10)
      .py(3)
      .border_t(1 / look.scale)
      .border_color(material.divider())
      .bg(material.overlay_fill())
      .child(chip)
      .child(div()
                 .flex_none()
                 .text_size(12)
                 .line_height(16)
                 .text_color(material.muted_text())
                 .child("Только чтение"));
}

}  // namespace corvel
