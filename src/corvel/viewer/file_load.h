// One load of a file: a thread fetches it and makes a document of it. Dropping the load ends it at
// once, whatever the brain does.
#pragma once
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "base/channel.h"
#include "base/result.h"
#include "corvel/files/read_file.h"
#include "corvel/reader/document.h"

namespace corvel {

struct LoadRequest {
  FileToRead file;
  /// The mode to open the file in, if it has that.
  std::optional<ViewMode> mode;
  /// Somebody asks for a line of its source.
  bool has_line = false;
  DocumentLayout layout;
  /// The layout for a file that is opened as a preview.
  DocumentLayout preview_layout;
  Highlighting highlighting;
};

/// Or why there is none, for the user.
using LoadedDocument = std::expected<std::shared_ptr<const Document>, std::string>;

class FileLoad {
 public:
  static base::Result<FileLoad> start(std::shared_ptr<headless::MuxConnection> connection,
                                      LoadRequest request);
  FileLoad(FileLoad&&) = default;
  FileLoad& operator=(FileLoad&& other) noexcept;
  ~FileLoad();

  /// The one result, for whoever waits for it.
  base::Receiver<LoadedDocument> result;

 private:
  FileLoad() = default;
  std::shared_ptr<FileQuestions> questions_;
};

}  // namespace corvel
