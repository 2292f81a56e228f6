/*
 * Collects a command's text without its ';' and notes where each field ends, so that the command
 * may arrive in pieces; `finish` then cuts the views.
 */
#include "parvex/osc_buffer.h"

#include <algorithm>

namespace parvex {
namespace {

/// Memory that is kept from one command to the next.
constexpr size_t kept_text = 64 << 10;

bool is_control(char byte) {
  return static_cast<unsigned char>(byte) < 0x20;
}

}  // namespace

const char* OscBuffer::read(const char* at, const char* end) {
  while (at != end && !is_control(*at)) {
    const char* stop = std::find_if(at, end, [](char b) { return b == ';' || is_control(b); });
    append({at, stop});
    at = stop;
    if (at != end && *at == ';') {
      end_field();
      ++at;
    }
  }
  return at;
}

void OscBuffer::append(std::string_view text) {
  if (too_long_) return;
  // `text_` never exceeds `max_size`, so the subtraction can't wrap.
  if (text.size() > max_size - text_.size()) {
    clear();
    // Must follow `clear`, which resets the flag. Until the next `clear`, `append` drops
    // everything.
    too_long_ = true;
    return;
  }
  text_ += text;
}

void OscBuffer::end_field() {
  if (field_count_ < max_fields) field_ends_[field_count_++] = text_.size();
}

std::span<const std::string_view> OscBuffer::finish() {
  if (too_long_) return {};
  // Closes the last field, which has no ';' behind it. A second call would add an empty field.
  end_field();
  size_t start = 0;
  for (size_t i = 0; i < field_count_; ++i) {
    fields_[i] = std::string_view(text_).substr(start, field_ends_[i] - start);
    start = field_ends_[i];
  }
  return {fields_.data(), field_count_};
}

void OscBuffer::clear() {
  if (text_.capacity() > kept_text) text_ = {};
  text_.clear();
  field_count_ = 0;
  too_long_ = false;
}

}  // namespace parvex
