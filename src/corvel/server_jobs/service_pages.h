// The pages by which the service on a headless server is controlled: what an action would do, and
// what came of it. Each looks at the server first. Errors are texts for the user.
#pragma once
#include <optional>
#include <string_view>

#include "corvel/server_jobs/server_work.h"

namespace corvel {

/// What every page of such a task goes by.
struct OperationContext {
  const JobContext& job;
  const headless::profile::Entry& entry;
  /// The page that the first task was chosen on.
  headless::admin::AdminPage page;

  /// An action that goes on with another task.
  base::Result<> push_action(ManagePage& to, std::string label, headless::admin::Task task) const;
  base::Result<headless::service::State> inspect() const;
  /// Where the server is, as the first line of each page.
  std::string destination() const;
};

/// What the button for it says; none where it makes no sense now.
std::optional<std::string_view> offered_label(headless::admin::ServiceVerb verb,
                                              const headless::service::State& state);

base::Result<ManagePage> review_verb(const OperationContext& context,
                                     headless::admin::ServiceVerb verb);
base::Result<ManagePage> apply_verb(const OperationContext& context,
                                    const headless::admin::ApplyVerb& change);

}  // namespace corvel
