// The session palette in front of the terminal. The next one begins as the last one was left.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "corvel/palette/view/palette_view.h"
#include "corvel/server_settings/view/headless_view.h"
#include "corvel/terminal_view/layer.h"

namespace corvel {

class PaletteLayer final : public Layer {
 public:
  Palette& open(Page page, const vantor::App& app);
  /// As it was closed.
  Page last_page() const { return last_page_; }
  /// Null while it is closed.
  Palette* palette() const { return palette_.get(); }
  /// Whether the terminal that has opened is what was chosen here.
  bool awaits(const PaneKey& pane) const { return palette_ && palette_->awaits(pane); }
  /// Its page for dictation; only while it is open.
  VoicePage& voice() const { return *voice_; }

  // ---- The settings of headless servers: a view of their own, on a page of the palette ----

  /// After somebody has chosen a page: they come with theirs, and go with it.
  void follow_page(Corvel& corvel, Window& window, Context& cx);
  void open_sessions(Corvel& corvel, Window& window, Context& cx);
  /// A connection has changed, and their page may tell of it.
  void follow_servers(const Corvel& corvel, Window& window, Context& cx);
  /// They have gone with the palette, and had the focus.
  bool take_lost_focus() { return std::exchange(has_lost_focus_, false); }

  bool is_open() const override { return palette_ != nullptr; }
  void close() override;
  bool fills_window() const override { return true; }
  bool minds_frame() const override { return true; }
  vantor::AnyElement render(Corvel& corvel, Window& window, Context& cx) override;
  KeyUse press(const vantor::KeyPress& key, Corvel& corvel, Window& window, Context& cx) override;
  bool takes_text(const Corvel&) const override { return !headless_; }
  void insert_text(std::string text, Corvel& corvel, Window& window, Context& cx) override;
  std::optional<vantor::Bounds> caret() const override { return view_.field().caret(); }

 private:
  /// The keys go into the field for the speech service's key.
  bool takes_voice_key() const { return palette_->has_focus(Speech::Key); }

  void close_headless();
  KeyUse press_for_headless(const vantor::KeyPress& press, Corvel& corvel, Window& window,
                            Context& cx);

  std::shared_ptr<Palette> palette_;
  std::shared_ptr<VoicePage> voice_;
  std::optional<vantor::Entity<HeadlessView>> headless_;
  bool has_lost_focus_ = false;
  PaletteMemory memory_;
  Page last_page_ = Page::Sessions;
  PaletteViewMemory view_;
};

}  // namespace corvel
