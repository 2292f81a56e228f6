// The window that shows a file: it loads it, somebody reads it, and goes from one to the next.
//
// The view joins parts that own their state, each with its own header:
//
//   file_load.h             fetches the file, on a thread of its own
//   corvel/reader/reader.h  what is shown of it: mode, place, selection, search
//   corvel/media/view/      a picture or film, which is seen in its place
//   history.h               what was shown before
//
// How they play together:
//
//   viewer_load.cc          opening a file, and giving it another form
//   viewer_commands.cc      what buttons and keys do
//   viewer_input.cc         which keys these are, and the pointer in the text
//   viewer_media.cc         pictures and films
//   viewer_links.cc         going to other places and files, and back
//   viewer_render.cc        what is seen
//
// Main thread only.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "corvel/backend/connected_brain.h"
#include "corvel/chrome/window_frame.h"
#include "corvel/media/view/media_view.h"
#include "corvel/reader/reader.h"
#include "corvel/reader/view/reader_surface.h"
#include "corvel/viewer/file_load.h"
#include "corvel/viewer/history.h"
#include "corvel/viewer/location.h"
#include "corvel/viewer/viewer_command.h"
#include "vantor/elements/text_entry.h"
#include "vantor/window/window.h"

namespace corvel {

/// What the client around it does for a viewer. Copied to each.
struct ViewerHost {
  /// Opens the settings, which are in the main window.
  std::function<void(vantor::App&)> open_settings;
  /// How code is coloured. Without it, in the simple colours of all languages.
  decltype(Highlighting::choose) choose_highlighter;
};

class Viewer {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<Viewer>;

  struct Start {
    ViewerHost host;
    /// Through it the files are read.
    BrainHandle brain;
    ViewerLocation location;
    /// A place in the document: what followed the "#" of a link.
    std::optional<std::string> fragment;
  };
  Viewer(Context& cx, Window& window, Start start);

  vantor::AnyElement render(Window& window, Context& cx);

  /// Does it show this file, from the same machine and through the same connection?
  bool shows(const BrainHandle& brain, const ViewerLocation& location) const;
  /// Somebody opens the file that it shows once more.
  void open_again(ViewerLocation location, Window& window, Context& cx);

  void run(ViewerCommand command, Window& window, Context& cx);
  void follow_link(std::string_view link, const vantor::Modifiers& held, Window& window,
                   Context& cx);

 private:
  enum class Field : uint8_t { None, Search, Line };

  struct Opening {};
  struct Failed {
    std::string text;
  };
  /// The reader has a document.
  struct Reading {};
  /// The document has the bytes of a picture or film.
  struct Watching {};

  // ---- Loading ----

  void load(Window& window, Context& cx);
  /// What is shown stays until the file is there once more.
  void reload(Window& window, Context& cx);
  void fetch(Window& window, Context& cx);
  bool ask_for_line();
  void finish_load(LoadedDocument loaded, Window& window, Context& cx);
  void return_to_saved(Context& cx);
  void fail(std::string text);
  /// Says why not where files can't be read any more. What is shown already stays.
  bool may_read(Context& cx);
  void change_document(ViewMode mode, Context& cx);
  /// Follows the window's width.
  void keep_layout(const Window& window, Context& cx);
  DocumentLayout wanted_layout(ViewMode mode) const;
  /// Whether long lines go on in the next row: at first only where there is prose to be read.
  bool wraps(ViewMode mode) const { return wraps_.value_or(mode == ViewMode::Preview); }
  Highlighting highlighting() const;
  void follow_colors(base::Receiver<std::monostate> news, Context& cx);
  void search(std::optional<SearchJob> job, vantor::Duration delay, Context& cx);
  void query_changed(Context& cx);

  // ---- Pictures and films ----

  void show_media(Window& window, Context& cx);
  void close_media();
  void take_media(MediaEvent event, Context& cx);
  void show_bytes(Context& cx);
  MediaView::Owner media_owner(Context& cx);

  // ---- Commands ----

  bool is_reading() const { return std::holds_alternative<Reading>(state_); }
  bool is_watching() const { return std::holds_alternative<Watching>(state_); }
  std::optional<ViewMode> shown_mode() const;
  std::vector<ViewMode> modes() const;
  void open_field(Field field, Window& window, Context& cx);
  void close_field(Window& window);
  /// What has the keyboard while somebody reads: a field that is open goes on taking what is typed.
  const vantor::FocusHandle& reading_focus() const {
    return field_ == Field::None ? focus_ : field_focus_;
  }
  void submit_field(Window& window, Context& cx);
  void go_to_typed_line(Window& window, Context& cx);
  void set_font_size(int step);
  void copy_selection(bool is_automatic, Context& cx);
  void copy_path(Context& cx);
  std::optional<size_t> fold_in_sight() const;
  void toggle_fold(size_t fold, Context& cx);
  void show_details(Window& window, Context& cx);

  // ---- Going places ----

  void go_to_line(std::optional<uint64_t> line, std::optional<uint64_t> column, Window& window,
                  Context& cx);
  bool go_to_fragment(std::string_view fragment, Window& window, Context& cx);
  void step_history(bool back, Window& window, Context& cx);
  HistoryEntry here() const;
  void ask_about_link(std::string url, Window& window, Context& cx);

  // ---- Input ----

  void on_key_before_fields(const vantor::KeyPress& press, Window& window, Context& cx);
  void on_key_down(const vantor::KeyPress& press, Window& window, Context& cx);
  bool press_window_key(const vantor::KeyPress& press, std::string_view key, Window& window,
                        Context& cx);
  bool press_scroll_key(std::string_view key, Context& cx);
  void on_press(const vantor::ButtonPress& press, Window& window, Context& cx);
  void on_move(const vantor::PointerMove& move, Window& window, Context& cx);
  void on_release(const vantor::ButtonRelease& release, Window& window, Context& cx);
  void scroll_to(vantor::Point offset, Context& cx);

  // ---- Rendering ----

  struct Look;
  vantor::AnyElement render_toolbar(const Look& look, Context& cx);
  void render_navigation(vantor::Div& bar, const Look& look, Context& cx);
  void render_field(vantor::Div& bar, const Look& look, Context& cx);
  vantor::AnyElement toolbar_button(const Look& look, ViewerCommand command,
                                    vantor::SharedText label, bool is_selected, Context& cx);
  vantor::AnyElement render_document(const Look& look, Window& window, Context& cx);
  vantor::AnyElement render_playback_row(const Look& look, Context& cx);
  vantor::AnyElement render_details(const Look& look, Window& window, Context& cx);

  const ViewerHost host_;
  const BrainHandle brain_;
  const vantor::FocusHandle focus_;
  const vantor::FocusHandle field_focus_;
  const vantor::FocusHandle details_focus_;
  Shelf shelf_;

  ViewerLocation location_;
  std::variant<Opening, Failed, Reading, Watching> state_;
  std::optional<FileLoad> load_;
  vantor::TaskHandle<void> load_task_;
  std::optional<std::string> fragment_;
  /// A place to come back to once its document is there.
  std::optional<HistoryEntry> saved_;
  History history_;

  Reader reader_;
  ReaderSurface surface_;
  /// The document that the first of several clicks hit.
  std::weak_ptr<const Document> clicked_;
  vantor::TaskHandle<void> change_task_;
  vantor::TaskHandle<void> search_task_;
  base::Sender<std::monostate> new_colors_;

  MediaView media_;
  vantor::TaskHandle<void> media_task_;

  float font_size_ = 14;
  /// Whether the user wants long lines to go on in the next row; none until they say.
  std::optional<bool> wraps_;
  /// Which callouts of a preview the user has folded or unfolded. Replaced as a whole.
  std::shared_ptr<const Folds> folds_;
  /// The window's size in the last frame.
  vantor::Size viewport_;

  Field field_ = Field::None;
  vantor::TextEntry query_;
  vantor::TextEntry line_;
  bool matches_case_ = false;
  bool searches_hex_ = false;

  /// What the user has to know for the moment.
  std::string notice_;
  bool is_toolbar_expanded_ = false;
  /// A question of this window waits for its answer.
  bool is_prompt_open_ = false;
  /// Where the document and the row below it were drawn, for the glass around them.
  std::shared_ptr<GlassTint::Regions> regions_ = std::make_shared<GlassTint::Regions>();
};

/// Shows a file in the window that it is open in already, or else in a new one.
void open_viewer(const Viewer::Start& start, vantor::App& app);
void open_viewer_window(const Viewer::Start& start, vantor::App& app);

}  // namespace corvel
