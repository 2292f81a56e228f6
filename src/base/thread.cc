/*
 * Starts named POSIX threads and owns their handles. The name and body travel to the new thread in
 * a heap block. A flag tells whether the handle still has to be joined or detached; moving from a
 * thread, joining and detaching clear it, so a handle is given up once.
 */
#include "base/thread.h"

#include <fmt/format.h>

#include <memory>
#include <utility>

namespace base {
namespace {

thread_local std::string thread_name;

struct Start {
  std::string name;
  std::move_only_function<void()> body;
};

void* run(void* argument) {
  std::unique_ptr<Start> start(static_cast<Start*>(argument));
  thread_name = std::move(start->name);
  // Linux refuses a longer name instead of cutting it.
  pthread_setname_np(pthread_self(), thread_name.substr(0, 15).c_str());
  start->body();
  return nullptr;
}

}  // namespace

Result<Thread> Thread::start(std::string name, std::move_only_function<void()> body, size_t stack) {
  auto start = std::make_unique<Start>(std::move(name), std::move(body));
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, stack);
  Thread thread;
  int error = pthread_create(&thread.handle_, &attributes, run, start.get());
  pthread_attr_destroy(&attributes);
  // No thread took the block over, so `start` still owns it and the name can be read.
  if (error) return std::unexpected(system_error(error, fmt::format("thread {}", start->name)));
  // The new thread owns the block now and may already have freed it, so this only lets go of the
  // pointer.
  start.release();
  thread.running_ = true;
  return thread;
}

Thread::Thread(Thread&& other) noexcept
    : handle_(other.handle_), running_(std::exchange(other.running_, false)) {}

Thread& Thread::operator=(Thread&& other) noexcept {
  if (this == &other) return *this;
  // Waits for the thread held so far; overwriting its handle would leave nobody to join it.
  join();
  handle_ = other.handle_;
  running_ = std::exchange(other.running_, false);
  return *this;
}

void Thread::join() {
  if (!running_) return;
  // A thread that waited for itself would never end.
  if (pthread_equal(handle_, pthread_self())) return detach();
  running_ = false;
  pthread_join(handle_, nullptr);
}

void Thread::detach() {
  if (std::exchange(running_, false)) pthread_detach(handle_);
}

const std::string& current_thread_name() {
  return thread_name;
}

}  // namespace base
