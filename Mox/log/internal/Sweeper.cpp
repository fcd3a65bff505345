#include "Mox/log/internal/Sweeper.h"

#include <exception>

#include "Mox/log/Demuxer.h"

namespace Mox::NboAttrLog {

void Sweeper::marker(Binding& binding, MoxAttr const& attribute, AttrTransactionType type) {
  if (binding.isAnnouncer()) throwRangeException("a transaction marker for members announced here");
  // That a single child is absent is said by its own record.
  close(binding, attribute, type == AttrTransactionType::end && !attribute.isSingle);
  if (type == AttrTransactionType::begin) open(binding, attribute);
}

void Sweeper::open(Binding& binding, MoxAttr const& attribute) {
  Collection const& members = binding.collection(attribute);
  if (members.members() == 0) return;
  if (!isWorth(members.members())) {
    return binding.streamDemuxer()->close("it has all keys gone through, again and again");
  }
  auto const transaction = make<Transaction>(members.keyOps());
  binding.ensureFlowIn().transactions[attribute.id] = transaction;
  CollectionDebt const* const debt = binding.debt(attribute);
  for (MapIterator at(members); at; at.advance()) {
    void const* const key = members.keyOf(*at.member());
    // The announcer may read this end's write of the key when its walk has passed it.
    if ((debt && debt->keys[key]) || conflicts_.isUnread(binding, attribute, key)) continue;
    transaction->inQuestion.add(key);
    Binding* const member = named(binding, attribute, *at.member());
    // Nobody would confirm an entry that this end announces.
    if (member && !(binding.isDirectory() && member->isAnnouncer())) member->isUnconfirmedIs(true);
  }
}

// An announcer lists the keys behind its marker, so its records keep up with the work, even if it
// starts over now and then. Markers alone would cost this end much and the peer little.
bool Sweeper::isWorth(std::uint64_t keys) {
  constexpr std::uint64_t keysPerRecord = 4096;
  constexpr std::uint64_t mostTimes = 16;
  std::uint64_t const place = conflicts_.received();
  unpaid_ -= std::min(unpaid_, (place - std::exchange(openedAt_, place)) * keysPerRecord);
  largest_ = std::max(largest_, keys);
  if (unpaid_ > mostTimes * largest_) return false;
  unpaid_ += keys;
  return true;
}

void Sweeper::close(Binding& binding, MoxAttr const& attribute, bool sweeps) {
  FlowIn* const flow = binding.flowIn();
  if (!flow || !flow->transactions.contains(attribute.id)) return;
  Ptr<Transaction> const transaction = flow->transactions[attribute.id];
  auto const stays = binding.tenure();
  std::exception_ptr failure;
  for (MapIterator at(transaction->inQuestion); at && sweeps; at.advance()) {
    void const* const key = transaction->inQuestion.keyOf(*at.member());
    try {
      // A key that goes was worth it.
      if (remover_.remove(binding, attribute, key) && unpaid_) --unpaid_;
    } catch (...) {
      failure = std::current_exception();  // of an override; the others still go
    }
    if (!stays()) return;  // a reactor has taken it off the log
  }
  binding.flowIn()->transactions.erase(attribute.id);
  binding.flowInDelIfEmpty();
  if (attribute.kind == MoxAttr::Kind::owned) {
    for (MapIterator at(binding.collection(attribute)); at; at.advance()) {
      if (Binding* const member = named(binding, attribute, *at.member())) {
        member->isUnconfirmedIs(false);
      }
    }
  }
  if (failure) std::rethrow_exception(failure);
}

Binding* Sweeper::named(Binding const& owner, MoxAttr const& attribute,
                        MapMember const& member) const {
  if (attribute.kind != MoxAttr::Kind::owned) return nullptr;
  return table_.named(*owner.members(attribute).entityOf(member));
}

}  // namespace Mox::NboAttrLog
