// What libstp publishes is checked by standalone/IntrospectionTest.cpp, in a process of its own.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "Mox/entity/internal/Rows.h"
#include "Mox/log/Connection.h"
#include "Mox/type/Introspection.h"
#include "tests/Outcome.h"
#include "tests/registry/Expected.h"

namespace {

using Mox::MoxAttr;
using Mox::MoxType;
using Mox::TypeTable;
using Service = Mox::IntrospectionReactor;

/// What the service is told during that step: "Net{ Port{ speed } }".
std::string toldDuring(std::function<void()> const& step) {
  using Call = Service::Entry::Call;
  // The reference is taken before the step and the span after it, so entries that the step appends
  // are seen even if the list has moved its storage. Only what lies behind the old size is put
  // into words.
  auto const& entries = Service::global()->entries();
  std::size_t const before = entries.size();
  step();
  std::ostringstream told;
  for (Service::Entry const& entry : std::span(entries).subspan(before)) {
    if (entry.call == Call::nameSpace) told << entry.nameSpace << "{ ";
    if (entry.call == Call::type) told << entry.type->name() << "{ ";
    if (entry.attribute) told << entry.attribute->name << " ";
    // A scope's end closes a namespace and a type alike, so the braces nest as the calls did: a
    // type with one attribute gives "First{ value } ".
    if (entry.call == Call::scopeExit) told << "} ";
  }
  return told.str();
}

// The library is that of the model files in failing/.
TEST(Registration, EndsOnlyTheDescriptionThatFails) {
  void* library = nullptr;
  testing::internal::CaptureStderr();
  // Loading runs the library's static initializers, and the descriptions are made there. Hence
  // stderr is captured before the load, and RTLD_NOW binds its functions at once.
  EXPECT_EQ(toldDuring([&] { library = dlopen(FAILING_LIBRARY, RTLD_NOW); }),
            "Half{ First{ value } Inner{ Failing{ Kind{ plain } good } } } "
            "Whole{ A{ B{ Deep{ good } } } AB{ Beside{ near } } Top{ high } } ");
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Half: the description is incomplete: no such type\n"
            "Broken: the description is incomplete: unknown error\n"
            "Broken: Broken::Unmade is not registered: unknown error\n");
  ASSERT_TRUE(library) << dlerror();
  // The symbol is looked up under its plain name. A second registration adds no entry, so the told
  // text is empty.
  EXPECT_EQ(toldDuring(reinterpret_cast<void (*)()>(dlsym(library, "registerAgain"))), "")
      << "no file is described twice";

  // Half::Last and the two names in Broken are absent from the told text above, yet they have
  // nodes: a failed description does not take away the types registered beside it.
  for (char const* const name :
       {"Half::First", "Half::Inner::Failing", "Half::Inner::Failing::Kind", "Half::Last",
        "Broken::Before", "Broken::Behind", "Whole::A::B::Deep", "Whole::AB::Beside",
        "Whole::Top"}) {
    MoxType const* const type = MoxType::typeNode(name);
    EXPECT_STREQ(type ? type->table().name : "no node", name);
  }
  EXPECT_EQ(MoxType::typeNode("Broken::Unmade"), nullptr);
}

/// An entity of that type, made with the default value of each argument.
Mox::Ptr<Mox::Entity> anyEntity(TypeTable const& table) {
  // A deque leaves its elements in place as it grows, so the pointers gathered below stay valid
  // until `make` has read them. They stand in the order of the arguments.
  std::deque<Mox::AnyValue> values;
  std::vector<void const*> arguments;
  table.forEachArgument([&](MoxAttr const& attribute) {
    arguments.push_back(values.emplace_back(*attribute.type).get());
  });
  return table.make("any", arguments.data());
}

TEST(Registration, AReadOnlyAdapterNamesWhatItRefuses) {
  for (expected::Type const& listed : expected::types()) {
    if (listed.kind != "entity") continue;
    MoxType const* const type = MoxType::typeNode(listed.name.c_str());
    ASSERT_TRUE(type) << listed.name;
    auto const directory = Mox::make<Mox::Dir>("published");
    Mox::Ptr<Mox::Entity> const entity = anyEntity(type->table());
    Mox::NboAttrLog::Connection log(directory, nullptr);
    directory->entityIs(entity);
    log.toSend();  // the first state is written
    auto const adapter = entity->moxNboAttrLogSa(log.out());
    ASSERT_TRUE(adapter) << listed.name;
    adapter->flagsIs(Mox::StreamAdapter::readOnly);

    for (expected::Attribute const& declared : listed.attributes) {
      MoxAttr const* const attribute = type->attr(declared.name.c_str());
      ASSERT_TRUE(attribute) << listed.name << "::" << declared.name;
      // An attribute without key operations has no key, but `get` needs a value to point to, so a
      // bool fills the place.
      Mox::AnyValue key(attribute->keyOps ? *attribute->keyOps : Mox::valueOps<bool>);
      // A refused attribute must raise an error with its own name in it; the others must return
      // without one.
      EXPECT_EQ(outcome([&] {
                  adapter->doNotification(attribute->id, key.get());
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
