// What libstp publishes is checked by standalone/IntrospectionTest.cpp, in a process of its own.

#include <gtest/gtest.h>

#include "Mox/entity/internal/Rows.h"
#include "Mox/log/Connection.h"
#include "Mox/type/Introspection.h"
#include "tests/Outcome.h"
#include "tests/registry/Expected.h"

namespace {

using Mox::ModelFile;
using Mox::MoxAttr;
using Mox::MoxType;
using Mox::TypeTable;
using Service = Mox::IntrospectionReactor;

/// Tables written by hand; `which` tells them apart.
template <int which>
struct Made {
  static inline TypeTable table;
  static MoxType* type() { return Mox::typeObject<MoxType, Made>(table); }
  static TypeTable const* as(char const* name, std::span<MoxAttr const> rows = {}) {
    table = {name, TypeTable::Kind::value, 1, nullptr, rows, &type};
    return &table;
  }
};

/// A type whose object cannot be made.
TypeTable const unmade = {
    "Broken::Unmade", TypeTable::Kind::value, 1, nullptr, {}, []() -> MoxType* { throw 7; }};

/// Registers the files and returns what the service was told: "Net{ Port{ speed } }".
std::string registered(std::vector<ModelFile const*> const& files) {
  using Call = Service::Entry::Call;
  auto const& entries = Service::global()->entries();
  std::size_t const before = entries.size();
  Mox::registerModels(files);
  std::ostringstream told;
  for (Service::Entry const& entry : std::span(entries).subspan(before)) {
    if (entry.call == Call::nameSpace) told << entry.nameSpace << "{ ";
    if (entry.call == Call::type) told << entry.type->name() << "{ ";
    if (entry.attribute) told << entry.attribute->name << " ";
    if (entry.call == Call::scopeExit) told << "} ";
  }
  return told.str();
}

TEST(Registration, EndsOnlyTheDescriptionThatFails) {
  static Mox::ValueOps failing = Mox::valueOps<bool>;
  failing.table = []() -> TypeTable const& { Mox::throwRangeException("no such type"); };
  static MoxAttr rows[] = {Mox::enumeratorRow<bool>("good", 2), Mox::enumeratorRow<bool>("bad", 3),
                           Mox::enumeratorRow<bool>("late", 4)};
  rows[1].type = &failing;
  static TypeTable const* const half[] = {
      Made<0>::as("Half::First"), Made<1>::as("Half::Inner::Outer"),
      Made<2>::as("Half::Inner::Outer::Failing", rows), Made<3>::as("Half::Last")};
  static TypeTable const* const broken[] = {Made<4>::as("Broken::Before"), &unmade,
                                            Made<5>::as("Broken::Behind")};
  static TypeTable const* const whole[] = {Made<6>::as("Whole::A::B::Deep", {rows, 1}),
                                           Made<7>::as("Whole::AB::Beside"),
                                           Made<8>::as("Whole::Top")};
  static ModelFile const files[] = {
      {"HalfFile", "Half", half}, {"BrokenFile", "Broken", broken}, {"WholeFile", "Whole", whole}};

  testing::internal::CaptureStderr();
  EXPECT_EQ(registered({&files[0], &files[1], &files[2]}),
            "Half{ First{ } Inner{ Outer{ Failing{ good } } } } "
            "Whole{ A{ B{ Deep{ good } } } AB{ Beside{ } } Top{ } } ");
  EXPECT_EQ(registered({&files[0], &files[2]}), "") << "no file is described twice";
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "HalfFile: the description is incomplete: no such type\n"
            "BrokenFile: the description is incomplete: unknown error\n"
            "BrokenFile: Broken::Unmade is not registered: unknown error\n");
  for (ModelFile const& file : files) {
    for (TypeTable const* const type : file.types) {
      EXPECT_EQ(MoxType::typeNode(type->name), type == &unmade ? nullptr : type->type());
    }
  }
}

/// An entity of that type, made with the default value of each argument.
Mox::Ptr<Mox::Entity> anyEntity(TypeTable const& table) {
  std::deque<Mox::AnyValue> values;
  std::vector<void const*> arguments;
  table.forEach([&](MoxAttr const& attribute) {
    if (attribute.argument) arguments.push_back(values.emplace_back(*attribute.type).get());
  });
  return table.make("any", arguments.data());
}

TEST(Registration, AReadOnlyAdapterNamesWhatItRefuses) {
  for (expected::Type const& listed : expected::types()) {
    if (listed.kind != "entity") continue;
    MoxType const& type = *MoxType::typeNode(listed.name.c_str());
    auto const directory = Mox::make<Mox::Dir>("published");
    Mox::Ptr<Mox::Entity> const entity = anyEntity(type.table());
    Mox::NboAttrLog::Connection log(directory, nullptr);
    directory->entityIs(entity);
    log.toSend();  // the first state is written
    auto const adapter = entity->moxNboAttrLogSa(log.out());
    ASSERT_TRUE(adapter) << listed.name;
    adapter->flagsIs(Mox::StreamAdapter::readOnly);

    for (expected::Attribute const& declared : listed.attributes) {
      MoxAttr const& attribute = *type.attr(declared.name.c_str());
      Mox::AnyValue key(attribute.keyOps ? *attribute.keyOps : Mox::valueOps<bool>);
      EXPECT_EQ(outcome([&] {
                  adapter->doNotification(attribute.id, key.get());
                  return "passed over";
                }),
                declared.isRefused ? "Mox::InternalException: " + declared.name +
                                         " of a read-only replica cannot be changed"
                                   : "passed over")
          << listed.name << "::" << declared.name;
    }
  }
  EXPECT_THROW(Mox::StreamAdapter::doThrowReadOnly(nullptr), Mox::InternalException);
}

}  // namespace
