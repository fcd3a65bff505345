#pragma once

#include <vector>

#include "Mox/base/Notifiee.h"
#include "Mox/type/Type.h"

namespace Mox {

/// Reflection: a value or an entity behind an interface that needs no knowledge of its type.
///
/// A read answers a new wrapper of a copy, read-only when this wrapper is. Every check of a request
/// comes before the change that it asks for.
class MOX_API GenericIf : public PtrInterface::NotifieeConst {
 public:
  struct AttributeOp {
    using OpId = std::uint32_t;
    enum : OpId {
      read = 0,
      count = 1,     // of a collection's members
      version = 2,   // a collection's change counter
      contains = 3,  // whether a collection has a key
      write = 128,
      del = 129,
      equal = 256,  // these are asked of attribute 0, the value itself
      notEqual,
      greater,
      less,
      greaterOrEqual,
      lessOrEqual,
      isDefault,
    };
    bool modifies() const { return op >= 128 && op <= 255; }

    AttributeId id;
    OpId op;
  };

  /// Constructor arguments in order; an element may be null.
  struct MOX_API List : std::vector<Ptr<GenericIf>> {
    using vector::vector;
    static MoxType* _fwkType();
  };
  class List_;
  class AttributeIteratorConst;

  bool isConst() const { return isConst_; }

  virtual MoxType* type() const = 0;
  /// The address of the value or entity, for a type object that it answers to; else a type error.
  virtual void* voidPtrIs(Ptr<MoxType const> const& type) const = 0;
  /// The number of the attribute with that name, inherited ones included.
  virtual AttributeId attributeId(String8 name) const;
  /// The name of an attribute; "unknown" for a number without one.
  virtual String8 attributeString(AttributeId id) const;
  /// `index` is the key of a collection or the operand of a comparison, `value` what a write
  /// stores.
  virtual Ptr<GenericIf> attributeOp(AttributeOp const& request, Ptr<GenericIf const> const& index,
                                     Ptr<GenericIf> const& value);
  virtual String8 strRep() const;
  virtual Ptr<GenericIf> clone() = 0;
  Ptr<GenericIf const> clone() const { return const_cast<GenericIf*>(this)->clone(); }

  /// Starts a walk through a collection at its first member, or at the member with that key; on an
  /// absent key it stands on nothing. What is no collection raises the unknown-attribute error.
  virtual AttributeIteratorConst attributeIteratorConst(AttributeId id) const;
  virtual AttributeIteratorConst attributeIteratorKeyConst(AttributeId id,
                                                           Ptr<GenericIf const> const& key) const;
  virtual AttributeIteratorConst attributeIterator(AttributeId id);
  virtual AttributeIteratorConst attributeIteratorKey(AttributeId id,
                                                      Ptr<GenericIf const> const& key);
  /// Whether the iterator stands on a member.
  virtual bool attributeIterator_nonNull(AttributeIteratorConst const& at) const;
  /// A wrapper of that member, or a read-only one of its key; null without a member.
  virtual Ptr<GenericIf> attributeIterator_iterObj(AttributeIteratorConst const& at);
  virtual Ptr<GenericIf const> attributeIterator_iterObj(AttributeIteratorConst const& at) const;
  virtual Ptr<GenericIf> attributeIterator_iterKey(AttributeIteratorConst const& at) const;
  /// Moves the iterator to the next member. Answers null.
  virtual Ptr<GenericIf> attributeIterator_iterInc(AttributeIteratorConst const& at) const;
  /// A walk that starts at the same place and moves by itself. It converts to an iterator.
  virtual Ptr<GenericIf> attributeIterator_iterClone(AttributeIteratorConst const& at) const;
  /// Ends the walk: the iterator stands on nothing and holds nothing. Answers null.
  virtual Ptr<GenericIf> attributeIterator_iterDel(AttributeIteratorConst const& at) const;

  using PtrInterface::NotifieeConst::onAttribute;
  /// The member with that key has changed in a collection of the wrapped entity.
  virtual void onAttribute(AttributeId, Ptr<GenericIf const> const& /* key */) {}

  [[noreturn]] static void throwConstException(String8 const& text);
  [[noreturn]] static void throwTypeException(String8 const& text);
  [[noreturn]] static void throwBadIndexAttrException(String8 const& text);
  [[noreturn]] static void throwUnknownAttrException(String8 const& text);
  [[noreturn]] static void throwUnknownArgException(String8 const& text);
  [[noreturn]] static void throwOpNotSupportedException(String8 const& text, AttributeOp::OpId op,
                                                        bool isIterator);

 protected:
  explicit GenericIf(bool isConst) : isConst_(isConst) {}

  /// Raises the const error if the wrapper is read-only and the request would change something.
  void needAllowed(AttributeOp const& request) const;
  [[noreturn]] void throwNoCollection(AttributeId id) const;

  /// Serves a request for an attribute that has a row, on the object that holds it.
  Ptr<GenericIf> attributeRowOp(MoxAttr const& attribute, void* object, AttributeOp const& request,
                                Ptr<GenericIf const> const& index,
                                Ptr<GenericIf> const& value) const;

 private:
  bool const isConst_;
};

/// Stands on a member of a collection, or on nothing, and survives every change of the collection.
/// Copies of an iterator are the same walk and move together; the last one ends it.
class MOX_API GenericIf::AttributeIteratorConst {
 public:
  /// The place of a walk. It is a wrapper only so that it can be handed around as one.
  class MOX_API State : public GenericIf {
   public:
    MoxType* type() const override { return PtrInterface::_fwkType(); }
    void* voidPtrIs(Ptr<MoxType const> const& type) const override;

    virtual bool isOnMember() const = 0;
    virtual void end() = 0;
    // These need a member to stand on.
    virtual void advance() = 0;
    virtual Ptr<GenericIf> key() const = 0;
    virtual Ptr<GenericIf> obj() const = 0;

   protected:
    using GenericIf::GenericIf;
  };

  AttributeIteratorConst() = default;
  /// Goes on with that walk; any other wrapper is a type error.
  AttributeIteratorConst(Ptr<GenericIf> const& state);

  // Short for the wrapper's `attributeIterator_nonNull`, `_iterInc`, `_iterKey` and `_iterObj`.
  explicit operator bool() const { return state_ && state_->isOnMember(); }
  void advance() const {
    if (*this) state_->advance();
  }
  Ptr<GenericIf> key() const { return *this ? state_->key() : nullptr; }
  Ptr<GenericIf> obj() const { return *this ? state_->obj() : nullptr; }

 private:
  friend class GenericIf;
  Ptr<State> state_;
};

class MOX_API ConstException : public Exception {
  using Exception::Exception;
};
class MOX_API TypeException : public Exception {
  using Exception::Exception;
};
class MOX_API BadIndexAttrException : public Exception {
  using Exception::Exception;
};
class MOX_API UnknownAttrException : public Exception {
  using Exception::Exception;
};
class MOX_API UnknownArgException : public Exception {
  using Exception::Exception;
};
class MOX_API OpNotSupportedException : public Exception {
 public:
  OpNotSupportedException(String8 text, GenericIf::AttributeOp::OpId op)
      : Exception(std::move(text)), op_(op) {}
  GenericIf::AttributeOp::OpId op() const { return op_; }

 private:
  GenericIf::AttributeOp::OpId op_;
};

/// Wraps a list of constructor arguments.
class MOX_API GenericIf::List_ : public GenericIf {
 public:
  explicit List_(List list) : GenericIf(true), list_(std::move(list)) {}

  MoxType* type() const override { return List::_fwkType(); }
  void* voidPtrIs(Ptr<MoxType const> const& type) const override;
  using GenericIf::clone;
  Ptr<GenericIf> clone() override { return make<List_>(list_); }

 private:
  List list_;
};

/// The constructor arguments in a wrapped list; a type error for any other wrapper or none.
MOX_API GenericIf::List const& argumentsOf(Ptr<GenericIf const> const& list);

}  // namespace Mox
