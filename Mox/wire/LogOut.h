#pragma once

#include <algorithm>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "Mox/base/Ptr.h"
#include "Mox/base/String8.h"
#include "Mox/wire/LogFormat.h"

namespace Mox::NboAttrLog {

class Demuxer;

/// The writing end of an attribute log: bytes in network order that wait to be sent.
///
/// Room is a soft mark. A record once begun is written whole, in a buffer that grows for it.
class MOX_API Out : public PtrInterface {
 public:
  static constexpr std::size_t defaultRoom = 64 * 1024;

  explicit Out(std::size_t room = defaultRoom) : room_(std::max<std::size_t>(room, 1)) {}
  ~Out() override;

  template <std::unsigned_integral T>
  void put(T value) {
    if (static_cast<std::size_t>(limit_ - end_) < sizeof value) grow(sizeof value);
    value = networkOrder(value);
    std::memcpy(end_, &value, sizeof value);
    end_ += sizeof value;
  }
  void putBytes(void const* bytes, std::size_t size);

  /// What waits to be sent; `sentIs` takes it away from the front.
  std::span<unsigned char const> bytes() const { return {begin_, end_}; }
  void sentIs(std::size_t size);
  /// The records written so far, which is also the number of the latest one.
  std::uint64_t records() const { return records_; }
  /// Of the connection that it belongs to; null once that has ended.
  Demuxer* demuxer() const { return demuxer_; }
  void demuxerIs(Demuxer* demuxer) { demuxer_ = demuxer; }
  bool hasSufficientBuffer() const { return static_cast<std::size_t>(end_ - begin_) < room_; }

  /// Writes one record. Unless `end` has been reached, nothing of it stays.
  class Record {
   public:
    Record(Out& out, MsgHeader const& header);
    Record(Record const&) = delete;
    Record& operator=(Record const&) = delete;
    ~Record() {
      if (!ended_) out_.end_ = out_.begin_ + start_;
    }
    /// Begins a section, and ends the one before it.
    void sectionIs(Section section);
    /// Raises AttrLogRecordException when the record is longer than a receiver takes.
    void end();

   private:
    void sectionEnd();

    Out& out_;
    // Offsets into `bytes()`, which hold when the buffer moves.
    std::size_t const start_;
    std::size_t section_ = 0;  // of the open section's length; 0: none is open
    bool ended_ = false;
  };

 private:
  void grow(std::size_t more);
  void patch(std::size_t at, std::uint32_t value);

  std::size_t const room_;
  std::uint64_t records_ = 0;
  Demuxer* demuxer_ = nullptr;
  unsigned char* storage_ = nullptr;
  unsigned char* begin_ = nullptr;
  unsigned char* end_ = nullptr;
  unsigned char* limit_ = nullptr;
};

// Each appends a value and returns the log for the next one.
template <std::unsigned_integral T>
Ptr<Out> const& operator<<(Ptr<Out> const& out, T value) {
  out->put(value);
  return out;
}
inline Ptr<Out> const& operator<<(Ptr<Out> const& out, std::int32_t value) {
  out->put(static_cast<std::uint32_t>(value));
  return out;
}
/// The bits of the double as a 64-bit number.
inline Ptr<Out> const& operator<<(Ptr<Out> const& out, double value) {
  out->put(std::bit_cast<std::uint64_t>(value));
  return out;
}
/// The length as a 32-bit number, then the bytes.
MOX_API Ptr<Out> const& operator<<(Ptr<Out> const& out, String8 const& value);

}  // namespace Mox::NboAttrLog
