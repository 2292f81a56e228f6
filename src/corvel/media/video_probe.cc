/*
 * Asks ffprobe for a file's streams and duration as JSON and turns the answer into the size, rate
 * and length that playback is built on. probe_video() runs the child and reads a bounded amount;
 * read_probe() judges the text alone. A video stream with a size is required, while an unusable
 * rate or duration falls back to 25 frames a second or to an unknown length.
 */
#include "corvel/media/video_probe.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/ascii.h"
#include "base/decimal.h"
#include "base/json/parse.h"

namespace corvel {

using base::Result;
using std::chrono::nanoseconds;

static std::unexpected<base::Error> failure(const char* text) {
  return base::fail(base::ErrorKind::InvalidData, text);
}

// 20 s at 40 ms give 500. A film of some length has at least one frame, and the upper bound keeps
// the cast in range.
std::optional<uint64_t> VideoProbe::frame_count() const {
  if (!seconds || *seconds <= 0) return std::nullopt;
  const double count = std::round(*seconds / std::chrono::duration<double>(interval).count());
  return static_cast<uint64_t>(std::clamp(count, 1.0, 1e18));
}

struct Rate {
  uint32_t frames = 25;
  uint32_t seconds = 1;

  // Cut to whole nanoseconds: 30000/1001 gives 33366666. The product fits 64 bits for any
  // uint32_t, and more than 10^9 frames a second give 0, which read_rate() refuses.
  nanoseconds interval() const { return nanoseconds(std::nano::den * seconds / frames); }
};

static std::optional<Rate> read_rate(const std::string* text) {
  if (!text) return std::nullopt;
  const size_t slash = text->find('/');
  if (slash == text->npos) return std::nullopt;
  auto number = [](std::string_view digits) {
    const bool is_plain = !digits.empty() && (base::is_digit(digits[0]) || digits[0] == '+');
    return is_plain ? base::decimal<uint32_t>(digits).value_or(0) : 0;
  };
  const Rate rate{number(std::string_view(*text).substr(0, slash)),
                  number(std::string_view(*text).substr(slash + 1))};
  const bool is_rate = rate.frames > 0 && rate.seconds > 0 && rate.interval() > nanoseconds();
  return is_rate ? std::optional(rate) : std::nullopt;
}

static bool is_turned(const json::Value& stream) {
  const json::Value* list = stream.find("side_data_list");
  if (!list || !list->array()) return false;
  return std::ranges::any_of(*list->array(), [](const json::Value& data) {
    const json::Value* rotation = data.find("rotation");
    // The remainder keeps its sign, hence the abs(): -90 and 270 both count as a quarter turn, and
    // 180 doesn't.
    return rotation && std::abs(rotation->i64().value_or(0) % 180) == 90;
  });
}

Result<VideoProbe> read_probe(std::string_view json) {
  const auto found = json::parse(json);
  if (!found) return failure("ffprobe returned invalid metadata.");
  const json::Value* list = found->find("streams");
  if (!list || !list->array()) return failure("No streams were found.");
  const json::Array& streams = *list->array();
  auto is_of = [](std::string_view type) {
    return [type](const json::Value& stream) {
      const std::string* found = stream.find_string("codec_type");
      return found && *found == type;
    };
  };
  const auto stream = std::ranges::find_if(streams, is_of("video"));
  if (stream == streams.end()) return failure("No video stream was found.");

  VideoProbe probe{.has_audio = std::ranges::any_of(streams, is_of("audio"))};
  auto size = [&](std::string_view key) {
    // A missing or too large number becomes 0 and fails below, rather than being cut to 32 bits.
    const json::Value* value = stream->find(key);
    const uint64_t number = value ? value->u64().value_or(0) : 0;
    return number <= std::numeric_limits<uint32_t>::max() ? static_cast<uint32_t>(number) : 0;
  };
  probe.width = size("width");
  probe.height = size("height");
  if (probe.width == 0 || probe.height == 0) return failure("Video dimensions were missing.");
  // ffmpeg turns such a film upright before it scales, so the sides must be those of the turned
  // picture.
  if (is_turned(*stream)) std::swap(probe.width, probe.height);

  std::optional<Rate> rate = read_rate(stream->find_string("avg_frame_rate"));
  if (!rate) rate = read_rate(stream->find_string("r_frame_rate"));
  if (!rate) rate.emplace();
  probe.interval = rate->interval();
  // The exact ratio is kept for the fps filter, as interval may have lost a fraction.
  probe.rate = fmt::format("{}/{}", rate->frames, rate->seconds);

  const json::Value* format = found->find("format");
  const std::string* duration = format ? format->find_string("duration") : nullptr;
  if (duration) probe.seconds = base::decimal<double>(*duration);
  if (probe.seconds && !(std::isfinite(*probe.seconds) && *probe.seconds >= 0))
    probe.seconds.reset();
  return probe;
}

Result<VideoProbe> probe_video(std::shared_ptr<RegisteredChild> slot, const std::string& ffprobe,
                               const DecoderInput& input) {
  RunningDecoder decoder =
      TRY(start_decoder(std::move(slot), ffprobe,
                        {"-show_entries",
                         "stream=codec_type,width,height,avg_frame_rate,r_frame_rate:"
                         "stream_side_data=rotation:format=duration",
                         "-of", "json"},
                        {}, input));
  constexpr size_t limit = 65'536;
  // One byte more than allowed tells a full answer from one that is too long.
  std::string json(limit + 1, '\0');
  size_t size = 0;
  while (size < json.size()) {
    const size_t count = TRY(decoder.output().read(std::span(json).subspan(size)));
    if (count == 0) break;
    size += count;
  }
  if (size > limit) return failure("ffprobe returned excessive metadata.");
  TRY(decoder.wait());
  // Without this the parser would also see the zero bytes that fill the rest.
  json.resize(size);
  return read_probe(json);
}

}  // namespace corvel
