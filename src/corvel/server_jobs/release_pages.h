// The pages by which releases reach a headless server: where they come from, whose key signs them,
// what would be delivered, and what came of it. Errors are texts for the user.
#pragma once
#include <string_view>

#include "corvel/server_jobs/service_pages.h"

namespace corvel {

base::Result<ManagePage> preview_folder_page(const OperationContext& context);
/// `folder` is what was typed there.
base::Result<ManagePage> preview_key_page(const OperationContext& context, std::string_view folder,
                                          const headless::OfficialReleases& official);
base::Result<ManagePage> release_plan_page(const OperationContext& context,
                                           const headless::profile::Source& source,
                                           const headless::OfficialReleases& official);
base::Result<ManagePage> deliver_release(const OperationContext& context,
                                         const headless::admin::Delivery& plan,
                                         const headless::OfficialReleases& official);

}  // namespace corvel
