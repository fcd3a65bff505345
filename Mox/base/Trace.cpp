#include "Mox/base/Trace.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <sstream>

#include "Mox/base/Text.h"

namespace Mox {

static std::ostream* traceStream = nullptr;
std::ostream* coverageStream_ = nullptr;

static std::ostream* streamFor(bool isLive) { return isLive ? traceStream : coverageStream_; }

void traceStreamIs(std::ostream* stream) { traceStream = stream; }

// Threads that trace into one stream take turns, line by line; a stream may itself trace. A text
// from a peer makes no lines of its own. What a stream raises, as on a full disk, must not reach
// the work that is traced.
static void writeLine(std::ostream& stream, String8 const& text) {
  static auto* const lock = new std::recursive_mutex;  // never destroyed, as below
  std::string line(text.view());
  std::ranges::replace_if(
      line, [](unsigned char one) { return one < ' ' || one == 0x7f; }, '?');
  std::lock_guard const guard(*lock);
  try {
    stream << line << std::endl;
  } catch (...) {
  }
}

void trace(String8 const& text) {
  if (traceStream) writeLine(*traceStream, text);
}

TraceFacility& TraceFacility::named(String8 const& name) {
  // Never destroyed: static objects of other libraries may trace while they end.
  static auto* const lock = new std::mutex;
  static auto* const all = new std::map<String8, TraceFacility*>;
  std::lock_guard const guard(*lock);
  TraceFacility*& facility = (*all)[name];
  if (!facility) facility = new TraceFacility(name);
  return *facility;
}

void TraceFacility::levelEnabledIs(unsigned level, bool enabled) {
  if (level >= levels) throwRangeException("no such trace level");
  if (enabled) {
    levels_ |= 1u << level;
  } else {
    levels_ &= ~(1u << level);
  }
}

bool TraceFacility::isHeard(unsigned level) const { return streamFor(isLive(level)) != nullptr; }

void traceHelper(TraceFacility const& facility, char const* name, std::ostringstream const& text,
                 unsigned level, bool isLive, char const* file, unsigned line,
                 char const* function) {
  std::ostream* const stream = streamFor(isLive);
  if (!stream) return;
  writeLine(*stream, format("%s %u %s:%u %s %s: %s", facility.name(), level, file, line, function,
                            name, text.view()));
}

}  // namespace Mox
