#include "Mox/log/Demuxer.h"

#include "Mox/log/internal/Receiver.h"
#include "Mox/log/internal/Sender.h"

namespace Mox::NboAttrLog {

/// The inside of a log. Each part knows only those before it; bindings reach them through here.
class Demuxer::Parts final : public Binding::Log {
 public:
  Parts(Demuxer& demuxer, std::uint32_t flags)
      : table(*this, demuxer.out_),
        conflicts(*demuxer.out_, demuxer.peerName_),
        sender(demuxer.out_, table, conflicts),
        members(table, conflicts, flags),
        receiver(table, conflicts, members, demuxer.counters_),
        demuxer_(demuxer) {}

  Demuxer& demuxer() const override { return demuxer_; }
  Ptr<Out> const& out() const override { return demuxer_.out_; }
  void changed(Binding& binding, AttributeId id, void const* key) override {
    sender.changed(binding, id, key);
  }
  void flowOutIs(Binding& binding) override { table.flowOutIs(binding); }
  void entityGone(Binding& binding) override { table.end(binding); }

  AdapterTable table;
  Conflicts conflicts;
  Sender sender;
  Members members;
  Receiver receiver;

 private:
  Demuxer& demuxer_;
};

Demuxer::Demuxer(Ptr<Dir> const& published, Ptr<Dir> const& replicas, std::uint32_t flags,
                 std::size_t room, String8 peerName)
    : out_(make<Out>(room)),
      replicas_(replicas),
      peerName_(std::move(peerName)),
      parts_(std::make_unique<Parts>(*this, flags)) {
  if (published && published == replicas) {
    throwRangeException("a directory cannot hold its own replicas");
  }
  out_ << magic << formatVersion;
  parts_->table.open(published.get(), replicas.get(), flags);
}

Demuxer::~Demuxer() { close(); }

bool Demuxer::isClosed() const { return parts_->table.isClosed(); }

void Demuxer::close() {
  if (isClosed()) return;
  Ptr<Demuxer> const held(this);
  parts_->members.close();
}

StreamAdapter* Demuxer::adapter(EntityId id) const { return parts_->table.binding(id); }

void Demuxer::handleFlowOut() { parts_->sender.handleFlowOut(); }

void Demuxer::receivedIs(std::span<unsigned char const> bytes) {
  if (parts_->table.isClosed()) return;
  std::vector<unsigned char>& input = handling_ ? later_ : input_;
  input.insert(input.end(), bytes.begin(), bytes.end());
  if (handling_) return;
  Ptr<Demuxer> const held(this);
  handling_ = true;
  for (;;) {
    handleInput();
    if (parts_->table.isClosed() || later_.empty()) break;
    input_.insert(input_.end(), later_.begin(), later_.end());
    later_.clear();
  }
  handling_ = false;
}

void Demuxer::handleInput() {
  std::span<unsigned char const> rest(input_);
  if (!greeted_) {
    if (rest.size() < 8) return;
    In in(rest.first(8));
    if (in.nextU32() != magic || in.nextU32() != formatVersion) return close();
    greeted_ = true;
    rest = rest.subspan(8);
  }
  while (!parts_->table.isClosed() && rest.size() >= 4) {
    std::uint32_t const length = In(rest.first(4)).nextU32();
    if (length < MsgHeader::size || length > maxRecord) return close();
    if (rest.size() - 4 < length) break;
    parts_->receiver.receive(rest.subspan(4, length));
    rest = rest.subspan(4 + length);
  }
  input_.erase(input_.begin(), input_.end() - static_cast<std::ptrdiff_t>(rest.size()));
}

}  // namespace Mox::NboAttrLog
