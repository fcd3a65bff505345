/*
 * Turns the peer's byte stream into records and gives each to the dispatcher, and lets owed
 * changes go out between records. The constructor writes the greeting and then opens the two
 * directories. After that receivedIs feeds input, while sentIs and handleFlowOut drive output.
 * Both directions share handling_, which is set while input is applied: further input is then put
 * aside and handleFlowOut does nothing. The nested class wires the working parts together and is
 * the face that bindings see. Whether the log is open is read from the link between out_ and the
 * demuxer, so cutting that link in close() stops both directions.
 */
#include "Mox/log/Demuxer.h"

#include "Mox/base/Trace.h"
#include "Mox/log/internal/Answerer.h"
#include "Mox/log/internal/Dispatcher.h"
#include "Mox/log/internal/Payer.h"

namespace Mox::NboAttrLog {

/// The inside of a log. Each part knows only those before it; bindings reach them through here.
class Demuxer::Parts final : public Log {
  Demuxer& demuxer_;
  Ledger ledger_;

 public:
  // The initializers of the parts below read the demuxer's options_, out_ and counters_, so
  // Demuxer has to declare those before parts_.
  explicit Parts(Demuxer& demuxer) : demuxer_(demuxer) {}

  Demuxer& demuxer() const override { return demuxer_; }
  Ledger& ledger() override { return ledger_; }
  void changed(Binding& binding, AttributeId id, void const* key) override {
    sender.changed(binding, id, key);
  }
  void tell(Binding& binding, AttributeId id, void const* key) override {
    sender.tell(binding, id, key);
  }
  void answer(Binding& binding, AttributeId id, std::uint32_t length, In& in) override {
    Ptr<Demuxer> const held(&demuxer_);  // here and below: reactors may end the connection
    answerer.answer(binding, id, length, in);
  }
  bool isApplying(Binding const& binding) const override { return dispatcher.isApplying(binding); }
  void blocked(Binding& binding) override {
    wholeness.blocked(binding);
    waiters.recheck();  // nothing is to wait for what it was going to announce
  }
  void unblocked() override { notes.unblocked(); }
  void entityEnds(Binding& binding) override { lifetimes.end(binding); }
  void wholenessChanged(Binding& binding) override { wholeness.changed(binding); }
  Ptr<FirstState> firstState(Binding const& root) override { return wholeness.firstState(root); }
  Ptr<FirstState> lateState(Binding const& holder) override { return wholeness.late(holder); }
  // An entity has one binding per log, so an earlier one is detached first. That runs reactors,
  // and what was true on entry must be tested again: if the binding or its entity has found
  // another place, or the log has closed, it returns without attaching.
  void attach(Binding& binding) override {
    Ptr<Demuxer> const held(&demuxer_);
    Ptr<Entity> const entity(binding.entity());
    if (Binding* const other = table.binding(*entity)) {
      lifetimes.detach(*other);
      // Reactors have run, and may have attached either of them, or another one.
      bool const isFree = !binding.isOnLog() && binding.entity() == entity.get();
      if (!isFree || demuxer_.isClosed() || table.binding(*entity)) return;
    }
    table.add(binding);
    binding.isAttached = true;
    // An entry of a directory may have no parent.
    binding.holdsForCallerIs(!entity->parent() && !table.placeOf(*entity));
    sender.announce(binding);
  }
  void detach(Binding& binding) override {
    Ptr<Demuxer> const held(&demuxer_);
    lifetimes.detach(binding);
  }

  // Members are built in the order of declaration and destroyed in reverse, so a part must stay
  // below those its initializer names. The table receives this object while the rest is still
  // unbuilt, and its constructor must not call back into it.
  Bindings table{*this, demuxer_.options_.flags, demuxer_.options_.channelEntry};
  Waiters waiters{table};
  Conflicts conflicts;
  RecordWriter writer{demuxer_.out_, table, conflicts};
  Wholeness wholeness{table, writer};
  Announcer announcer{table, waiters, writer, wholeness};
  Sender sender{table, waiters, conflicts, writer, wholeness, announcer};
  Notes notes{table, writer, announcer};
  Payer payer{ledger_, waiters, writer, wholeness, announcer, sender, notes};
  LostTargets lostTargets{table};
  Lifetimes lifetimes{table, waiters, wholeness, notes, lostTargets};
  Remover remover{table, conflicts, lifetimes};
  Members members{table, waiters, conflicts, wholeness, notes, lifetimes, remover};
  Sweeper sweeper{table, conflicts, remover};
  RecordReader reader{table, demuxer_.counters_};
  Receiver receiver{table,   waiters, conflicts, wholeness, notes,
                    remover, members, sweeper,   reader,    demuxer_.peerName()};
  Dispatcher dispatcher{table, conflicts, notes, lifetimes, receiver, demuxer_.counters_};
  Answerer answerer{reader, sender};
};

Demuxer::Demuxer(Ptr<Dir> const& published, Ptr<Dir> const& replicas, Options options)
    : options_(std::move(options)),
      out_(make<Out>(options_.room)),
      parts_(std::make_unique<Parts>(*this)) {
  // Tested before anything is written. Two null directories pass, since only a directory that is
  // present can be its own replica.
  if (published && published == replicas) {
    throwRangeException("a directory cannot hold its own replicas");
  }
  // The greeting has to be the first thing in the stream: handleInput at the other end takes the
  // first 8 bytes for these two numbers.
  out_ << magic << formatVersion;
  // Until this link is set, isClosed() is true, so it comes before the table opens.
  out_->demuxerIs(this);
  parts_->table.open(published.get(), replicas.get());
  parts_->wholeness.begin();
  if (replicas) Wholeness::interrupted(*replicas);
}

Demuxer::~Demuxer() { close(); }

void Demuxer::close(char const* why) {
  if (isClosed()) return;
  Ptr<Demuxer> const held(this);
  if (why) trace(format("the connection to %s ends: %s", peerName(), why));
  // Cut before the bindings are detached, so that reactors running meanwhile see a closed log and
  // a nested close() returns at once.
  out_->demuxerIs(nullptr);
  parts_->lifetimes.close();
  // The old list is destroyed after the ledger already holds an empty one, so whatever its
  // elements set off on ending does not find a list that is half destroyed.
  std::exchange(parts_->ledger().paidUp, {});
}

bool Demuxer::isSynchronized() const {
  Dir const* const replicas = parts_->table.replicas();
  return replicas && replicas->isSynchronized();
}

StreamAdapter* Demuxer::adapter(Entity const& entity) const {
  return parts_->table.binding(entity);
}
StreamAdapter* Demuxer::adapter(EntityId id) const { return parts_->table.binding(id); }
Log& Demuxer::inside() const { return *parts_; }

void Demuxer::handleFlowOut() {
  // The count of records read includes one that is half applied, which the state must not show.
  if (handling_ || isClosed()) return;
  Ptr<Demuxer> const held(this);
  // Releasing what has been paid up can end entities, which creates new debts. So it pays again
  // until a round leaves nothing to release.
  for (;;) {
    if (!parts_->lostTargets.empty()) parts_->lostTargets.oweReferences();
    parts_->payer.pay();
    if (parts_->ledger().paidUp.empty()) break;
    std::exchange(parts_->ledger().paidUp, {});  // they may end, and the peer is to hear that
    if (isClosed()) return;
  }
  // Room is tested first, so that a receipt is taken only when it can be written at once.
  if (out_->hasSufficientBuffer() && parts_->dispatcher.takeReceipt()) {
    parts_->writer.writeReceived();
  }
}

void Demuxer::sentIs(std::size_t size) {
  out_->sentIs(size);
  if (parts_->conflicts.areTooMany(options_.room)) {
    return close("it does not say that it has read what this end writes");
  }
  handleFlowOut();
}

void Demuxer::receivedIs(std::span<unsigned char const> bytes) {
  if (isClosed()) return;
  // handleInput works on a span over input_, and an insertion there could move the bytes under it.
  // A nested call therefore fills later_, which the outer call appends once the span is out of
  // use. This keeps the bytes in order.
  std::vector<unsigned char>& input = handling_ ? later_ : input_;
  input.insert(input.end(), bytes.begin(), bytes.end());
  if (handling_) return;
  Ptr<Demuxer> const held(this);
  handling_ = true;
  for (;;) {
    handleInput();
    if (isClosed() || later_.empty()) break;
    input_.insert(input_.end(), later_.begin(), later_.end());
    later_.clear();
  }
  handling_ = false;
  if (parts_->notes.areTooMany()) {
    close("it makes entities without end, and does not read that they have ended");
  }
}

// Collects the entity ids of up to 32 records, so that a large table can fetch their entries in
// one go. It only peeks: lengths are not checked here, and a record that has only partly arrived
// still counts if its header is there. The result is 32 even when fewer were found, since it only
// says when to look again.
std::size_t Demuxer::lookAhead(std::span<unsigned char const> records) const {
  EntityId ids[32];
  if (!parts_->table.isLarge()) return std::size(ids);
  std::size_t count = 0;
  while (count < std::size(ids) && records.size() >= lengthSize + MsgHeader::size) {
    In in(records);
    std::uint32_t const length = in.nextU32();
    ids[count++] = in.nextEntityId();
    if (records.size() - lengthSize < length) break;
    records = records.subspan(lengthSize + length);
  }
  parts_->table.prefetch({ids, count});
  return std::size(ids);
}

void Demuxer::handleInput() {
  std::span<unsigned char const> rest(input_);
  if (!greeted_) {
    if (rest.size() < 8) return;
    In in(rest.first(8));
    if (in.nextU32() != magic) return close("it does not begin like an attribute log");
    if (in.nextU32() != formatVersion) return close("it has another format version");
    greeted_ = true;
    rest = rest.subspan(8);
  }
  // The count starts at 0, so the first record looks ahead. It is 0 again after 32 records, and
  // the next batch is prepared.
  for (std::size_t ahead = 0; !isClosed() && rest.size() >= lengthSize; --ahead) {
    if (ahead == 0) ahead = lookAhead(rest);
    std::uint32_t const length = In(rest.first(lengthSize)).nextU32();
    // Checked before waiting for the rest of the record, or a senseless length would keep the
    // input growing for a record that never completes.
    if (length < MsgHeader::size || length > maxRecord) return close("no record has that length");
    if (rest.size() - lengthSize < length) break;
    parts_->dispatcher.dispatch(rest.subspan(lengthSize, length));
    rest = rest.subspan(lengthSize + length);
  }
  // Drops what has been used and keeps the incomplete tail. With 100 bytes buffered and 64 of them
  // used, the last 36 stay for the next call.
  input_.erase(input_.begin(), input_.end() - static_cast<std::ptrdiff_t>(rest.size()));
}

}  // namespace Mox::NboAttrLog
