// Opens a pane of a brain: a new stream that feeds the pane's mirror.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "base/result.h"
#include "headless/mux/connection.h"
#include "headless/mux/pane_link.h"
#include "headless/mux/pane_mirror.h"
#include "headless/mux/pane_stream.h"

namespace headless {

/// What all panes of a brain share. The store is kept when the connection is replaced.
struct PaneHost {
  std::shared_ptr<MuxConnection> connection;
  std::shared_ptr<PaneRegistry> panes;
  std::shared_ptr<ResendStore> resend;
};

enum class OpenSize {
  Claim,      // the pane takes this size
  Report,     // the brain learns the size, and may keep another
  Remember,   // sent later, by PaneLink::send_pending_resize()
  ClaimNext,  // none yet; the next one claims
};

struct OpenedPane {
  std::string pane_id;
  std::shared_ptr<PaneLink> link;
  std::shared_ptr<PaneStream> stream;
  std::shared_ptr<PaneMirror> mirror;
  uint64_t epoch = 0;
};

/// What was typed while the brain was replaced, and never confirmed, is typed
/// again before this returns; where that can't be done whole, the store has
/// something to tell instead. `epoch` is the caller's own, to tell attachments apart.
base::Result<OpenedPane> open_pane(const PaneHost& host, std::shared_ptr<PaneMirror> mirror,
                                   const std::string& pane_id, const PaneSize& size, uint64_t epoch,
                                   OpenSize how);

}  // namespace headless
