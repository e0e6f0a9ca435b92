/*
 * Checks the conversion of a 16-byte id to and from text in different byte orders, and how unfit
 * texts are refused.
 */
#include "vst/Fuid.h"

#include <gtest/gtest.h>

#include "runtime/Exceptions.h"

using namespace meshlo;

TEST(Fuid, ConvertsTextsAndByteOrders) {
  constexpr IdBytes interfaceOrder = InterfaceId(0x0007B650, 0xF24B4C0B, 0xA464EDB9, 0xF00B2ABB);
  const FUID id(SwapIdOrder(interfaceOrder));
  EXPECT_EQ(id.ToString(), u"0007b650f24b4c0ba464edb9f00b2abb");
  EXPECT_EQ(id.ToRegistryString(), u"{0007b650-f24b-4c0b-a464-edb9f00b2abb}");
  // The first group, 0007B650, is stored lowest byte first here, as 50 B6 07 00, but as 00 07 B6
  // 50 in interfaceOrder.
  EXPECT_EQ(id.GetData()[0], 0x50);
  EXPECT_EQ(interfaceOrder[2], 0xB6);
  FUID parsed;
  EXPECT_TRUE(parsed.FromString(UpperCase(id.ToString()), IdLayout::Guid));
  EXPECT_EQ(parsed, id);
  EXPECT_TRUE(parsed.FromString(id.ToString(), IdLayout::Swapped));
  EXPECT_NE(parsed, id);
}

TEST(Fuid, RejectsOtherTexts) {
  FUID id(IdBytes{1});
  EXPECT_FALSE(id.FromString(String(31, u'0'), IdLayout::Guid));
  // A wrong length gives false, while 32 characters with one that is no hexadecimal digit throw.
  // Both leave id as it was.
  EXPECT_THROW(id.FromString(String(31, u'0') + u"g", IdLayout::Guid), EConvertError);
  EXPECT_EQ(id, FUID(IdBytes{1}));
}
