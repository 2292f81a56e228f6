// A sound device for tests: what this process plays is written into a file, at once and without a
// sound. The test makes one before it opens a device, and keeps it to its end.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "testing/temp_folder.h"

namespace platform {

class HeardSound {
 public:
  HeardSound() {
    const std::string device = R"(pcm.!default { type file file ")" + file_ +
                               R"(" format raw slave.pcm "null" } pcm.null { type null })";
    testing::write_file(folder_ / "asound.conf", device);
    testing::write_file(file_, "");
    setenv("ALSA_CONFIG_PATH", (folder_ / "asound.conf").c_str(), 1);
  }
  ~HeardSound() { unsetenv("ALSA_CONFIG_PATH"); }

  /// In bytes.
  size_t size() const { return std::filesystem::file_size(file_); }
  /// The values of left and right come in turns.
  std::vector<int16_t> values() const {
    const std::string bytes = testing::read_file(file_);
    if (bytes.empty()) return {};
    std::vector<int16_t> values(bytes.size() / sizeof(int16_t));
    std::memcpy(values.data(), bytes.data(), values.size() * sizeof(int16_t));
    return values;
  }

 private:
  testing::TempFolder folder_;
  const std::string file_ = folder_ / "heard.raw";
};

}  // namespace platform
