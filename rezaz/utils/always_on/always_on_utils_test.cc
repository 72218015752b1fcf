#include "rezaz/utils/always_on/always_on_utils.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

struct OnlyUltraWide {
  StatusOr<CameraId> GetCameraIdFromModuleSpec(const ModuleSpec& module) const {
    if (module != ModuleSpec{.lens_type = LensType::kWide}) return UnavailableError("no such module");
    return CameraId(nullptr, 3, 3);
  }
};

TEST(AlwaysOnUtilsTest, OnlyTheUltraWideModeHasACameraAndAZoomRange) {
  CameraCharacteristics characteristics;
  characteristics.control.zoom_ratio_range = {0.5f, 30};
  const CameraId logical(&characteristics, 0, 0);
  using enum AlwaysOnStreamingMode;
  EXPECT_THAT(GetAlwaysOnPhysicalCameraId(kUltraWideAlwaysOn, OnlyUltraWide()), IsOkAndHolds(CameraId(nullptr, 3, 3)));
  EXPECT_THAT(GetAlwaysOnEnablingZoomRange(kUltraWideAlwaysOn, 4.84f, logical),
              IsOkAndHolds(rezaz_api::Range<float>{0.51f, 4.84f}));
  EXPECT_THAT(GetAlwaysOnPhysicalCameraId(kOff, OnlyUltraWide()), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(GetAlwaysOnEnablingZoomRange(kOff, 4.84f, logical), StatusIs(StatusCode::kNotFound));
}

}  // namespace
}  // namespace rezaz
