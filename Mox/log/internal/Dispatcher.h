#pragma once

#include "Mox/log/internal/Receiver.h"

namespace Mox::NboAttrLog {

/// Hands each record to whom it is for, and counts those that are refused.
class Dispatcher {
 public:
  Dispatcher(Bindings& table, Conflicts& conflicts, Notes& notes, Lifetimes& lifetimes,
             Receiver& receiver, Counters& counters)
      : table_(table),
        conflicts_(conflicts),
        notes_(notes),
        lifetimes_(lifetimes),
        receiver_(receiver),
        counters_(counters) {}

  /// A record from the peer, at least as long as a header.
  void dispatch(std::span<unsigned char const> record);

  /// Whether a record for that binding is being applied.
  bool isApplying(Binding const& binding) const { return &binding == applying_; }
  /// Whether the peer has written something since the last call that it remembers until it hears
  /// that this end has read it.
  bool takeReceipt() { return std::exchange(owesReceipt_, false); }

 private:
  void route(MsgHeader const& header, In& in);
  /// Counts a record that was refused, and traces why.
  void refused(MsgHeader const& header, String8 const& why);
  /// After a record that was not applied: if it announced something, the peer hears that the id has
  /// ended.
  void endOffer(MsgHeader const& header, std::span<unsigned char const> payload);

  Bindings& table_;
  Conflicts& conflicts_;
  Notes& notes_;
  Lifetimes& lifetimes_;
  Receiver& receiver_;
  Counters& counters_;
  Binding const* applying_ = nullptr;
  bool owesReceipt_ = false;
};

}  // namespace Mox::NboAttrLog
