/*
 * Parses each key from text format and checks both predicates on it. The rows cover neither,
 * sensor alone, both, and bring-up alone. The last one shows that a camera use case without a
 * sensor mode is enough to make a key more than sensor-only.
 */
#include "rezaz_iq/z3_shared/protos/tuning_usecase_kinds.h"

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

namespace zeruzeve {
namespace {

TEST(TuningUsecaseKinds, DependOnTheFieldsThatAreSet) {
  constexpr struct {
    const char* key;
    bool sensor_only;
    bool bringup;
  } kCases[] = {
      {"", false, false},
      {"camera_sensor: 11", true, false},
      {"camera_sensor: 142", true, true},
      {"camera_sensor: 10 sensor_mode: FULL_4_3_FULL_30FPS", false, true},
      {"camera_sensor: 11 camera_usecase: VIEWFINDER_DISPLAY_P3", false, false},
  };
  for (const auto& c : kCases) {
    TuningUsecase key;
    ASSERT_TRUE(google::protobuf::TextFormat::ParseFromString(c.key, &key));
    EXPECT_EQ(IsSensorOnlyUsecase(key), c.sensor_only) << c.key;
    EXPECT_EQ(IsSensorBringupUsecase(key), c.bringup) << c.key;
  }
}

}  // namespace
}  // namespace zeruzeve
