// Whether a film's picture and its sound run together, without a window and without a sound device:
//
//   film_timing
//
// It plays a film of 30 frames a second that beeps twice a second, as it is, after a seek, after a
// pause and at double speed. For each it tells how many frames came, how late the latest of them
// was, how far a beep was from its frame, and how often the device had nothing to play.
#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "corvel/media/media_player.h"
#include "platform/os/process_setup.h"
#include "platform/sound/playback.h"
#include "platform/sound/testing/heard_sound.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;
using Kind = PlaybackCommand::Kind;

constexpr double frames_per_second = 30, sound_rate = platform::SoundOutput::sample_rate;

std::string make_film() {
  testing::TempFolder folder;
  const std::string path = folder / "film.mp4";
  const std::string command =
      "ffmpeg -nostdin -v error -f lavfi -i testsrc=size=1280x720:rate=30 -f lavfi -i "
      "\"aevalsrc='if(lt(mod(t,0.5),0.05),sin(6283*t),0)':s=48000\" -t 30 -c:v libx264 -preset "
      "veryfast -pix_fmt yuv420p -c:a aac " +
      path;
  if (std::system(command.c_str()) != 0) std::exit(1);
  return testing::read_file(path);
}

/// A device that plays at the right speed, and without a sound. It begins with the first samples,
/// and once more where it ran dry.
class Device {
 public:
  static constexpr size_t room = platform::SoundOutput::period * platform::SoundOutput::periods;

  void begin() { *this = Device(); }
  /// Gives how many samples it took.
  size_t write(std::span<const int16_t> values) {
    const Clock::time_point now = Clock::now();
    if (now >= heard_until_) {
      if (heard_until_ != Clock::time_point()) ++dry_;
      heard_until_ = now;
    }
    const size_t held = static_cast<size_t>(seconds(heard_until_ - now) * sound_rate);
    const size_t count = std::min(values.size() / 2, room - std::min(room, held));
    for (size_t i = 0; i < count; ++i) {
      const Clock::time_point time = heard_until_ + duration(static_cast<double>(i) / sound_rate);
      if (std::abs(values[i * 2]) < 3000) continue;
      if (time > last_loud_ + 50ms) beeps.push_back(time);
      last_loud_ = time;
    }
    heard_until_ += duration(static_cast<double>(count) / sound_rate);
    return count;
  }
  int times_dry() const { return dry_; }

  std::vector<Clock::time_point> beeps;

 private:
  static double seconds(Clock::duration time) {
    return std::chrono::duration<double>(time).count();
  }
  static Clock::duration duration(double seconds) {
    return std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
  }
  Clock::time_point heard_until_, last_loud_;
  int dry_ = 0;
};

std::mutex device_lock;
Device device;

void play(MediaPlayer& player, const char* what, double speed) {
  {
    std::lock_guard lock(device_lock);
    device.begin();
  }
  std::map<uint64_t, Clock::time_point> shown;
  uint64_t next = 0;
  Clock::time_point frame_came, end = Clock::now() + 5s;
  while (Clock::now() < end) {
    auto event = player.events.recv_until(end);
    if (!event) continue;
    if (std::holds_alternative<MediaFrame>(*event)) frame_came = Clock::now();
    auto* status = std::get_if<PlaybackStatus>(&*event);
    if (!status || frame_came == Clock::time_point()) continue;
    next = status->current;
    shown.emplace(next, frame_came);
  }
  shown.erase(shown.begin());  // it may have come from before
  const auto [first, first_time] = *shown.begin();
  const auto expected = static_cast<size_t>(next - first + 1);
  auto lateness = [&](const auto& frame) {
    const double seconds = static_cast<double>(frame.first - first) / frames_per_second / speed;
    return Milliseconds(frame.second - first_time) - std::chrono::duration<double>(seconds);
  };
  Milliseconds latest{}, off{};
  for (const auto& frame : shown) latest = std::max<Milliseconds>(latest, lateness(frame));
  std::lock_guard lock(device_lock);
  for (Clock::time_point beep : device.beeps) {
    Milliseconds nearest = 1h;
    for (const auto& [index, time] : shown) {
      const Milliseconds distance = beep - time;
      if (index % 15 == 0 && std::abs(distance.count()) < std::abs(nearest.count()))
        nearest = distance;
    }
    // The last one may belong to a frame that is still to come.
    if (nearest < 200ms / speed && std::abs(nearest.count()) > std::abs(off.count())) off = nearest;
  }
  fmt::print(
      "{:16} {:3} of {:3} frames, up to {:5.1f} ms late · {:2} beeps, up to {:5.1f} ms off · "
      "{} times without sound\n",
      what, shown.size(), expected, latest.count(), device.beeps.size(), off.count(),
      device.times_dry());
}

void run() {
  const auto film = std::make_shared<std::string>(make_film());
  const platform::HeardSound any_device;
  MediaPlayer player = MediaPlayer::start({.input = {*film, film},
                                           .size = film->size(),
                                           .is_video = true,
                                           .max_width = 1280,
                                           .max_height = 720})
                           .value();
  play(player, "from the start", 1);
  player.send({Kind::Seek, 0, 0.5f});
  play(player, "after a seek", 1);
  player.send({Kind::Pause});
  std::this_thread::sleep_for(300ms);
  player.send({Kind::Play});
  play(player, "after a pause", 1);
  player.send({Kind::Seek, 0, 0});
  player.send({Kind::ChangeSpeed, 1});
  player.send({Kind::ChangeSpeed, 1});
  play(player, "at double speed", 2);
}

}  // namespace
}  // namespace corvel

/// Takes the place of the sound library's own.
extern "C" long snd_pcm_writei(_snd_pcm*, const void* samples, unsigned long count) {
  std::lock_guard lock(corvel::device_lock);
  const size_t taken = corvel::device.write({static_cast<const int16_t*>(samples), count * 2});
  return taken > 0 ? static_cast<long>(taken) : -EAGAIN;
}

int main() {
  platform::set_up_process();
  corvel::run();
}
