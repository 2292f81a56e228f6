/*
 * Decides after each frame whether to go on or jump, and holds the decoding thread until then. The
 * decoder calls show() and pace_frame() for each frame, and finish_stream() when none are left;
 * the last two lead to wait_for_command(), which runs commands through apply_command() until the
 * frame's time is up or a jump is wanted. state_ is the one record of position, speed and loops,
 * and its status goes to the viewer before each wait. due_ is clock time, while rest_ is time of
 * the film, before speed is applied.
 */
#include "corvel/media/playback.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

#include "platform/os/clock.h"

namespace corvel {

using base::ChannelStatus;
using base::Result;
using std::chrono::nanoseconds;
using Kind = PlaybackCommand::Kind;

static constexpr uint64_t no_limit = std::numeric_limits<uint64_t>::max();

// ---- What the user wants ----

static PlaybackStep go_to(uint64_t frame) {
  return {.kind = PlaybackStep::Kind::GoToFrame, .target = frame};
}

// A loop_limit of 0 turns looping off, and 3 turns it on with the count at zero. Once ToggleLoop
// has dropped the limit, looping stays as the user set it.
static PlaybackStep restart(PlaybackState& state) {
  state.state = PlayState::Playing;
  if (state.loop_limit) {
    state.loops_done = 0;
    state.looping = *state.loop_limit != 0;
  }
  return go_to(0);
}

// A total of 0 still gives frame 0. An unknown total gives the largest number, so clamping to it
// changes nothing.
static uint64_t last_frame(const PlaybackState& state) {
  return state.total ? std::max<uint64_t>(*state.total, 1) - 1 : no_limit;
}

/// How many frames a jump passes: those of five seconds of a film, or one of an animation.
static uint64_t jump_distance(const PlaybackState& state) {
  if (!state.is_film()) return 1;
  const double frames = std::round(5 / std::chrono::duration<double>(*state.interval).count());
  return static_cast<uint64_t>(std::clamp(frames, 1.0, 1e18));
}

static PlaybackStep move(PlaybackState& state, int direction, uint64_t distance) {
  const uint64_t last = last_frame(state);
  const bool wraps = !state.is_film() && state.looping;
  if (direction < 0) {
    if (wraps && state.current == 0) {
      if (state.total) return go_to(last);
      return {.kind = PlaybackStep::Kind::GoToFraction, .fraction = 1};
    }
    return go_to(std::min(state.current - std::min(state.current, distance), last));
  }
  if (wraps && state.total && state.current == last) return go_to(0);
  // Adding no more than the room that is left can't overflow, even when the total is unknown. From
  // frame 10 with 100 as the last, a jump of 125 lands on 100.
  const uint64_t room = last - std::min(state.current, last);
  return go_to(std::min(state.current, last) + std::min(distance, room));
}

static std::optional<PlaybackStep> seek(PlaybackState& state, float fraction) {
  if (state.state == PlayState::Ended) state.state = PlayState::Paused;
  // Written so that NaN goes to the start too.
  if (!(fraction > 0)) return go_to(0);
  if (!state.total) {
    if (state.is_film()) return std::nullopt;
    return PlaybackStep{.kind = PlaybackStep::Kind::GoToFraction, .fraction = fraction};
  }
  const uint64_t last = last_frame(state);
  const double frame = std::round(static_cast<double>(last) * std::min(fraction, 1.0f));
  return go_to(std::min(static_cast<uint64_t>(frame), last));
}

std::optional<PlaybackStep> apply_command(PlaybackState& state, const PlaybackCommand& command,
                                          bool at_end) {
  switch (command.kind) {
    case Kind::Pause: state.state = PlayState::Paused; break;
    case Kind::Play:
      if (at_end) return restart(state);
      state.state = PlayState::Playing;
      break;
    case Kind::Replay: return restart(state);
    case Kind::Step: state.state = PlayState::Paused; return move(state, command.direction, 1);
    case Kind::Jump:
      if (!state.is_film() || state.state == PlayState::Ended) state.state = PlayState::Paused;
      return move(state, command.direction, jump_distance(state));
    case Kind::Seek: return seek(state, command.fraction);
    case Kind::ToggleLoop:
      state.looping = !state.looping;
      state.loop_limit.reset();
      break;
    case Kind::ChangeSpeed:
      if (command.direction == 0 && state.speed >= 2) {
        state.speed = 0.5f;
      } else {
        const float step = command.direction < 0 ? -0.5f : 0.5f;
        state.speed = std::clamp(state.speed + step, 0.5f, 2.0f);
      }
      break;
  }
  return std::nullopt;
}

// ---- The clock ----

static nanoseconds scaled(nanoseconds duration, double factor) {
  return nanoseconds(std::llround(static_cast<double>(duration.count()) * factor));
}

Result<> Playback::show(MediaFrame frame) {
  // Some frames take half a gigabyte: of those none waits beside the one that is being made.
  constexpr size_t large = 32 << 20;
  base::Receiver<std::monostate> drawn;
  if (frame.sizes.front().bgra.size() > large)
    std::tie(frame.until_drawn, drawn) = base::channel<std::monostate>(1);
  if (events_.send(std::move(frame)) != ChannelStatus::Done) return viewer_closed();
  if (drawn) (void)drawn.recv();
  return {};
}

Result<> Playback::report() {
  if (events_.send(PlaybackStatus(state_)) != ChannelStatus::Done) return viewer_closed();
  return {};
}

Result<PlaybackStep> Playback::pace_frame(uint64_t index, nanoseconds interval) {
  // One interval after the one before was due: each wait ends a little late, and the sound must
  // not wait for the sum of it. After a pause, a seek or a slow decoder the count begins anew.
  constexpr nanoseconds patience = std::chrono::milliseconds(100);
  const base::Instant now = platform::system_clock().now();
  if (now - due_ > patience) due_ = now;
  // Added to due_, not to now: a 40 ms frame due at 100 and shown at 103 ends at 140, or at 120
  // with speed 2.
  due_ += scaled(interval, 1 / state_.speed);
  rest_ = interval;
  state_.current = index;
  return wait_for_command(false);
}

Result<PlaybackStep> Playback::finish_stream(uint64_t count) {
  if (audio_) audio_->stop();
  state_.total = count;
  state_.current = std::min(state_.current, last_frame(state_));
  const bool is_playing = state_.state == PlayState::Playing;
  if (state_.looping && (!state_.is_film() || is_playing)) {
    // The limit counts repeats: with 1, the first end clears looping yet still goes to frame 0,
    // and the second end stops.
    if (state_.loop_limit) state_.looping = ++state_.loops_done < *state_.loop_limit;
    return go_to(0);
  }
  if (is_playing) state_.state = PlayState::Ended;
  return wait_for_command(true);
}

// Commands that wait already are taken first, without blocking. When there are none, a pending
// jump is reported and returned; otherwise the thread sleeps, until due_ while playing and without
// a deadline in the other states. Two jumps of 125 from frame 100 thus cost a single step to 350.
Result<PlaybackStep> Playback::wait_for_command(bool at_end) {
  // Each jump means a new decoder: those that wait already are added up.
  std::optional<PlaybackStep> jump;
  while (true) {
    auto command = commands_.try_recv();
    if (!command && command.error() == ChannelStatus::TimedOut) {
      if (!jump) keep_audio();
      TRY(report());
      if (jump) return *jump;
      command = state_.state == PlayState::Playing ? commands_.recv_until(due_) : commands_.recv();
    }
    if (!command) {
      if (command.error() == ChannelStatus::TimedOut) return PlaybackStep();
      return viewer_closed();
    }
    ++state_.commands;
    const PlaybackState before = state_;
    const std::optional<PlaybackStep> step = apply_command(state_, *command, at_end);
    keep_due(before);
    if (!step) continue;
    if (audio_) audio_->stop();
    due_ = {};
    // There is no frame number here to which a further jump could be added, so this one is
    // returned at once.
    if (step->kind == PlaybackStep::Kind::GoToFraction) return *step;
    jump = step;
    state_.current = step->target;
    // From here on, Play means going on from the target, not a restart.
    at_end = false;
  }
}

/// The frame on screen stays for the rest of its time, also after a pause and at another speed.
void Playback::keep_due(const PlaybackState& before) {
  if (before.state == state_.state && before.speed == state_.speed) return;
  const base::Instant now = platform::system_clock().now();
  // What is left is kept in film time: 10 ms at speed 2 make a rest_ of 20 ms, which lasts 40 ms
  // at speed 0.5. If it was paused before, rest_ still holds from then.
  if (before.state == PlayState::Playing)
    rest_ = std::max(scaled(due_ - now, before.speed), nanoseconds());
  due_ = now + scaled(rest_, 1 / state_.speed);
}

void Playback::keep_audio() {
  if (!audio_) return;
  if (state_.state != PlayState::Playing) return audio_->stop();
  // Whoever gives audio_ must also set state_.interval. For frame 49 at 40 ms, next is 2.0 s; with
  // 10 ms left at speed 2, the sound belongs at 1.98 s.
  const std::chrono::duration<double> interval = *state_.interval,
                                      left = due_ - platform::system_clock().now();
  const double next = static_cast<double>(state_.current + 1) * interval.count();
  audio_->follow(next - std::max(left.count(), 0.0) * state_.speed, next, state_.speed);
}

}  // namespace corvel
