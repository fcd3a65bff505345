#pragma once

// Values whose type objects cannot be made. A model file that uses them cannot be described.

#include "Movra/NetInt.h"

namespace ByHand {

/// Raises a range error when it is asked for its type object.
struct Refusing : Movra::NetU8 {
  using NetU8::NetU8;
  static Mox::TypeTable const moxTable;
};

/// Throws what is no exception class.
struct Throwing : Movra::NetU8 {
  using NetU8::NetU8;
  static Mox::TypeTable const moxTable;
};

}  // namespace ByHand
