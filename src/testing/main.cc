// The main of every test program.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>

int main(int argc, char** argv) {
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
