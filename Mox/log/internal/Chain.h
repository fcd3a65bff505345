#pragma once

#include <utility>

namespace Mox::NboAttrLog {

/// A place in at most one `Chain`. Whatever derives from it leaves the chain when it ends.
class Link {
 public:
  Link() = default;
  Link(Link const&) = delete;
  Link& operator=(Link const&) = delete;
  ~Link() { unlink(); }

  bool isLinked() const { return next_ != this; }
  void unlink() {
    previous_->next_ = next_;
    next_->previous_ = previous_;
    previous_ = next_ = this;
  }

 private:
  template <class>
  friend class Chain;

  Link* previous_ = this;
  Link* next_ = this;
};

/// A queue of objects that it does not own, and that may leave it at any time.
template <class T>
class Chain {
 public:
  ~Chain() {
    while (!empty()) ends_.next_->unlink();
  }

  bool empty() const { return !ends_.isLinked(); }
  /// The first one, or null.
  T* front() const { return empty() ? nullptr : static_cast<T*>(ends_.next_); }
  /// Takes it from wherever it stands, and puts it at the end.
  void push(T& one) {
    Link& link = one;
    link.unlink();
    link.next_ = &ends_;
    link.previous_ = std::exchange(ends_.previous_, &link);
    link.previous_->next_ = &link;
  }
  /// Takes all of another chain, in their order.
  void append(Chain& other) {
    while (T* const one = other.front()) push(*one);
  }

 private:
  Link ends_;
};

}  // namespace Mox::NboAttrLog
