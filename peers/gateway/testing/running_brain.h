// A brain with shells, served by a thread of its own. It lives in the test's home (testing/home.h),
// which has to be there before.
#pragma once
#include <memory>
#include <string>
#include <thread>

#include "peers/brain/brain.h"
#include "peers/brain/shell.h"
#include "testing/furnish_home.h"

namespace gateway {

class RunningBrain {
 public:
  explicit RunningBrain(const std::string& instance)
      : brain_(brain::Brain::start(instance, brain::start_shells(testing::shell_environment()))
                   .value()),
        thread_([this] { brain_->run(); }) {}
  ~RunningBrain() {
    brain_->stop();
    thread_.join();
  }

  brain::Brain* operator->() const { return brain_.get(); }

 private:
  std::unique_ptr<brain::Brain> brain_;
  std::thread thread_;
};

}  // namespace gateway
