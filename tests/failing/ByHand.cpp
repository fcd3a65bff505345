/*
 * Builds by hand two type tables whose last entry is a function that throws instead of returning a
 * type, so the failure comes when that function is called and not while the constinit tables are
 * set up.
 */
#include "tests/failing/ByHand.h"

#include "Mox/type/Introspection.h"

namespace ByHand {

using Mox::TypeTable;

static Mox::MoxType* refuse() { Mox::throwRangeException("no such type"); }
// An int gets past handlers written for exception classes; only a handler for int or a catch-all
// stops it.
static Mox::MoxType* throwANumber() { throw 7; }

constinit TypeTable const Refusing::moxTable = {
    "ByHand::Refusing", TypeTable::Kind::value, sizeof(Refusing), nullptr, {}, &refuse};
constinit TypeTable const Throwing::moxTable = {
    "ByHand::Throwing", TypeTable::Kind::value, sizeof(Throwing), nullptr, {}, &throwANumber};

}  // namespace ByHand

namespace Half {
extern Mox::ModelFile const Half_model;
}
namespace Whole {
extern Mox::ModelFile const Whole_model;
}

/// Asks for the registration of two of the files once more.
extern "C" MOX_API void registerAgain() {
  Mox::ModelFile const* const files[] = {&Half::Half_model, &Whole::Whole_model};
  Mox::registerModels(files);
}
