/*
 * Fills the ServerWork record with functions that reach real servers and releases. The service
 * calls pass straight on to the provision functions with the job's runner and stop token. Tasks of
 * a management page go through make_page, which picks the handler by the type held in the task
 * variant, and its page may then get a refresh action.
 */
#include "corvel/server_jobs/server_work.h"

#include "corvel/provision/deliver.h"
#include "corvel/provision/prepare_account.h"
#include "corvel/provision/service_operations.h"
#include "corvel/server_jobs/release_pages.h"

namespace corvel {

using base::Result;
using headless::OfficialReleases;
using headless::profile::Entry;

static Result<ManagePage> make_page(const OperationContext& context,
                                    const headless::admin::Task& task, std::string_view input,
                                    const OfficialReleases& official) {
  using namespace headless::admin;
  // One overload for each kind of task, so a new kind in the variant won't compile until it is
  // handled here. The members are references, which is enough because the visitor is gone when
  // make_page returns.
  struct Visitor {
    Result<ManagePage> operator()(const ReviewVerb& t) { return review_verb(context, t.verb); }
    Result<ManagePage> operator()(const ApplyVerb& t) { return apply_verb(context, t); }
    Result<ManagePage> operator()(const ChoosePreview&) { return preview_folder_page(context); }
    Result<ManagePage> operator()(const CheckPreviewKey&) {
      return preview_key_page(context, input, official);
    }
    Result<ManagePage> operator()(const PlanRelease& t) {
      return release_plan_page(context, t.source, official);
    }
    Result<ManagePage> operator()(const Delivery& t) {
      return deliver_release(context, t, official);
    }

    const OperationContext& context;
    std::string_view input;
    const OfficialReleases& official;
  };
  return std::visit(Visitor{context, input, official}, task);
}

// The lambdas capture `official` by value, since they outlive this call and may run on other
// threads.
ServerWork managed_server_work(OfficialReleases official) {
  ServerWork work;
  // The empty operation only inspects: it names no verb and carries no guard.
  work.inspect_service = [](const JobContext& job, const Entry& entry) {
    return run_service_op(job.run, entry, {}, job.stop);
  };
  work.prepare_service_owner = [](const JobContext& job, const ProvisionTarget& root,
                                  std::string_view login, std::string_view public_key) {
    return prepare_service_owner(job.run, root, login, public_key, job.stop);
  };
  work.run_operations_task = [official](const JobContext& job, const Entry& entry,
                                        const headless::admin::Operation& operation,
                                        std::string_view input) -> Result<ManagePage> {
    // The context is a temporary that refers to `job` and `entry` and lasts until the end of this
    // statement. An error leaves here at once, so a failed task gives no page and no refresh
    // action.
    ManagePage page = TRY(make_page({job, entry, operation.page}, operation.task, input, official));
    // A page with a prompt still waits for input, so it gets no refresh action.
    if (!page.prompt) page.push_refresh_action(entry.route.id, true);
    return page;
  };
  work.prepare_release = [official](std::string_view arch, const headless::profile::Source& source,
                                    const std::stop_token& stop) {
    return headless::prepare_release(arch, source.channel, source.local, official, stop);
  };
  // Only the Stage kind is asked for here; deliveries of other kinds come in as a task, through
  // make_page.
  work.stage_release = [official](const JobContext& job, const Entry& entry,
                                  const headless::ManagedRelease& release) {
    return deliver_verified_pair(job.run, provision_target(entry.route), DeliveryKind::Stage,
                                 release, official, job.stop);
  };
  return work;
}

}  // namespace corvel
