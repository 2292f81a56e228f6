// Another program in which something was copied.
//
//   robot::ClipboardOwner other({{"image/png", "..."}, {"UTF8_STRING", "text"}});
#pragma once
#include <memory>
#include <vector>

#include "platform/desktop/robot/offer.h"

namespace platform::robot {

class ClipboardOwner {
 public:
  /// What it offers, in its order.
  explicit ClipboardOwner(std::vector<Offer> offers);
  ~ClipboardOwner();

  /// From now on it answers nobody.
  void hang();
  /// It answers again, also whoever asked meanwhile.
  void go_on();

 private:
  struct Program;
  const std::unique_ptr<Program> program_;
};

}  // namespace platform::robot
