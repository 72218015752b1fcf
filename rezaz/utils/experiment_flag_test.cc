/*
 * Sets the property behind one constant flag to several texts in turn; the flag object stays the
 * same, so each new result shows that the value is not cached.
 */
#include "rezaz/utils/experiment_flag.h"

#include <gtest/gtest.h>

#include "platform/android/properties.h"

namespace rezaz {
namespace {

TEST(ExperimentFlagTest, FollowsTheServerAndFallsBackToItsDefault) {
  constexpr ExperimentFlag kFlag("depth", 3);
  const std::pair<const char*, int32_t> kCases[] = {{"", 3}, {"12", 12}, {"deep", 3}};
  for (const auto& [text, value] : kCases) {
    const platform::ScopedProperty property("persist.device_config.camera_native.depth", text);
    EXPECT_EQ(kFlag.GetIntValue(), value) << text;
  }
}

}  // namespace
}  // namespace rezaz
