/*
 * Keeps the counter and the bytes of a copied text in one block, so that freeing the counter frees
 * both.
 */
#include "vantor/values/shared_text.h"

#include <cstdlib>
#include <cstring>
#include <new>

namespace vantor {

SharedText SharedText::copy_of(std::string_view text) {
  SharedText shared;
  if (text.empty()) return shared;
  void* block = ::operator new(sizeof(std::atomic<size_t>) + text.size());
  char* bytes = static_cast<char*>(block) + sizeof(std::atomic<size_t>);
  std::memcpy(bytes, text.data(), text.size());
  shared.counter_ = new (block) std::atomic<size_t>(1);
  shared.data_ = bytes;
  shared.size_ = text.size();
  return shared;
}

void SharedText::release() const {
  // `fetch_sub` returns the count before the subtraction, so 1 means that this was the last
  // holder.
  if (counter_->fetch_sub(1, std::memory_order_acq_rel) == 1) ::operator delete(counter_);
}

std::string debug_text(const SharedText& text) {
  return '"' + text.into_string() + '"';
}

}  // namespace vantor
