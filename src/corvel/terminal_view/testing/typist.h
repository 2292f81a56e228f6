// Somebody who types without looking, and looks up only when they pause: then they read the window
// as people do. Beside them stands a judge, who knows what was typed for which shell, and sees
// what the shells run.
//
//   Typist typist;
//   typist.choose_in_palette("cedar");
//   typist.type("make clean");
//   typist.enter();
//   typist.look_up();
//   EXPECT_EQ(typist.faults(), "");
//
// They work at a window with several machines (far_shells.h), on a clock of their own.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/terminal_view/testing/desk.h"
#include "corvel/terminal_view/testing/far_shells.h"
#include "platform/os/clock.h"

namespace corvel {

class Typist {
 public:
  using Milliseconds = std::chrono::milliseconds;

  /// Sits in front of the first shell of the first machine.
  Typist();
  ~Typist();

  FarShells& machine(std::string_view name) const;
  const std::vector<std::unique_ptr<FarShells>>& machines() const { return machines_; }
  /// What is typed now is for one of its shells.
  FarShells& machine_in_use() const;
  Desk& desk() const { return *desk_; }

  // ---- Time ----

  void pass(Milliseconds time);
  /// Happens while they go on, so much later.
  void later(Milliseconds time, std::function<void()> event);
  /// Remembered with its time, for whoever reads the story.
  void note(std::string what);
  /// Prints that at once: the story may end in the middle.
  bool tells_at_once = false;

  // ---- Hands, each key with a moment after it ----

  Milliseconds key_time{80};
  void type(std::string_view text);
  void paste(const std::string& text);
  void paste_picture();
  void enter();
  /// Any other key, which the judge doesn't count as typed.
  void press(std::string_view keys, uint32_t code);
  void strike(char letter);

  // ---- To another shell. What is typed from now on is for that one ----

  void step(int direction);
  /// False where the palette doesn't have it.
  bool choose_in_palette(const std::string& shell);
  void choose_in_list(const std::string& shell);
  /// Beside this shell. False where the palette doesn't have it.
  bool open_new_terminal(const std::string& shell);
  /// Opens the palette, and leaves it again.
  void look_into_palette();
  /// Calls off a terminal that is late, and stays where they are.
  void call_off();
  /// Whoever ends a shell too many goes on typing, and nobody is to get that.
  void end_shell();

  // ---- Eyes ----

  struct Seen {
    enum class Front : uint8_t { Terminal, List, Palette, Message, Wait, Nothing };
    Front front = Front::Nothing;
    /// The one whose terminal is shown.
    std::string shell;
    /// The window says that something typed was lost.
    bool tells_loss = false;
    /// Another terminal is on its way.
    bool awaits_other = false;
    std::string text;
  };
  Seen look();
  /// Pauses, reads the window, and goes on from there: to a terminal where nothing is missing, or
  /// where the line begins anew.
  void look_up(Milliseconds pause = Milliseconds(800));

  /// Something stands at the prompt that was typed and not yet run.
  bool is_in_line() const { return !line_.empty(); }

  // ---- The judge ----

  /// What ran that should not have; empty where all is well.
  const std::string& faults() const { return faults_; }
  /// Lines that were entered and never ran.
  std::vector<std::string> missing() const;
  /// All that happened, each with its time.
  std::string story() const;

 private:
  /// The shells that somebody may mean who went there without looking.
  struct Aim {
    std::set<std::string> from;
    std::vector<int> steps;
    base::Instant since;
    /// A terminal that wasn't there yet.
    bool is_new = false;
    friend bool operator==(const Aim&, const Aim&) = default;
  };
  struct Line {
    std::string text;
    Aim aim;
    int runs = 0;
    bool is_called_off = false;
  };

  void settle();
  bool find_in_palette(const std::string& shell);
  void empty_filter();
  /// Whoever chooses a shell leaves the line that they were in.
  void aim_at(Aim aim);
  std::set<std::string> aimed_at(const Aim& aim) const;
  /// Those of all machines.
  std::set<std::string> shells() const;
  std::set<std::string> beside(const std::string& shell, int direction, base::Instant since) const;
  void begin_line();
  void clear_line(const Seen& seen);
  /// With Escape, or to another terminal where that has been tried.
  void leave(const Seen& seen, bool has_tried);
  void judge(const std::string& shell, std::string line);
  void blame(std::string what);

  platform::ManualClock clock_;
  std::vector<std::unique_ptr<FarShells>> machines_;
  std::unique_ptr<Desk> desk_;
  std::multimap<base::Instant, std::function<void()>> events_;
  const base::Instant began_ = clock_.now();

  Aim aim_;
  std::string line_;
  std::vector<Line> lines_;
  /// Where they have left a line without Enter, as far as they remember.
  std::set<std::string> left_;
  /// They have just come to this shell.
  bool is_new_here_ = true;
  /// When each machine was last in trouble.
  std::map<std::string, base::Instant> troubles_;
  /// When each shell was there first.
  std::map<std::string, base::Instant> opened_;

  std::string faults_;
  std::vector<std::string> story_;
};

}  // namespace corvel
