#pragma once

#include <atomic>
#include <iosfwd>

#include "Mox/base/Exception.h"

namespace Mox {

/// Where the library reports what it could not do, and where live trace statements go; nowhere
/// unless a stream is set.
MOX_API void traceStreamIs(std::ostream* stream);
MOX_API void trace(String8 const& text);

/// Calls something that must not fail, and traces the error that a reactor lets through there.
template <class Call>
void traceErrors(char const* what, Call&& call) {
  try {
    call();
  } catch (...) {
    trace(what + (": " + currentErrorText()));
  }
}

/// Gets the trace statements that are not live, if it is set.
MOX_API extern std::ostream* coverageStream_;

/// The switches of the trace statements that go by one name. A statement is live when both the
/// facility and its level are on; all are off at first.
class MOX_API TraceFacility {
 public:
  static constexpr unsigned levels = 32;

  /// Finds the facility or makes it, so it can be switched on before its first statement runs. It
  /// lasts as long as the process.
  static TraceFacility& named(String8 const& name);

  String8 const& name() const { return name_; }
  bool enabled() const { return enabled_; }
  void enabledIs(bool enabled) { enabled_ = enabled; }
  bool levelEnabled(unsigned level) const { return level < levels && (levels_ >> level & 1); }
  /// A level of `levels` or more raises a range error.
  void levelEnabledIs(unsigned level, bool enabled);

  bool isLive(unsigned level) const { return enabled() && levelEnabled(level); }
  /// Whether a statement of that level would reach a stream.
  bool isHeard(unsigned level) const;

 private:
  explicit TraceFacility(String8 name) : name_(std::move(name)) {}

  String8 const name_;
  std::atomic<bool> enabled_ = false;
  std::atomic<std::uint32_t> levels_ = 0;
};

/// What a source file keeps of its facility.
class TraceHandle {
 public:
  /// `enabled` switches the facility on; otherwise it stays as it is.
  TraceHandle(String8 const& name, bool enabled) : facility_(TraceFacility::named(name)) {
    if (enabled) facility_.enabledIs(true);
  }

  TraceFacility& facility() const { return facility_; }

 private:
  TraceFacility& facility_;
};

/// Writes one statement as a line, "facility level file:line function name: text": a live one to
/// the trace stream, another one to the coverage stream.
MOX_API void traceHelper(TraceFacility const& facility, char const* name,
                         std::ostringstream const& text, unsigned level, bool isLive,
                         char const* file, unsigned line, char const* function);

}  // namespace Mox

/// A trace statement: MOX_TRACE(handle, "File", 3, "port " << name). The text is not evaluated
/// unless it reaches a stream. It needs <sstream>.
#define MOX_TRACE(handle, file, level, text)                                                    \
  do {                                                                                          \
    Mox::TraceFacility const& moxFacility = (handle).facility();                                \
    if (!moxFacility.isHeard(level)) break;                                                     \
    std::ostringstream moxText;                                                                 \
    moxText.precision(12);                                                                      \
    moxText << text;                                                                            \
    Mox::traceHelper(moxFacility, "<unknown>", moxText, level, moxFacility.isLive(level), file, \
                     __LINE__, __func__);                                                       \
  } while (false)
