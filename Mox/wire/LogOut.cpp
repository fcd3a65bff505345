/*
 * Queues records for sending in one malloc'ed buffer, where the unsent bytes lie from `begin_` to
 * `end_` and free room follows up to `limit_`. A record first leaves a gap for its length, then
 * appends its header and sections, and patches the lengths in once their ends are known. Its
 * offsets count from `begin_`, so `sentIs` must not take bytes away while a record is open.
 */
#include "Mox/wire/LogOut.h"

#include <cstdlib>
#include <new>
#include <utility>

#include "Mox/base/Exception.h"

namespace Mox::NboAttrLog {

namespace {

[[noreturn]] void throwTooLong() {
  throw AttrLogRecordException("record too long for an attribute log");
}

}  // namespace

Out::~Out() { std::free(storage_); }

void Out::putBytes(void const* bytes, std::size_t size) {
  if (size == 0) return;
  if (size > maxRecord) throwTooLong();
  if (static_cast<std::size_t>(limit_ - end_) < size) grow(size);
  std::memcpy(end_, bytes, size);
  end_ += size;
}

void Out::sentIs(std::size_t size) {
  begin_ += std::min(size, bytes().size());
  // Once all is sent, writing starts over at the front, so the next bytes find the whole buffer
  // free without a move.
  if (begin_ == end_) begin_ = end_ = storage_;
}

void Out::grow(std::size_t more) {
  std::size_t const held = bytes().size();
  std::size_t const needed = held + more;
  std::size_t capacity = static_cast<std::size_t>(limit_ - storage_);
  // Moving the unsent bytes to the front reuses the room of those already sent. If they fill more
  // than half of the buffer, that would soon be needed again, so the buffer doubles instead.
  if (needed > capacity || held > capacity / 2) {
    // With 200 bytes held in a buffer of 256, 100 more need 300, and the capacity becomes 512.
    capacity = std::max<std::size_t>({256, capacity * 2, needed});
    auto* const storage = static_cast<unsigned char*>(std::malloc(capacity));
    if (!storage) throw std::bad_alloc();
    if (held) std::memcpy(storage, begin_, held);
    // The old buffer goes only after the copy, so a failed allocation leaves the log as it was.
    std::free(std::exchange(storage_, storage));
  } else if (held) {
    // The two ranges may overlap when little has been sent, which memcpy would not allow.
    std::memmove(storage_, begin_, held);
  }
  begin_ = storage_;
  end_ = begin_ + held;
  limit_ = storage_ + capacity;
}

void Out::patch(std::size_t at, std::uint32_t value) {
  value = networkOrder(value);
  std::memcpy(begin_ + at, &value, sizeof value);
}

Out::Record::Record(Out& out, MsgHeader const& header) : out_(out), start_(out.bytes().size()) {
  constexpr std::size_t size = lengthSize + MsgHeader::size;
  // Room for the length and the whole header is made at once, so the writes below need no check.
  if (static_cast<std::size_t>(out.limit_ - out.end_) < size) out.grow(size);
  // The length is left out here: `end` fills it in.
  unsigned char* at = std::exchange(out.end_, out.end_ + size) + lengthSize;
  auto const put = [&](auto field) {
    field = networkOrder(field);
    std::memcpy(std::exchange(at, at + sizeof field), &field, sizeof field);
  };
  put(header.entity);
  put(static_cast<std::uint32_t>(header.attribute));
  put(header.typedValue);
  put(header.valueLength);
  put(static_cast<std::uint32_t>(header.role));
  put(header.detail);
}

void Out::Record::sectionIs(Section section) {
  sectionEnd();
  out_.put(static_cast<std::uint8_t>(section));
  section_ = out_.bytes().size();
  out_.put<std::uint32_t>(0);
}

void Out::Record::sectionEnd() {
  if (section_) {
    out_.patch(section_, static_cast<std::uint32_t>(out_.bytes().size() - section_ - lengthSize));
  }
}

void Out::Record::end() {
  sectionEnd();
  std::size_t const length = out_.bytes().size() - start_ - lengthSize;
  // Raised before `ended_` is set, so the destructor still takes the record back.
  if (length > maxRecord) throwTooLong();
  out_.patch(start_, static_cast<std::uint32_t>(length));
  ended_ = true;
  ++out_.records_;
}

Ptr<Out> const& operator<<(Ptr<Out> const& out, String8 const& value) {
  out->put(static_cast<std::uint32_t>(value.length()));
  out->putBytes(value.data(), value.length());
  return out;
}

}  // namespace Mox::NboAttrLog
