// BPDUs: layouts against frames written out by hand, their texts, and their reflection.

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <random>
#include <sstream>

#include "Mox/type/Introspection.h"
#include "Stp/StpBpdu.h"
#include "Stp/StpBpduText.h"
#include "tests/AttributeFlags.h"
#include "tests/Outcome.h"
#include "tests/Reflection.h"

namespace Stp {
namespace {

using Mox::AttributeId;
using Mox::GenericIf;
using Mox::Ptr;
using test::ask;
using test::wrap;
using Op = GenericIf::AttributeOp;
using PortRole = RstpBpduFlags::PortRole;
using Frame = std::vector<std::uint8_t>;

// Reads lower-case hex digits and skips spaces. An even-numbered digit opens a new byte and the
// next one is shifted in: '7' gives 0x07, then 'c' gives 0x7c. Spaces do not affect the pairing.
// Other characters, capitals included, are not checked for.
Frame bytes(std::string_view hex) {
  Frame frame;
  int digits = 0;
  for (char c : hex) {
    if (c == ' ') continue;
    if (digits++ % 2 == 0) frame.push_back(0);
    frame.back() =
        static_cast<std::uint8_t>(frame.back() << 4 | (c <= '9' ? c - '0' : c - 'a' + 10));
  }
  return frame;
}

Movra::EthAddr address(char const* text) { return Mox::strepToValue<Movra::EthAddr>(text); }

/// The wrapper of a layout that lies over the frame.
template <class L>
Ptr<GenericIf> overlay(Frame& frame, bool isConst = false, std::size_t at = 0) {
  // The wrapper refers to the frame's own memory, so the frame must outlive it and must not be
  // resized. `at` selects a layout further in, such as a message behind the BPDU.
  return L::_fwkType()->genericIf(&frame[at], isConst);
}

Ptr<GenericIf> read(Ptr<GenericIf> const& object, char const* name) {
  return object->attributeOp({object->attributeId(name), Op::read}, nullptr, nullptr);
}

// Returns the text from `ask`: "stored" for a write that went through, or else the error's type
// and message, so that refusals can be compared as strings.
std::string write(Ptr<GenericIf> const& object, char const* name, Ptr<GenericIf> const& value) {
  return ask(object, {object->attributeId(name), Op::write}, nullptr, value);
}

// Reads "flags", "rootIdPriority.systemId" and the like through reflection.
struct Field {
  char const* path;
  char const* text;
};
void expectFields(Ptr<GenericIf> const& object, std::initializer_list<Field> fields) {
  for (Field const& field : fields) {
    Ptr<GenericIf> value = object;
    std::istringstream path(field.path);
    // Each name is read from the result of the one before. "rootIdPriority.systemId" first reads
    // the priority field from the layout and then the system id from that field.
    for (std::string name; std::getline(path, name, '.');) value = read(value, name.c_str());
    EXPECT_EQ(value->strRep().view(), field.text) << field.path;
  }
}

// The layouts are passed here as pointers, and the expected texts show that the stream operator
// prints the layout behind the pointer and not its address.
template <class T>
std::string printed(T const& value) {
  std::ostringstream stream;
  stream << value;
  return stream.str();
}

TEST(StpBpdu, ConfigurationBpdu) {
  Frame const wire = bytes(
      "0000 00 00 81"               // configuration BPDU, topology change and its acknowledgment
      "8001 020000000a00 00030d40"  // root, cost 200000
      "9064 020000000a85 8004"      // bridge, port
      "0180 1400 0200 0f00");
  // The filler 0xee makes a byte that the constructor leaves alone visible. The check below shows
  // that constructing the layout in place zeroes all 35 bytes.
  Frame frame(wire.size(), 0xee);
  auto* const bpdu = new (frame.data()) StpConfigBpdu;
  EXPECT_EQ(frame, Frame(35, 0));
  bpdu->flagsIs(StpBpduFlags(0x81));
  // The top four bits are the priority and the lower twelve the system id: 0x8001 is priority 8
  // and id 1, and 0x9064 further down is priority 9 and id 100.
  bpdu->rootIdPriorityIs(StpBridgeIdPriority(0x8001));
  bpdu->rootIdAddrIs(address("02:00:00:00:0a:00"));
  bpdu->rootPathCostIs(200000);
  bpdu->bridgeIdPriorityIs(StpBridgeIdPriority(0x9064));
  bpdu->bridgeIdAddrIs(address("02:00:00:00:0a:85"));
  bpdu->portIdIs(StpPortIdAndPriority(0x8004));
  // Seconds come first and the fraction second, one byte each, so this is 01 80 in the frame.
  bpdu->messageAgeIs(TimerVal(1, 128));
  bpdu->maxAgeSecondsIs(20);
  bpdu->helloTimeSecondsIs(2);
  bpdu->fwdDelayIs(TimerVal(15, 0));
  EXPECT_EQ(frame, wire);

  // The same bytes are read through several views. The cost 200000 is 00 03 0d 40, so its byte
  // `v2` is 0x0d, or 13. The flags 0x81 are bits 0 and 7, which leaves the six `unused` bits at 0.
  expectFields(overlay<StpConfigBpdu>(frame), {{"protocolIdU16", "0"},
                                               {"version", "0"},
                                               {"bpduType", "0"},
                                               {"flags.tc", "true"},
                                               {"flags.unused", "0"},
                                               {"flags.tcAck", "true"},
                                               {"rootIdPriority.priority", "8"},
                                               {"rootIdPriority.systemId", "1"},
                                               {"rootIdAddr", "02:00:00:00:0a:00"},
                                               {"rootPathCost", "200000"},
                                               {"rootPathCostImpl.v2", "13"},
                                               {"bridgeIdPriority.priority", "9"},
                                               {"bridgeIdPriority.systemId", "100"},
                                               {"bridgeIdAddr", "02:00:00:00:0a:85"},
                                               {"portId.priority", "8"},
                                               {"portId.portNumber", "4"},
                                               {"messageAge.fraction", "128"},
                                               {"messageAgeSeconds", "1"},
                                               {"maxAgeSeconds", "20"},
                                               {"helloTimeSeconds", "2"},
                                               {"fwdDelaySeconds", "15"}});
  EXPECT_EQ(printed(bpdu),
            " version: 0 type: 0\n"
            " bridge: 9.100.02:00:00:00:0a:85 port: 8.4\n"
            " flags: tc tcAck \n"
            " root: 8.1.02:00:00:00:0a:00 cost: 200000\n"
            " msgAge: Value('Stp::TimerVal', ** {'seconds': 1, 'fraction': 128})"
            " maxAge: Value('Stp::TimerVal', ** {'seconds': 20, 'fraction': 0})"
            " helloTime: Value('Stp::TimerVal', ** {'seconds': 2, 'fraction': 0})"
            " fwdDelay: Value('Stp::TimerVal', ** {'seconds': 15, 'fraction': 0})");
}

TEST(StpBpdu, TopologyChangeNotification) {
  // This layout is the common header alone, so four bytes hold it, and 0x80 at the end is type
  // 128.
  Frame frame(4, 0xee);
  auto* const bpdu = new (frame.data()) StpTcnBpdu;
  bpdu->bpduTypeIs(CommonBpdu::stpTcnType);
  EXPECT_EQ(frame, bytes("0000 00 80"));
  expectFields(overlay<StpTcnBpdu>(frame), {{"protocolIdU16", "0"}, {"bpduType", "128"}});
  EXPECT_EQ(printed(bpdu), " proto id: 0 version: 0 type: 128");
}

TEST(StpBpdu, RstBpdu) {
  Frame const wire = bytes(
      "0000 02 02 7c"  // designated, learning, forwarding, agreement
      "1000 02aabb000001 00000000 1000 02aabb000001 8001"
      "0000 1400 0200 0f00 00");
  Frame frame(wire.size(), 0xee);
  auto* const bpdu = new (frame.data()) RstpBpdu;
  bpdu->versionIs(CommonBpdu::rstpVersion);
  bpdu->bpduTypeIs(CommonBpdu::rstpType);
  // The flags add up to the 0x7c of the frame: designated is role 3 in bits 2 and 3, 0x0c, then
  // learning 0x10, forwarding 0x20 and agreement 0x40.
  RstpBpduFlags flags;
  flags.portRoleIs(PortRole::designated);
  flags.learningIs(true);
  flags.forwardingIs(true);
  flags.agreementIs(true);
  bpdu->rstpFlagsIs(flags);
  // Set through its parts, the value starts from zero. Priority 1 goes to the top four bits and
  // gives 0x1000. In the same way port priority 8 and number 1 give 0x8001 below.
  StpBridgeIdPriority priority;
  priority.priorityIs(CompressedBridgePriority(1));
  bpdu->rootIdPriorityIs(priority);
  bpdu->bridgeIdPriorityIs(priority);
  bpdu->rootIdAddrIs(address("02:aa:bb:00:00:01"));
  bpdu->bridgeIdAddrIs(address("02:aa:bb:00:00:01"));
  StpPortIdAndPriority port;
  port.priorityIs(CompressedPortPriority(8));
  port.portNumberIs(PortNumber(1));
  bpdu->portIdIs(port);
  bpdu->maxAgeIs(TimerVal(20, 0));
  bpdu->helloTimeIs(TimerVal(2, 0));
  bpdu->fwdDelayIs(TimerVal(15, 0));
  EXPECT_EQ(frame, wire);

  // `flags` and `rstpFlags` are two views of the same byte at offset 4: the first gives the plain
  // number 124, the second knows the role and the other bits.
  expectFields(overlay<RstpBpdu>(frame), {{"version", "2"},
                                          {"bpduType", "2"},
                                          {"flags", "124"},
                                          {"rstpFlags.portRole", "'designated'"},
                                          {"rstpFlags.proposal", "false"},
                                          {"rstpFlags.agreement", "true"},
                                          {"rstpFlags.masterFlag", "false"},
                                          {"version1Len", "0"}});
  EXPECT_NE(printed(bpdu).find("\n flags: designated learning forwarding agreement \n"),
            std::string::npos);
}

// The layout proper ends at offset 102. The two messages of 16 bytes each start at 102 and 118, so
// the frame has 134 bytes. The length 0x0060 is 96: a base of 64 and twice 16.
Frame const mstFrame = bytes(
    "0000 03 02 7c"
    "8000 02aabb000001 00004e20 8000 02aabb000002 8002 0100 1400 0200 0f00 00"
    "0060 00"                                                           // two messages
    "6c61620000000000000000000000000000000000000000000000000000000000"  // "lab"
    "0007 ac36177f50283cd4b83821d8ab26de62"                             // revision, digest
    "00000000 8000 02aabb000002 14"
    "8d 8005 02aabb000003 000007d0 80 70 13"    // MST instance 5
    "4e 700a 02aabb000004 00000000 f0 80 14");  // MST instance 10

TEST(StpBpdu, MstBpdu) {
  Frame frame(mstFrame.size(), 0xee);
  auto* const bpdu = new (frame.data()) MstpBpdu;
  // Constructing the layout must clear its own 102 bytes and no more, as in a real frame messages
  // may follow directly.
  EXPECT_EQ(frame[102], 0xee) << "the messages behind the layout are not its own";
  bpdu->versionIs(CommonBpdu::mstpVersion);
  bpdu->bpduTypeIs(CommonBpdu::rstpType);
  bpdu->rstpFlagsIs(RstpBpduFlags(0x7c));
  bpdu->rootIdPriorityIs(StpBridgeIdPriority(0x8000));
  bpdu->rootIdAddrIs(address("02:aa:bb:00:00:01"));
  bpdu->rootPathCostIs(20000);
  bpdu->bridgeIdPriorityIs(StpBridgeIdPriority(0x8000));
  bpdu->bridgeIdAddrIs(address("02:aa:bb:00:00:02"));
  bpdu->portIdIs(StpPortIdAndPriority(0x8002));
  bpdu->messageAgeIs(TimerVal(1, 0));
  bpdu->maxAgeIs(TimerVal(20, 0));
  bpdu->helloTimeIs(TimerVal(2, 0));
  bpdu->fwdDelayIs(TimerVal(15, 0));
  // The length covers the messages too, and the layout cannot know how many will be written behind
  // it, so the caller has to set it: 64 + 2 * 16 = 96.
  bpdu->version3LenIs(MstpBpdu::version3LenBase + 2 * sizeof(MstiConfigMessage));
  bpdu->configNameStringIs("lab");
  bpdu->configRevisionLevelIs(7);
  bpdu->configDigestHexStrIs("ac:36:17:7f:50:28:3c:d4:b8:38:21:d8:ab:26:de:62");
  bpdu->cistBridgeIdPriorityIs(StpBridgeIdPriority(0x8000));
  bpdu->cistBridgeIdAddrIs(address("02:aa:bb:00:00:02"));
  bpdu->cistRemainingHopsIs(20);

  // A message has no place within the BPDU layout; it is constructed in the frame directly behind
  // it. Its flags 0x8d are the master flag 0x80, the designated role 0x0c and topology change
  // 0x01.
  auto* message = new (&frame[102]) MstiConfigMessage;
  message->flagsIs(RstpBpduFlags(0x8d));
  message->regionalRootBridgeIdPriorityIs(StpBridgeIdPriority(0x8005));
  message->regionalRootAddrIs(address("02:aa:bb:00:00:03"));
  message->intRootPathCostIs(2000);
  message->bridgePriorityIs(MstiBridgePriority(0x80));
  message->portPriorityIs(MstiPortPriority(0x70));
  message->remainingHopsIs(19);
  // The second message lies 16 bytes on, at 102 + 16. Its path cost is never set and stays 0
  // because the constructor clears the message. The flags 0x4e are agreement, designated and
  // proposal.
  message = new (&frame[118]) MstiConfigMessage;
  message->flagsIs(RstpBpduFlags(0x4e));
  message->regionalRootBridgeIdPriorityIs(StpBridgeIdPriority(0x700a));
  message->regionalRootAddrIs(address("02:aa:bb:00:00:04"));
  message->bridgePriorityIs(MstiBridgePriority(0xf0));
  message->portPriorityIs(MstiPortPriority(0x80));
  message->remainingHopsIs(20);
  EXPECT_EQ(frame, mstFrame);

  // The name's bytes are also single attributes, counted from 0: number 2 of "lab" is 'b', which
  // is 98.
  expectFields(overlay<MstpBpdu>(frame),
               {{"version", "3"},
                {"rootPathCost", "20000"},
                {"version3Len", "96"},
                {"mstiConfigMessages", "2"},
                {"mstiConfigMessagesRemainder", "0"},
                {"configName.configName2", "98"},
                {"configNameString", "'lab'"},
                {"configRevisionLevel", "7"},
                {"configDigestHexStr", "'ac:36:17:7f:50:28:3c:d4:b8:38:21:d8:ab:26:de:62'"},
                {"cistIntRootPathCost", "0"},
                {"cistBridgeIdPriority.priority", "8"},
                {"cistBridgeIdAddr", "02:aa:bb:00:00:02"},
                {"cistRemainingHops", "20"}});
  expectFields(overlay<MstiConfigMessage>(frame, false, 102),
               {{"flags.masterFlag", "true"},
                {"flags.portRole", "'designated'"},
                {"regionalRootBridgeIdPriority.systemId", "5"},
                {"regionalRootAddr", "02:aa:bb:00:00:03"},
                {"intRootPathCost", "2000"},
                {"bridgePriority.priority", "8"},
                {"portPriority.priority", "7"},
                {"remainingHops", "19"}});
  // The comparison starts at the version 3 part. The printer goes beyond the layout here: it takes
  // the number of messages from the length and reads both from the bytes behind the BPDU.
  std::string const text = printed(bpdu);
  EXPECT_EQ(text.substr(text.find(" v3Len")),
            " v3Len: 96 fmt: 0 name: lab\n"
            " rev: 7 digest: ac:36:17:7f:50:28:3c:d4:b8:38:21:d8:ab:26:de:62\n"
            " cist int cost: 0 cist bridge: 8.0.02:aa:bb:00:00:02 cist hops: 20\n"
            " msti: 5 flags: designated tc masterFlag \n"
            " reg root: 8.5.02:aa:bb:00:00:03\n"
            " int cost: 2000 bridge pri: 8 port pri: 7 hops: 19\n"
            " msti: 10 flags: designated proposal agreement \n"
            " reg root: 7.10.02:aa:bb:00:00:04\n"
            " int cost: 0 bridge pri: 15 port pri: 8 hops: 20\n");
  EXPECT_EQ(printed(Ptr<MstpBpdu const>(bpdu)), text);
  std::ostringstream checked;
  // This printer is given the whole frame and thereby its size. For a frame that holds all that it
  // announces, the text is the same as the operator's.
  printMstpBpdu(checked, frame);
  EXPECT_EQ(checked.str(), text);

  // The name mixes the edges of printable ASCII, space and '~', with a line feed, an escape, a
  // delete and two bytes above 0x7f. `printMstpBpdu` turns each of the latter five into one '?',
  // so the name cannot begin a line of its own.
  bpdu->configNameStringIs(" ~\n rev: 9\x1b[2J\x7f\xc2\x9b");
  checked.str("");
  printMstpBpdu(checked, frame);
  EXPECT_NE(checked.str().find(" name:  ~? rev: 9?[2J???\n"), std::string::npos) << checked.str();
  // The stream operator, in contrast, writes the name's bytes unchanged.
  EXPECT_NE(printed(bpdu).find(" name:  ~\n rev: 9\x1b[2J"), std::string::npos);
}

TEST(StpBpdu, PvstVlanTlv) {
  Frame frame(6, 0xee);
  auto* const tlv = new (frame.data()) PvstPvidTlv;
  EXPECT_EQ(frame, Frame(6, 0));
  tlv->typeCodeU16Is(PvstPvidTlv::pvstPvidType);
  tlv->lenU16Is(PvstPvidTlv::pvstPvidLen);
  // 1010 is 0x03f2, which lies in network order behind the type 0 and the length 2.
  tlv->vlanIdIs(Movra::NetU16(1010));
  EXPECT_EQ(frame, bytes("0000 0002 03f2"));
  expectFields(overlay<PvstPvidTlv>(frame), {{"lenU16", "2"}, {"vlanIdU16", "1010"}});
}

// A sender may announce more messages than it sends, and may send any bytes at all.
TEST(StpBpdu, PrintsNoMoreThanWasReceived) {
  // The fixed seed gives the same 3000 frames in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    Frame frame(random() % 300);
    for (std::uint8_t& byte : frame) byte = static_cast<std::uint8_t>(random());
    // Byte 36 is the high byte of the length. Left random, it mostly announces far more messages
    // than fit. Cleared in every second frame, it limits the length to 255 and thus the count to
    // (255 - 64) / 16 = 11, so both sides of the minimum below are met.
    if (frame.size() > 36 && i % 2) frame[36] = 0;  // a length that may fit
    std::ostringstream stream;
    // A frame shorter than the layout must be refused before a single character is written. Past
    // this check the frame has at least 102 bytes, which the offsets and the subtraction below
    // rely on.
    if (frame.size() < sizeof(MstpBpdu)) {
      EXPECT_THROW(printMstpBpdu(stream, frame), Mox::RangeException);
      EXPECT_EQ(stream.str(), "");
      continue;
    }
    printMstpBpdu(stream, frame);
    std::size_t const length = static_cast<std::size_t>(frame[36] << 8 | frame[37]);
    // A length below 64 announces nothing. Without this case the unsigned subtraction would wrap
    // round to a huge count.
    std::size_t const announced = length < 64 ? 0 : (length - 64) / 16;
    std::size_t printedMessages = 0;
    std::string const text = stream.str();
    // Each printed message has one such line. Random bytes in the name cannot imitate it, because
    // the printer replaces line feeds there.
    for (std::size_t at = 0; (at = text.find("\n reg root: ", at)) != std::string::npos; ++at) {
      ++printedMessages;
    }
    // The smaller count decides, and a partial message does not count: a frame of 150 bytes has
    // room for 48 / 16 = 3, however many are announced.
    EXPECT_EQ(printedMessages, std::min(announced, (frame.size() - 102) / 16));
  }
}

TEST(StpBpdu, CountsMstiMessages) {
  // Below the base of 64 there is no message and the whole length is the remainder, as for 63.
  // From there on, the rest is divided by 16: 95 leaves 31, that is one message and 15 bytes. The
  // last case shows that the count is not capped: 65471 / 16 is 4091, with 15 left over.
  struct {
    std::uint16_t length;
    std::uint32_t messages;
    std::uint32_t remainder;
  } const cases[] = {{0, 0, 0},   {63, 0, 63}, {64, 0, 0},  {65, 0, 1},
                     {95, 1, 15}, {96, 2, 0},  {100, 2, 4}, {65535, 4091, 15}};
  MstpBpdu bpdu;
  for (auto const& c : cases) {
    bpdu.version3LenIs(c.length);
    EXPECT_EQ(bpdu.mstiConfigMessages(), c.messages) << c.length;
    EXPECT_EQ(bpdu.mstiConfigMessagesRemainder(), c.remainder) << c.length;
  }
}

TEST(StpBpdu, ConfigurationNameAsText) {
  MstpBpdu bpdu;
  // These are 36 characters, four more than the field holds. The cut after 32 leaves '5' as the
  // last one.
  std::string const letters = "abcdefghijklmnopqrstuvwxyz0123456789";
  struct {
    std::string text;
    std::string read;
  } const cases[] = {
      {letters, letters.substr(0, 32)}, {"lab", "lab"}, {std::string("a\0b", 3), "a"}, {"", ""}};
  for (auto const& c : cases) {
    // The same layout is reused, so the short name has to clear what the long one left behind. An
    // embedded zero ends the name on reading, which is why "a\0b" reads as "a"; its length is
    // given explicitly above, or the literal would already end there.
    bpdu.configNameStringIs(std::string_view(c.text));
    EXPECT_EQ(bpdu.configNameString().view(), c.read);
    EXPECT_EQ(bpdu.configName().configName31(), c.read.size() == 32 ? '5' : 0);
  }
}

TEST(StpBpdu, DigestAsText) {
  std::string const zeros = ":00:00:00:00:00:00:00:00:00:00:00:00:00:00";
  // Pieces are read as hex numbers and missing ones are zero. A number keeps its low byte: 1ff
  // gives ff and -2 gives fe. Text that is no number gives 00. One beyond 32 bits does not keep
  // its low byte 12 but becomes ff, whatever its sign. A seventeenth piece is ignored.
  struct {
    std::string text;
    std::string read;
  } const cases[] = {
      {"ab:1", "ab:01" + zeros},
      {" 0xAB:1ff", "ab:ff" + zeros},
      {"zz:-2", "00:fe" + zeros},
      {"100000012:-100000012", "ff:ff" + zeros},  // more than 32 bits
      {"1:2:3:4:5:6:7:8:9:a:b:c:d:e:f:10:11", "01:02:03:04:05:06:07:08:09:0a:0b:0c:0d:0e:0f:10"},
  };
  MstpBpdu bpdu;
  for (auto const& c : cases) {
    bpdu.configDigestHexStrIs(std::string_view(c.text));
    EXPECT_EQ(bpdu.configDigestHexStr().view(), c.read) << c.text;
  }
  // An empty piece is an error wherever it stands. The digest must be unchanged afterwards, even
  // when valid pieces such as the "ab" of "ab::cd" came first, so nothing may be stored until the
  // whole text has been read.
  MstpConfigDigest const before = bpdu.configDigest();
  for (char const* text : {"", ":ab", "ab:", "ab::cd"}) {
    EXPECT_THROW(bpdu.configDigestHexStrIs(text), Mox::RangeException) << text;
    EXPECT_EQ(bpdu.configDigest(), before) << text;
  }
}

TEST(StpBpdu, BitFieldsKeepTheirNeighbours) {
  StpBridgeIdPriority bridge(0x8001);
  // A part that is too wide loses its upper bits and does not spill over. Of 0x13 the low four
  // bits remain, 3, and the system id 1 is kept, so the value is 0x3001.
  bridge.priorityIs(CompressedBridgePriority(0x13));
  EXPECT_EQ(bridge.value(), 0x3001);
  // Likewise 0x1fff is cut to its twelve bits 0xfff, and the priority 3 above them stays.
  bridge.systemIdIs(BridgeSystemId(0x1fff));
  EXPECT_EQ(bridge.value(), 0x3fff);

  // Each setter is paired with the bits that it may touch. Some overlap, because two readings
  // share the byte: `masterFlag` and `tcAck` are both 0x80, and `unused` spans the six bits that
  // the RSTP flags give a meaning.
  struct {
    void (*set)(RstpBpduFlags& flags, bool on);
    std::uint8_t bits;
  } const cases[] = {
      {[](RstpBpduFlags& f, bool on) { f.tcIs(on); }, 0x01},
      {[](RstpBpduFlags& f, bool on) { f.proposalIs(on); }, 0x02},
      {[](RstpBpduFlags& f, bool on) { f.portRoleIs(PortRole(on ? 3 : 0)); }, 0x0c},
      {[](RstpBpduFlags& f, bool on) { f.learningIs(on); }, 0x10},
      {[](RstpBpduFlags& f, bool on) { f.forwardingIs(on); }, 0x20},
      {[](RstpBpduFlags& f, bool on) { f.agreementIs(on); }, 0x40},
      {[](RstpBpduFlags& f, bool on) { f.masterFlagIs(on); }, 0x80},
      {[](RstpBpduFlags& f, bool on) { f.tcAckIs(on); }, 0x80},
      {[](RstpBpduFlags& f, bool on) { f.unusedIs(on ? 0xff : 0); }, 0x7e},
  };
  for (auto const& c : cases) {
    RstpBpduFlags flags;
    c.set(flags, true);
    EXPECT_EQ(flags.value(), c.bits);
    // Starting from all ones shows what starting from zero cannot: that clearing a field leaves
    // its neighbours set. For the role this is 0xff without 0x0c, or 0xf3.
    flags.valueIs(0xff);
    c.set(flags, false);
    EXPECT_EQ(flags.value(), 0xff & ~c.bits);
  }
  MstiPortPriority port(0x85);
  // Only 3 remains of 0xf3 and goes to the upper half, while the lower half keeps its 5. The
  // comparisons take in that lower half, too: 0x35 is not equal to 0x30.
  port.priorityIs(CompressedPortPriority(0xf3));
  EXPECT_EQ(port, MstiPortPriority(0x35));
  EXPECT_NE(port, MstiPortPriority(0x30));
}

TEST(StpBpdu, FieldsAsText) {
  std::string const bridge = "Value('Stp::StpBridgeIdPriority', ** {'v0': 128, 'v1': 1})";
  EXPECT_EQ(printed(StpBridgeIdPriority(0x8001)), bridge);
  EXPECT_EQ(printed(RstpBpduFlags(0x0d)), "13");
  EXPECT_EQ(printed(PortRole::designated), "designated");
  // A role has two bits in the frame, but the enumeration can hold other numbers. One without a
  // name is printed as a conversion from its number.
  EXPECT_EQ(stringValue(PortRole(7)), "RstpBpduFlags::PortRole(7)");

  // The reader accepts spaces between the parts and the attributes in either order. A missing
  // attribute is zero, and one that is too large keeps its low byte: 300 is 0x12c, so `v0` becomes
  // 0x2c.
  struct {
    char const* text;
    std::uint16_t value;
  } const cases[] = {{"Value('Stp::StpBridgeIdPriority', ** {'v0': 128, 'v1': 1})  ", 0x8001},
                     {"Value ( 'Stp::StpBridgeIdPriority' , ** { 'v1':1, 'v0':300 } )", 0x2c01},
                     {"Value('Stp::StpBridgeIdPriority', ** {})", 0},
                     {"Value('Stp::StpBridgeIdPriority', ** {'ctorValue': 32769})", 0x8001}};
  for (auto const& c : cases) {
    EXPECT_EQ(Mox::strepToValue<StpBridgeIdPriority>(c.text).value(), c.value) << c.text;
  }
  // The column counts from zero: the valid text has 58 characters, so the "x" behind it is at 58.
  // `priority` is a reflected attribute of the type, but this text form does not accept it. Role
  // names are compared with their case, so 'Root' fails.
  struct {
    Mox::MoxType* type;
    std::string text;
    std::string error;
  } const faults[] = {
      {StpBridgeIdPriority::_fwkType(), bridge + "x",
       "junk at column 58 deserializing " + bridge + "x"},
      {StpBridgeIdPriority::_fwkType(), bridge.substr(0, bridge.find(", 'v1'")),
       "premature end of value type StpBridgeIdPriority"},
      {StpBridgeIdPriority::_fwkType(), "Value('Stp::StpBridgeIdPriority', ** {'priority': 8})",
       "StpBridgeIdPriority has no such attribute: priority"},
      {RstpBpduFlags::_fwkType_PortRole(), "'Root'", "PortRole"}};
  for (auto const& c : faults) {
    EXPECT_EQ(outcome([&] { return c.type->genericIf(Mox::String8(c.text), false)->strRep(); }),
              "Mox::RangeException: " + c.error);
  }
  // A number is checked on its way to a role, unlike in the plain conversion above: 2 is the root
  // role, and 4 is the first number past the four roles.
  EXPECT_EQ(RstpBpduFlags::PortRoleInstance(2), PortRole::root);
  EXPECT_EQ(outcome([] { return stringValue(RstpBpduFlags::PortRoleInstance(4)); }),
            "Mox::RangeException: RstpBpduFlags::PortRole");
}

// Fields travel as the bytes that they have in a frame.
TEST(StpBpdu, FieldsInTheAttributeLog) {
  Ptr<Mox::NboAttrLog::Out> const log = Mox::make<Mox::NboAttrLog::Out>();
  MstpBpdu bpdu;
  bpdu.configNameStringIs("lab");
  // The fields are written without any tag or length between them, so a reader must know their
  // types and order. The compressed priority goes out with all its 16 bits; it is cut to four only
  // when put into a bridge priority.
  log << StpBridgeIdPriority(0x8001) << RstpBpduFlags(0x0d) << CompressedBridgePriority(0x1234)
      << MstiBridgePriority(0x85) << bpdu.configName();
  Frame expected = bytes("8001 0d 1234 85 6c6162");
  // The four numbers take 2 + 1 + 2 + 1 = 6 bytes, and the name takes its full 32, filled up with
  // zeros after "lab".
  expected.resize(6 + 32);
  EXPECT_EQ(Frame(log->bytes().begin(), log->bytes().end()), expected);

  Mox::NboAttrLog::In in(log->bytes());
  // The reads have to follow the order of the writes, as each one starts where the last one ended.
  EXPECT_EQ(StpBridgeIdPriority(&in, 0).value(), 0x8001);
  // Both kinds of flags are one plain byte in the log, so what was written as RSTP flags can be
  // read as the older kind.
  EXPECT_EQ(StpBpduFlags(&in, 0).value(), 0x0d);
  EXPECT_EQ(CompressedBridgePriority(&in, 0).value(), 0x1234);
  EXPECT_EQ(MstiBridgePriority(&in, 0).value(), 0x85);
  EXPECT_EQ(MstpConfigName(&in, 0), bpdu.configName());
}

TEST(StpBpdu, ReflectedFields) {
  Ptr<GenericIf> const bridge = wrap(StpBridgeIdPriority(0x8001));
  expectFields(bridge,
               {{"ctorValue", "32769"}, {"value", "32769"}, {"v0", "128"}, {"systemId", "1"}});
  // The write masks as the setter does: 3 is left of 0x13, and 0x3001 is 12289.
  EXPECT_EQ(write(bridge, "priority", wrap(CompressedBridgePriority(0x13))), "stored");
  expectFields(bridge, {{"value", "12289"}});
  // Each value is written back just as it was read, so it has the right type. The refusal can only
  // come from the attribute itself.
  for (std::string const name : {"ctorValue", "v0", "v1"}) {
    EXPECT_EQ(write(bridge, name.c_str(), read(bridge, name.c_str())),
              "Mox::OpNotSupportedException: " + name);
  }
  // No value is given, which would be an error of its own, but the refusal to change a const
  // instance comes first.
  EXPECT_EQ(ask(wrap(StpBridgeIdPriority(), true), {7, Op::write}),
            "Mox::ConstException: attempting to modify a const instance");

  // The two kinds of flags never take each other's place, though one derives from the other.
  Ptr<GenericIf> const flags = wrap(StpBpduFlags(1));
  Ptr<GenericIf> const rstpFlags = wrap(RstpBpduFlags(1));
  // The error names the type of the argument that was handed in, not the one that was expected, in
  // both directions.
  EXPECT_EQ(ask(flags, {0, Op::equal}, rstpFlags), "Mox::TypeException: RstpBpduFlags");
  EXPECT_EQ(ask(rstpFlags, {0, Op::equal}, flags), "Mox::TypeException: StpBpduFlags");
  EXPECT_EQ(ask(rstpFlags, {0, Op::less}, wrap(RstpBpduFlags(2))), "true");

  // The byte starts as 1. The root role adds 2 << 2 = 8 and the master flag 128, which makes 137.
  // The acknowledgment then reads true because it is the same bit as the master flag.
  EXPECT_EQ(write(rstpFlags, "portRole", wrap(PortRole::root)), "stored");
  EXPECT_EQ(write(rstpFlags, "masterFlag", wrap(true)), "stored");
  expectFields(rstpFlags, {{"value", "137"}, {"tcAck", "true"}});
  // The base class's value replaces the whole byte: 0x42 has the bits of proposal and agreement,
  // and the earlier 0x80 is gone. The clone's 66 is the same number.
  dynamic_cast<RstpBpduFlags::GenericIf_&>(*rstpFlags).valIs(StpBpduFlags(0x42));
  expectFields(rstpFlags, {{"proposal", "true"}, {"agreement", "true"}, {"tcAck", "false"}});
  EXPECT_EQ(rstpFlags->clone()->strRep(), "66");
}

TEST(StpBpdu, FieldsFromArguments) {
  Ptr<GenericIf> const u8 = wrap(std::uint8_t{2});
  Ptr<GenericIf> const u16 = wrap(std::uint16_t{0x8001});
  // Arguments are matched by position and by exact type. None at all gives the default value, a
  // null one names the parameter, a 16-bit number for an 8-bit parameter names the type that was
  // given, and one too many names the type being made. A name has no arguments at all.
  struct {
    Mox::MoxType* type;
    GenericIf::List arguments;
    char const* made;
  } const cases[] = {
      {StpBpduVersion::_fwkType(), {u8}, "2"},
      {RstpBpduFlags::_fwkType(), {u8}, "2"},
      {StpBridgeIdPriority::_fwkType(),
       {u16},
       "Value('Stp::StpBridgeIdPriority', ** {'v0': 128, 'v1': 1})"},
      {StpBridgeIdPriority::_fwkType(),
       {},
       "Value('Stp::StpBridgeIdPriority', ** {'v0': 0, 'v1': 0})"},
      {StpBridgeIdPriority::_fwkType(), {nullptr}, "Mox::TypeException: ctorValue"},
      {StpBpduVersion::_fwkType(), {u16}, "Mox::TypeException: U16"},
      {StpBpduVersion::_fwkType(), {u8, u8}, "Mox::UnknownArgException: StpBpduVersion"},
      {MstpConfigName::_fwkType(), {u8}, "Mox::UnknownArgException: MstpConfigName"},
  };
  for (auto const& c : cases) {
    // The list is passed on as a bare pointer, so this variable has to keep it alive through the
    // call.
    auto const list = Mox::make<GenericIf::List_>(c.arguments);
    EXPECT_EQ(outcome([&] { return c.type->genericIf(list.get(), true)->strRep(); }), c.made);
  }
}

// Writing each attribute of a frame into an empty one copies the frame.
TEST(StpBpdu, ReflectedLayoutsWriteInPlace) {
  Frame source = mstFrame;
  // The copy has room for the layout but not for the two messages, since no attribute stands for
  // those.
  Frame copy(102);
  Ptr<GenericIf> const from = overlay<MstpBpdu>(source, true);
  Ptr<GenericIf> const to = overlay<MstpBpdu>(copy);
  // The walk covers inherited attributes as well, or the header bytes would stay zero. Several
  // attributes write the same bytes, for instance `flags` and `rstpFlags`; since both are read
  // from one source, the order does not matter. Read-only ones must be refused by name.
  MstpBpdu::moxTable.forEach([&](Mox::MoxAttr const& attribute) {
    EXPECT_EQ(write(to, attribute.name, read(from, attribute.name)),
              attribute.isReadOnly()
                  ? std::string("Mox::OpNotSupportedException: ") + attribute.name
                  : "stored");
  });
  EXPECT_EQ(copy, Frame(source.begin(), source.begin() + 102));

  // A field is read as a value of its own, so setting its lowest bit leaves 0x7c in the frame.
  // Writing the field back is what makes it 0x7d.
  Ptr<GenericIf> const flags = read(to, "flags");
  write(flags, "tc", wrap(true));
  EXPECT_EQ(copy[4], 0x7c) << "what was read is a copy";
  write(to, "flags", flags);
  EXPECT_EQ(copy[4], 0x7d);

  // These show which check comes first. A clone of a const wrapper is const, and says so even for
  // number 600, which is no attribute. 258 is `flags`, where a missing value and the derived kind
  // of flags are both refused. 525 is `maxHops`, where the index is reported before the lack of a
  // value. 534 is one past the last attribute, 514 + 19.
  struct {
    Ptr<GenericIf> object;
    Op request;
    Ptr<GenericIf> index;
    Ptr<GenericIf> value;
    char const* error;
  } const cases[] = {
      {from->clone(),
       {600, Op::write},
       {},
       {},
       "ConstException: attempting to modify a const instance"},
      {to, {258, Op::write}, {}, {}, "TypeException: flags"},
      {to, {258, Op::write}, {}, read(to, "rstpFlags"), "TypeException: RstpBpduFlags"},
      {to, {525, Op::write}, flags, {}, "BadIndexAttrException: maxHops"},
      {to,
       {534, Op::read},
       {},
       {},
       "UnknownAttrException: MstpBpdu has no attribute 534 that answers operation 0"},
  };
  for (auto const& c : cases) {
    EXPECT_EQ(ask(c.object, c.request, c.index, c.value), std::string("Mox::") + c.error);
  }
  // The address is given out for the wrapper's exact type alone; asking for a base of the layout
  // is an error, although it starts at the same place.
  EXPECT_EQ(to->voidPtrIs(MstpBpdu::_fwkType()), copy.data());
  EXPECT_THROW(to->voidPtrIs(CommonBpdu::_fwkType()), Mox::TypeException);
  // The cast selects the form that takes memory, as a bare null would not say which is meant. Null
  // memory gives no wrapper.
  EXPECT_EQ(MstpBpdu::_fwkType()->genericIf(static_cast<void*>(nullptr), false), nullptr);
  // An array of characters is taken as memory to lie over and not as text. The seconds of `maxAge`
  // are at offset 29, behind 4 bytes of header, 1 of flags, 12 for the root and its cost, 8 for
  // the bridge, 2 for the port and 2 for `messageAge`.
  char characters[sizeof(StpConfigBpdu)] = {};
  write(StpConfigBpdu::_fwkType()->genericIf(characters, false), "maxAgeSeconds",
        wrap(std::uint8_t(20)));
  EXPECT_EQ(characters[29], 20);
  EXPECT_THROW(MstpBpdu::_fwkType()->genericIf(Mox::String8("0"), false), Mox::TypeException);
}

TEST(StpBpdu, ReflectedLayoutsMove) {
  Frame first = mstFrame;
  Frame second(102);
  Frame common = bytes("0000 07 00");
  Ptr<GenericIf> const object = overlay<MstpBpdu>(first);
  auto& wrapper = dynamic_cast<MstpBpdu::GenericIf_&>(*object);
  EXPECT_TRUE(wrapper.isRegisteredNotifiee());

  // A base level moves alone: its layout may be all there is.
  wrapper.objIs(reinterpret_cast<CommonBpdu*>(common.data()));
  // The version now comes from the four bytes of `common`, while the cost and the revision still
  // come from the first frame. They have to, as `common` ends before either of them.
  expectFields(object, {{"version", "7"}, {"rootPathCost", "20000"}, {"configRevisionLevel", "7"}});
  // The clone is taken from the layout's own level, which still lies over the first frame, so it
  // has version 3 and not the moved base's 7.
  expectFields(object->clone(), {{"version", "3"}});
  // The layout's own level takes the others along.
  wrapper.objIs(reinterpret_cast<MstpBpdu*>(second.data()));
  expectFields(object, {{"version", "0"}, {"rootPathCost", "0"}, {"configRevisionLevel", "0"}});
}

// The types as they are published: base, size, and own attributes in the order of their numbers,
// each with type and kind. A constant may carry its value.
struct Published {
  char const* name;
  char const* base;
  unsigned size;
  // The number of the first own attribute; those after it count up by one in the order listed.
  // Inherited attributes keep their numbers and are not listed.
  AttributeId firstId;
  // Groups of three words: name, type, and a letter that `test::flagsOfKind` looks up. The text is
  // split at spaces, so adjoining pieces of a literal need one between them. A value may follow
  // the name after '='.
  char const* attributes;
};
// The order of the rows matters: `EndsTheManifest` walks them backwards to find the same names in
// the library.
constexpr Published published[] = {
    {"CompressedBridgePriority", "", 2, 2, "value U16 R"},
    {"CompressedPortPriority", "", 1, 2, "value U8 R"},
    {"StpBridgeIdPriority", "Movra::NetU16", 2, 130,
     "priority Stp::CompressedBridgePriority V systemId Stp::BridgeSystemId V"},
    {"StpPortIdAndPriority", "Movra::NetU16", 2, 130,
     "priority Stp::CompressedPortPriority V portNumber Stp::PortNumber V"},
    {"StpBpduProtocolId", "Movra::NetU16", 2, 130, ""},
    {"StpBpduVersion", "", 1, 2, "value U8 R"},
    {"StpBpduType", "", 1, 2, "value U8 R"},
    {"CommonBpdu", "Mox::NrcPtrInterface", 4, 130,
     "protocolId Stp::StpBpduProtocolId L stpProtocolId Stp::StpBpduProtocolId N "
     "rstpProtocolId Stp::StpBpduProtocolId N version Stp::StpBpduVersion L "
     "stpVersion=0 Stp::StpBpduVersion N rstpVersion=2 Stp::StpBpduVersion N "
     "mstpVersion=3 Stp::StpBpduVersion N bpduType Stp::StpBpduType L "
     "stpConfigType=0 Stp::StpBpduType N stpTcnType=128 Stp::StpBpduType N rstpType=2 "
     "Stp::StpBpduType N "
     "protocolIdU16 U16 V"},
    {"StpBpduFlags", "Movra::NetU8", 1, 130, "tc Bool V unused U8 V tcAck Bool V"},
    {"StpConfigBpdu", "Stp::CommonBpdu", 35, 258,
     "flags Stp::StpBpduFlags L rootIdPriority Stp::StpBridgeIdPriority L "
     "rootIdAddr Movra::EthAddr L rootPathCostImpl Movra::NetU32 L "
     "bridgeIdPriority Stp::StpBridgeIdPriority L bridgeIdAddr Movra::EthAddr L "
     "portId Stp::StpPortIdAndPriority L messageAge Stp::TimerVal L maxAge Stp::TimerVal L "
     "helloTime Stp::TimerVal L fwdDelay Stp::TimerVal L rootPathCost U32 V "
     "messageAgeSeconds U8 V messageAgeFraction U8 V maxAgeSeconds U8 V maxAgeFraction U8 V "
     "helloTimeSeconds U8 V helloTimeFraction U8 V fwdDelaySeconds U8 V fwdDelayFraction U8 V"},
    {"StpTcnBpdu", "Stp::CommonBpdu", 4, 258, ""},
    {"RstpBpduFlags", "Stp::StpBpduFlags", 1, 258,
     "proposal Bool V portRole Stp::RstpBpduFlags::PortRole V learning Bool V forwarding Bool V "
     "agreement Bool V masterFlag Bool V"},
    {"RstpBpduFlags::PortRole", "", 4, 0,
     "master Stp::RstpBpduFlags::PortRole E alternateOrBackup Stp::RstpBpduFlags::PortRole E "
     "root Stp::RstpBpduFlags::PortRole E designated Stp::RstpBpduFlags::PortRole E"},
    {"RstpBpdu", "Stp::StpConfigBpdu", 36, 386,
     "rstpFlags Stp::RstpBpduFlags S version1Len U8 L rstpVersion1Len=0 U8 N"},
    {"PvstPvidTlv", "Mox::NrcPtrInterface", 6, 130,
     "typeCode Movra::NetU16 L len Movra::NetU16 L vlanId Movra::NetU16 L typeCodeU16 U16 V "
     "lenU16 U16 V vlanIdU16 U16 V pvstPvidType=0 U16 N pvstPvidLen=2 U16 N"},
    {"MstpConfigName", "", 32, 2,
     "configName0 U8 P configName1 U8 P configName2 U8 P configName3 U8 P configName4 U8 P "
     "configName5 U8 P configName6 U8 P configName7 U8 P configName8 U8 P configName9 U8 P "
     "configName10 U8 P configName11 U8 P configName12 U8 P configName13 U8 P configName14 U8 P "
     "configName15 U8 P configName16 U8 P configName17 U8 P configName18 U8 P configName19 U8 P "
     "configName20 U8 P configName21 U8 P configName22 U8 P configName23 U8 P configName24 U8 P "
     "configName25 U8 P configName26 U8 P configName27 U8 P configName28 U8 P configName29 U8 P "
     "configName30 U8 P configName31 U8 P"},
    {"MstpBpdu", "Stp::RstpBpdu", 102, 514,
     "version3LenImpl Movra::NetU16 L configIdFormat U8 L configName Stp::MstpConfigName L "
     "configRevisionLevelImpl Movra::NetU16 L configDigest Stp::MstpConfigDigest L "
     "cistIntRootPathCostImpl Movra::NetU32 L cistBridgeIdPriority Stp::StpBridgeIdPriority L "
     "cistBridgeIdAddr Movra::EthAddr L cistRemainingHops U8 L configIdFormat0=0 U8 N "
     "version3LenBase=64 U16 N maxHops=40 U8 N mstiConfigMessagesMax=64 U32 N configNameString "
     "String S "
     "configDigestHexStr String S mstiConfigMessages U32 Q mstiConfigMessagesRemainder U32 Q "
     "version3Len U16 V configRevisionLevel U16 V cistIntRootPathCost U32 V"},
    {"MstiBridgePriority", "", 1, 2,
     "value U8 M priority Stp::CompressedBridgePriority V unused U8 V defaultUnused=0 U8 N"},
    {"MstiPortPriority", "", 1, 2,
     "value U8 M priority Stp::CompressedPortPriority V unused U8 V defaultUnused=0 U8 N"},
    {"MstiConfigMessage", "Mox::NrcPtrInterface", 16, 130,
     "flags Stp::RstpBpduFlags L regionalRootBridgeIdPriority Stp::StpBridgeIdPriority L "
     "regionalRootAddr Movra::EthAddr L intRootPathCostImpl Movra::NetU32 L "
     "bridgePriority Stp::MstiBridgePriority L portPriority Stp::MstiPortPriority L "
     "remainingHops U8 L intRootPathCost U32 V"},
};

TEST(StpBpdu, IsPublished) {
  using Entry = Mox::IntrospectionReactor::Entry;
  // Both maps are keyed by the address of the type's table, which is how an entry names its owner.
  // The order of the entries is kept within each type and is compared below.
  std::map<Mox::TypeTable const*, std::vector<Entry>> own;
  std::map<Mox::TypeTable const*, std::vector<AttributeId>> inherited;
  for (Entry const& entry : Mox::IntrospectionReactor::global()->entries()) {
    if (entry.call == Entry::Call::attribute) own[entry.owner].push_back(entry);
    if (entry.call == Entry::Call::inheritedAttribute) {
      inherited[entry.owner].push_back(entry.attribute->id);
    }
  }
  std::size_t total = 0;
  for (Published const& expected : published) {
    SCOPED_TRACE(expected.name);
    Mox::MoxType const* const type = Mox::MoxType::typeNode(Mox::format("Stp::%s", expected.name));
    ASSERT_NE(type, nullptr);
    Mox::TypeTable const& table = type->table();
    EXPECT_EQ(table.size, expected.size);
    EXPECT_STREQ(table.base ? table.base->name : "", expected.base);
    if (type->base()) {
      // The base must know the type as well, and exactly once, so that a double registration
      // shows.
      auto const siblings = type->base()->derivedTypes();
      EXPECT_EQ(std::count(siblings.begin(), siblings.end(), type), 1);
    }
    std::istringstream attributes(expected.attributes);
    std::string name, attributeType;
    char kind;
    std::size_t place = 0;
    for (; attributes >> name >> attributeType >> kind; ++place) {
      SCOPED_TRACE(name);
      // Indexing the map creates an empty list for a type that was not told of. This check then
      // stops the test before the list is read past its end.
      ASSERT_LT(place, own[&table].size());
      Entry const& entry = own[&table][place];
      // Without '=' this is `npos`, and the substring below is then the whole name.
      std::size_t const sign = name.find('=');
      EXPECT_EQ(entry.attribute->name, name.substr(0, sign));
      if (sign != std::string::npos) {
        // A constant belongs to no object, so its field is found from a null one. For
        // "version3LenBase=64" the text must be "64".
        EXPECT_EQ(entry.attribute->type->text(entry.attribute->field(nullptr)).view(),
                  name.substr(sign + 1));
      }
      EXPECT_EQ(entry.attribute->id, expected.firstId + static_cast<AttributeId>(place));
      EXPECT_EQ(entry.attribute->type->table().name, attributeType);
      // `at` throws for a letter that is not in the table, so a slip in the list above cannot pass
      // as a kind without flags.
      EXPECT_EQ(entry.flags, test::flagsOfKind.at(kind).flags);
      EXPECT_EQ(entry.attribute->introspectionFlags(), test::flagsOfKind.at(kind).introspection);
    }
    // The loop ends with the expected list, so this finds attributes that are published beyond it.
    EXPECT_EQ(own[&table].size(), place);
    total += place;
  }
  // The sum of all rows, which guards the list itself: a group that fails to parse would end its
  // loop early.
  EXPECT_EQ(total, 132u);
  EXPECT_EQ(own[&Movra::NetU16::moxTable].size(), 4u);
  // 2 comes from the plain byte at the root, and 130 to 132 from the older flags in between, so
  // each level's numbers begin at a higher start.
  EXPECT_EQ(inherited[&RstpBpduFlags::moxTable], (std::vector<AttributeId>{2, 130, 131, 132}));
  // The three terms are the attributes of the common header, of the configuration BPDU and of the
  // RST BPDU.
  EXPECT_EQ(inherited[&MstpBpdu::moxTable].size(), 12u + 20u + 3u);
}

TEST(StpBpdu, EndsTheManifest) {
  // Names of nested types are collected apart, because the library has them after those of the
  // others. Both groups run in reverse order of the rows.
  std::string names;
  std::string nested;
  for (auto type = std::rbegin(published); type != std::rend(published); ++type) {
    // The rows leave out "Stp::", so a colon can only come from an enclosing type, as in
    // "RstpBpduFlags::PortRole".
    bool const isNested = std::string_view(type->name).find(':') != std::string_view::npos;
    (isNested ? nested : names) += std::string("Stp::") + type->name + '\0';
  }
  names += nested;
  std::ostringstream library;
  library << std::ifstream(STP_LIBRARY, std::ios::binary).rdbuf();
  // Each name ends with a zero byte and the search compares those too, so the names must lie in
  // the library in one unbroken run. If the file could not be read, the text is empty and nothing
  // is found.
  std::size_t const at = library.str().find(names);
  ASSERT_NE(at, std::string::npos);
  // The five characters behind the run must not begin another name of this namespace; a type that
  // is missing from the rows but listed last would show here.
  EXPECT_NE(library.str().substr(at + names.size(), 5), "Stp::") << "more names follow";
}

}  // namespace
}  // namespace Stp
