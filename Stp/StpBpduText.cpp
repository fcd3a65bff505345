/*
 * Prints spanning-tree frames field by field, and converts the name and digest of an MST region
 * between packed fields and text. Configuration, RST and MST frames share one printer, which is
 * told how to read the flags; an MST frame adds its region, its CIST fields and the messages
 * behind its fixed part. Both ways to print an MST frame end in the same helper, which prints as
 * many messages as its caller says, so the caller has to bound that number.
 */
#include "Stp/StpBpduText.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace Stp {

// What the layouts work out of their fields.

RstpBpduFlags RstpBpdu::rstpFlags() const { return RstpBpduFlags(flags().value()); }
void RstpBpdu::rstpFlagsIs(RstpBpduFlags value) { flagsIs(value); }

std::uint32_t MstpBpdu::mstiConfigMessages() const {
  std::uint32_t const length = version3Len();
  // A length below the base would wrap around in the unsigned subtraction, so it counts as no
  // messages. Bytes that fill no whole message are dropped by the division.
  return length > version3LenBase ? (length - version3LenBase) / sizeof(MstiConfigMessage) : 0;
}

std::uint32_t MstpBpdu::mstiConfigMessagesRemainder() const {
  std::uint32_t const length = version3Len();
  // Taking the remainder of the whole length gives that of the messages alone as long as the base
  // is a multiple of the message size. A length short of the base is all remainder.
  return length < version3LenBase ? length : length % sizeof(MstiConfigMessage);
}

namespace {

using NameBytes = std::array<char, sizeof(MstpConfigName)>;
constexpr std::size_t digestSize = sizeof(MstpConfigDigest);

}  // namespace

Mox::String8 MstpBpdu::configNameString() const {
  NameBytes const bytes = std::bit_cast<NameBytes>(configName());
  // A name that fills the field has no terminating zero; the search then stops at the end of the
  // array and all bytes are taken.
  return std::string_view(bytes.begin(), std::find(bytes.begin(), bytes.end(), '\0'));
}

void MstpBpdu::configNameStringIs(Mox::String8 value) {
  // Without a zero in the text, `find` gives npos and the whole text is kept.
  std::string_view const text = value.view().substr(0, value.view().find('\0'));
  NameBytes bytes{};
  // Copies at most the size of the field, so a longer name is cut, and a shorter one is followed
  // by the zeros set above.
  text.copy(bytes.data(), bytes.size());
  configNameIs(std::bit_cast<MstpConfigName>(bytes));
}

Mox::String8 configDigestHexStr(MstpConfigDigest const& digest) {
  Mox::String8 text;
  for (std::uint8_t i = 0; i < digestSize; ++i) {
    text += Mox::format(i == 0 ? "%02x" : ":%02x", digest.rawByte(i));
  }
  return text;
}

Mox::String8 MstpBpdu::configDigestHexStr() const {
  return Stp::configDigestHexStr(configDigest());
}

// Reads hexadecimal numbers separated by colons, one for each byte. Fewer numbers than bytes leave
// the rest as a new digest has them, and text behind the last byte is ignored. The digest is
// stored only after the loop, so a range error changes nothing in the frame.
void MstpBpdu::configDigestHexStrIs(Mox::String8 value) {
  std::string_view const text = value.view();
  MstpConfigDigest digest;
  std::size_t at = 0;
  for (std::uint8_t i = 0; i < digestSize && at != std::string_view::npos; ++i) {
    std::size_t const colon = text.find(':', at);
    // The first test catches an empty text and one that ends in a colon too early: in "01:" the
    // second byte would begin at 3, the size of the text. The second test catches two colons in a
    // row.
    if (at == text.size() || at == colon) {
      Mox::throwRangeException(Mox::format("an empty byte in the digest %s", value));
    }
    // Beyond 32 bits a number counts as the largest one, on every machine.
    constexpr long long largest = 0xffffffff;
    // Parsing ends by itself at the colon, as that is no hexadecimal digit. A part without digits
    // gives 0.
    long long const number = std::strtoll(value.data() + at, nullptr, 16);
    bool const fits = number >= -largest && number <= largest;
    // The cast keeps the low eight bits: "1ff" is stored as ff, and so is a number that is too
    // large, since `largest` ends in ff.
    digest.rawByteIs(i, static_cast<std::uint8_t>(fits ? number : largest));
    at = colon == std::string_view::npos ? colon : colon + 1;
  }
  configDigestIs(digest);
}

namespace {

struct BridgeIdentifier {
  StpBridgeIdPriority priority;
  Movra::EthAddr address;
};

std::ostream& operator<<(std::ostream& stream, BridgeIdentifier const& id) {
  return stream << id.priority.priority() << "." << id.priority.systemId() << "." << id.address;
}

std::ostream& outputRstpBpduFlags(std::ostream& stream, RstpBpduFlags const& flags) {
  stream << stringValue(flags.portRole()) << " ";
  if (flags.tc()) stream << "tc ";
  if (flags.proposal()) stream << "proposal ";
  if (flags.learning()) stream << "learning ";
  if (flags.forwarding()) stream << "forwarding ";
  if (flags.agreement()) stream << "agreement ";
  if (flags.masterFlag()) stream << "masterFlag ";
  return stream;
}

// The fields that configuration, RST and MST BPDUs share. The last two read the flags alike.
std::ostream& outputConfigBpdu(std::ostream& stream, StpConfigBpdu const* bpdu, bool isRst) {
  stream << " version: " << bpdu->version() << " type: " << bpdu->bpduType() << std::endl;
  stream << " bridge: " << BridgeIdentifier{bpdu->bridgeIdPriority(), bpdu->bridgeIdAddr()}
         << " port: " << bpdu->portId().priority() << "." << bpdu->portId().portNumber()
         << std::endl;
  stream << " flags: ";
  // Both readings start from the same flags value; only the caller knows which kind of frame it
  // has.
  if (isRst) {
    outputRstpBpduFlags(stream, RstpBpduFlags(bpdu->flags().value()));
  } else {
    stream << (bpdu->flags().tc() ? "tc " : "") << (bpdu->flags().tcAck() ? "tcAck " : "");
  }
  stream << std::endl;
  stream << " root: " << BridgeIdentifier{bpdu->rootIdPriority(), bpdu->rootIdAddr()}
         << " cost: " << bpdu->rootPathCost() << std::endl;
  return stream << " msgAge: " << bpdu->messageAge() << " maxAge: " << bpdu->maxAge()
                << " helloTime: " << bpdu->helloTime() << " fwdDelay: " << bpdu->fwdDelay();
}

// Reads `messages` entries behind the fixed part without any check of its own. The name is passed
// in, so that a caller can replace bytes in it first.
std::ostream& printMstpBpdu(std::ostream& stream, MstpBpdu const* bpdu, std::string_view name,
                            std::uint32_t messages) {
  outputConfigBpdu(stream, bpdu, true) << std::endl;
  // Widened to unsigned, since a stream would print a byte as a character.
  stream << " v3Len: " << bpdu->version3Len() << " fmt: " << unsigned{bpdu->configIdFormat()}
         << " name: " << name << std::endl;
  stream << " rev: " << bpdu->configRevisionLevel() << " digest: " << bpdu->configDigestHexStr()
         << std::endl;
  stream << " cist int cost: " << bpdu->cistIntRootPathCost() << " cist bridge: "
         << BridgeIdentifier{bpdu->cistBridgeIdPriority(), bpdu->cistBridgeIdAddr()}
         << " cist hops: " << unsigned{bpdu->cistRemainingHops()} << std::endl;
  // The messages follow the fixed part directly, so one step past the frame's structure is the
  // first of them.
  auto const* const message = reinterpret_cast<MstiConfigMessage const*>(bpdu + 1);
  for (std::uint32_t i = 0; i < messages; ++i) stream << message + i;
  return stream;
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, StpConfigBpdu const* bpdu) {
  return outputConfigBpdu(stream, bpdu, false);
}

std::ostream& operator<<(std::ostream& stream, RstpBpdu const* bpdu) {
  return outputConfigBpdu(stream, bpdu, true);
}

std::ostream& operator<<(std::ostream& stream, StpTcnBpdu const* bpdu) {
  return stream << " proto id: " << bpdu->protocolIdU16() << " version: " << bpdu->version()
                << " type: " << bpdu->bpduType();
}

std::ostream& operator<<(std::ostream& stream, MstpBpdu const* bpdu) {
  return printMstpBpdu(stream, bpdu, bpdu->configNameString().view(), bpdu->mstiConfigMessages());
}

std::ostream& printMstpBpdu(std::ostream& stream, std::span<std::uint8_t const> frame) {
  // The cast and every read of a fixed field below need at least this many bytes.
  if (frame.size() < sizeof(MstpBpdu)) {
    Mox::throwRangeException(Mox::format("an MST BPDU of %u bytes is too short", frame.size()));
  }
  auto const* const bpdu = reinterpret_cast<MstpBpdu const*>(frame.data());
  // Room for two and a half messages counts as two. If the frame then announces five, the smaller
  // number is printed.
  std::size_t const whole = (frame.size() - sizeof(MstpBpdu)) / sizeof(MstiConfigMessage);
  std::string name(bpdu->configNameString().view());
  for (char& c : name) {
    // Bytes above 127 are replaced whether char is signed or not: they are either negative, and so
    // below the space, or above the tilde.
    if (c < ' ' || c > '~') c = '?';
  }
  return printMstpBpdu(stream, bpdu, name,
                       std::min<std::size_t>(bpdu->mstiConfigMessages(), whole));
}

std::ostream& operator<<(std::ostream& stream, MstiConfigMessage const* message) {
  // The instance's number comes from the system id within the priority of its regional root.
  stream << " msti: " << message->regionalRootBridgeIdPriority().systemId() << " flags: ";
  outputRstpBpduFlags(stream, message->flags()) << std::endl;
  stream << " reg root: "
         << BridgeIdentifier{message->regionalRootBridgeIdPriority(), message->regionalRootAddr()}
         << std::endl;
  return stream << " int cost: " << message->intRootPathCost()
                << " bridge pri: " << message->bridgePriority().priority()
                << " port pri: " << message->portPriority().priority()
                << " hops: " << unsigned{message->remainingHops()} << std::endl;
}

}  // namespace Stp
