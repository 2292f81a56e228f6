/*
 * Carries out paste commands on a connection's worker. A command first checks that the attached
 * pane and its connection are still those that the paste was made for. Then type_paste gets a
 * claim that at most one caller can win, and a detached thread waits for the verdict in place of
 * the worker. Outcomes go through the command's reply channel, while the handlers return success
 * even for a refused paste. An image takes two commands, an upload and an insert, and its target
 * is checked anew for both.
 */
#include "corvel/backend/paste.h"

#include <chrono>
#include <utility>

#include "base/thread.h"
#include "corvel/backend/far_session.h"
#include "corvel/backend/type_paste.h"

namespace corvel {

using base::Result;
using headless::GlassPane;
using headless::MuxConnection;
using headless::PasteVerdict;

// ---- The pane that an image is meant for ----

/// Do they name the very same object?
template <class T>
static bool is_same(const std::weak_ptr<T>& known, const T& object) {
  // An expired pointer locks to null, which is never the address of an object, so a pane or
  // connection that is gone matches nothing.
  return known.lock().get() == &object;
}

bool ImagePasteTarget::same_pane_and_connection(const GlassPane& glass,
                                                const MuxConnection& connection) const {
  return is_same(this->glass, glass) && is_same(this->connection, connection);
}

bool is_pane_target_live(const ImagePasteTarget& target) {
  std::shared_ptr<GlassPane> glass = target.glass.lock();
  return target.pane.is_live() && glass && glass->attached_stream() && !target.connection.expired();
}

bool image_paste_target_matches(const ImagePasteTarget& target, const ActivePaneKey& key,
                                const GlassPane& glass, const MuxConnection& connection) {
  return target.key == key && target.same_pane_and_connection(glass, connection) &&
         is_pane_target_live(target);
}

const char* image_paste_obstacle(bool leads_on, const GlassPane& glass,
                                 const MuxConnection& connection) {
  if (leads_on) return "Подключитесь к mux самой удалённой машины";
  bool is_fenced = connection.promises_paste_fence() && glass.terminal().bracketed_paste_mode();
  return is_fenced ? nullptr : "В панели недоступна защищённая вставка";
}

// ---- Typing ----

namespace {

/// Runs a body that only waits and answers; `answer_now` instead where there is no thread for it.
void start_waiting(const char* name, std::move_only_function<void()> body,
                   const std::function<void()>& answer_now) {
  // The body is moved away even if no thread starts, so the answer must then come from answer_now.
  // That one runs before this function returns and may capture by reference; the body outlives the
  // call and must own what it uses.
  auto thread = base::Thread::start(name, std::move(body));
  if (thread) return thread->detach();
  answer_now();
}

/// The brain can only tell now whether the program takes bracketed pastes.
bool needs_bracketed_paste(const PasteVerdict& verdict) {
  // The wording is compared exactly: a verdict that says the same in other words counts as a plain
  // refusal in text_reply.
  return verdict.limit == 0 &&
         (verdict.text == "the pane's program takes no bracketed paste now" ||
          verdict.text ==
              "the pane's program takes no bracketed paste now, and this paste may not "
              "be typed without it: nothing was typed");
}

TextPasteReply text_reply(const VerdictReceiver::Received& verdict, bool fenced,
                          const std::weak_ptr<const std::string>& text) {
  if (!verdict) return {TextPasteReply::Unconfirmed{}};
  if (verdict->typed) return {TextPasteReply::Confirmed{}};
  // The text is held weakly, so it can be given back only while its owner still keeps it;
  // otherwise the reply is Refused. A single line isn't given back here, because it is never
  // fenced.
  std::shared_ptr<const std::string> unused = text.lock();
  if (fenced && unused && needs_bracketed_paste(*verdict))
    return {TextPasteReply::ReturnedText{*unused}};
  return {TextPasteReply::Refused{}};
}

}  // namespace

// ---- Text ----

Result<> FarSession::handle(FarCommand::PasteText& paste) {
  auto answer = [&](TextPasteReply reply) {
    paste.reply.try_send(std::move(reply));
    return Result<>();
  };
  std::shared_ptr<const std::string> text = paste.text.lock();
  const auto facts = attached_ && view_ ? view_->facts(attached_->pane_id()) : std::nullopt;
  // facts has a value only if attached_ and view_ are set, so it is tested before the parts that
  // dereference them. The text is tested first, so its size can be read on the way to the length
  // limit.
  bool is_target = text && facts && !pending_ && origin_still_attached(paste.origin) &&
                   is_same(paste.glass, attached_->glass()) &&
                   is_same(paste.connection, *view_->brain()->connection) &&
                   attached_->is_attached();
  if (!is_target || text->size() > longest_paste) return answer({TextPasteReply::Refused{}});
  const MuxConnection& connection = *view_->brain()->connection;
  // exchange returns the old value, so of several claims at most one gets true. It stands last: a
  // cancelled command or a truthy end_text leaves paste.live as it was.
  auto claim = [&] {
    return !cancelled_() && !attached_->end_text() && paste.live->exchange(false);
  };

  // Several lines that aren't fenced would run one by one.
  const bool fenced = text->find('\n') != std::string::npos;
  if (fenced && !(connection.promises_paste_fence() &&
                  attached_->glass().terminal().bracketed_paste_mode())) {
    // Giving the text back uses up the paste just as typing does, so one paste can't be both given
    // back and typed.
    if (claim()) return answer({TextPasteReply::ReturnedText{*text}});
    return answer({TextPasteReply::Refused{}});
  }
  uint8_t reader = (fenced ? mux_proto::Text::fenced : 0) | (facts->has_agent ? 1 : 0);
  auto verdict = type_paste(attached_->stream(), connection, reader, *text, claim);
  if (!verdict) return answer({TextPasteReply::Refused{}});
  // From here on the text may have been typed, so a timeout and a missing thread are both told as
  // Unconfirmed, not Refused. The body copies the weak pointer and the reply, since paste may be
  // gone when the verdict comes.
  start_waiting(
      "corvel-paste-receipt",
      [verdict = *std::move(verdict), fenced, text = paste.text, reply = paste.reply] {
        auto deadline = std::chrono::steady_clock::now() + verdict_patience;
        reply.try_send(text_reply(verdict.recv_until(deadline), fenced, text));
      },
      [&] { answer({TextPasteReply::Unconfirmed{}}); });
  return {};
}

// ---- Images ----

/// The flags for typing the image's path, or why it may not be typed.
std::expected<uint8_t, const char*> FarSession::resolve_image_paste_target(
    const ImagePasteTarget& target) const {
  if (!attached_ || !is_connected() || pending_ || cancelled_() || !target.usable)
    return std::unexpected(image_pane_changed);
  const MuxConnection& connection = *view_->brain()->connection;
  const auto facts = view_->facts(attached_->pane_id());
  if (!facts ||
      !image_paste_target_matches(target, attached_->key(), attached_->glass(), connection))
    return std::unexpected(image_pane_changed);
  if (const char* obstacle = image_paste_obstacle(facts->leads_on, attached_->glass(), connection))
    return std::unexpected(obstacle);
  return mux_proto::Text::fenced | (facts->has_agent ? 1 : 0);
}

Result<> FarSession::handle(FarCommand::PasteImage& paste) {
  // Resolved for an upload too, so that no image is stored for a pane that can't take its path.
  // The upload leaves target->unused alone; only the insert claims it.
  auto reader = resolve_image_paste_target(*paste.target);
  if (auto* upload = std::get_if<FarCommand::PasteImage::Upload>(&paste.step)) {
    upload_image(*upload, reader ? nullptr : reader.error());
    return {};
  }
  auto& insert = std::get<FarCommand::PasteImage::Insert>(paste.step);
  // Null means success and is sent as an empty optional. The lambda owns a copy of the reply, so
  // the waiting thread can take it along.
  auto answer = [reply = insert.reply](const char* problem) {
    reply.try_send(problem ? std::optional<std::string>(problem) : std::nullopt);
    return Result<>();
  };
  if (!reader) return answer(reader.error());
  if (insert.path.size() > longest_paste) return answer(image_pane_changed);
  auto claim = [&] {
    return !cancelled_() && !attached_->end_text() && paste.target->unused.exchange(false);
  };
  auto verdict =
      type_paste(attached_->stream(), *view_->brain()->connection, *reader, insert.path, claim);
  if (!verdict) return answer(image_pane_changed);
  start_waiting(
      "corvel-image-ack",
      [verdict = *std::move(verdict), answer] {
        auto told = verdict.recv_until(std::chrono::steady_clock::now() + verdict_patience);
        if (!told) return (void)answer(image_unconfirmed);
        answer(told->typed ? nullptr : "Панель отклонила вставку изображения");
      },
      [&] { answer(image_unconfirmed); });
  return {};
}

/// `problem`: why the image can't be pasted, or null.
void FarSession::upload_image(FarCommand::PasteImage::Upload& upload, const char* problem) {
  auto refuse = [&](const char* text) { upload.reply.try_send(std::unexpected(text)); };
  if (problem) return refuse(problem);
  std::shared_ptr<headless::AttachmentStore> store = view_->brain()->connection->side_handle();
  if (!store) return refuse("Это подключение не поддерживает вставку изображений");
  // The store body is moved away but the reply is copied, so refuse can still answer through
  // upload.reply if no thread starts.
  start_waiting(
      "corvel-image-prepare",
      [store = std::move(store), body = std::move(upload.store), reply = upload.reply]() mutable {
        body(std::move(store), std::move(reply));
      },
      [&] { refuse(image_not_stored); });
}

}  // namespace corvel
