// A user who finds the types by reflection alone, and so names nothing that libstp has.

#include "Mox/type/Type.h"

int main() { return Mox::MoxType::typeNode("Stp::Config") == nullptr; }
