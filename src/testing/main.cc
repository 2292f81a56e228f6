// The main of every test program.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

/// What belongs to the user is out of every test's reach: brains and configuration, clipboard and
/// display, passwords. A test that needs a home makes one (testing/temp_folder.h).
static void leave_the_user(std::string_view program) {
  constexpr std::string_view theirs[] = {"APPDATA", "DBUS_", "ONDREL_",     "SSH_",
                                         "WAYLAND", "XDG_",  "USERPROFILE", "DISPLAY"};
  // These run under Xvfb.
  bool has_display = program.ends_with("_display_test");
  std::vector<std::string> names;
  for (char** entry = environ; *entry; ++entry) {
    std::string_view name(*entry, std::string_view(*entry).find('='));
    bool is_theirs = std::ranges::any_of(theirs, [&](auto part) { return name.starts_with(part); });
    if (is_theirs && !(has_display && name == "DISPLAY")) names.emplace_back(name);
  }
  for (const std::string& name : names) unsetenv(name.c_str());
  setenv("HOME", "/dev/null/home", 1);  // that even root can't make
}

int main(int argc, char** argv) {
  leave_the_user(argv[0]);
  // Deep trees are walked by recursion, so the program runs with a large stack
  // and its tests do too. The main thread's stack grows up to the limit.
  rlimit stack{};
  getrlimit(RLIMIT_STACK, &stack);
  constexpr rlim_t wanted = 256ul << 20;
  if (stack.rlim_max == RLIM_INFINITY || stack.rlim_max >= wanted) stack.rlim_cur = wanted;
  setrlimit(RLIMIT_STACK, &stack);
  std::signal(SIGPIPE, SIG_IGN);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
