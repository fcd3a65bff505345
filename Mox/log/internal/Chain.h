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
  /// The last one, or null.
  T* back() const { return empty() ? nullptr : static_cast<T*>(ends_.previous_); }
  /// Takes it from wherever it stands, and puts it at the end.
  void push(T& one) { insert(one, ends_); }
  /// The same, but at the beginning.
  void pushFront(T& one) { insert(one, *ends_.next_); }
  /// Takes all of another chain, in their order.
  void append(Chain& other) {
    while (T* const one = other.front()) push(*one);
  }

 private:
  static void insert(Link& link, Link& next) {
    if (&link == &next) return;
    link.unlink();
    link.next_ = &next;
    link.previous_ = std::exchange(next.previous_, &link);
    link.previous_->next_ = &link;
  }

  Link ends_;
};

}  // namespace Mox::NboAttrLog
