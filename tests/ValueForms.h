/*
 * Checks a value in each form it takes, with one call for the text, the log bytes and the generic
 * wrapper that its type makes.
 */
#pragma once

#include <gtest/gtest.h>

#include <sstream>
#include <vector>

#include "Mox/type/Value.h"

namespace test {

/// The value has this text and these bytes in a log, and reads back from both.
template <class T>
void expectForms(T const& value, std::string const& text, std::vector<unsigned char> const& bytes) {
  SCOPED_TRACE(text);
  std::ostringstream stream;
  stream << value;
  EXPECT_EQ(stream.str(), text);
  EXPECT_EQ(valueToStrep(value), text.c_str());
  EXPECT_TRUE(Mox::same(Mox::strepToValue<T>(Mox::String8(text)), value));

  Mox::Ptr<Mox::NboAttrLog::Out> const out = Mox::make<Mox::NboAttrLog::Out>();
  out << value;
  EXPECT_EQ(std::vector(out->bytes().begin(), out->bytes().end()), bytes);
  // The value must be read from just the bytes that it wrote, with none left over.
  Mox::NboAttrLog::In in(out->bytes());
  EXPECT_TRUE(Mox::same(T(&in, Mox::StreamBogon(0)), value));
  EXPECT_EQ(in.unread(), 0u);

  // The flag asks for a constant wrapper. Without a value to wrap, as with the null pointer below,
  // the text must be that of a default one.
  Mox::Ptr<Mox::GenericIf> const parsed = T::_fwkType()->genericIf(Mox::String8(text), true);
  EXPECT_TRUE(parsed->isConst());
  EXPECT_EQ(parsed->strRep(), text.c_str());
  EXPECT_EQ(T::_fwkType()->genericIf(static_cast<void const*>(nullptr), false)->strRep(),
            valueToStrep(T()));
}

}  // namespace test
