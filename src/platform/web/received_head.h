// The head of an HTTP message as it arrives.
#pragma once
#include <string>

#include "platform/web/http_head.h"
#include "platform/web/tls.h"

namespace platform {

struct ReceivedHead {
  HttpHead head;
  /// What came behind it.
  std::string rest;
};
base::Result<ReceivedHead> receive_head(TlsStream& stream, const Patience& patience);

/// The status that an answer's first line tells; 0 where the line isn't one of HTTP.
long http_status(std::string_view first_line);

}  // namespace platform
