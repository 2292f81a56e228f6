// How a test takes the place of the operating system. Files, the network and
// the thread pool are each reached through one class whose operations are
// virtual: disk(), network(), pool(). A test overrides the operation that it
// wants to see fail and puts its own object in force while it runs:
//
//   struct FullDisk : platform::Disk {
//     base::Result<size_t> write(const File&, std::string_view) override {
//       return base::fail(base::ErrorKind::DiskFull, "No space left on device");
//     }
//   } full;
//   platform::StandIn<platform::Disk> in_force(full);
//
// Everything above then meets a full disk, however deep it lies. Clocks are
// different: whatever waits takes its clock as an argument (platform/os/clock.h).
#pragma once

namespace platform {

template <class Service>
class StandIn {
 public:
  explicit StandIn(Service& service) : before_(Service::in_force.exchange(&service)) {}
  ~StandIn() { Service::in_force = before_; }
  StandIn(const StandIn&) = delete;
  StandIn& operator=(const StandIn&) = delete;

 private:
  Service* before_;
};

}  // namespace platform
