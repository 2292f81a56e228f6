// Reads a terminal that pours out its output. The system hands it over in pieces of some
// KiB and makes the program wait after two of them, so that it would stand still whenever
// the loop is at other work. A thread reads ahead then, up to a limit.
//
// A terminal that writes little is read by the loop itself: an echo changes no threads.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>

#include "base/thread.h"
#include "platform/os/wait.h"

namespace brain {

class ReadAhead {
 public:
  /// A program that nobody listens to can write so much more before it waits.
  static constexpr size_t most_gathered = 256 << 10;

  /// The terminal is one that never waits.
  static base::Result<std::unique_ptr<ReadAhead>> create(const platform::Descriptor& terminal);
  ~ReadAhead();

  /// What comes next, whoever read it: "would block" means that the terminal has nothing.
  base::Result<size_t> read(std::span<char> buffer);
  /// Readable when there is output. Which one it is changes with every read().
  const platform::Descriptor& ready() const;

 private:
  ReadAhead(platform::Descriptor terminal, platform::Wake ready, platform::Wake stop)
      : terminal_(std::move(terminal)), ready_(std::move(ready)), stop_(std::move(stop)) {}

  base::Result<size_t> read_terminal(std::span<char> buffer) const;
  size_t take_gathered(std::span<char> buffer);
  void note_piece(size_t size);

  // On the thread.
  void run();
  bool wait_for_room();
  base::Result<size_t> gather();
  bool comes_more();
  void rest();
  void tell();

  const platform::Descriptor terminal_;
  const platform::Wake ready_;
  const platform::Wake stop_;
  size_t poured_ = 0;  // without a pause, as far as the loop has seen

  /// Held from a read of the terminal until its bytes are where they belong. Taken before
  /// `lock_`.
  std::mutex reading_;

  mutable std::mutex lock_;
  std::condition_variable changed_;
  bool active_ = false;  // the thread reads
  bool stopped_ = false;
  bool told_ = false;  // `ready_` is set
  // A ring: the places of its ends in everything that was gathered.
  std::unique_ptr<char[]> ring_;
  size_t begin_ = 0;
  size_t end_ = 0;

  base::Thread thread_;
};

}  // namespace brain
