/*
 * Checks the table that gives parameter links their numbers, and the conversion of a link between
 * plug-in integers and normalized floats. The first test fills the table and then clears single
 * entries, so each expectation depends on the calls before it. The second needs neither table nor
 * graph.
 */
#include "plugin/ParamLinkTable.h"

#include <gtest/gtest.h>

#include <bit>

#include "support/GraphModules.h"

using namespace meshlo;

TEST(ParamLinkTable, ReusesTheLowestFreeIndexAndTracksTheHighest) {
  TestGraph graph;
  const TParamLink link{.Port = &graph.HostIn(), .Module = graph.Map.FromNode.get(), .Param = 7};
  TParamLinkTable table;
  for (std::int32_t i = 0; i < 4096; ++i) ASSERT_EQ(table.Add(link), i);
  EXPECT_EQ(table.Add(link), -1);
  table.Clear(4095);
  table.Clear(4093);
  EXPECT_EQ(table.HighestUsed(), 4094);
  // 4093 is already free, so the highest used index falls past it to 4092.
  table.Clear(4094);
  EXPECT_EQ(table.HighestUsed(), 4092);
  EXPECT_EQ(table.Add(link), 4093);
  EXPECT_EQ(table.Find(link.Module, 7), 0);
  EXPECT_EQ(table.Find(link.Module, 8), -1);
  table.ClearAll();
  EXPECT_EQ(table.HighestUsed(), -1);
  EXPECT_EQ(table.Get(std::int64_t{1} << 32).Port, nullptr);
}

TEST(ParamLinkTable, ConvertsBetweenHostAndPluginValues) {
  struct Case {
    std::int32_t Minimum, Maximum, Value;
    float Normalized;
  };
  // Each row is converted both ways: -1 in -64 to 64 gives (-1 + 64) / 128 = 63/128. A reversed
  // range counts down: 4 in 10 to 0 gives (4 - 10) / (0 - 10) = 0.6.
  for (const Case& one : {Case{0, 127, 127, 1},
                          {-64, 64, -1, 63.0f / 128},
                          {-64, 64, 0, 0.5f},
                          {10, 0, 4, 0.6f},
                          {INT32_MIN, INT32_MAX, INT32_MAX, 1}}) {
    const TParamLink link{.Range = {.Flags = 0, .Minimum = one.Minimum, .Maximum = one.Maximum}};
    EXPECT_FLOAT_EQ(link.ToNormalized(one.Value), one.Normalized);
    EXPECT_EQ(link.FromNormalized(one.Normalized), one.Value);
  }
  // A range without width would mean a division by zero, so the results are fixed: 0 and the
  // minimum.
  const TParamLink still{.Range = {.Flags = 0, .Minimum = 5, .Maximum = 5}};
  EXPECT_EQ(still.ToNormalized(9), 0);
  EXPECT_EQ(still.FromNormalized(1), 5);
  // With this flag the integer holds the bits of a float, which pass through unscaled.
  const TParamLink real{.Range = {.Flags = 2}};
  EXPECT_EQ(real.ToNormalized(std::bit_cast<std::int32_t>(0.3f)), 0.3f);
  EXPECT_EQ(real.FromNormalized(0.3f), std::bit_cast<std::int32_t>(0.3f));
}
