// What is decided without a window: which frame comes next, what ffprobe says, what is decoded.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include <array>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "corvel/media/find_program.h"
#include "corvel/media/media_player.h"
#include "corvel/media/picture.h"
#include "corvel/media/playback.h"
#include "corvel/media/video.h"
#include "platform/os/environment.h"
#include "platform/sound/testing/heard_sound.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Kind = PlaybackCommand::Kind;

// ---- Commands ----

PlaybackState film(uint64_t current, std::optional<uint64_t> total = 250) {
  // At 40 ms a frame, five seconds are 125 frames, and the default total of 250 lasts ten seconds
  // with 249 as its last index. The numbers in the cases below come from this.
  PlaybackState state;
  state.current = current;
  state.total = total;
  state.interval = 40ms;
  state.loop_limit = 0;
  return state;
}

// Sets no interval, as the frames of an animation have no common length. Five seconds can't be
// turned into frames then, and the cases below expect a jump to go one frame on and pause, as a
// step does.
PlaybackState animation(uint64_t current, std::optional<uint64_t> total, bool looping) {
  PlaybackState state;
  state.current = current;
  state.total = total;
  state.looping = looping;
  return state;
}

PlaybackState in(PlayState state, PlaybackState playback) {
  playback.state = state;
  return playback;
}

/// "frame 5 paused"
std::string after(PlaybackState state, PlaybackCommand command, bool at_end = false) {
  // `state` is a copy that `apply_command` changes in place. So the text tells both results: the
  // step that was returned, or "stays" without one, and the play state that was left behind.
  const std::optional<PlaybackStep> step = apply_command(state, command, at_end);
  std::string text = "stays";
  if (step && step->kind == PlaybackStep::Kind::GoToFrame)
    text = "frame " + std::to_string(step->target);
  if (step && step->kind == PlaybackStep::Kind::GoToFraction)
    text = std::to_string(static_cast<int>(step->fraction * 100)) + " %";
  // Indexed by the value of `PlayState`, so the order has to be the same as in the enum.
  static constexpr const char* states[] = {" playing", " paused", " ended"};
  return text + states[std::to_underlying(state.state)];
}

// Where the total is known, a target is held between 0 and the last frame: a jump from 200 would
// reach 325 and ends at 249. Without a total there is no upper end, and it does go to 325.
TEST(PlaybackCommands, LeadToFrames) {
  struct Case {
    PlaybackState state;
    PlaybackCommand command;
    std::string outcome;
    bool at_end = false;
  };
  // Half a frame is all that five seconds make here. Rounded down, the jump would go nowhere, so
  // it has to go at least from 3 to 4.
  PlaybackState slow = film(3, 100);
  slow.interval = 10s;
  // A looping animation wraps, from 0 back to 11 and from 11 on to 0, while the others stop at
  // their ends. Where an animation's total isn't known yet, no index can be given for a place near
  // the end, so the step carries a fraction: 50 % for a seek to the middle, 100 % for one step
  // back from the first frame. A film without a total ignores a seek.
  const Case cases[] = {
      {film(7), {Kind::Pause}, "stays paused"},
      {in(PlayState::Paused, film(7)), {Kind::Play}, "stays playing"},
      {in(PlayState::Ended, film(249)), {Kind::Play}, "frame 0 playing", true},
      {film(7), {Kind::Replay}, "frame 0 playing"},
      {film(7), {Kind::Step, 1}, "frame 8 paused"},
      {film(0), {Kind::Step, -1}, "frame 0 paused"},
      {film(249), {Kind::Step, 1}, "frame 249 paused"},
      // Five seconds, at least one frame.
      {film(7), {Kind::Jump, 1}, "frame 132 playing"},
      {film(7), {Kind::Jump, -1}, "frame 0 playing"},
      {film(200), {Kind::Jump, 1}, "frame 249 playing"},
      {film(200, {}), {Kind::Jump, 1}, "frame 325 playing"},
      {slow, {Kind::Jump, 1}, "frame 4 playing"},
      {in(PlayState::Ended, film(249)), {Kind::Jump, -1}, "frame 124 paused"},
      {film(7), {Kind::Seek, 0, 0.5f}, "frame 125 playing"},
      {film(7), {Kind::Seek, 0, 2.0f}, "frame 249 playing"},
      {film(7), {Kind::Seek, 0, -1.0f}, "frame 0 playing"},
      {film(7, {}), {Kind::Seek, 0, 0.5f}, "stays playing"},
      {animation(5, {}, true), {Kind::Seek, 0, 0.5f}, "50 % playing"},
      {animation(5, 12, true), {Kind::Jump, 1}, "frame 6 paused"},
      {animation(0, 12, true), {Kind::Step, -1}, "frame 11 paused"},
      {animation(0, {}, true), {Kind::Step, -1}, "100 % paused"},
      {animation(11, 12, true), {Kind::Step, 1}, "frame 0 paused"},
      {animation(11, 12, false), {Kind::Step, 1}, "frame 11 paused"},
  };
  for (const Case& c : cases) {
    // `c` refers into the array itself, so the difference of the addresses is the index of the
    // case.
    EXPECT_EQ(after(c.state, c.command, c.at_end), c.outcome)
        << "case " << &c - cases << ", from frame " << c.state.current;
  }
}

// One state goes through all eleven calls, so each starts at the speed that the last one left.
// Direction 0 goes round: 1.5, 2, 0.5 and 1 again. The other two stop at the ends: the third step
// up stays at 2, the fourth down at 0.5.
TEST(PlaybackCommands, GoThroughAllSpeeds) {
  PlaybackState state = film(0);
  std::vector<float> speeds;
  for (int direction : {0, 0, 0, 0, 1, 1, 1, -1, -1, -1, -1}) {
    apply_command(state, {Kind::ChangeSpeed, direction}, false);
    speeds.push_back(state.speed);
  }
  EXPECT_EQ(speeds, (std::vector<float>{1.5f, 2, 0.5f, 1, 1.5f, 2, 2, 1.5f, 1, 0.5f, 0.5f}));
}

TEST(Playback, JumpsThatWaitAreOne) {
  auto [events, seen] = base::channel<MediaEvent>(base::unbounded);
  auto [commands, received] = base::channel<PlaybackCommand>(base::unbounded);
  // Sent before the `Playback` exists, so that all five commands are waiting when `finish_stream`
  // looks for them. The change of speed in between must neither get lost nor split the moves into
  // two.
  for (int i = 0; i < 3; ++i) commands.send({Kind::Step, -1});
  commands.send({Kind::ChangeSpeed, 1});
  commands.send({Kind::Jump, -1});
  Playback playback(std::move(events), std::move(received), film(249));
  const auto step = playback.finish_stream(250);
  ASSERT_TRUE(step) << step.error().text;
  EXPECT_EQ(step->kind, PlaybackStep::Kind::GoToFrame);
  // Each move starts from the target of the one before, not from the frame on screen: 249 goes to
  // 246 with the three steps, and to 121 with the jump.
  EXPECT_EQ(step->target, 249u - 3 - 125);
  // The frame that it will be at is told at once.
  const MediaEvent told = seen.recv().value();
  EXPECT_EQ(std::get<PlaybackStatus>(told).current, step->target);
  EXPECT_EQ(std::get<PlaybackStatus>(told).speed, 1.5f);
}

// The channel has no limit, so only `show` itself can hold the second frame back. It does so until
// the `until_drawn` of the first one is closed.
TEST(Playback, NoSecondLargeFrameWaitsForTheWindow) {
  auto [events, seen] = base::channel<MediaEvent>(base::unbounded);
  Playback playback(std::move(events), {}, film(0));
  std::array<MediaFrame, 2> frames;
  for (MediaFrame& frame : frames)
    frame.sizes.push_back({4000, 4000, std::vector<uint8_t>(64'000'000)});
  // `show` blocks, so it needs a thread of its own while this one plays the window.
  std::thread player([&] {
    for (MediaFrame& frame : frames) EXPECT_TRUE(playback.show(std::move(frame)));
  });
  // Has to be kept in a variable: the event owns the sender that tells when the frame is gone.
  // `reset` below stands for the window having drawn it.
  std::optional<MediaEvent> first = seen.recv().value();
  // A slow machine can't make this fail, as it would only bring the frame later.
  EXPECT_FALSE(seen.recv_until(std::chrono::steady_clock::now() + 200ms));
  first.reset();
  // This event is a temporary and gone at the end of the line, so the second frame can't keep the
  // thread from being joined.
  EXPECT_TRUE(seen.recv_until(std::chrono::steady_clock::now() + 10s));
  player.join();
}

// ---- What ffprobe says ----

TEST(VideoProbe, ReadsWhatMatters) {
  struct Case {
    const char* name;
    std::string stream;
    std::string duration;
    std::string seen;
  };
  // What is seen is the size, the rate, the nanoseconds of a frame and the number of frames. A
  // quarter turn swaps width and height, a half turn doesn't. 30000/1001 gives 33366666 ns, cut
  // off, and 10.5 seconds of it are 314.7 frames, counted as 315. A hundredth of a second at 25 is
  // a quarter of a frame and still counts as one. A duration of "N/A" or zero gives no count, and
  // a rate that can't be read becomes 25/1.
  const Case cases[] = {
      {"plain", R"("avg_frame_rate":"30000/1001","r_frame_rate":"60/1")", "10.5",
       "640x360 30000/1001 33366666 315"},
      {"turned", R"("avg_frame_rate":"25/1","side_data_list":[{},{"rotation":-90}])", "2.0",
       "360x640 25/1 40000000 50"},
      {"upside down", R"("avg_frame_rate":"25/1","side_data_list":[{"rotation":180}])", "N/A",
       "640x360 25/1 40000000 none"},
      {"without a mean rate", R"("avg_frame_rate":"0/0","r_frame_rate":"+50/1")", "0.000000",
       "640x360 50/1 20000000 none"},
      {"without any rate", R"("avg_frame_rate":"fast")", "0.01", "640x360 25/1 40000000 1"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // The sound comes first in the list, so the picture has to be found by its type and not by its
    // place.
    auto probe = read_probe(
        R"({"streams":[{"codec_type":"audio"},{"codec_type":"video","width":640,"height":360,)" +
        c.stream + R"(}],"format":{"duration":")" + c.duration + "\"}}");
    ASSERT_TRUE(probe) << probe.error().text;
    const auto count = probe->frame_count();
    EXPECT_EQ(fmt::format("{}x{} {} {} {}", probe->width, probe->height, probe->rate,
                          probe->interval.count(), count ? std::to_string(*count) : "none"),
              c.seen);
    EXPECT_TRUE(probe->has_audio);
  }
}

// 4294967296 is one more than 32 bits hold. It has to be refused as it was read, since cutting it
// down to `uint32_t` would give 0.
TEST(VideoProbe, SaysWhatIsMissing) {
  for (auto [json, text] :
       {std::pair{"", "ffprobe returned invalid metadata."},
        {"{}", "No streams were found."},
        {R"({"streams":[{"codec_type":"audio"}]})", "No video stream was found."},
        {R"({"streams":[{"codec_type":"video","width":0,"height":5}]})",
         "Video dimensions were missing."},
        {R"({"streams":[{"codec_type":"video","width":4294967296,"height":5}]})",
         "Video dimensions were missing."}})
    EXPECT_EQ(read_probe(json).error().text, text) << json;
}

// The smaller of the two scales counts, and a film is never made larger. 3840 into 1200 is 0.3125,
// which makes 675 of 2160. No side falls below 1, neither for a very flat film nor for a place
// without any size.
TEST(Video, FitsIntoItsPlace) {
  auto fit = [](uint32_t width, uint32_t height, uint32_t max_width, uint32_t max_height) {
    VideoProbe probe{.width = width, .height = height};
    const FrameSize size = fit_video(probe, {.max_width = max_width, .max_height = max_height});
    return std::pair(size.width, size.height);
  };
  EXPECT_EQ(fit(3840, 2160, 1200, 800), std::pair(1200u, 675u));
  EXPECT_EQ(fit(640, 360, 1200, 800), std::pair(640u, 360u));
  EXPECT_EQ(fit(10000, 2, 100, 100), std::pair(100u, 1u));
  EXPECT_EQ(fit(640, 360, 0, 0), std::pair(1u, 1u));
}

// 2.25 is exact in binary and lies halfway between two tenths, so it is rounded to the even digit:
// 2.2, not 2.3.
TEST(Video, IsDescribed) {
  const VideoProbe probe{.width = 640, .height = 360, .seconds = 2.25, .has_audio = false};
  EXPECT_EQ(describe_video(probe, 1024),
            "Video · no audio  ·  640 × 360  ·  2.2 s  ·  1.0 KiB (1024 bytes)");
}

// ---- Pictures ----

TEST(Picture, ItsHalvesHaveNoColourOfWhatCannotBeSeen) {
  // The third column has no partner and is dropped. Of the four pixels left, each colour is
  // weighted by its alpha, so the 99s count for nothing: blue is (10 + 10 + 30) / 3, rounded to
  // 17. Alpha itself is the mean of all four, 765 / 4, which gives 191.
  const MediaPixels picture{3, 2, {10, 20, 30, 255, 99, 99, 99, 0,   1, 1, 1, 1,
                                   10, 20, 30, 255, 30, 40, 50, 255, 1, 1, 1, 1}};
  const MediaPixels half = halve(picture);
  EXPECT_EQ(std::pair(half.width, half.height), std::pair(1u, 1u));
  EXPECT_EQ(half.bgra, (std::vector<uint8_t>{17, 27, 37, 191}));
}

// The full width of 20000 isn't among the sizes: the first is already the half. Odd widths are
// rounded down, as 625 to 312, and the height stays at 1 once it got there.
TEST(Picture, TooLargeForTheGraphicsCardItIsMadeSmaller) {
  platform::Pixels pixels{20'000, 2, std::vector<uint8_t>(20'000 * 2 * 4, 7)};
  const MediaFrame frame = still_frame(std::move(pixels));
  std::vector<uint32_t> widths;
  for (const MediaPixels& size : frame.sizes) widths.push_back(size.width);
  EXPECT_EQ(widths, (std::vector<uint32_t>{10'000, 5000, 2500, 1250, 625, 312, 156}));
  EXPECT_EQ(frame.sizes.back().height, 1u);
}

// ---- Programs ----

class Path {
 public:
  // `before_` is initialised before this body runs, so it still gets the old value.
  explicit Path(const std::string& folders) { setenv("PATH", folders.c_str(), 1); }
  ~Path() { setenv("PATH", before_.c_str(), 1); }

 private:
  const std::string before_ = platform::environment_variable("PATH").value_or("");
};

// While a `Path` names only the folder of a test, a script can use what is built into the shell,
// such as `echo`, and has to give the full path of everything else.
void write_program(const std::string& path, std::string_view script) {
  testing::write_file(path, "#!/bin/sh\n" + std::string(script));
  chmod(path.c_str(), 0755);
}

TEST(FindProgram, TakesTheFirstThatCanRun) {
  testing::TempFolder folder;
  for (const char* name : {"a", "b", "b/ffprobe", "c", "d"})
    std::filesystem::create_directory(folder / name);
  testing::write_file(folder / "a/ffprobe", "no program");
  write_program(folder / "c/ffprobe", "");
  write_program(folder / "d/ffprobe", "");
  // Each folder before `c` has another reason to be passed over: a relative one, an empty one, a
  // file that can't be run, and a directory with the right name. `d` would do as well but comes
  // later.
  Path path("relative::" + folder / "a" + ":" + folder / "b" + ":" + folder / "c" + ":" +
            folder / "d");
  EXPECT_EQ(find_program("ffprobe"), folder / "c/ffprobe");
  EXPECT_EQ(find_program("ffmpeg"), std::nullopt);
}

// ---- Playing ----

/// What a window would be told, as text: "info", "frame 64x36", "at 3", "failed: …".
class Watcher {
 public:
  // The player shares the ownership of the bytes, as its detached thread may still read them after
  // the watcher is gone. The place of 64 × 64 is why a film of 128 × 72 arrives as 64x36.
  explicit Watcher(std::string bytes, bool is_video = true)
      : bytes_(std::make_shared<std::string>(std::move(bytes))),
        player(MediaPlayer::start({.input = {*bytes_, bytes_},
                                   .size = bytes_->size(),
                                   .is_video = is_video,
                                   .max_width = 64,
                                   .max_height = 64})
                   .value()) {}

  /// The next thing that is no status, unless somebody waits for that.
  std::string next() {
    // A status on the way is stored and passed over, so `status` is up to date with whatever is
    // returned. "over" means that the channel was closed, "nothing" that a minute went by without
    // an event.
    while (true) {
      auto event = player.events.recv_until(std::chrono::steady_clock::now() + 60s);
      if (!event) return event.error() == base::ChannelStatus::Closed ? "over" : "nothing";
      if (auto* known = std::get_if<PlaybackStatus>(&*event)) {
        status = *known;
      } else if (auto* frame = std::get_if<MediaFrame>(&*event)) {
        const MediaPixels& pixels = frame->sizes.front();
        last_frame = pixels.bgra;
        return fmt::format("frame {}x{}", pixels.width, pixels.height);
      } else if (auto* failed = std::get_if<MediaFailed>(&*event)) {
        return "failed: " + failed->text;
      } else {
        return std::get<MediaInfo>(*event).text;
      }
    }
  }
  template <class Done>
  void await_status(Done done) {
    // Checks the last known status before it waits, so a state that was already seen returns at
    // once. Frames that come meanwhile are dropped and don't change `last_frame`. A failed
    // assertion leaves only this method, and the test goes on.
    while (!done(status)) {
      auto event = player.events.recv_until(std::chrono::steady_clock::now() + 60s);
      ASSERT_TRUE(event) << "at frame " << status.current;
      if (auto* known = std::get_if<PlaybackStatus>(&*event)) status = *known;
      ASSERT_FALSE(std::holds_alternative<MediaFailed>(*event))
          << std::get<MediaFailed>(*event).text;
    }
  }

 private:
  // Has to stand before `player`: members are initialised in the order of their declaration, and
  // starting the player already reads the bytes.
  std::shared_ptr<std::string> bytes_;

 public:
  MediaPlayer player;
  PlaybackStatus status;
  std::vector<uint8_t> last_frame;
};

/// A second with ten frames, and a tone.
std::string small_film(std::string_view sound_length = "1") {
  testing::TempFolder folder;
  const std::string command = fmt::format(
      "ffmpeg -nostdin -v error -f lavfi -i testsrc=size=128x72:rate=10:duration=1 -f lavfi -i "
      "sine=frequency=440:duration={} -c:v mpeg4 -c:a aac {}",
      sound_length, folder / "film.mp4");
  EXPECT_EQ(std::system(command.c_str()), 0);
  return testing::read_file(folder / "film.mp4");
}

TEST(MediaPlayer, PlaysAFilmWithItsSound) {
  platform::HeardSound heard;
  Watcher watcher(small_film());
  EXPECT_THAT(watcher.next(), testing::StartsWith("Video  ·  128 × 72  ·  1.0 s  ·  "));
  // Read only after the description has come, as another thread sets it.
  EXPECT_TRUE(watcher.player.control->has_audio);
  EXPECT_EQ(watcher.next(), "frame 64x36");
  const std::vector<uint8_t> first = watcher.last_frame;
  watcher.await_status([](auto& status) { return status.state == PlayState::Ended; });
  EXPECT_EQ(watcher.status.current, 9u);
  EXPECT_EQ(watcher.status.total, 10u);
  // A busy machine may be too late with the sound of so short a film.
  auto is_heard = [&] {
    return std::ranges::any_of(heard.values(), [](int16_t value) { return value > 1000; });
  };
  for (int attempt = 0; !is_heard() && attempt < 20; ++attempt) {
    watcher.player.send({Kind::Replay});
    // The status still says Ended from the round before. Without this wait the next one would
    // return at once, and the replay wouldn't have been heard.
    watcher.await_status([](auto& status) { return status.state == PlayState::Playing; });
    watcher.await_status([](auto& status) { return status.state == PlayState::Ended; });
  }
  EXPECT_TRUE(is_heard());

  // The film has ended and its frames were all taken, so the next one can only come from the seek.
  // It has to have the same bytes as the first.
  watcher.player.send({Kind::Seek, 0, 0});
  EXPECT_EQ(watcher.next(), "frame 64x36");
  EXPECT_EQ(watcher.last_frame, first);
}

TEST(MediaPlayer, FindsTheEndOfAFilmWhoseSoundLastsLonger) {
  // The pictures last one second, ten frames. Going by the sound, 1.3 seconds would make 13 frames
  // and 3 seconds 30, so a seek to the very end aims at a frame that doesn't exist. The player has
  // to settle on one that does.
  for (auto [length, end] : {std::pair{"1.3", 6u}, {"3", 0u}}) {
    Watcher watcher(small_film(length));
    watcher.player.send({Kind::Pause});
    watcher.await_status([](auto& status) { return status.state == PlayState::Paused; });
    watcher.player.send({Kind::Seek, 0, 1});
    // The count of commands is needed too: frame 0 is also where the film starts, so the number of
    // the frame alone wouldn't show that the seek was followed.
    watcher.await_status(
        [&](auto& status) { return status.current == end && status.commands == 2; });
  }
}

TEST(MediaPlayer, WithoutASoundDeviceTheFilmIsSilent) {
  testing::TempFolder folder;
  // Set before the player starts, as its thread may open the device at any time from then on.
  // Without its configuration file ALSA finds no device.
  setenv("ALSA_CONFIG_PATH", (folder / "none.conf").c_str(), 1);
  Watcher watcher(small_film());
  watcher.await_status([](auto& status) { return status.state == PlayState::Ended; });
  EXPECT_EQ(watcher.status.current, 9u);
  unsetenv("ALSA_CONFIG_PATH");
}

TEST(MediaPlayer, SaysWhatIsWrongWithAFilm) {
  EXPECT_THAT(Watcher("no film").next(),
              testing::StartsWith("failed: The FFmpeg decoder exited with status "));
  testing::TempFolder programs;
  // From here on neither program is found, until the lines below put scripts of those names there
  // one by one.
  Path path(programs.path());
  EXPECT_THAT(Watcher("").next(), testing::StartsWith("failed: Video playback needs both"));
  write_program(programs / "ffmpeg", "exit 3");
  // Never stops writing, so this case only ends if the player stops reading at some limit and ends
  // the program itself.
  write_program(programs / "ffprobe",
                "while echo xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx; do :; done");
  EXPECT_EQ(Watcher("").next(), "failed: ffprobe returned excessive metadata.");
  // Enough for a valid description, so that what fails next is ffmpeg. The first `next` below
  // takes that description away.
  write_program(programs / "ffprobe",
                R"(echo '{"streams":[{"codec_type":"video","width":2,"height":2}]}')");
  Watcher failing("");
  failing.next();
  EXPECT_THAT(failing.next(),
              testing::StartsWith("failed: The FFmpeg decoder exited with status 3"));
  // A frame of 2 × 2 has 16 bytes at four a pixel, so these seven are only the beginning of one,
  // although the program itself ends well.
  write_program(programs / "ffmpeg", "printf 1234567");
  Watcher cut("");
  cut.next();
  EXPECT_EQ(cut.next(), "failed: Incomplete video frame: the decoder stopped");
}

TEST(MediaPlayer, EndsItsProgramWhateverThatDoes) {
  testing::TempFolder programs;
  const std::string noted = programs / "process";
  // It neither reads nor writes, and has a child that holds the pipes.
  const std::string script = "/bin/sleep 1000 & echo $! $$ > " + noted + ".new; /bin/mv " + noted +
                             ".new " + noted + "; wait";
  write_program(programs / "ffprobe", script);
  write_program(programs / "ffmpeg", "");
  int sleeper = 0, shell = 0;
  {
    Path path(programs.path());
    // A megabyte is more than a pipe usually holds, and the script doesn't read, so the writing
    // side is stuck as well when the watcher goes.
    Watcher watcher(std::string(1 << 20, 'x'));
    while (!std::filesystem::exists(noted)) std::this_thread::sleep_for(1ms);
    ASSERT_EQ(std::sscanf(testing::read_file(noted).c_str(), "%d %d", &sleeper, &shell), 2);
    // A stopped process doesn't act on a polite signal such as SIGTERM, so only SIGKILL can end
    // it. The watcher goes at the end of this block, and the loop below waits until the process is
    // gone and was reaped.
    kill(shell, SIGSTOP);
  }
  while (kill(shell, 0) == 0) std::this_thread::sleep_for(1ms);
  // Only the shell was the player's program. Its child would otherwise sleep on after the test.
  kill(sleeper, SIGKILL);
}

TEST(MediaPlayer, ShowsPictures) {
  auto hex = [](std::string_view digits) {
    std::string bytes;
    for (size_t at = 0; at < digits.size(); at += 2)
      bytes += static_cast<char>(std::stoi(std::string(digits.substr(at, 2)), nullptr, 16));
    return bytes;
  };
  // Two frames of one pixel, shown twice.
  const std::string start =
      hex("47494638396101000100800000FF000000FF00"
          "21FF0B4E45545343415045322E300301010000");
  const std::string frame =
      hex("21F9040401000000"
          "2C00000000010001000002024401"
          "00");
  Watcher moving(start + frame + frame + ";", false);
  // The 1 is for the semicolon at the end.
  EXPECT_EQ(moving.next(), fmt::format("Animated GIF  ·  1 × 1  ·  {} bytes",
                                       start.size() + 2 * frame.size() + 1));
  // Two frames in two rounds. The total below still counts the frames of the file, so it is 2 and
  // not 4.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(moving.next(), "frame 1x1");
  moving.await_status([](auto& status) { return status.state == PlayState::Ended; });
  EXPECT_EQ(moving.status.total, 2u);

  // With a single frame there is nothing to play: no "Animated" in the description, and the
  // channel is closed after the picture instead of waiting for commands.
  Watcher still(start + frame + ";", false);
  EXPECT_THAT(still.next(), testing::StartsWith("GIF  ·  1 × 1  ·  "));
  EXPECT_EQ(still.next(), "frame 1x1");
  EXPECT_EQ(still.next(), "over");
  EXPECT_THAT(Watcher("text", false).next(), testing::StartsWith("failed: Image format not"));
  // The beginning alone is recognised as a GIF, so it fails later than the text above, at its
  // missing frame.
  EXPECT_THAT(Watcher(start, false).next(), testing::StartsWith("failed: A GIF frame could not"));
}

}  // namespace
}  // namespace corvel
