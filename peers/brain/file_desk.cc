#include "peers/brain/file_desk.h"

#include "peers/brain/drops.h"
#include "peers/brain/files.h"

namespace brain {

base::Result<FileDesk> FileDesk::open(std::function<void()> answered) {
  FileDesk desk;
  auto [questions, asked] = base::channel<Question>(base::unbounded);
  auto [answers, replies] = base::channel<Reply>(base::unbounded);
  replies.set_waker(std::move(answered));
  desk.questions_ = std::move(questions);
  desk.replies_ = std::move(replies);
  desk.thread_ = TRY(
      base::Thread::start("brain-files", [asked = std::move(asked), answers = std::move(answers)] {
        Drops drops;
        while (auto question = asked.recv()) {
          const uint64_t client = question->client;
          if (!question->request) {
            drops.client_left(client);
            continue;
          }
          const auto& [id, method, params, timeout] = *question->request;
          Answer answer = method == "space.drop" ? drops.answer(client, params)
                                                 : answer_file_request(method, params);
          answers.send({client, reply_frame(id, std::move(answer))});
        }
      }));
  return desk;
}

std::optional<FileDesk::Reply> FileDesk::take_reply() {
  auto reply = replies_.try_recv();
  if (!reply) return {};
  return *std::move(reply);
}

}  // namespace brain
