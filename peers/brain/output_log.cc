#include "peers/brain/output_log.h"

namespace brain {

void OutputLog::append(std::string_view bytes) {
  // Room for twice as much makes moving the rest to the front a rare thing.
  if (bytes_.size() + bytes.size() > 2 * kept && bytes_.size() > kept) {
    size_t old = bytes_.size() - kept;
    bytes_.erase(0, old);
    begin_ += old;
  }
  bytes_ += bytes;
}

}  // namespace brain
