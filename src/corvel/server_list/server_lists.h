// The rows that somebody chooses from: paired gateways, servers over SSH, this machine and its WSL
// distributions. One is selected, and stays so when the lists are read again.
//
//   ServerLists lists;
//   lists.refresh(config_dir);
//   lists.select(lists.selected() + 1);
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/servers/connection_names.h"
#include "corvel/servers/pool_file.h"
#include "corvel/servers/source.h"

namespace corvel {

struct DoorRow {
  SourceKind source;
  /// What it is called until the user gives it a name.
  std::string address;
  /// The fingerprint of a gateway's certificate.
  std::string fingerprint = {};
  /// Terminals can be opened there.
  bool is_paired = true;

  bool is_gateway() const { return std::holds_alternative<headless::FarWss>(source); }
  bool is_ssh() const { return std::holds_alternative<headless::FarSsh>(source); }
  /// It can be named and forgotten.
  bool is_saved() const { return is_gateway() || is_ssh(); }
};

/// What the user's name for it is kept under; empty for what has none.
std::string name_key(const SourceKind& source);

class ServerLists {
 public:
  /// Without a configuration folder there is only this machine. What can't be read is missing.
  void refresh(const std::optional<std::string>& config_dir,
               const std::vector<std::string>& wsl_distros = {});

  /// False where nothing that was saved could be read.
  bool is_available() const { return is_available_; }
  /// What else the user has to know, for this time.
  std::string_view notice() const { return notice_; }

  /// In the order in which they are shown: at first those that were saved.
  const std::vector<DoorRow>& rows() const { return rows_; }
  size_t saved_count() const { return saved_count_; }
  /// Null for a row that isn't there.
  const DoorRow* row(size_t index) const { return index < rows_.size() ? &rows_[index] : nullptr; }

  /// There always is one: the last that can be selected is this machine.
  size_t selected() const { return selected_; }
  const DoorRow& selected_row() const { return rows_[selected_]; }
  void select(size_t row) { selected_ = std::min(row, saved_count_); }

  /// Null where the user gave it no name.
  const std::string* name(const DoorRow& row) const;
  std::string_view title(const DoorRow& row) const;
  bool is_pooled(const DoorRow& row) const { return pool_contains_source(pool_, row.source); }

  // Another client may have changed them. Both are false where nothing is different.
  bool set_names(ConnectionNames names);
  bool set_pool(std::vector<PoolEntry> pool);

 private:
  std::vector<DoorRow> rows_{{.source = headless::LocalMux{}, .address = "Локально"}};
  size_t saved_count_ = 0;
  size_t selected_ = 0;
  ConnectionNames names_;
  std::vector<PoolEntry> pool_;
  bool is_available_ = false;
  std::string_view notice_;
};

}  // namespace corvel
