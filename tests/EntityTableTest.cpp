// One run over every attribute of every entity type that is registered, so a new type joins by
// existing.

#include <gtest/gtest.h>

#include <deque>

#include "Mox/entity/EntityIf.h"
#include "tests/Outcome.h"
#include "tests/RandomModel.h"

namespace {

using Mox::AnyValue;
using Mox::Entity;
using Mox::GenericIf;
using Mox::make;
using Mox::MoxAttr;
using Mox::MoxType;
using Mox::Ptr;
using Mox::String8;
using Mox::ValueOps;
using Kind = MoxAttr::Kind;
using Op = GenericIf::AttributeOp;

/// The types of which entities can be made, bases before what derives from them.
std::vector<MoxType*> entityTypes(MoxType* from = Entity::_fwkType()) {
  std::vector<MoxType*> types;
  // A type whose table has no make is left out, but the walk still goes on to the types derived
  // from it.
  if (from->table().make) types.push_back(from);
  for (MoxType* const derived : from->derivedTypes()) {
    std::vector<MoxType*> const more = entityTypes(derived);
    types.insert(types.end(), more.begin(), more.end());
  }
  return types;
}

/// Notes what it is told: the number of the attribute, and the key.
class Listener : public Entity::NotifieeConst {
 public:
  explicit Listener(Entity& entity) {
    isRegisteredNotifieeIs(true);
    notifierIs(Ptr<Mox::PtrInterface const>(&entity));
  }
  // Reading empties the log, so each expectation covers just what came since the last call, and an
  // empty text means that nothing was told.
  std::string heard() { return std::exchange(heard_, ""); }

 protected:
  // Appends without a separator. A change of attribute 258 gives "258" and two of them give
  // "258258", so one notification too many fails the comparison just as a missing one does.
  void changed(Mox::AttributeId id, void const* key) override {
    heard_ += std::to_string(id);
    if (!key) return;
    MoxAttr const& attribute = *notifier()->fwkType()->table().find(id);
    // A key that comes with a single attribute stays out of the text, because child() and
    // reference() expect the bare number.
    if (attribute.isSingle) return;
    auto const& members = Mox::Collection::of(*moxNotifier(), attribute);
    heard_ += std::string(" ") + members.keyOps().text(key).data();
  }

 private:
  std::string heard_;
};

/// An entity of some type with everyone who can see it.
class Visit {
 public:
  Visit(MoxType const* type, test::Random& random)
      : random_(random), entity_(newEntity(type->table())) {}

  // Sends each attribute to the check that fits it. The order of the questions matters: owned and
  // referencing attributes may be single or collections, so isSingle has to be asked before the
  // kind.
  void everyAttribute() {
    entity_->fwkType()->table().forEach([&](MoxAttr const& attribute) {
      SCOPED_TRACE(std::string(entity_->fwkType()->table().name) + "::" + attribute.name);
      EXPECT_EQ(entity_->attributeString(attribute.id), attribute.name);
      EXPECT_EQ(writable_->attributeId(attribute.name), attribute.id);
      if (attribute.action) return action(attribute);
      if (attribute.isSingle) {
        return attribute.kind == Kind::owned ? child(attribute) : reference(attribute);
      }
      switch (attribute.kind) {
        case Kind::values:
        case Kind::references:
        case Kind::owned:
          return collection(attribute);
        default:
          return attribute.isReadOnly() ? readOnly(attribute) : setting(attribute);
      }
    });
  }

 private:
  // Makes an entity named "one" with random values for the rows that are constructor arguments, in
  // table order. A pointer argument gets an entity of its own by recursion, which adds to
  // arguments_ while the outer call still holds pointers into it.
  Ptr<Entity> newEntity(Mox::TypeTable const& table) {
    if (&table == &Entity::moxTable) return make<Entity>("one");
    std::vector<void const*> arguments;
    table.forEach([&](MoxAttr const& attribute) {
      if (!attribute.argument) return;
      void* const value = arguments_.emplace_back(*attribute.type).get();
      random_.fill(*attribute.type, value);
      if (attribute.type->target) {
        attribute.type->targetIs(value, newEntity(attribute.type->table()).get());
      }
      arguments.push_back(value);
    });
    Ptr<Entity> const entity = table.make("one", arguments.data());
    auto argument = arguments.begin();
    // Walks the rows again in the same order and skips the same ones, which keeps the iterator in
    // step. With arguments in the first and third rows, the third is compared with arguments[1].
    table.forEach([&](MoxAttr const& attribute) {
      if (!attribute.argument) return;
      EXPECT_TRUE(attribute.type->equals(attribute.field(entity.get()), *argument++));
    });
    return entity;
  }

  // For a pointer type the value is ignored and a new entity is wrapped, so two calls give two
  // targets.
  Ptr<GenericIf> wrap(ValueOps const& type, void const* value) {
    if (type.target) return MoxType::genericIf(newEntity(type.table()), false);
    return type.table().type()->genericIf(value, false);
  }
  // Turns a request into text that can be compared: "nothing" for a null result, the printed value
  // for another, and the exception with its message where the request is refused.
  static std::string answer(Ptr<GenericIf> const& wrapper, Op const& request,
                            Ptr<GenericIf const> const& index = nullptr,
                            Ptr<GenericIf> const& value = nullptr) {
    return outcome([&]() -> String8 {
      Ptr<GenericIf> const result = wrapper->attributeOp(request, index, value);
      if (!result) return "nothing";
      EXPECT_EQ(result->isConst(), wrapper->isConst());
      return result->strRep();
    });
  }
  // Reads the entity without its wrappers, from the field if the row has one and through the
  // getter otherwise. Comparing it with answer() checks one route against another.
  std::string text(MoxAttr const& attribute) {
    AnyValue value(*attribute.type);
    if (attribute.field) return attribute.type->text(attribute.field(entity_.get())).data();
    attribute.get(entity_.get(), nullptr, value.get());
    return attribute.type->text(value.get()).data();
  }

  void readOnly(MoxAttr const& attribute) {
    Ptr<GenericIf> const value = wrap(*attribute.type, nullptr);
    std::string const held = text(attribute);
    for (auto const& wrapper : {writable_, fixed_}) {
      EXPECT_EQ(answer(wrapper, {attribute.id, Op::read}), held);
    }
    EXPECT_EQ(answer(writable_, {attribute.id, Op::write}, nullptr, value),
              std::string("Mox::OpNotSupportedException: ") + attribute.name);
    EXPECT_EQ(text(attribute), held);
    EXPECT_EQ(listener_->heard(), "");
  }

  // A value that the setter takes and that the entity does not hold.
  void otherValue(MoxAttr const& attribute, void* value) {
    // Draws until a value prints differently from the present one and passes the setter. Narrow
    // limits may reject nearly every draw, so the number of tries is large.
    for (int tries = 0; tries < 1000000; ++tries) {
      random_.fill(*attribute.type, value);
      if (attribute.type->text(value) == text(attribute).c_str()) continue;
      try {
        // The setter is tried on another entity of the same type, so the one under test neither
        // changes nor notifies. A RangeException just leads to the next draw.
        Ptr<Entity> const trial = newEntity(entity_->fwkType()->table());
        attribute.set(trial.get(), nullptr, value);
        return trial->isNondestructingIs(false);
      } catch (Mox::RangeException const&) {
      }
    }
    FAIL() << "found no other value for " << attribute.name;
  }

  void setting(MoxAttr const& attribute) {
    std::string const name = attribute.name;
    std::string const id = std::to_string(attribute.id);
    AnyValue value(*attribute.type);
    otherValue(attribute, value.get());
    std::string const expected = attribute.type->text(value.get()).data();
    Ptr<GenericIf> const wrapped = wrap(*attribute.type, value.get());

    // The requests that must be refused come first; the silence checked after them shows that none
    // got as far as a change.
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::write}, nullptr, wrapped),
              "Mox::ConstException: attempting to modify a const instance");
    EXPECT_EQ(answer(writable_, {attribute.id, Op::write}), "Mox::TypeException: " + name);
    EXPECT_EQ(answer(writable_, {attribute.id, Op::read}, wrapped),
              "Mox::BadIndexAttrException: " + name);
    EXPECT_EQ(answer(writable_, {attribute.id, Op::del}), "Mox::OpNotSupportedException: " + name);
    EXPECT_EQ(listener_->heard(), "");

    Ptr<GenericIf> const before =
        writable_->attributeOp({attribute.id, Op::read}, nullptr, nullptr);
    // The first write is a change and is heard, say as "258"; the second brings the same value and
    // has to be silent.
    for (int times = 0; times < 2; ++times) {
      EXPECT_EQ(answer(writable_, {attribute.id, Op::write}, nullptr, wrapped), "nothing");
      EXPECT_EQ(listener_->heard(), times == 0 ? id : "");
    }
    EXPECT_EQ(text(attribute), expected);
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::read}), expected);

    // The same rule holds for the setter called directly, which also returns the entity to its old
    // value.
    for (int times = 0; times < 2; ++times) {
      attribute.set(entity_.get(), nullptr, before->voidPtrIs(before->type()));
      EXPECT_EQ(listener_->heard(), times == 0 ? id : "");
    }
    EXPECT_EQ(answer(writable_, {attribute.id, Op::read}), before->strRep().data());
  }

  void reference(MoxAttr const& attribute) {
    std::string const name = attribute.name;
    // The cast relies on everyAttribute() sending owned attributes to child() instead. A single
    // reference has a collection too, which tells the table of the type it may point to.
    auto& held =
        static_cast<Mox::AnyReferenceCollection&>(Mox::Collection::of(*entity_, attribute));
    // Equal in all but identity.
    Ptr<Entity> const targets[] = {newEntity(held.memberTable()), newEntity(held.memberTable()),
                                   nullptr};
    // Every step is a change, the one from the first target to the second too, so each is heard
    // once and its repeat is not. The null at the end clears the reference.
    for (Ptr<Entity> const& target : targets) {
      for (int times = 0; times < 2; ++times) {
        EXPECT_EQ(answer(writable_, {attribute.id, Op::write}, nullptr,
                         MoxType::genericIf(target, false)),
                  "nothing");
        EXPECT_EQ(listener_->heard(), times == 0 ? std::to_string(attribute.id) : "");
      }
      Ptr<Mox::GenericIfEntity> const read(
          fixed_->attributeOp({attribute.id, Op::read}, nullptr, nullptr));
      // Stops on a mismatch, so the next line can take a null read to mean that null was written.
      ASSERT_EQ(read == nullptr, target == nullptr);
      EXPECT_TRUE(!read || (read->obj() == target.get() && read->isConst()));
    }

    EXPECT_EQ(answer(writable_, {attribute.id, Op::read}, fixed_),
              "Mox::BadIndexAttrException: " + name);
    for (auto const op : {Op::count, Op::version, Op::contains, Op::del}) {
      EXPECT_EQ(answer(writable_, {attribute.id, op}), "Mox::OpNotSupportedException: " + name);
    }
    EXPECT_THROW(writable_->attributeIteratorConst(attribute.id), Mox::UnknownAttrException);
  }

  // An action is called by a read whose index is the list of its arguments. Each list here is too
  // short or too long, so the requests have to be refused.
  void action(MoxAttr const& attribute) {
    std::string const name = attribute.name;
    auto const& parameters = attribute.action->parameterNames;
    EXPECT_EQ(answer(writable_, {attribute.id, Op::write}),
              "Mox::OpNotSupportedException: " + name);
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::read}),
              "Mox::TypeException: Mox::GenericIf::List_");
    GenericIf::List list;
    for (ValueOps const* const type : attribute.action->parameterTypes) {
      // The list holds the arguments given so far, so its size is the position of the first
      // missing one. With two parameters, the empty list is refused with the name of parameter 0,
      // and the list of one with that of parameter 1.
      EXPECT_EQ(answer(fixed_, {attribute.id, Op::read}, make<GenericIf::List_>(list)),
                std::string("Mox::TypeException: ") + parameters[list.size()]);
      list.push_back(wrap(*type, nullptr));
    }
    list.push_back(nullptr);
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::read}, make<GenericIf::List_>(list)),
              "Mox::UnknownArgException: " + name);
    EXPECT_EQ(listener_->heard(), "");
  }

  /// Constructor arguments for a member; `key` is its name, or the argument that it is keyed by.
  GenericIf::List argumentsFor(Mox::EntityCollection const& owned, Ptr<GenericIf> const& key) {
    GenericIf::List list;
    if (owned.takesName()) list.push_back(key);
    owned.memberTable().forEach([&](MoxAttr const& argument) {
      if (!argument.argument) return;
      AnyValue any(*argument.type);
      random_.fill(*argument.type, any.get());
      // The key must stand in the place of the argument it is taken from, or the member would be
      // filed under a random key and reads by index would miss it.
      bool const isKey = std::string_view(argument.name) == owned.keyName();
      list.push_back(isKey ? key : wrap(*argument.type, any.get()));
    });
    return list;
  }

  void child(MoxAttr const& attribute) {
    std::string const name = attribute.name;
    std::string const id = std::to_string(attribute.id);
    auto& held = static_cast<Mox::EntityCollection&>(Mox::Collection::of(*entity_, attribute));
    GenericIf::List list = argumentsFor(held, Mox::Name::_fwkType()->genericIf("'one'", true));
    Ptr<GenericIf> const arguments = make<GenericIf::List_>(list);
    list.push_back(arguments);
    EXPECT_EQ(answer(writable_, {attribute.id, Op::write}, nullptr, make<GenericIf::List_>(list)),
              "Mox::UnknownArgException: " + name);
    EXPECT_EQ(answer(writable_, {attribute.id, Op::write}),
              "Mox::TypeException: Mox::GenericIf::List_");
    EXPECT_EQ(answer(writable_, {attribute.id, Op::del}, fixed_),
              "Mox::BadIndexAttrException: " + name);
    EXPECT_EQ(answer(writable_, {attribute.id, Op::count}),
              "Mox::OpNotSupportedException: " + name);
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::read}), "nothing");

    std::string const way =
        std::string("Entity(") + Mox::valueToStrep(entity_->name()).data() + ", '" + name + "')";
    for (int times = 0; times < 2; ++times) {
      EXPECT_EQ(answer(writable_, {attribute.id, Op::write}, nullptr, arguments), way);
      EXPECT_EQ(listener_->heard(), times == 0 ? id : "");
    }
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::read}), way);
    // Held across the removal, so that the child outlives it and can be asked for its parent.
    Ptr<Entity> const made = held.entityAt(&Mox::noKey);
    EXPECT_EQ(made->name(), held.takesName() ? "one" : "");
    for (int times = 0; times < 2; ++times) {
      EXPECT_EQ(answer(writable_, {attribute.id, Op::del}) == "nothing", times != 0);
      EXPECT_EQ(listener_->heard(), times == 0 ? id : "");
    }
    EXPECT_EQ(made->parent(), nullptr);
  }

  // Takes one random key through its life: absent, written twice, counted, read, removed twice.
  // The kinds differ in what a write takes and what a read answers.
  void collection(MoxAttr const& attribute) {
    auto& members = Mox::Collection::of(*entity_, attribute);
    AnyValue key(members.keyOps());
    random_.fill(members.keyOps(), key.get());
    Ptr<GenericIf> const index = wrap(members.keyOps(), key.get());
    std::string const told = std::to_string(attribute.id) + " " + index->strRep().data();

    Ptr<GenericIf> value;   // what a write takes
    Ptr<GenericIf> member;  // what a read answers then
    if (attribute.kind == Kind::values) {
      ValueOps const& type = static_cast<Mox::AnyValueCollection&>(members).memberOps();
      AnyValue any(type);
      while (type.isDefault(any.get())) random_.fill(type, any.get());
      value = member = wrap(type, any.get());
    } else if (attribute.kind == Kind::references) {
      Ptr<Entity> const target =
          newEntity(static_cast<Mox::AnyReferenceCollection&>(members).memberTable());
      value = member = MoxType::genericIf(target, false);
    } else {
      value =
          make<GenericIf::List_>(argumentsFor(static_cast<Mox::EntityCollection&>(members), index));
    }
    // An owned member finds its key among its constructor arguments, so the write gets no index;
    // reading and removing still use it.
    Ptr<GenericIf const> const at = attribute.kind == Kind::owned ? nullptr : index;
    // For owned members the pointer is still null here, so only the branch for values may follow
    // it.
    std::string const none =
        attribute.kind == Kind::values ? defaultText(*member->type()) : "nothing";

    EXPECT_EQ(answer(writable_, {attribute.id, Op::read}, index), none);
    for (int times = 0; times < 2; ++times) {
      Ptr<GenericIf> const made = writable_->attributeOp({attribute.id, Op::write}, at, value);
      // Where the write answers with a member, that is what later reads must print; otherwise the
      // value written stays the measure.
      if (made) member = made;
      EXPECT_EQ(listener_->heard(), times == 0 ? told : "");
    }
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::count}), "1");
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::contains}, index), "true");
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::read}, index), member->strRep().data());

    std::string const removed = answer(writable_, {attribute.id, Op::del}, index);
    EXPECT_EQ(removed, member->strRep().data());
    EXPECT_EQ(listener_->heard(), told);
    EXPECT_EQ(answer(writable_, {attribute.id, Op::del}, index), none);
    EXPECT_EQ(listener_->heard(), "");
    EXPECT_EQ(answer(fixed_, {attribute.id, Op::count}), "0");
  }

  static std::string defaultText(MoxType const& type) {
    return type.genericIf(static_cast<void const*>(nullptr), false)->strRep().data();
  }

  // Fields are initialized in this order, and newEntity() runs while entity_ is being set, so the
  // generator and the arguments have to stand before it. The listener and the wrappers need
  // entity_ and come after.
  test::Random& random_;
  // A deque keeps its elements in place as it grows at the end, so the pointers that newEntity()
  // has collected survive its recursive calls.
  std::deque<AnyValue> arguments_;
  Ptr<Entity> const entity_;
  Ptr<Listener> const listener_ = make<Listener>(*entity_);
  Ptr<GenericIf> const writable_ = MoxType::genericIf(entity_, false);
  Ptr<GenericIf> const fixed_ = MoxType::genericIf(entity_, true);
};

TEST(EntityTable, EveryAttributeIsTheSameThroughEveryDoor) {
  test::Random random(1);
  std::vector<MoxType*> const types = entityTypes();
  // Without a lower bound, a run that finds no types would pass without checking anything.
  EXPECT_GE(types.size(), 10u);
  // The generator is shared, so the values that a type gets depend on the types visited before it.
  for (MoxType* const type : types) Visit(type, random).everyAttribute();
}

}  // namespace
