/*
 * Gives tests a temporary folder that lasts as long as its object, and file helpers that report
 * failures to the running test.
 */
#include "testing/temp_folder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace testing {

TempFolder::TempFolder(std::string_view name)
    : path_((std::filesystem::temp_directory_path() / name).string() + "-XXXXXX") {
  // mkdtemp() replaces the six X in place, so path_ then holds the real name.
  if (!mkdtemp(path_.data())) ADD_FAILURE() << "no temporary folder at " << path_;
}

TempFolder::~TempFolder() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

std::string read_file(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  EXPECT_TRUE(file) << "can't read " << path;
  return {std::istreambuf_iterator<char>(file), {}};
}

void write_file(const std::string& path, std::string_view content) {
  std::ofstream file(path, std::ios::binary);
  file << content;
  // Without the flush, a write error could stay hidden in the buffer until after the check.
  EXPECT_TRUE(file.flush()) << "can't write " << path;
}

}  // namespace testing
