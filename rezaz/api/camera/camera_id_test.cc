#include "rezaz/api/camera/camera_id.h"

#include <gtest/gtest.h>

#include <utility>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_characteristics.h"

namespace rezaz {
namespace {

TEST(CameraIdTest, IsNamedAfterItsModule) {
  const std::pair<ModuleSpec, const char*> kCases[] = {
      {{CameraPosition::kFront, LensType::kWide, LightSpectrum::kInfrared, SensorInstance::kVirtual},
       "FrontWideVirtualInfrared"},
      {{CameraPosition::kRear, LensType::kMultiFov}, "RearMultiFov"},
      {{CameraPosition::kRemote}, "Remote"},
      {{CameraPosition{7}, LensType{-1}}, ""},
  };
  for (const auto& [module, text] : kCases) {
    const CameraCharacteristics characteristics = {.module_spec = module};
    EXPECT_EQ(CameraIdToString(CameraId(&characteristics, 0, 0)), text);
  }
  EXPECT_EQ(::testing::PrintToString(ModuleSpec{CameraPosition{7}, LensType::kTele}),
            "{position: unknown_camera_position, lens_type: tele, spectrum: visible, instance: real, capability: "
            "{default_mode: 1, in_sensor_hdr: 1, remosaic: 0, max_resolution: 0, cropped_fov: 0, multiframe_hdr: 0}}");
}

TEST(CameraIdTest, OnlyTheProxyNumberIsNoPartOfTheIdentity) {
  const CameraCharacteristics one;
  const CameraCharacteristics other;
  const absl::flat_hash_set<CameraId> cameras = {CameraId(&one, 0, 0)};
  EXPECT_TRUE(cameras.contains(CameraId(&one, 0, 0, /*proxy_camera_id=*/5)));
  for (const CameraId& different : {CameraId(&other, 0, 0), CameraId(&one, std::nullopt, 0), CameraId(&one, 0, 1)}) {
    EXPECT_FALSE(cameras.contains(different));
  }
}

}  // namespace
}  // namespace rezaz
