// A program that knows none of the types of libstp loads it and learns them all: from the record of
// the introspection service and, whether that was active or not, from the registry.

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <iostream>

#include "Mox/type/Introspection.h"
#include "tests/registry/Expected.h"

namespace {

using expected::Lines;
using expected::scopeOf;
using Mox::MoxAttr;
using Mox::MoxType;
using Service = Mox::IntrospectionReactor;
using Call = Service::Entry::Call;

// Read once, before main, so the forked child has it too. Const, because listed() hands out
// pointers into it.
std::vector<expected::Type> const types = expected::types();
// Counted by forcePointerAccessH below. loads() sets it back to zero just before it loads the
// library.
std::size_t pointerAccesses = 0;
bool failed = false;

// Notes a failure and carries on, so that one run reports every difference. `failed` is never
// cleared again and decides what loads() returns.
void expect(bool holds, std::string const& what) {
  if (!holds) std::cerr << "failed: " << what << "\n";
  failed |= !holds;
}

// Reports only the first difference. For {A, B} against {A, C} it says "behind A", is B, should be
// C. There is no line before the first, hence the test ahead of a[-1], and a list that stops early
// shows "(the end)".
void expectEqual(Lines const& seen, Lines const& wanted, std::string const& what) {
  auto const [a, b] = std::ranges::mismatch(seen, wanted);
  expect(seen == wanted, what + (a == seen.begin() ? "" : ", behind " + a[-1]) +
                             "\n  is:        " + (a == seen.end() ? "(the end)" : *a) +
                             "\n  should be: " + (b == wanted.end() ? "(the end)" : *b));
}

std::string text(Mox::Name const& name) { return std::string(name.view()); }

MoxType const& node(std::string const& name) {
  // Nothing catches what is thrown here, so a missing node ends the process. If that is the child,
  // main sees it as a nonzero status.
  MoxType const* const type = MoxType::typeNode(name.c_str());
  if (!type) throw std::runtime_error(name + " has no name node");
  return *type;
}

// Null means that types.txt does not list the name. Callers use this to tell another library's
// types, and scopes that are no class, from the listed ones.
expected::Type const* listed(std::string const& name) {
  auto const found = std::ranges::find(types, name, &expected::Type::name);
  return found == types.end() ? nullptr : &*found;
}

// What the library says, in the words of types.txt.

std::string list(std::vector<Mox::Name> const& names, std::vector<Mox::Name> const& typeNames) {
  // Names a, b with types T, U give " (a T, b U)", and no names give nothing. at() throws if there
  // are fewer types than names.
  std::string result;
  for (std::size_t i = 0; i < names.size(); ++i) {
    result += (i ? ", " : " (") + text(names[i]) + " " + text(typeNames.at(i));
  }
  return names.empty() ? "" : result + ")";
}

std::string line(MoxType const& type) {
  expected::Type const* const wanted = listed(type.table().name);
  // A size is compared only where types.txt states one. A size of 0 is printed regardless, so it
  // shows up as a difference where none is stated.
  bool const hasFixedSize = wanted && wanted->text.find(" size ") != std::string::npos;
  std::ostringstream out;
  out << (type.isEntity() ? "entity" : "")
      << (type.isValue() ? type.isEnumType() ? "enum" : "value" : "")
      << (type.isEntity() || type.isValue() ? " " : "layout ") << type.table().name;
  if (type.base()) out << " : " << type.base()->table().name;
  if (hasFixedSize || type.size() == 0) out << " size " << type.size();
  if (type.valAttr()) out << " with " << type.valAttr()->name;
  if (!type.hasGenericIfSupport()) out << " without reflection";
  return out.str() + list(type.constructorArgNameQ(), type.constructorArgTypeQ());
}

std::string line(Service::Entry const& entry) {
  MoxAttr const& attribute = *entry.attribute;
  std::ostringstream out;
  // The id goes out before std::hex and stays decimal, while the words after it are hexadecimal.
  // showbase puts no prefix on zero, which gives lines such as "130 name 0x20001 0x400 0 Name".
  out << attribute.id << " " << attribute.name << std::hex << std::showbase << " "
      << entry.flags.word0 << " " << entry.flags.word1 << " " << attribute.introspectionFlags()
      << " " << entry.type->table().name;
  if (entry.keyType) out << "[" << entry.keyType->table().name << "]";
  if (!text(attribute.keyAttrName()).empty()) {
    MoxAttr const* const key = attribute.keyAttr(*entry.owner);
    out << " by " << text(attribute.keyAttrName()) << " " << (key ? key->name : "null") << " "
        << attribute.collectionFlag();
  }
  return out.str() + list(attribute.creationArgNameQ(), attribute.creationArgTypeQ()) +
         list(attribute.parameterNameQ(), attribute.parameterTypeQ());
}

std::string line(MoxType const& owner, MoxAttr const& attribute) {
  // Builds the entry that the service would record for this attribute, so that registry and record
  // are put into words by the same code.
  return line({Call::attribute,
               {},
               &owner.table(),
               &attribute,
               attribute.flags(owner.table()),
               attribute.valueType(),
               attribute.keyType()});
}

Lines recordFrom(std::size_t first) {
  Lines lines;
  for (Service::Entry const& entry : std::span(Service::global()->entries()).subspan(first)) {
    // Needs entry.owner and entry.attribute, so it is called only for the three kinds of attribute
    // entry.
    auto const add = [&](char const* call) {
      lines.push_back(call + std::string(entry.owner->name) + " " + line(entry));
    };
    if (entry.call == Call::nameSpace) lines.push_back("namespace " + text(entry.nameSpace));
    if (entry.call == Call::type) lines.push_back(line(*entry.type));
    if (entry.call == Call::attribute) add("defined ");
    if (entry.call == Call::announcedAttribute) add("announced ");
    if (entry.call == Call::inheritedAttribute) add("inherited ");
    if (entry.call == Call::attrContextExit) lines.push_back("end of attribute");
    if (entry.call == Call::scopeExit) lines.push_back("end");
  }
  return lines;
}

// What it should say.

std::vector<expected::Attribute> wantedQueue(std::string const& name) {
  // Gathers what the type object should hold, base first, by recursion that ends at an empty name
  // or at one of the two Mox types below.
  std::vector<expected::Attribute> queue;
  if (name.empty() || name == "Mox::NrcPtrInterface") return queue;
  if (name == "Mox::Entity") return {{"name", "", "130 name 0x20001 0x400 0 Name", false}};
  expected::Type const* const type = listed(name);
  if (!type) {  // another library's, which has described it before
    for (MoxAttr const* const attribute : node(name).attributeQ()) {
      queue.push_back({attribute->name, "", line(node(name), *attribute), false});
    }
    // Its attributes were just taken from the registry itself, so all that is tested is that there
    // are some, and that the record has more entries with this owner than there are attributes.
    auto const& entries = Service::global()->entries();
    expect(!queue.empty() && std::ranges::count(entries, &node(name).table(),
                                                &Service::Entry::owner) > std::ssize(queue),
           name + " is described");
    return queue;
  }
  queue = wantedQueue(type->base);
  for (expected::Attribute const& own : type->attributes) {
    // An attribute that the type defines anew loses its inherited place and moves to the end:
    // inherited a, b and own a, c give b, a, c.
    std::erase_if(queue, [&](auto const& inherited) { return inherited.name == own.name; });
    queue.push_back(own);
  }
  return queue;
}

void addDescription(expected::Type const& type, Lines& lines) {
  auto const add = [&](std::string const& call, expected::Attribute const& attribute) {
    lines.push_back(call + " " + type.name + " " + attribute.text);
    // An attribute published as "defined" stands alone in the record; the others, inherited ones
    // included, are closed by a line of their own.
    if (call != "defined") lines.push_back("end of attribute");
  };
  lines.push_back(type.text);
  for (expected::Attribute const& inherited : wantedQueue(type.base)) add("inherited", inherited);
  // Nested types come between the inherited and the own attributes, each with its whole
  // description. The names need a "::", since scopeOf() returns one without it unchanged and the
  // type would count as nested in itself.
  for (expected::Type const& nested : types) {
    if (scopeOf(nested.name) == type.name) addDescription(nested, lines);
  }
  for (expected::Attribute const& own : type.attributes) add(own.call, own);
  lines.push_back("end");
}

// The types of each file that stand in no class.
std::vector<std::vector<expected::Type>> files() {
  std::vector<std::vector<expected::Type>> files;
  for (expected::Type const& type : types) {
    // Looks at the last type kept for the file, so the first one listed for a file has to be one
    // that stands in no class.
    if (files.empty() || files.back().back().file != type.file) files.emplace_back();
    if (!listed(scopeOf(type.name))) files.back().push_back(type);
  }
  return files;
}

Lines wantedRecord() {
  Lines lines;
  for (auto const& file : files()) {
    lines.push_back("namespace Stp");
    std::string open = "Stp";
    for (expected::Type const& type : file) {
      // Neighbours in the same scope share one namespace entry. Stp::A followed by Stp::X::B gives
      // "namespace Stp", A, "namespace X", B, "end", "end".
      if (std::string const scope = scopeOf(type.name); scope != open) {
        if (open != "Stp") lines.push_back("end");
        // The size of the literal counts its terminating null, so it is 5, the length of "Stp::".
        if (scope != "Stp") lines.push_back("namespace " + scope.substr(std::size("Stp:")));
        open = scope;
      }
      addDescription(type, lines);
    }
    lines.insert(lines.end(), open == "Stp" ? 1 : 2, "end");
  }
  return lines;
}

Lines wantedNodes() {
  Lines names;
  for (Lines const& file : expected::nameNodes()) {
    names.insert(names.end(), file.begin(), file.end());
  }
  return names;
}

Lines byFileAndName() {
  Lines names;
  for (auto& file : files()) {
    // Sorts a copy that files() has just made, so the order wantedRecord() relies on is untouched.
    std::ranges::sort(file, {}, &expected::Type::name);
    for (expected::Type const& type : file) names.push_back(type.name);
  }
  return names;
}

// `requests` is the order in which the type objects were asked for. Each makes its base's first.
void checkDerivedTypes(Lines const& requests) {
  std::map<MoxType const*, Lines> wanted;
  for (std::string const& name : requests) {
    // Climbs from the requested type to its bases, entering each under its own base. It stops
    // after the first base that is not listed, which still gets its entry.
    for (auto const* type = listed(name); type && !type->base.empty(); type = listed(type->base)) {
      Lines& siblings = wanted[node(type->name).base()];
      if (std::ranges::count(siblings, type->name) == 0) siblings.push_back(type->name);
    }
  }
  for (auto const& [base, names] : wanted) {
    Lines seen;
    for (MoxType const* const derived : base->derivedTypes()) {
      // A base may have derived types from elsewhere; these are left out of the comparison.
      if (listed(derived->table().name)) seen.push_back(derived->table().name);
    }
    expectEqual(seen, names, "the types derived from " + text(base->name()));
  }
}

void checkTypeObject(expected::Type const& wanted) {
  MoxType const& type = node(wanted.name);
  Lines seen = {line(type)};
  for (MoxAttr const* const attribute : type.attributeQ()) {
    seen.push_back(line(type, *attribute));
    // The lookup by the type and the one through its root attribute must lead to the very same
    // object, not just to an equal one.
    expect(type.attr(attribute->name) == attribute &&
               type.rootAttr()->attr(attribute->name).get() == attribute,
           wanted.name + " finds " + attribute->name + " by name");
  }
  Lines lines = {wanted.text};
  for (expected::Attribute const& attribute : wantedQueue(wanted.name)) {
    lines.push_back(attribute.text);
  }
  expectEqual(seen, lines, wanted.name);
  if (type.isEnumType()) {
    MoxAttr const* const value = type.rootAttr()->attr("value").get();
    expect(value && value == type.valAttr() && value->id == 1 && value->valueType() == &type,
           "the value of " + wanted.name);
  }
}

bool loads(bool active) {
  Service& service = *Service::global();
  expect(service.isActive(), "the service is active unless switched off");
  // Both counts must be taken before the library is loaded, as they separate what it adds from
  // what was there already.
  std::size_t const entriesBefore = service.entries().size();
  std::size_t const nodesBefore = MoxType::typeNodeNames().size();
  pointerAccesses = 0;
  service.isActiveIs(active);
  if (!dlopen(STP_LIBRARY, RTLD_NOW)) throw std::runtime_error(dlerror());
  // Only the loading happens with the service off. It is on again during the checks below, yet the
  // record, compared after them, must still have gained nothing if `active` is false.
  service.isActiveIs(true);

  Lines nodes;
  for (Mox::Name const& name : MoxType::typeNodeNames()) nodes.push_back(text(name));
  nodes.erase(nodes.begin(), nodes.begin() + static_cast<std::ptrdiff_t>(nodesBefore));
  expectEqual(nodes, wantedNodes(), "the name nodes");
  std::ranges::for_each(types, checkTypeObject);
  checkDerivedTypes(active ? byFileAndName() : wantedNodes());
  expectEqual(recordFrom(entriesBefore), active ? wantedRecord() : Lines(), "the record");

  // Those that libmox makes for its own types need not arrive here.
  std::size_t least = 0;
  // Each entity or layout accounts for at least two calls when the service is on. When it is off
  // there must be none at all.
  for (auto const& type : types) least += type.kind == "entity" || type.kind == "layout" ? 2 : 0;
  expect(active ? pointerAccesses >= least : pointerAccesses == 0, "pointer access is forced");

  if (failed) std::cerr << "(with the service " << (active ? "on" : "off") << ")\n";
  return !failed;
}

}  // namespace

// Takes the place of the library's.
void Mox::forcePointerAccessH(void const*) { ++pointerAccesses; }

int main() {
  // A library registers once in a process, so the other way takes a process of its own.
  pid_t const child = fork();
  // _exit keeps the child from running on into the parent's half. The fork comes before either
  // process has loaded the library.
  if (child == 0) _exit(loads(true) ? 0 : 1);
  int status = 0;
  waitpid(child, &status, 0);
  // The parent's own run comes first in the condition, so it takes place and reports even if the
  // child has failed. A child killed by a signal leaves a nonzero status as well.
  return loads(false) && status == 0 ? 0 : 1;
}
