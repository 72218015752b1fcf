#include "rezaz/api/strings/strings.h"

#include <gmock/gmock.h>

#include "rezaz/api/strings/printable.h"

namespace rezaz {
namespace {

TEST(StringsTest, JoinsAndSplits) {
  EXPECT_EQ(StrCat("a", 'b', uint8_t{7}, true, -2, " ", 1.0f / 3, " ", 1.5), "ab71-2 0.333333 1.5");
  EXPECT_EQ(StrJoin(std::vector<std::string>{"", "x", "y"}, ", "), ", x, y");
  EXPECT_THAT(StrSplit(",a,", ','), testing::ElementsAre("", "a", ""));
  EXPECT_EQ(BuildRezazDebugStr("Heap", {{"name", "heap"}, {"size", "5"}}), "Heap {name: heap, size: 5}");
  EXPECT_EQ(BuildRezazDebugStr("Heap", {}), "Heap");
}

TEST(StringsTest, ParsesOnlyWholeNumbersThatFit) {
  constexpr uint8_t kUntouched = 99;
  const std::pair<std::string_view, uint8_t> kCases[] = {{" 255\n", 255},     {"256", kUntouched}, {"-1", kUntouched},
                                                         {"12x", kUntouched}, {"1 2", kUntouched}, {"", kUntouched}};
  for (const auto& [text, expected] : kCases) {
    uint8_t value = kUntouched;
    EXPECT_EQ(SimpleAtoi(text, &value), expected != kUntouched) << text;
    EXPECT_EQ(value, expected) << text;
  }
}

}  // namespace
}  // namespace rezaz
