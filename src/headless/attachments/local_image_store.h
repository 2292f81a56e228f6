// Pasted pictures for the brains of this machine, in the user's private folder. It stays small:
// each picture that is stored takes away those that are a week old.
#pragma once
#include <optional>
#include <string>
#include <utility>

#include "headless/attachments/attachment_store.h"
#include "headless/paths/paths.h"

namespace headless {

class LocalImageStore final : public AttachmentStore {
 public:
  explicit LocalImageStore(std::optional<std::string> home = home_dir()) : home_(std::move(home)) {}

  /// The picture may have any size. `stream` says nothing here.
  base::Result<std::string> store(uint32_t stream, std::string_view png,
                                  const StillWanted& still_wanted) override;

 private:
  const std::optional<std::string> home_;
};

}  // namespace headless
