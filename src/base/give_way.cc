#include "base/give_way.h"

#include <sys/resource.h>
#include <unistd.h>

namespace base {

void give_way() {
  // A tenth of the others' share: enough to leave a lock soon that somebody waits for.
  constexpr int niceness = 10;
  setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), niceness);  // of this thread alone
}

}  // namespace base
