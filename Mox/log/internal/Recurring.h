#pragma once

namespace Mox::NboAttrLog {

/// A pointer that is nearly always the one of the last time, and is read from memory that the
/// processor may have to wait for. All that is reached through it would wait as well. So the
/// processor goes on with the one of the last time, and compares the two once the memory has come.
template <class T>
class Recurring {
 public:
  /// Returns `present`.
  T* operator()(T* present) {
    T* last = last_;
    bool isOther = last != present;
    // Where the two are known to be equal, a compiler would use the one that has to be waited for.
    asm("" : "+r"(isOther));
    if (isOther) [[unlikely]]
      last_ = last = present;
    return last;
  }

 private:
  T* last_ = nullptr;
};

}  // namespace Mox::NboAttrLog
