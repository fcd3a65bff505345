#pragma once

// A connection between two directories whose bytes travel as slowly as a test likes.

#include <optional>
#include <ostream>

#include "tests/LogFixture.h"
#include "tests/WeakReactor.h"

namespace test {

/// The bytes that one end has sent to another. With a trace it shows each record when its last byte
/// is sent and when that is received.
class Wire {
 public:
  Wire(Connection& from, Connection& to, std::string name, std::ostream* trace)
      : from_(from), to_(to), name_(std::move(name)), trace_(trace) {}

  /// Each moves at most so many bytes, and tells whether there were any.
  bool send(std::size_t most) {
    auto const ready = from_.toSend();
    std::size_t const size = std::min(ready.size(), most);
    bytes_.insert(bytes_.end(), ready.begin(), ready.begin() + static_cast<std::ptrdiff_t>(size));
    if (saysNothingWhole_) denyWholeness();
    show("sent    ", shownSent_, bytes_.size());
    from_.sentIs(size);
    return size != 0;
  }
  bool receive(std::size_t most) {
    auto const part =
        std::span(bytes_).subspan(received_, std::min(bytes_.size() - received_, most));
    received_ += part.size();
    show("received", shownReceived_, received_);
    if (!part.empty()) to_.receivedIs(part);
    return !part.empty();
  }
  /// From now on the peer says of nothing that it is whole, like one that does not know how.
  void saysNothingWhole() { saysNothingWhole_ = true; }
  /// The entities that have arrived by themselves since the last call, and are still there.
  std::vector<Ptr<Mox::Entity>> orphans() {
    namespace Log = Mox::NboAttrLog;
    std::vector<Ptr<Mox::Entity>> found;
    while (auto const record = next(searched_, received_)) {
      if (record->attribute != Log::announcementId) continue;
      Log::EntityId const id = Log::In(std::span(record->payload).last(8)).nextEntityId();
      auto const* const adapter = to_.streamDemuxer().adapter(id);
      if (adapter) found.push_back(adapter->notifier());
    }
    return found;
  }

 private:
  struct Place {
    std::size_t byte = 8;  // behind the greeting
    unsigned records = 0;
  };

  /// The record at that place, if it ends before `end`.
  std::optional<Record> next(Place& place, std::size_t end) const {
    if (place.byte + 4 > end) return {};
    auto const rest = std::span(bytes_).subspan(place.byte, end - place.byte);
    std::size_t const size = 4 + Mox::NboAttrLog::In(rest).nextU32();
    if (size > rest.size()) return {};
    place.byte += size;
    ++place.records;
    return recordsOf(Bytes(rest.data(), rest.data() + size)).front();
  }
  void denyWholeness() {
    while (auto const record = next(denied_, bytes_.size())) {
      if (record->attribute == 135) bytes_[denied_.byte - 1] = 0;
    }
  }
  void show(char const* what, Place& place, std::size_t end) const {
    while (auto const record = trace_ ? next(place, end) : std::nullopt) {
      *trace_ << "      " << name_ << ' ' << what << " #" << place.records << " entity "
              << (record->entity >> 2) << (record->entity & 2 ? " (sender's)" : "") << " attribute "
              << record->attribute << " word " << record->word << ' ' << text(record->payload)
              << '\n';
    }
  }
  static std::string text(Bytes const& payload) {
    std::string text;
    for (unsigned char const byte : payload) {
      if (text.size() > 160) return text + "...";
      text += std::isalpha(byte) ? std::string(1, static_cast<char>(byte))
                                 : "<" + std::to_string(byte) + ">";
    }
    return text;
  }

  Connection& from_;
  Connection& to_;
  std::string const name_;
  std::ostream* const trace_;
  Bytes bytes_;
  std::size_t received_ = 0;
  Place shownSent_;
  Place shownReceived_;
  Place searched_;
  Place denied_;
  bool saysNothingWhole_ = false;
};

/// Publishes all replicas of a process, also to the end that they come from. That must get none.
struct Offers : WeakReactor<Mox::Dir::NotifieeConst> {
  explicit Offers(Mox::Dir& replicas) : WeakReactor(replicas) {}
  void onEntity(Mox::Name name) override {
    Ptr<Mox::Entity> const replica = notifier()->entity(name);
    replica ? offered->entityIs(replica) : void(offered->entityDel(name));
  }
  bool areTaken() const { return taken->entities().members() != 0; }

  Ptr<Mox::Dir> const offered = make<Mox::Dir>("offered");
  Ptr<Mox::Dir> const taken = make<Mox::Dir>("taken");
};

/// Both ends of a connection. When it goes, what is on its way is lost.
struct Link {
  Link(Ptr<Mox::Dir> const& published, Connection::Options ofPublisher,
       Ptr<Mox::Dir> const& replicas, Connection::Options ofReplica, std::ostream* trace,
       Offers const* offers)
      : publisher(published, offers ? offers->taken : nullptr, std::move(ofPublisher)),
        replica(offers ? offers->offered : nullptr, replicas, std::move(ofReplica)),
        down(publisher, replica, (published->name() + ">" + replicas->name()).data(), trace),
        up(replica, publisher, (replicas->name() + ">" + published->name()).data(), trace) {}

  Connection publisher;
  Connection replica;
  Wire down;
  Wire up;
};

}  // namespace test
