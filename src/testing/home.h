// A home of a test's own, as people have them: its path has Cyrillic letters and a blank, its shell
// sets titles, and some of its folders come from elsewhere.
//
//   testing::Home home;
//   brain::start_shells(testing::shell_environment())
#pragma once
#include "testing/furnish_home.h"
#include "testing/temp_folder.h"

namespace testing {

struct Home : TempFolder {
  Home() : TempFolder("Анна Ким") { furnish_home(path()); }

  /// Where its owner works. With this in it, titles are long.
  const std::string projects = path() + "/Мои проекты";
  /// Its name isn't UTF-8.
  const std::string archive = path() + "/\xCF\xF0\xEE\xE5\xEA\xF2";
};

}  // namespace testing
