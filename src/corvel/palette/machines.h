// The machines that one server leads to. The palette lists the sessions of one of them.
#pragma once
#include <cstddef>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "headless/records/gateway.h"

namespace corvel {

class Machines {
 public:
  using Catalog = headless::gateway::Catalog;
  using Place = headless::gateway::Place;
  /// The server itself, among its machines.
  static constexpr std::string_view own = "local";

  /// Whether the server has any. Nothing of them is shown otherwise.
  bool are_offered = false;
  /// The ids of machines that the window keeps connected across runs.
  std::set<std::string> pooled;
  /// What the user has to know of them.
  std::string status;

  /// Null until it was read.
  const std::shared_ptr<const Catalog>& catalog() const { return catalog_; }
  void set_catalog(std::shared_ptr<const Catalog> catalog);
  size_t count() const { return catalog_ ? catalog_->places.size() : 0; }
  /// Null where there is none of that id, or more than one: nobody could tell which is meant.
  const Place* find(std::string_view id) const;

  const std::string& selected() const { return selected_; }
  void select(std::string id);
  /// "Офис · office". A machine that has left the catalog keeps its name.
  const std::string& selected_caption() const { return caption_; }

  /// Whether the sessions of this target are those of the selected machine.
  bool leads_to(const std::string& target_key) const;

 private:
  void name_selected();

  std::shared_ptr<const Catalog> catalog_;
  std::string selected_{own};
  std::string caption_ = "Headless · локально";
};

}  // namespace corvel
