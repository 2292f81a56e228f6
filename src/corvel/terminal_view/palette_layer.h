// The session palette in front of the terminal. The next one begins as the last one was left.
//
// What is asked for there is carried out here as far as no terminal needs it: favourites, how the
// client looks, dictation, the list of machines and the settings of headless servers.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "corvel/palette/view/palette_view.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/headless_page.h"
#include "corvel/terminal_view/layer.h"

namespace corvel {

class PaletteLayer final : public Layer {
 public:
  /// Without a folder nothing is kept. `headless` carries out what is asked of headless servers.
  PaletteLayer(const std::optional<std::string>& config_dir, HeadlessJobs headless,
               const Connections& connections);

  void open(Page page, const vantor::App& app);
  /// The page that was open when the palette was closed.
  Page last_page() const { return last_page_; }
  /// Null while it is closed. While a terminal that was chosen there is on its way, the palette is
  /// out of sight and not closed (is_behind).
  Palette* palette() const { return palette_.get(); }
  /// Whether the terminal that has opened is what was chosen here.
  bool awaits(const PaneKey& pane) const { return palette_ && palette_->awaits(pane); }

  /// After somebody has chosen a page: the settings of headless servers come with theirs, and go
  /// with it.
  void follow_page(Window& window, Context& cx);
  /// Turns from another page to the sessions.
  void open_sessions(Window& window, Context& cx);
  /// A connection has changed, and the settings of headless servers may tell of it.
  void follow_servers(Window& window, Context& cx) { headless_.follow_servers(window, cx); }
  /// Have the settings of headless servers been closed since this was asked last? They had the
  /// focus.
  bool take_lost_focus() { return headless_.take_lost_focus(); }

  /// It makes way for the terminal that was chosen, and is back should that not come.
  bool is_open() const override { return palette_ && !palette_->request().is_opening(); }
  bool is_behind() const { return palette_ && !is_open(); }
  void close() override;
  bool fills_window() const override { return true; }
  SeenRows rows() const override;
  bool minds_frame() const override { return true; }
  vantor::AnyElement render(Corvel& corvel, Window& window, Context& cx) override;
  KeyUse press(const vantor::KeyPress& key, Corvel& corvel, Window& window, Context& cx) override;
  bool takes_text(const Corvel&) const override { return !headless_.view(); }
  void insert_text(std::string text, Corvel& corvel, Window& window, Context& cx) override;
  std::optional<vantor::Bounds> caret() const override { return view_.field().caret(); }

 private:
  /// An operation for each kind of effect.
  struct EffectHandler;

  void act(PaletteAction action, Corvel& corvel, Window& window, Context& cx);
  /// Without an effect only the palette has changed.
  void carry_out(std::optional<PaletteEffect> effect, Corvel& corvel, Window& window, Context& cx);
  void type(std::string_view text, const Corvel& corvel);
  /// The keys go into the field for the speech service's key.
  bool takes_voice_key() const { return palette_->has_focus(Speech::Key); }

  const std::optional<std::string> config_dir_;
  std::shared_ptr<Palette> palette_;
  std::shared_ptr<VoicePage> voice_;
  HeadlessPage headless_;
  PaletteMemory memory_;
  Page last_page_ = Page::Sessions;
  PaletteViewMemory view_;
};

}  // namespace corvel
