// The settings of one request, packed and unpacked; it should take at most as long as waking a thread four times.
#include <benchmark/benchmark.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_metadata_utils.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/vendor_tag_sections.h"

namespace rezaz {
namespace {

void PackAndUnpackSettings(benchmark::State& state) {
  [[maybe_unused]] static const auto registered = android::vorivu_camera_hal::VendorTagManager::GetInstance().AddTags(
      rezaz_vendor_tags::GetVendorTagSections(true));
  CameraMetadataImplementation settings;
  for (const uint32_t tag :
       {ANDROID_CONTROL_MODE, ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_AF_TRIGGER, ANDROID_CONTROL_AE_ANTIBANDING_MODE,
        ANDROID_CONTROL_AE_LOCK, ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER,
        ANDROID_CONTROL_AWB_LOCK, ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_EFFECT_MODE,
        ANDROID_CONTROL_SCENE_MODE, ANDROID_CONTROL_VIDEO_STABILIZATION_MODE}) {
    UpdateMetadataOrDie(tag, uint8_t{1}, &settings);
  }
  UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, std::array{0, 0, 4000, 3000}, &settings);
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_REGIONS, std::array{0, 0, 4000, 3000, 1}, &settings);
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{15, 30}, &settings);
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 0, &settings);
  UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, 1.f, &settings);
  UpdateMetadataOrDie(rezaz_vendor_tags::kGlimwickCameraId, 7, &settings);
  const auto pack_and_unpack = [&] {
    CHECK_EQ((*DeserializeMetadata(*SerializeMetadata(settings)))->GetEntryCount(), settings.GetEntryCount());
  };
  for (auto _ : state) pack_and_unpack();
  state.counters["thread_wakes"] = SecondsPerCall(1000, pack_and_unpack) / SecondsToWakeThread();
}
BENCHMARK(PackAndUnpackSettings)->Iterations(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
