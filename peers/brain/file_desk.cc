#include "peers/brain/file_desk.h"

#include "peers/brain/files.h"

namespace brain {

base::Result<FileDesk> FileDesk::open(std::function<void()> answered) {
  FileDesk desk;
  auto [questions, asked] = base::channel<Question>(base::unbounded);
  auto [answers, replies] = base::channel<Reply>(base::unbounded);
  replies.set_waker(std::move(answered));
  desk.questions_ = std::move(questions);
  desk.replies_ = std::move(replies);
  desk.thread_ = TRY(base::Thread::start("brain-files", [asked = std::move(asked),
                                                         answers = std::move(answers)] {
    while (auto question = asked.recv()) {
      const mux_proto::Request& request = question->request;
      answers.send({question->client,
                    reply_frame(request.id, answer_file_request(request.method, request.params))});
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
