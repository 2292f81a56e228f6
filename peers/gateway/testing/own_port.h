// A port of this machine for a test's own servers, one after the other. It is bound all the time,
// so the system gives it to nobody else while none of them runs; and they can listen there, because
// nobody listens here.
#pragma once
#include <cstdint>

#include "platform/os/descriptor.h"

namespace gateway {

class OwnPort {
 public:
  OwnPort();
  uint16_t number() const { return number_; }

 private:
  platform::Descriptor socket_;
  uint16_t number_ = 0;
};

}  // namespace gateway
