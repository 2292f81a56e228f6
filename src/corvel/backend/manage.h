// Changes of a brain's spaces and tabs: asks the brain, and believes it only when its session
// shows the change.
#pragma once
#include <optional>

#include "corvel/backend/manage_request.h"
#include "corvel/backend/session_view.h"

namespace corvel {

/// Belongs to the worker thread of one connection.
class SessionManager {
 public:
  /// Waits for the brain's replies, up to 10 s for each. The view is current afterwards; a pane
  /// that was created or selected is for the caller to open.
  ManageOutcome manage(SessionView& view, const ManageRequest& request);

 private:
  base::Result<ManageOutcome> preview_close(SessionView& view, const Source& source,
                                            const RowTarget& target);

  /// What the user was shown last. Any other request makes it worthless.
  std::optional<ClosePlan> plan_;
};

}  // namespace corvel
