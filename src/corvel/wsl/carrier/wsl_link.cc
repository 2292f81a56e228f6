#include "corvel/wsl/carrier/wsl_link.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/channel.h"
#include "base/sha256.h"
#include "carrier_script.h"
#include "headless/attachments/attachment_store.h"
#include "platform/os/random.h"

namespace corvel {

using base::ErrorKind;
using base::Instant;
using base::Result;
using headless::StillWanted;

namespace {

// ---- Frames, as carrier.py has them ----

constexpr size_t largest_payload = 64 << 10;
constexpr uint32_t closed_mark = 0xFFFFFFFF;
enum Stream : uint32_t { Control = 0, Brain = 1 };
enum Op : uint8_t { Start = 1, Data, Stage, Commit, Cancel };
constexpr uint8_t answered = 0x80;
constexpr uint8_t storage_full = 0x85;
/// An operation, the stream that it is about, and the picture's tag.
constexpr size_t control_head = 21;
constexpr size_t tag_size = 16;

std::string little_endian(uint32_t number) {
  std::string bytes;
  for (int shift = 0; shift < 32; shift += 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

std::string make_frame(uint32_t stream, std::string_view payload) {
  return (little_endian(stream) + little_endian(static_cast<uint32_t>(payload.size())))
      .append(payload);
}

std::unexpected<base::Error> no_sense() {
  return base::fail(ErrorKind::InvalidData, "the carrier in the distribution makes no sense");
}

// ---- The link ----

/// One thread reads, and hands the answers about pictures to whoever waits for them.
class WslLink final : public headless::MuxTransport, public std::enable_shared_from_this<WslLink> {
 public:
  WslLink(platform::Pipe output, platform::Pipe input)
      : output_(std::move(output)), input_(std::move(input)) {}
  ~WslLink() override { close(); }

  std::shared_ptr<headless::AttachmentStore> side_handle() override;
  Result<size_t> read(std::span<char> buffer) override;
  Result<> write_all(std::string_view bytes) override;
  void close() override;

  // ---- For pictures, one at a time ----

  /// The answers about the picture with this tag. None while another one is on its way.
  std::optional<base::Receiver<std::string>> begin_picture(const std::string& tag);
  void end_picture();
  Result<> send_control(Op op, std::string_view tag, std::string_view payload);
  bool is_open() const { return !is_closed_; }

 private:
  enum class Kind { Unknown, Raw, Carrier };
  struct Picture {
    std::string tag;
    base::Sender<std::string> answers;
  };

  /// Waits for the greeting.
  Result<Kind> greet();
  Result<Kind> read_greeting();
  Result<std::string> read_exactly(size_t size);
  struct Frame {
    uint32_t stream;
    uint32_t size;
  };
  Result<Frame> read_head();
  /// False at the end of the stream.
  Result<bool> read_payload();
  void answer_picture(std::string answer);
  Result<> write_frame(uint32_t stream, std::string_view payload);

  const platform::Pipe output_;
  const platform::Pipe input_;
  std::atomic<bool> is_closed_ = false;

  std::mutex greeting_lock_;
  std::atomic<Kind> kind_ = Kind::Unknown;
  std::optional<base::Error> failure_;

  // What the reader has not taken yet.
  std::string payload_;
  size_t taken_ = 0;

  std::mutex write_lock_;
  std::mutex picture_lock_;
  std::optional<Picture> picture_;
};

Result<WslLink::Kind> WslLink::greet() {
  if (kind_ != Kind::Unknown) return kind_.load();
  std::lock_guard held(greeting_lock_);
  if (failure_) return std::unexpected(*failure_);
  if (kind_ != Kind::Unknown) return kind_.load();
  Result<Kind> kind = read_greeting();
  if (!kind) {
    failure_ = kind.error();
  } else {
    kind_ = *kind;
  }
  return kind;
}

Result<WslLink::Kind> WslLink::read_greeting() {
  const std::string greeting = TRY(read_exactly(8));
  if (greeting == "ODRAW001") return Kind::Raw;
  if (greeting != "ODIMG001")
    return base::fail(ErrorKind::InvalidData, "the relay greets in an unknown way");
  TRY(write_frame(Brain, ""));
  const Frame echo = TRY(read_head());
  if (echo.stream != Brain || echo.size != 0) return no_sense();
  return Kind::Carrier;
}

// ---- Reading ----

Result<std::string> WslLink::read_exactly(size_t size) {
  std::string bytes(size, '\0');
  for (size_t filled = 0; filled < size;) {
    const size_t count = TRY(output_.read(std::span(bytes).subspan(filled)));
    if (count == 0) return base::fail(ErrorKind::UnexpectedEnd, "the relay has ended");
    filled += count;
  }
  return bytes;
}

Result<WslLink::Frame> WslLink::read_head() {
  const std::string head = TRY(read_exactly(8));
  auto number = [&](size_t at) {
    uint32_t value = 0;
    for (size_t i = 4; i-- > 0;) value = value << 8 | static_cast<uint8_t>(head[at + i]);
    return value;
  };
  return Frame{number(0), number(4)};
}

Result<bool> WslLink::read_payload() {
  while (true) {
    const auto [stream, size] = TRY(read_head());
    if (size == closed_mark) return false;
    if (size == 0 || size > largest_payload) return no_sense();
    std::string payload = TRY(read_exactly(size));
    if (stream == Brain) {
      payload_ = std::move(payload);
      taken_ = 0;
      return true;
    }
    if (stream != Control || size < control_head) return no_sense();
    answer_picture(std::move(payload));
  }
}

Result<size_t> WslLink::read(std::span<char> buffer) {
  if (TRY(greet()) == Kind::Raw) return output_.read(buffer);
  if (taken_ == payload_.size() && !TRY(read_payload())) return 0;
  const size_t count = payload_.copy(buffer.data(), buffer.size(), taken_);
  taken_ += count;
  return count;
}

// ---- Writing ----

Result<> WslLink::write_frame(uint32_t stream, std::string_view payload) {
  const std::string frame = make_frame(stream, payload);
  std::lock_guard held(write_lock_);
  return input_.write_all(frame);
}

Result<> WslLink::write_all(std::string_view bytes) {
  if (TRY(greet()) == Kind::Raw) return input_.write_all(bytes);
  for (; !bytes.empty(); bytes.remove_prefix(std::min(largest_payload, bytes.size())))
    TRY(write_frame(Brain, bytes.substr(0, largest_payload)));
  return {};
}

void WslLink::close() {
  if (is_closed_.exchange(true)) return;
  output_.canceller().cancel();
  input_.canceller().cancel();
  end_picture();
}

// ---- Pictures ----

std::optional<base::Receiver<std::string>> WslLink::begin_picture(const std::string& tag) {
  std::lock_guard held(picture_lock_);
  if (picture_ || is_closed_) return std::nullopt;
  auto [sender, answers] = base::channel<std::string>(1);
  picture_ = Picture{tag, std::move(sender)};
  return std::move(answers);
}

void WslLink::end_picture() {
  std::lock_guard held(picture_lock_);
  picture_.reset();
}

void WslLink::answer_picture(std::string answer) {
  std::lock_guard held(picture_lock_);
  const bool is_awaited = picture_ && std::string_view(answer).substr(1, 4 + tag_size) ==
                                          little_endian(Brain) + picture_->tag;
  if (is_awaited) picture_->answers.try_send(std::move(answer));
}

Result<> WslLink::send_control(Op op, std::string_view tag, std::string_view payload) {
  std::string block(1, static_cast<char>(op));
  block.append(little_endian(Brain)).append(tag).append(payload);
  return write_frame(Control, block);
}

class CarrierStore final : public headless::AttachmentStore {
 public:
  explicit CarrierStore(std::weak_ptr<WslLink> link) : link_(std::move(link)) {}
  Result<std::string> store(uint32_t stream, std::string_view png,
                            const StillWanted& still_wanted) override;

 private:
  const std::weak_ptr<WslLink> link_;
};

std::shared_ptr<headless::AttachmentStore> WslLink::side_handle() {
  if (kind_ != Kind::Carrier || is_closed_) return nullptr;
  return std::make_shared<CarrierStore>(weak_from_this());
}

std::unexpected<base::Error> refused() {
  return base::fail(ErrorKind::Other, "Linux image attachment refused");
}

/// One picture on its way. The carrier forgets it unless it is committed.
class CarrierUpload {
 public:
  CarrierUpload(WslLink& link, std::string tag, base::Receiver<std::string> answers,
                const StillWanted& still_wanted)
      : link_(link),
        tag_(std::move(tag)),
        answers_(std::move(answers)),
        still_wanted_(still_wanted) {}
  ~CarrierUpload() {
    link_.end_picture();
    if (!is_committed_) (void)link_.send_control(Cancel, tag_, "");
  }

  Result<std::string> run(std::string_view png) {
    const base::Sha256 digest = base::sha256(png);
    std::string start = little_endian(static_cast<uint32_t>(png.size()));
    start.append(reinterpret_cast<const char*>(digest.data()), digest.size());
    TRY(exchange(Start, start, 0));
    constexpr size_t piece = largest_payload - control_head;
    for (; !png.empty(); png.remove_prefix(std::min(piece, png.size())))
      TRY(send(Data, png.substr(0, piece)));
    TRY(exchange(Stage, "", 0));
    const std::string token = TRY(exchange(Commit, "", tag_size));
    is_committed_ = true;
    TRY(check());
    return fmt::format("{:02x}", fmt::join(std::vector<uint8_t>(token.begin(), token.end()), ""));
  }

 private:
  Result<> check() const {
    constexpr std::chrono::seconds lifetime{30};
    if (Instant::clock::now() < begun_ + lifetime && link_.is_open() && still_wanted_()) return {};
    return base::fail(ErrorKind::Interrupted, "Image attachment cancelled");
  }
  Result<> send(Op op, std::string_view payload) {
    TRY(check());
    if (!link_.send_control(op, tag_, payload)) return refused();
    return {};
  }
  /// Gives the answer's payload, which must have that size.
  Result<std::string> exchange(Op op, std::string_view payload, size_t answer_size) {
    constexpr std::chrono::milliseconds slice{25};
    TRY(send(op, payload));
    while (true) {
      auto answer = answers_.recv_until(Instant::clock::now() + slice);
      TRY(check());
      if (!answer && answer.error() == base::ChannelStatus::TimedOut) continue;
      if (!answer) return refused();
      const auto status = static_cast<uint8_t>(answer->front());
      if (status == storage_full && answer->size() == control_head)
        return base::fail(ErrorKind::DiskFull, "Image attachment storage is full");
      if (status != (answered | op) || answer->size() != control_head + answer_size)
        return refused();
      return answer->substr(control_head);
    }
  }

  WslLink& link_;
  const std::string tag_;
  const base::Receiver<std::string> answers_;
  const StillWanted& still_wanted_;
  const Instant begun_ = Instant::clock::now();
  bool is_committed_ = false;
};

Result<std::string> CarrierStore::store(uint32_t stream, std::string_view png,
                                        const StillWanted& still_wanted) {
  constexpr size_t largest_picture = 5 << 20;
  const std::shared_ptr<WslLink> link = link_.lock();
  Result<std::string> tag = platform::random_bytes(tag_size);
  if (stream == 0 || png.empty() || png.size() > largest_picture || !link || !tag ||
      !still_wanted()) {
    return refused();
  }
  auto answers = link->begin_picture(*tag);
  if (!answers) return refused();
  return CarrierUpload(*link, *std::move(tag), *std::move(answers), still_wanted).run(png);
}

}  // namespace

const std::string& carrier_script_base64() {
  static const std::string script = carrier_script;
  return script;
}

std::shared_ptr<headless::MuxTransport> open_wsl_link(platform::Pipe output, platform::Pipe input) {
  return std::make_shared<WslLink>(std::move(output), std::move(input));
}

}  // namespace corvel
