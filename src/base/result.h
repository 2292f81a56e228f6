// How a failure travels: as a value, with a text that a person can act on.
//
//   base::Result<File> open(std::string path);
//   File file = TRY(open("notes.txt"));     // or returns the error to the caller
//
// What only a bug can cause is not an Error: see base/fatal.h.
#pragma once
#include <expected>
#include <string>
#include <string_view>
#include <utility>

namespace base {

enum class ErrorKind {
  NotFound,
  Exists,
  WouldBlock,
  Interrupted,
  TimedOut,
  BrokenPipe,
  NotConnected,
  ConnectionAborted,
  DiskFull,
  AccessDenied,
  InvalidData,
  TooLarge,
  UnexpectedEnd,
  Other,
};

struct Error {
  ErrorKind kind = ErrorKind::Other;
  /// The system's or the peer's own number, 0 where there is none.
  long number = 0;
  std::string text;

  friend bool operator==(const Error&, const Error&) = default;
};

template <class T = void>
using Result = std::expected<T, Error>;

/// An error of a kind, ready to be returned from a function that gives a Result.
inline std::unexpected<Error> fail(ErrorKind kind, std::string text, long number = 0) {
  return std::unexpected(Error{kind, number, std::move(text)});
}

/// The error where only its text counts, which is for the user.
inline std::unexpected<Error> refuse(std::string text) {
  return fail(ErrorKind::Other, std::move(text));
}

/// The error with what was tried before its own text.
std::unexpected<Error> explain(std::string_view what, const Error& error);

/// The error for a value of `errno`. The text is `what`, ": " and the system's words,
/// or those words alone where `what` is empty.
Error system_error(int number, std::string_view what = {});

}  // namespace base

/// The value of a Result, or a return of its error from the enclosing function.
/// Not for coroutines, which return through co_return.
#define TRY(expression)                                                     \
  ({                                                                        \
    auto try_result = (expression);                                         \
    if (!try_result) return std::unexpected(std::move(try_result).error()); \
    std::move(try_result).value();                                          \
  })
