#include <iostream>

#include "Stp/StpTypes.h"

int main() { std::cout << "bridge priority " << Stp::BridgePriority(4096).value() << '\n'; }
