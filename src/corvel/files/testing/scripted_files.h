// The files of a scripted brain's machine, for tests that read them:
//
//   ScriptedFiles files({{"/w/a.cc", "int a;"}});
//   ScriptedFiles::Serving serving(files, brain);       // answers on a thread of its own
#pragma once
#include <atomic>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/base64.h"
#include "corvel/backend/testing/scripted_session.h"

namespace corvel {

class ScriptedFiles {
 public:
  /// Every path without a dot is a folder.
  std::map<std::string, std::string> files;
  /// May change an answer.
  std::function<void(const std::string& method, const std::string& path, json::Value&)> spoil;

  /// "stat /w/a.cc", since the last time.
  std::vector<std::string> take_asked() {
    std::lock_guard lock(lock_);
    return std::exchange(asked_, {});
  }

  /// Answers one question, if there is one.
  void serve(headless::ScriptedBrain& brain) {
    auto received = brain.next(std::chrono::milliseconds(5));
    auto* control = received ? std::get_if<mux_proto::Control>(&received->message) : nullptr;
    if (!control) return;
    std::string json(control->json);
    auto request = std::get<mux_proto::Request>(mux_proto::decode_control(json).value());
    std::lock_guard lock(lock_);
    asked_.push_back(request.method.substr(3) + " " + *request.params.find_string("path"));
    send_control(brain, mux_proto::Response{.id = request.id,
                                            .result = answer(request.method, request.params)});
  }

  class Serving {
   public:
    Serving(ScriptedFiles& files, headless::ScriptedBrain& brain)
        : serving_(std::async(std::launch::async, [this, &files, &brain] {
            while (!stops_) files.serve(brain);
          })) {}
    ~Serving() { stops_ = true; }

   private:
    std::atomic<bool> stops_ = false;
    std::future<void> serving_;
  };

 private:
  json::Value answer(const std::string& method, const json::Value& params) {
    const std::string path = *params.find_string("path");
    json::Value reply = json::Object{{"safe_preview", true}, {"cloud", false}, {"path", path}};
    if (path == "~") reply.set("path", "/home/u");
    auto file = files.find(path);
    const bool is_folder = file == files.end() && !path.contains('.');
    reply.set("exists", is_folder || file != files.end());
    reply.set("kind", is_folder ? "dir" : "file");
    if (file != files.end()) {
      const std::string& bytes = file->second;
      const json::Value* limit = params.find("limit");
      const uint64_t taken = std::min<uint64_t>(limit ? *limit->u64() : 0, bytes.size());
      reply.set("size", bytes.size());
      reply.set("truncated", taken < bytes.size());
      if (limit) reply.set("data", base::encode_base64(std::string_view(bytes).substr(0, taken)));
    }
    if (spoil) spoil(method, path, reply);
    return reply;
  }

  std::mutex lock_;
  std::vector<std::string> asked_;
};

}  // namespace corvel
