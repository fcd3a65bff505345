#pragma once

#include <map>

#include "Mox/type/Type.h"

namespace test {

struct AttributeFlags {
  Mox::MoxAttr::AttrFlags flags;
  Mox::MoxAttr::MoxAttrIntrospectionFlags introspection;
};

/// What each kind of attribute of a value or layout is published with, by the letter that stands
/// for it in the tests' tables.
inline std::map<char, AttributeFlags> const flagsOfKind = {
    {'M', {{0x0022010f, 0x00000400}, 2}},  // member and constructor argument
    {'R', {{0x00220109, 0x40000400}, 2}},  // the same without a setter
    {'P', {{0x00220107, 0x00000400}, 2}},  // member, no argument
    {'L', {{0x00220103, 0x00000400}, 2}},  // field of a layout
    {'V', {{0x00220007, 0x00000400}, 0}},  // view
    {'S', {{0x00020003, 0x00000400}, 0}},  // computed
    {'Q', {{0x00020001, 0x00000400}, 0}},  // computed, read only
    {'H', {{0x00220001, 0x40000400}, 0}},  // hash
    {'X', {{0x01820003, 0x00000400}, 0}},  // indexed
    {'N', {{0x00220001, 0x40000410}, 0}},  // constant
    {'E', {{0x00020001, 0x40200400}, 0}},  // enumerator
};

}  // namespace test
