/*
 * Checks which fence a set of exposures reports, how dumps label the exposures, and that a wrong
 * number of them is fatal. The fenced cases use software fences as the exposures, each expected to
 * be its own fence.
 */
#include "rezaz/api/memory/exposure_set.h"

#include <gtest/gtest.h>

#include <string>

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;
using Fences = ExposureSet<std::shared_ptr<SoftwareFence>>;

TEST(ExposureSetTest, IsDoneWhenAllItsExposuresAre) {
  const auto first = std::make_shared<SoftwareFence>();
  const auto last = std::make_shared<SoftwareFence>();
  EXPECT_EQ(Fences({ExposureMode::kSingleExposure, {first}}).GetFence(), first.get());
  EXPECT_EQ(Fences({ExposureMode::kSingleExposure, {first}}, last).GetFence(), last.get());
  EXPECT_EQ(Fences({ExposureMode::kDualExposure, {nullptr, nullptr}}).GetFence(), nullptr);
  EXPECT_EQ(ExposureSet<float>({ExposureMode::kDualExposure, {1.f, 2.f}}).GetFence(), nullptr);

  // The null exposure counts as done, so the merged fence waits for the other two. Signalling only
  // the last one must leave it open.
  const Fences set({ExposureMode::kTripleExposure, {first, nullptr, last}});
  last->Signal(OkStatus());
  EXPECT_FALSE(set.GetFence()->IsDone());
  first->Signal(OkStatus());
  EXPECT_TRUE(set.GetFence()->IsDone());
}

TEST(ExposureSetTest, NamesItsExposuresForDumps) {
  // Values go in shortest first but come out short, long, medium: 'c' at index 2 is named before
  // 'b' at index 1.
  const std::pair<ExposureSetBase<char>, std::string> cases[] = {
      {{ExposureMode::kSingleExposure, {'a'}}, "default0a"},
      {{ExposureMode::kDualExposure, {'a', 'b'}}, "short0along2b"},
      {{ExposureMode::kTripleExposure, {'a', 'b', 'c'}}, "short0along2cmedium1b"},
  };
  for (const auto& [set, expected] : cases) {
    std::string text;
    for (const auto& [name, type, value] : set.GetNamedExposures())
      text += std::string(name) + std::to_string(type) + *value;
    EXPECT_EQ(text, expected);
  }
}

TEST(ExposureSetDeathTest, HasAsManyExposuresAsItsMode) {
  // A null exposure still counts towards the size, so one against two fails the count check, not
  // the one for empty sets.
  EXPECT_DEATH(Fences({ExposureMode::kDualExposure, {nullptr}}), "GetExposureCount");
  EXPECT_DEATH(ExposureSetBase<int>(ExposureMode::kDualExposure).GetMiddleExposure(), "exposures_.size\\(\\) >= 3");
}

}  // namespace
}  // namespace rezaz
