/*
 * Unpacks a gzipped tar archive from memory, front to back, and accepts only plain files and
 * folders. Inflater supplies the decompressed bytes. next reads a header and notes how much
 * content and padding follow, read takes from that content, and the following next skips what is
 * left. Records of an extension are checked but never applied. Once next gives no member, read_end
 * has to be called until it gives false; only then is it known that nothing but zeros followed and
 * that the input ended with the stream.
 */
#include "headless/release/tar_gz.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstddef>

#include "base/decimal.h"
#include "base/fatal.h"

namespace headless {

using base::ErrorKind;
using base::Result;

namespace {

constexpr size_t block_size = 512;
// 512 MiB of zeros. They compress to very little, so without a bound a small archive could keep
// read_end busy for long.
constexpr uint64_t longest_end = 512 << 20;
constexpr uint64_t longest_extension = 64 << 10;

/// As it lies in an archive.
struct Header {
  char name[100];
  char mode[8];
  char uid[8];
  char gid[8];
  char size[12];
  char modified[12];
  char checksum[8];
  char type;
  char link_name[100];
  char magic[6];
  char version[2];
  char user[32];
  char group[32];
  char devices[16];
  char prefix[155];
  char rest[12];
};
// next copies whole blocks into a Header with std::bit_cast, which needs equal sizes.
static_assert(sizeof(Header) == block_size);

std::unexpected<base::Error> damaged() {
  return base::fail(ErrorKind::InvalidData, "the archive is damaged");
}

bool is_zero(std::span<const char> bytes) {
  return std::ranges::all_of(bytes, [](char c) { return c == 0; });
}

/// Octal digits between blanks, with a zero byte or a blank behind them.
std::optional<uint64_t> read_octal(std::span<const char> field) {
  auto at = std::ranges::find_if(field, [](char c) { return c != ' '; });
  uint64_t number = 0;
  bool has_digits = false;
  for (; at != field.end() && *at >= '0' && *at <= '7'; ++at) {
    number = number * 8 + static_cast<uint64_t>(*at - '0');  // 12 digits at most
    has_digits = true;
  }
  // "0000644" and a zero byte give 420. Digits after a blank, as in "12 4", are refused, and so is
  // a field without digits, which must not pass for 0.
  const bool is_ended = std::all_of(at, field.end(), [](char c) { return c == 0 || c == ' '; });
  if (!has_digits || !is_ended) return std::nullopt;
  return number;
}

/// The sum of all bytes, with blanks in place of the sum itself.
bool has_right_checksum(const Header& header) {
  const auto* bytes = reinterpret_cast<const unsigned char*>(&header);
  uint64_t sum = 0;
  for (size_t i = 0; i < block_size; ++i) {
    // The sum lies at bytes 148 to 155. For a smaller i the unsigned difference wraps around to a
    // huge number, so one comparison covers both ends.
    const bool is_sum = i - offsetof(Header, checksum) < sizeof header.checksum;
    sum += is_sum ? ' ' : bytes[i];
  }
  return read_octal(header.checksum) == sum;
}

// ---- Extensions ----

/// Records that say more of the next member.
constexpr char extension_type = 'x';

std::optional<uint64_t> read_extension_size(const Header& header) {
  const auto size = read_octal(header.size);
  // The limit has to hold before next makes a buffer of this size.
  if (!has_right_checksum(header) || !size || *size > longest_extension) return std::nullopt;
  return size;
}

// These keys would override the name, link, size or layout in the header. As records aren't
// applied here, another tar program would see a different member than this one.
bool changes_member(std::string_view key) {
  return key == "path" || key == "linkpath" || key == "size" || key.starts_with("GNU.sparse.");
}

/// Each record is its own length, a blank, "key=value" and a line feed.
bool are_harmless(std::string_view records) {
  while (!records.empty()) {
    const size_t blank = records.find(' ');
    if (blank == records.npos) return false;
    const auto length = base::decimal<size_t>(records.substr(0, blank));
    // For "18 comment=packed" and its line feed the blank is at 2, and the record has 18 - 2 - 2 =
    // 14 characters. A length below blank + 2 would make that subtraction wrap around.
    if (!length || *length < blank + 2 || *length > records.size() || records[*length - 1] != '\n')
      return false;
    const std::string_view record = records.substr(blank + 1, *length - blank - 2);
    const size_t equals = record.find('=');
    if (equals == record.npos || changes_member(record.substr(0, equals))) return false;
    records.remove_prefix(*length);
  }
  return true;
}

// ---- Members ----

std::optional<TarMember> read_member(const Header& header) {
  const auto mode = read_octal(header.mode);
  const auto size = read_octal(header.size);
  if (!has_right_checksum(header) || !mode || !size) return std::nullopt;

  TarMember member{.mode = static_cast<uint32_t>(*mode), .size = *size};
  // Files have type '0' or, in old archives, a zero byte. Links, devices and a second extension in
  // a row end in the default.
  switch (header.type) {
    case '0':
    case 0: member.kind = TarMember::File; break;
    case '5': member.kind = TarMember::Folder; break;
    default: return std::nullopt;
  }
  const std::span name(header.name);
  // A name of all 100 bytes has no zero behind it; the end is then the end of the field, and the
  // empty rest counts as zero.
  const auto name_end = std::ranges::find(name, 0);
  // In this format the prefix is the front part of a long path. It is refused, since the name
  // alone would be incomplete.
  const bool has_prefix = std::string_view(header.magic, sizeof header.magic) ==
                              std::string_view("ustar\0", sizeof header.magic) &&
                          header.prefix[0] != 0;
  if (!is_zero({name_end, name.end()}) || header.link_name[0] != 0 || has_prefix)
    return std::nullopt;
  member.name.assign(name.begin(), name_end);
  return member;
}

}  // namespace

// ---- Decompressing ----

class TarGzReader::Inflater {
 public:
  explicit Inflater(std::string_view bytes) {
    constexpr int only_gzip = 16;
    // Adding 16 makes zlib accept a gzip wrapper only, and check its CRC and length at the end.
    if (inflateInit2(&stream_, MAX_WBITS + only_gzip) != Z_OK)
      base::fatal("there is no memory to unpack an archive");
    // zlib only reads its input; the cast is there because its pointer isn't const. The bytes
    // aren't copied, so they have to outlive the reader.
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    left_in_ = bytes.size();
  }
  Inflater(const Inflater&) = delete;
  Inflater& operator=(const Inflater&) = delete;
  ~Inflater() { inflateEnd(&stream_); }

  /// Fills the buffer unless the end comes first.
  Result<size_t> read(std::span<char> buffer) {
    stream_.next_out = reinterpret_cast<Bytef*>(buffer.data());
    stream_.avail_out = static_cast<uInt>(buffer.size());
    while (stream_.avail_out > 0 && !has_ended_) {
      constexpr size_t step = 1 << 30;  // zlib counts in 32 bits
      // Only the count is renewed for each step; inflate itself moves next_in forward.
      stream_.avail_in = static_cast<uInt>(std::min(left_in_, step));
      const size_t given = stream_.avail_in;
      const int state = inflate(&stream_, Z_NO_FLUSH);
      left_in_ -= given - stream_.avail_in;
      has_ended_ = state == Z_STREAM_END;
      // Input that is cut off ends here too: with nothing left to read, inflate makes no progress
      // and gives Z_BUF_ERROR.
      if (!has_ended_ && state != Z_OK) return damaged();
    }
    return buffer.size() - stream_.avail_out;
  }
  /// Whether the stream has ended, and the bytes with it.
  bool is_at_end() const { return has_ended_ && left_in_ == 0; }

 private:
  z_stream stream_{};
  size_t left_in_ = 0;
  bool has_ended_ = false;
};

// ---- Members ----

TarGzReader::TarGzReader(std::string_view bytes) : inflater_(std::make_unique<Inflater>(bytes)) {}
// Defined here because the unique_ptr needs the complete Inflater to destroy it.
TarGzReader::~TarGzReader() = default;

Result<> TarGzReader::skip_rest() {
  uint64_t rest = left_ + padding_;
  left_ = padding_ = 0;
  while (rest > 0) {
    std::array<char, 8192> buffer;
    const size_t count = std::min<uint64_t>(rest, buffer.size());
    // The stream can't jump, so skipped content is decompressed as well; fewer bytes than
    // announced mean a cut archive.
    if (TRY(inflater_->read(std::span(buffer).first(count))) != count) return damaged();
    rest -= count;
  }
  return {};
}

Result<bool> TarGzReader::read_header(std::span<char> block) {
  TRY(skip_rest());
  const size_t count = TRY(inflater_->read(block));
  // Both a zero block and the end of the stream finish the members. Whether the ending is proper
  // is left to read_end.
  if (count == 0 || (count == block.size() && is_zero(block))) return false;
  if (count != block.size()) return damaged();
  return true;
}

void TarGzReader::begin_content(uint64_t size) {
  left_ = size;
  // 1000 bytes of content are followed by 24 of padding. The outer remainder turns 512 into 0 for
  // sizes such as 1024.
  padding_ = (block_size - size % block_size) % block_size;
}

Result<std::optional<TarMember>> TarGzReader::next() {
  std::array<char, block_size> block;
  if (!TRY(read_header(block))) return std::nullopt;
  std::string extension;
  if (const auto header = std::bit_cast<Header>(block); header.type == extension_type) {
    const std::optional<uint64_t> size = read_extension_size(header);
    if (!size) return damaged();
    begin_content(*size);
    extension.resize(*size);
    TRY(read(extension));
    // read_header skips the extension's padding and then puts the member's header into the same
    // block. An extension without a member behind it is damage.
    if (!are_harmless(extension) || !TRY(read_header(block))) return damaged();
  }
  std::optional<TarMember> member = read_member(std::bit_cast<Header>(block));
  if (!member) return damaged();
  member->extension_size = extension.size();
  begin_content(member->size);
  return member;
}

Result<size_t> TarGzReader::read(std::span<char> buffer) {
  // Never goes beyond the current member; 0 once its content is used up.
  const size_t wanted = std::min<uint64_t>(left_, buffer.size());
  if (TRY(inflater_->read(buffer.first(wanted))) != wanted) return damaged();
  left_ -= wanted;
  return wanted;
}

Result<bool> TarGzReader::read_end() {
  std::array<char, 8192> buffer;
  const size_t count = TRY(inflater_->read(buffer));
  end_size_ += count;
  if (!is_zero(std::span(buffer).first(count)) || end_size_ > longest_end) return damaged();
  // A full buffer may have more behind it, so the caller has to ask again. With exactly 8192 zeros
  // left, the first call gives true, and the second reads nothing and gives false.
  if (count == buffer.size()) return true;
  // next has already taken the first zero block, so at least one more is needed here, and only
  // whole blocks count.
  if (end_size_ < block_size || end_size_ % block_size != 0 || !inflater_->is_at_end())
    return damaged();
  return false;
}

}  // namespace headless
