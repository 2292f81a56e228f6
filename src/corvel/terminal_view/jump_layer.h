// The list of panes in front of the terminal, where somebody types a few letters and goes to a
// pane. It follows the session for as long as it is open.
#pragma once
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "corvel/backend/session_event.h"
#include "corvel/jump/view/jump_panel.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/layer.h"

namespace corvel {

class JumpLayer final : public Layer {
 public:
  explicit JumpLayer(const Connections& connections) : connections_(connections) {}

  /// Opens the list over the pane that is shown. `favorites` are the user's favourites among the
  /// panes of the same brain.
  void open(std::set<std::string> favorites, Corvel& corvel, Context& cx);
  /// Lists the panes that the session has now. False when nobody wants them any more.
  bool set_panes(SessionEvent::JumpListChanged changed);
  /// Lists the panes of all connections where there are several. Called after one of them has
  /// changed, or has come.
  void refresh();
  /// Lists what the window knows of all panes that are connected.
  void list_known_panes();
  void type(std::string_view text) { model_->append_text(text); }
  /// Takes the last character back.
  void erase();
  /// The pane that is found, where it is the only one.
  std::optional<JumpKey> only_match() const;

  bool is_open() const override { return model_ != nullptr; }
  void close() override;
  SeenRows rows() const override;
  vantor::AnyElement render(Corvel& corvel, Window& window, Context& cx) override;
  KeyUse press(const vantor::KeyPress& key, Corvel& corvel, Window& window, Context& cx) override;
  bool takes_text(const Corvel&) const override { return true; }
  void insert_text(std::string text, Corvel& corvel, Window& window, Context& cx) override;
  std::optional<vantor::Bounds> caret() const override { return query_layout_.caret(); }

 private:
  void stop_listing();
  size_t unavailable_servers() const;
  void jump_to(const JumpKey& pane, Corvel& corvel, Window& window, Context& cx);

  const Connections& connections_;
  /// Null while the list is closed.
  std::shared_ptr<JumpModel> model_;
  uint64_t last_request_ = 0;
  vantor::UniformListScrollHandle scroll_;
  vantor::TextFieldLayout query_layout_;
};

}  // namespace corvel
