#pragma once

#include <exception>

#include "Mox/base/String8.h"

namespace Mox {

/// Every failure of the library is one of these.
class MOX_API Exception : public std::exception {
 public:
  explicit Exception(String8 text) : text_(std::move(text)) {}

  String8 const& text() const { return text_; }
  char const* what() const noexcept override { return text_.data(); }

 private:
  String8 text_;
};

/// A value that its attribute, type or reader does not take.
class MOX_API RangeException : public Exception {
  using Exception::Exception;
};

/// A record could not be written; what it carries stays owed to the log.
class MOX_API AttrLogRecordException : public Exception {
  using Exception::Exception;
};

/// A record names an entity that does not fit.
class MOX_API AttrLogEntityException : public Exception {
  using Exception::Exception;
};

/// An entity has no id on the log that it was asked for, or none yet.
class MOX_API EntityIdUnavailableException : public Exception {
  using Exception::Exception;
};

/// An operation that the present state does not allow.
class MOX_API InternalException : public Exception {
  using Exception::Exception;
};

/// The text of the exception that is being handled.
MOX_API String8 currentErrorText();

[[noreturn]] MOX_API void throwRangeException(String8 const& text);
[[noreturn]] MOX_API void throwInternalException(String8 const& text);

/// Takes one step after the other, also when one fails. An error goes on once all are done.
template <class First, class... Others>
void doAll(First&& first, Others&&... others) {
  if constexpr (sizeof...(others) == 0) {
    first();
  } else {
    try {
      first();
    } catch (...) {
      doAll(others...);
      throw;
    }
    doAll(others...);
  }
}

}  // namespace Mox
