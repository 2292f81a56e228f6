/*
 * Builds errors from system error numbers and adds context to errors that exist already.
 */
#include "base/result.h"

#include <fmt/format.h>

#include <cerrno>
#include <system_error>

namespace base {

// Several numbers share a kind; the exact one stays in Error::number. Numbers not listed become
// Other.
static ErrorKind kind_of(int number) {
  switch (number) {
    case ENOENT:
    case ENOTDIR: return ErrorKind::NotFound;
    case EEXIST:
    case ENOTEMPTY: return ErrorKind::Exists;
    // On Linux EWOULDBLOCK is the same number, so a label of its own would be a duplicate and not
    // compile.
    case EAGAIN: return ErrorKind::WouldBlock;
    case EINTR: return ErrorKind::Interrupted;
    case ETIMEDOUT: return ErrorKind::TimedOut;
    case EPIPE: return ErrorKind::BrokenPipe;
    case ENOTCONN: return ErrorKind::NotConnected;
    case ECONNABORTED:
    case ECONNRESET: return ErrorKind::ConnectionAborted;
    case ENOSPC:
    case EDQUOT: return ErrorKind::DiskFull;
    case EACCES:
    case EPERM:
    case EROFS: return ErrorKind::AccessDenied;
    default: return ErrorKind::Other;
  }
}

std::unexpected<Error> explain(std::string_view what, const Error& error) {
  // Kind and number are kept, so callers can still branch on them after several layers have put
  // their words in front.
  return fail(error.kind, fmt::format("{}: {}", what, error.text), error.number);
}

Error system_error(int number, std::string_view what) {
  std::string words = std::generic_category().message(number);
  return {kind_of(number), number, what.empty() ? words : fmt::format("{}: {}", what, words)};
}

}  // namespace base
