// Releases as the programs minisign, sha256sum and tar make them, in a folder of a test's own:
//
//   ReleaseFolder releases;
//   releases.make({.version = "0.6.0"});
//   read_preview_key(releases.path(), official);
#pragma once
#include <string>
#include <string_view>

#include "testing/temp_folder.h"

namespace headless {

class ReleaseFolder {
 public:
  /// The edits are commands for a shell. Each works on what is there at that moment.
  struct Making {
    std::string version = "0.6.0";
    /// In the folder that is packed.
    std::string edit_stage = ":";
    // In the folder of the version, before and after the sums are made.
    std::string edit_archive = ":";
    std::string edit_sums = ":";
    /// The signed comment begins with it.
    std::string word = "ondrel-local";
  };
  /// The programs in it do nothing. The key stays the same for the folder.
  void make(const Making& how);

  const std::string& path() const { return folder_.path(); }
  std::string operator/(std::string_view name) const { return folder_ / name; }
  /// This machine's.
  static std::string arch();

 private:
  testing::TempFolder folder_;
};

}  // namespace headless
