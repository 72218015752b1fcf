/*
 * Checks values that are computed or copied from others which may not be set yet. Links are made
 * in any order and a value runs down them once its inputs are there. The tests also pin what
 * happens when objects move, end early or are misused, and the text printed for set, pending and
 * broken values.
 */
#include "rezaz/utils/deferrable.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>

namespace rezaz {
namespace {

TEST(DeferrableTest, ValuesFlowThroughChainsInAnyOrder) {
  Deferrable<int> width("width"), height("height"), area("area"), copy("copy"), late("late");
  copy.Follow(area);
  area.Compute([](int a, int b) { return a * b; }, width, height);
  width.Set(4);
  EXPECT_EQ(copy.ToString(), "copy = F(area = F(width = 4, height = <?>))");
  EXPECT_TRUE(copy.IsAssigned() && !copy.HasValue());
  height.Set(3);
  // Linked after the value exists, so a late follower must receive it too: 4 * 3 = 12.
  late.Follow(copy);
  EXPECT_EQ(late.Get(), 12);
}

TEST(DeferrableTest, SourcesAndTargetsMayMoveOrEndWhileOthersAreAwaited) {
  auto first = std::make_unique<Deferrable<int>>();
  auto second = std::make_unique<Deferrable<int>>();
  auto sum = std::make_unique<Deferrable<int>>();
  auto abandoned = std::make_unique<Deferrable<int>>();
  sum->Compute(std::plus<>(), *first, *second);
  abandoned->Follow(*second);
  first->Set(1);
  Deferrable<int> moved_second(std::move(*second)), moved_sum(std::move(*sum));
  // The moved-from objects go as well as `abandoned`, so the second source must reach the moved
  // sum, 1 + 2 = 3, and not the target that has ended.
  for (auto* ended : {&first, &second, &sum, &abandoned}) ended->reset();
  moved_second.Set(2);
  EXPECT_EQ(moved_sum.Get(), 3);
}

TEST(DeferrableTest, ASourceThatEndsWithoutAValueBreaksAllBehindIt) {
  Deferrable<int> middle("middle"), end("end"), late("late");
  {
    Deferrable<int> source;
    middle.Follow(source);
    end.Follow(middle);
  }
  // The source ended at the brace above, so this link is made to a chain that is already broken.
  late.Follow(end);
  EXPECT_EQ(late.ToString(), "late = F(<broken>)");
}

TEST(DeferrableTest, AValueWithoutTextShowsItsBytes) {
  struct Opaque {
    uint8_t bytes[2];
  };
  Deferrable<Opaque> value("value");
  value.Set({{0x0A, 0xFF}});
  EXPECT_EQ(value.ToString(), "value = <0A FF>");
}

TEST(DeferrableDeathTest, IsAssignedOnceAndReadAfterwards) {
  Deferrable<int> source("source"), target("target");
  target.Follow(source);
  EXPECT_DEATH(source.Get(), "source was never set");
  EXPECT_DEATH(target.Get(), "Unresolved deferrable value target");
  EXPECT_DEATH(target.Set(1), "reassignment of deferrable target");
  // The target already follows the source, so the reverse link would close a loop.
  EXPECT_DEATH(source.Follow(target), "depend on itself");
}

}  // namespace
}  // namespace rezaz
