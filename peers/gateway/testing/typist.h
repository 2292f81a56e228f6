// Somebody who types into a terminal behind a gateway, and comes back to it whenever the way is
// cut.
//
//   Typist typist(device);
//   typist.connect();                   // the first time it opens a terminal
//   typist.type("cat > typed\n");
//   typist.type_up_to(100);
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "headless/mux/open_pane.h"
#include "peers/gateway/testing/test_device.h"

namespace gateway {

class Typist {
 public:
  explicit Typist(const TestDevice& device) : device_(device) {}

  void connect();
  void type(std::string_view text);
  /// The numbers from 0 on, a line each. None is typed twice, whether it has arrived or not.
  void type_up_to(int end);
  bool is_connected() const { return !host_.connection->is_lost(); }

 private:
  bool try_to_connect();

  const TestDevice& device_;
  headless::PaneHost host_{nullptr, nullptr, std::make_shared<headless::ResendStore>()};
  headless::OpenedPane pane_;
  std::string pane_id_;
  int next_ = 0;
};

}  // namespace gateway
