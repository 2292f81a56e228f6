/*
 * Brings a clipboard picture into a pane through two commands to the pane's worker: an upload that
 * stores the picture and answers with its path, then an insert that has the path typed. `begin`
 * checks the pane and starts the clipboard read in the background; `run` waits for that read,
 * sends the commands in turn and makes a text for the user of whatever fails. All stages share one
 * target, whose `usable` flag goes down with the PicturePaste, so work already under way on
 * another thread can see that it is no longer wanted.
 */
#include "corvel/picture_paste/picture_paste.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "corvel/picture_paste/read_clipboard.h"
#include "headless/attachments/attachment_store.h"
#include "headless/session/snapshot.h"
#include "vantor/platform/receive.h"

namespace corvel {

using platform::ClipboardImage;
using Stored = FarCommand::PasteImage::Stored;

namespace {

constexpr char receiver_changed[] = "Получатель изменился. Снимок не вставлен";

bool is_wanted(const ImagePasteTarget& target) {
  return target.usable && is_pane_target_live(target);
}

/// Reads the picture and cleans it. In the background, for one picture at a time: each may take
/// much memory.
PasteResult<ClipboardImage> prepare_clipboard_image(const ImagePasteTarget& target,
                                                    uint32_t sequence, vantor::Platform& platform) {
  static std::mutex one_at_a_time;
  std::lock_guard held(one_at_a_time);
  // Asked only once the lock is held: the wait behind another picture may be long, and a paste
  // that was dropped meanwhile must not read the clipboard at all.
  if (!is_wanted(target)) return std::unexpected(receiver_changed);
  auto image = read_clipboard_image(platform, sequence);
  if (!image)
    return std::unexpected("Не удалось прочитать снимок. Проверьте буфер и размер изображения");
  // Two layers: the outer one failed if the read failed, the inner one is empty if the read went
  // well but found no picture.
  if (!*image) return std::unexpected(no_picture);
  return **std::move(image);
}

/// Stores the picture, on a thread that the worker has started for it.
void image_prepare_main(const ImagePasteTarget& target, const ClipboardImage& image,
                        headless::AttachmentStore& store, const base::Sender<Stored>& reply) {
  // Also handed to the store, so that the question can be asked again while the picture is being
  // stored.
  auto still_wanted = [&] { return is_wanted(target); };
  if (!still_wanted()) return;
  auto store_picture = [&]() -> base::Result<std::string> {
    return headless::paste_receipt_path(
        TRY(store.store(target.pane.stream(), image.png, still_wanted)));
  };
  base::Result<std::string> path = store_picture();
  // Leaves without an answer. `run_image_paste` takes a channel that ends with no value for a
  // changed receiver.
  if (!still_wanted()) return;
  if (!path) return (void)reply.try_send(std::unexpected(image_not_stored));
  reply.try_send(*std::move(path));
}

// Takes its arguments by value, so they live in the coroutine's frame and the PicturePaste may go
// while it waits.
vantor::Future<std::optional<std::string>> run_image_paste(
    std::shared_ptr<ImagePasteTarget> target,
    vantor::TaskHandle<PasteResult<ClipboardImage>> picture, PicturePaste::Send send) {
  PasteResult<ClipboardImage> image = co_await picture;
  if (!image) co_return std::move(image.error());
  auto [upload, stored] = image_paste_command(target, *std::move(image));
  if (!send(std::move(upload))) co_return receiver_changed;
  std::optional<Stored> path = co_await vantor::next(stored);
  if (!path) co_return receiver_changed;
  if (!*path) co_return std::move(path->error());

  auto [reply, typed] = base::channel<std::optional<std::string>>(1);
  FarCommand insert{
      FarCommand::PasteImage{target, FarCommand::PasteImage::Insert{**path, std::move(reply)}}};
  if (!send(std::move(insert))) co_return receiver_changed;
  // The outer optional is empty if no answer came, and then nobody knows whether the path was
  // typed: that is `image_unconfirmed`. An answer that holds none means success.
  std::optional<std::optional<std::string>> problem = co_await vantor::next(typed);
  co_return problem ? *std::move(problem) : image_unconfirmed;
}

}  // namespace

PasteResult<std::shared_ptr<ImagePasteTarget>> prepare_image_paste_target(const PaneInUse& pane) {
  const headless::MuxConnection& connection = *pane.brain->connection;
  const std::string& pane_id = pane.key.pane.pane_id;
  const auto session = pane.brain->session->snapshot();
  // The pane id counts only within the instance that the key names, so the instance is compared
  // before the id is looked up. An empty instance id is refused even if both are empty.
  if (pane.brain->instance_uuid().empty() ||
      pane.brain->instance_uuid() != pane.key.pane.instance_uuid || !session) {
    return std::unexpected(image_pane_changed);
  }
  auto known =
      std::ranges::find(session->panes, pane_id, [](const auto& info) { return info->pane_id; });
  if (known == session->panes.end()) return std::unexpected(image_pane_changed);
  if (const char* obstacle = image_paste_obstacle((*known)->host_remote, *pane.glass, connection)) {
    return std::unexpected(obstacle);
  }
  auto handle = pane.brain->panes->find_live(pane_id);
  if (!handle) return std::unexpected(image_pane_changed);
  auto target = std::make_shared<ImagePasteTarget>();
  target->key = pane.key;
  target->glass = pane.glass;
  target->connection = pane.brain->connection;
  target->pane = *std::move(handle);
  // The same test that `is_wanted` repeats later, so a target that already fails it is refused
  // before any work starts.
  if (!is_pane_target_live(*target)) return std::unexpected(image_pane_changed);
  return target;
}

std::pair<FarCommand, base::Receiver<Stored>> image_paste_command(
    std::shared_ptr<ImagePasteTarget> target, ClipboardImage image) {
  // Room for one is enough: `image_prepare_main` sends at most one answer.
  auto [reply, stored] = base::channel<Stored>(1);
  // Runs after this function has returned, so it keeps its own share of the target and owns the
  // picture.
  auto store = [target, image = std::move(image)](std::shared_ptr<headless::AttachmentStore> store,
                                                  base::Sender<Stored> reply) {
    image_prepare_main(*target, image, *store, reply);
  };
  FarCommand::PasteImage::Upload upload{std::move(store), std::move(reply)};
  return {FarCommand{FarCommand::PasteImage{std::move(target), std::move(upload)}},
          std::move(stored)};
}

PasteResult<std::shared_ptr<PicturePaste>> PicturePaste::begin(
    const PaneInUse& pane, uint32_t sequence, std::shared_ptr<vantor::Platform> platform) {
  // Comes first, so that a pane that can't take a picture costs no clipboard read.
  auto target = prepare_image_paste_target(pane);
  if (!target) return std::unexpected(std::move(target.error()));
  Picture picture = platform->background_executor().spawn([target = *target, sequence, platform] {
    return prepare_clipboard_image(*target, sequence, *platform);
  });
  // The constructor is private, which `make_shared` could not reach.
  return std::shared_ptr<PicturePaste>(new PicturePaste(*std::move(target), std::move(picture)));
}

bool PicturePaste::is_for(const PaneInUse& pane) const {
  return image_paste_target_matches(*target_, pane.key, *pane.glass, *pane.brain->connection);
}

vantor::Future<std::optional<std::string>> PicturePaste::run(Send send) {
  // The picture's task is moved out here, so a second call would have nothing to wait for.
  return run_image_paste(target_, std::move(picture_), std::move(send));
}

}  // namespace corvel
