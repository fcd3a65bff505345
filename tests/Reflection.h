#pragma once

// What a client of reflection does: it wraps values, asks wrappers, and hears their reports.

#include <gtest/gtest.h>

#include <functional>

#include "Mox/entity/EntityIf.h"
#include "tests/Outcome.h"

namespace test {

template <class T>
Mox::Ptr<Mox::GenericIf> wrap(T const& value, bool isConst = false) {
  return Mox::tableOf<T>().type()->genericIf(&value, isConst);
}

/// The arguments of a constructor or an action.
inline Mox::Ptr<Mox::GenericIf> list(Mox::GenericIf::List const& arguments) {
  return Mox::make<Mox::GenericIf::List_>(arguments);
}

/// The text of the answer to a request, "stored" where there is none, or the error that it raises.
inline std::string ask(Mox::Ptr<Mox::GenericIf> const& wrapper,
                       Mox::GenericIf::AttributeOp const& request,
                       Mox::Ptr<Mox::GenericIf> const& index = nullptr,
                       Mox::Ptr<Mox::GenericIf> const& value = nullptr) {
  return outcome([&]() -> Mox::String8 {
    Mox::Ptr<Mox::GenericIf> const answer = wrapper->attributeOp(request, index, value);
    return answer ? answer->strRep() : "stored";
  });
}

/// Writes down what a wrapper reports, each attribute's number with its key: "258 'Et1', 259, ".
struct Reports : Mox::GenericIfEntity::Client {
  void onAttribute(Mox::AttributeId id, Mox::Ptr<Mox::GenericIf const> const& key) override {
    EXPECT_FALSE(key && key->isConst());  // as the wrapper is
    heard += std::to_string(id) + (key ? " " + std::string(key->strRep().view()) : "") + ", ";
    if (then) std::exchange(then, nullptr)();
  }
  std::string take() { return std::exchange(heard, ""); }

  std::string heard;
  /// Runs within the next report.
  std::function<void()> then;
};

}  // namespace test
