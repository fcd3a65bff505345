#pragma once

#include "modelc/write/Writer.h"

namespace modelc {

/// What the attributes of an entity add to its class, to its reactor and to their source.
struct EntityParts : ClassParts {
  std::string initialisers;  // of the constructor's arguments
  std::string handlers;      // of the reactor
  std::string cases;         // that lead from an attribute's number to its handler
  std::string actions;       // what their rows point to; it stands in front of the table
  std::string definitions;   // of static members; they stand behind the table
};
EntityParts entityParts(Type const& type);

/// "FIRST, TEXT, TEXT", with the name, type and parameter of one argument put into each text. An
/// empty `first` is left out.
std::string listed(std::string first, std::vector<Argument> const& arguments, char const* text);
/// "Mox::Name name, std::uint16_t number": what makes an entity, with or without a name.
std::string makerParameters(bool withName, std::vector<Argument> const& arguments);

}  // namespace modelc
