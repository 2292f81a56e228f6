// A folder of a test's own, removed with everything in it when the test ends.
#pragma once
#include <string>
#include <string_view>

namespace testing {

class TempFolder {
 public:
  /// Its name begins with this one.
  explicit TempFolder(std::string_view name = "corvel");
  ~TempFolder();
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;

  const std::string& path() const { return path_; }
  /// The path of `name` in the folder.
  std::string operator/(std::string_view name) const { return path_ + "/" + std::string(name); }

 private:
  std::string path_;
};

/// A file's whole content; the test fails if it can't be read.
std::string read_file(const std::string& path);
/// Writes a file plainly; the test fails if it can't be written.
void write_file(const std::string& path, std::string_view content);

}  // namespace testing
