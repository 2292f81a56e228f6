// Carries out what a page asks for, in the background, while the page says what is being done:
//
//   run_request(page_, jobs, request, window, cx,
//               [](View& self, AdminOutcome outcome, Window& window, auto& cx) { ... });
//
// Whoever leaves the page meanwhile has the job told to stop, and never hears of its result.
#pragma once
#include <string>
#include <utility>

#include "corvel/server_pages/view/open_page.h"
#include "vantor/app/entity_context.h"
#include "vantor/window/window.h"

namespace corvel {

/// `page` is a part of the view `V`. `job(std::stop_token)` runs in the background, and
/// `done(V&, result, Window&, EntityContext<V>&)` hears of its result.
template <class V, class Job, class Done>
void run_on_page(OpenPage& page, std::string step, Job job, vantor::Window& window,
                 vantor::EntityContext<V>& cx, Done done) {
  auto run = [job = std::move(job), window = window.id, done = std::move(done)](
                 vantor::WeakEntity<V> view,
                 vantor::AsyncContext cx) mutable -> vantor::Future<void> {
    auto result = co_await cx.background().spawn(std::move(job));
    (void)cx.update_window(window, [&](vantor::Window& window, vantor::App& app) {
      return view.update(app, [&](V& self, vantor::EntityContext<V>& cx) {
        done(self, std::move(result), window, cx);
        cx.notify();
      });
    });
  };
  page.show(OpenPage::Waiting{std::move(step), cx.spawn(std::move(run))});
  cx.notify();
}

/// Nothing happens for a request that only a window carries out.
template <class V, class Done>
void run_request(OpenPage& page, AdminJobs jobs, AdminRequest request, vantor::Window& window,
                 vantor::EntityContext<V>& cx, Done done) {
  std::string step(first_step(request));
  if (step.empty()) return;
  auto job = [jobs = std::move(jobs), request = std::move(request)](std::stop_token stop) {
    return jobs(request, std::move(stop));
  };
  run_on_page(page, std::move(step), std::move(job), window, cx, std::move(done));
}

}  // namespace corvel
