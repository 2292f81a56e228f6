/*
 * Fetches a file on a detached thread and makes a document of it. The thread and the FileLoad
 * share one FileQuestions, and the outcome, document or error text, comes back through a channel
 * with room for one. Destroying the FileLoad cancels the questions; the thread's own share keeps
 * them alive until it is done.
 */
#include "corvel/viewer/file_load.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"

namespace corvel {

static LoadedDocument load(const LoadRequest& request, FileQuestions& brain) {
  auto file = read_origin_file(request.file, brain);
  if (!file) return std::unexpected(std::move(file).error());
  auto text = std::make_shared<const FileText>(*std::move(file));
  auto modes = modes_of(text->file_class());
  ViewMode mode = modes.front();
  // A mode that the class lacks is passed over, and the Markdown rule below still applies.
  if (request.mode && std::ranges::count(modes, *request.mode) > 0) {
    mode = *request.mode;
  } else if (text->file_class() == FileClass::Markdown && !request.has_line) {
    mode = ViewMode::Preview;
  }
  const DocumentLayout& layout =
      mode == ViewMode::Preview ? request.preview_layout : request.layout;
  return make_document(text, mode, layout, request.highlighting);
}

base::Result<FileLoad> FileLoad::start(std::shared_ptr<headless::MuxConnection> connection,
                                       LoadRequest request) {
  FileLoad started;
  started.questions_ = std::make_shared<FileQuestions>(std::move(connection));
  auto [sender, receiver] = base::channel<LoadedDocument>(1);
  started.result = std::move(receiver);
  auto body = [request = std::move(request), questions = started.questions_,
               sender = std::move(sender)] { sender.send(load(request, *questions)); };
  TRY(base::Thread::start("corvel-viewer", std::move(body))).detach();
  return started;
}

// Swapping leaves the old questions to `other`, whose destructor cancels them; a defaulted move
// would drop them uncancelled.
FileLoad& FileLoad::operator=(FileLoad&& other) noexcept {
  std::swap(result, other.result);
  std::swap(questions_, other.questions_);
  return *this;
}

FileLoad::~FileLoad() {
  if (questions_) questions_->cancel();
}

}  // namespace corvel
