#pragma once

// Spanning-tree frames as text, for traces. The layouts print through their own stream operators;
// that of an MST BPDU believes the length that the frame itself states, so it is for frames known
// to be whole.

#include <span>

#include "Stp/StpBpdu.h"

namespace Stp {

/// Prints an MST BPDU from the bytes received, whatever it says of its length: the MSTI messages
/// that it announces, as far as they are whole. In the region's name a `?` stands for each byte
/// that is no printable ASCII, so that no sender adds lines to a trace. A range error if the bytes
/// end before the messages begin.
STP_API std::ostream& printMstpBpdu(std::ostream& stream, std::span<std::uint8_t const> frame);

/// Sixteen lower-case pairs joined by colons.
STP_API Mox::String8 configDigestHexStr(MstpConfigDigest const& digest);

}  // namespace Stp
