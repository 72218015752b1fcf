#include "host/test_support/valid_requests.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "host/request_settings.h"
#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"
#include "platform/test_support/environment.h"

namespace host {
namespace {

using android::OK;

// A control and the characteristic that lists its values, or its lowest and highest one, or only the highest.
struct Offer {
  uint32_t control;
  uint32_t offer;
  size_t width = 1;  // of each value
};

constexpr Offer kChoices[] = {
    {ANDROID_COLOR_CORRECTION_ABERRATION_MODE, ANDROID_COLOR_CORRECTION_AVAILABLE_ABERRATION_MODES},
    {ANDROID_CONTROL_AE_ANTIBANDING_MODE, ANDROID_CONTROL_AE_AVAILABLE_ANTIBANDING_MODES},
    {ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_AVAILABLE_MODES},
    {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES, 2},
    {ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_AF_AVAILABLE_MODES},
    {ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_AVAILABLE_MODES},
    {ANDROID_CONTROL_EFFECT_MODE, ANDROID_CONTROL_AVAILABLE_EFFECTS},
    {ANDROID_CONTROL_MODE, ANDROID_CONTROL_AVAILABLE_MODES},
    {ANDROID_CONTROL_SCENE_MODE, ANDROID_CONTROL_AVAILABLE_SCENE_MODES},
    {ANDROID_CONTROL_SETTINGS_OVERRIDE, ANDROID_CONTROL_AVAILABLE_SETTINGS_OVERRIDES},
    {ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, ANDROID_CONTROL_AVAILABLE_VIDEO_STABILIZATION_MODES},
    {ANDROID_DISTORTION_CORRECTION_MODE, ANDROID_DISTORTION_CORRECTION_AVAILABLE_MODES},
    {ANDROID_EDGE_MODE, ANDROID_EDGE_AVAILABLE_EDGE_MODES},
    {ANDROID_HOT_PIXEL_MODE, ANDROID_HOT_PIXEL_AVAILABLE_HOT_PIXEL_MODES},
    {ANDROID_JPEG_THUMBNAIL_SIZE, ANDROID_JPEG_AVAILABLE_THUMBNAIL_SIZES, 2},
    {ANDROID_LENS_APERTURE, ANDROID_LENS_INFO_AVAILABLE_APERTURES},
    {ANDROID_LENS_FILTER_DENSITY, ANDROID_LENS_INFO_AVAILABLE_FILTER_DENSITIES},
    {ANDROID_LENS_FOCAL_LENGTH, ANDROID_LENS_INFO_AVAILABLE_FOCAL_LENGTHS},
    {ANDROID_LENS_OPTICAL_STABILIZATION_MODE, ANDROID_LENS_INFO_AVAILABLE_OPTICAL_STABILIZATION},
    {ANDROID_NOISE_REDUCTION_MODE, ANDROID_NOISE_REDUCTION_AVAILABLE_NOISE_REDUCTION_MODES},
    {ANDROID_SCALER_ROTATE_AND_CROP, ANDROID_SCALER_AVAILABLE_ROTATE_AND_CROP_MODES},
    {ANDROID_SENSOR_TEST_PATTERN_MODE, ANDROID_SENSOR_AVAILABLE_TEST_PATTERN_MODES},
    {ANDROID_SHADING_MODE, ANDROID_SHADING_AVAILABLE_MODES},
    {ANDROID_STATISTICS_FACE_DETECT_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_FACE_DETECT_MODES},
    {ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_HOT_PIXEL_MAP_MODES},
    {ANDROID_STATISTICS_LENS_SHADING_MAP_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_LENS_SHADING_MAP_MODES},
    {ANDROID_STATISTICS_OIS_DATA_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_OIS_DATA_MODES},
    {ANDROID_TONEMAP_MODE, ANDROID_TONEMAP_AVAILABLE_TONE_MAP_MODES},
};

constexpr Offer kRanges[] = {
    {ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, ANDROID_CONTROL_AE_COMPENSATION_RANGE},
    {ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST_RANGE},
    {ANDROID_CONTROL_ZOOM_RATIO, ANDROID_CONTROL_ZOOM_RATIO_RANGE},
    {ANDROID_FLASH_STRENGTH_LEVEL, ANDROID_FLASH_INFO_STRENGTH_MAXIMUM_LEVEL},
    {ANDROID_LENS_FOCUS_DISTANCE, ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE},
    {ANDROID_SENSOR_EXPOSURE_TIME, ANDROID_SENSOR_INFO_EXPOSURE_TIME_RANGE},
    {ANDROID_SENSOR_FRAME_DURATION, ANDROID_SENSOR_INFO_MAX_FRAME_DURATION},
    {ANDROID_SENSOR_SENSITIVITY, ANDROID_SENSOR_INFO_SENSITIVITY_RANGE},
};

// What the platform defines for every camera.
const std::pair<const char*, std::vector<std::string>> kForAll[] = {
    {"android.blackLevel.lock", {"0", "1"}},
    {"android.colorCorrection.gains", {"1,1,1,1", "2,1,1,2", "1.5,1,1,3"}},
    {"android.colorCorrection.mode", {"0", "1", "2"}},
    {"android.colorCorrection.transform", {"1,0,0,0,1,0,0,0,1", "3/2,-1/4,-1/4,-1/4,3/2,-1/4,-1/4,-1/4,3/2"}},
    {"android.control.aeLock", {"0", "1"}},
    {"android.control.aePrecaptureTrigger", {"0", "1", "2"}},
    {"android.control.aeTargetFpsRange", {"0,0"}},
    {"android.control.afTrigger", {"0", "1", "2"}},
    {"android.control.awbLock", {"0", "1"}},
    {"android.control.captureIntent", {"0", "1", "2", "3", "4", "5", "6"}},
    {"android.jpeg.orientation", {"0", "90", "180", "270"}},
    {"android.jpeg.quality", {"1", "50", "100"}},
    {"android.jpeg.thumbnailQuality", {"1", "50", "100"}},
    {"android.tonemap.curveBlue", {"0,0,1,1", "0,0,0.5,0.7,1,1"}},
    {"android.tonemap.curveGreen", {"0,0,1,1", "0,0,0.2,0.4,1,1"}},
    {"android.tonemap.curveRed", {"0,0,1,1", "0,0.1,1,0.9"}},
};

constexpr uint32_t kRegions[] = {ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_AWB_REGIONS, ANDROID_CONTROL_AF_REGIONS};

double LongestFrame() { return 1e9 * platform::ReadEnvironment("CAMERA_LONGEST_FRAME", 0.3); }

class Application {
 public:
  Application(const Camera& camera, uint32_t seed) : random_(seed), characteristics_(camera.characteristics()) {
    const auto keys = characteristics_.Get<int32_t>(ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS);
    const auto add = [&](uint32_t control, std::function<void()> change) {
      if (std::ranges::count(keys, static_cast<int32_t>(control)) > 0) changes_.push_back(std::move(change));
    };
    for (const Offer& offer : kChoices) add(offer.control, [this, &offer] { ChangeByType(offer, /*is_range=*/false); });
    for (const Offer& offer : kRanges) add(offer.control, [this, &offer] { ChangeByType(offer, /*is_range=*/true); });
    for (size_t i = 0; i < std::size(kRegions); ++i) add(kRegions[i], [this, i] { ChangeRegion(i); });
    for (const auto& [name, values] : kForAll) {
      std::string error;
      const auto any = ParseSettings(std::vector{fmt::format("{}={}", name, values[0])}, &error);
      camera_metadata_ro_entry_t entry;
      CHECK(any != nullptr && any->GetByIndex(0, &entry) == OK) << error;
      add(entry.tag, [this, &name, &values] { Parse(fmt::format("{}={}", name, PickFrom(values))); });
    }
    if (camera.Characteristic<uint8_t>(ANDROID_FLASH_INFO_AVAILABLE, 0) != 0)
      add(ANDROID_FLASH_MODE, [this] { Parse(fmt::format("android.flash.mode={}", Pick(3))); });
    for (const uint32_t tag : {ANDROID_SENSOR_EXPOSURE_TIME, ANDROID_SENSOR_SENSITIVITY, ANDROID_SENSOR_FRAME_DURATION,
                               ANDROID_COLOR_CORRECTION_GAINS, ANDROID_COLOR_CORRECTION_TRANSFORM}) {
      add(tag, [this, tag] { Leave(tag); });
    }
    Change(1 + Pick(12));
  }

  void Change(uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) PickFrom(changes_)();
  }

  void Apply(hal::HalCameraMetadata& settings) const {
    EXPECT_EQ(settings.Append(asked_->GetRawCameraMetadata()), OK);
    for (const uint32_t tag : left_out_) settings.Erase(tag);
  }

  // Only what the settings of one lens may change.
  void ApplyToLens(hal::HalCameraMetadata& settings) const {
    const auto keys = characteristics_.Get<int32_t>(ANDROID_REQUEST_AVAILABLE_PHYSICAL_CAMERA_REQUEST_KEYS);
    const auto own = hal::HalCameraMetadata::Clone(asked_.get());
    camera_metadata_ro_entry_t entry;
    for (size_t i = 0; asked_->GetByIndex(i, &entry) == OK; ++i) {
      if (std::ranges::count(keys, static_cast<int32_t>(entry.tag)) == 0) own->Erase(entry.tag);
    }
    EXPECT_EQ(settings.Append(own->GetRawCameraMetadata()), OK);
  }

  std::string Describe() const {
    std::string text = FormatSettings(*asked_);
    for (const uint32_t tag : left_out_) {
      text += fmt::format("without {}.{}\n", get_camera_metadata_section_name(tag), get_camera_metadata_tag_name(tag));
    }
    return text;
  }

  uint32_t Pick(uint32_t count) { return random_() % count; }
  template <typename List>
  const std::ranges::range_value_t<List>& PickFrom(const List& list) {
    return list[Pick(std::size(list))];
  }

 private:
  void ChangeByType(const Offer& offer, bool is_range) {
    switch (get_camera_metadata_tag_type(offer.control)) {
      case TYPE_BYTE: return ChangeTo<uint8_t>(offer, is_range);
      case TYPE_INT32: return ChangeTo<int32_t>(offer, is_range);
      case TYPE_FLOAT: return ChangeTo<float>(offer, is_range);
      default: return ChangeTo<int64_t>(offer, is_range);
    }
  }

  template <typename T>
  void ChangeTo(const Offer& offer, bool is_range) {
    const std::span<const T> values = characteristics_.Get<T>(offer.offer);
    if (values.size() < offer.width) return;
    if (is_range) {
      const T value = static_cast<T>(PickWithin(values.size() > 1 ? values[0] : 0, values.back()));
      return Set(offer.control, std::span(&value, 1));
    }
    Set(offer.control, values.subspan(offer.width * Pick(values.size() / offer.width), offer.width));
  }

  // Often a limit itself. Between these, short times are as likely as long ones.
  double PickWithin(double low, double high) {
    constexpr double kTimes = 1e6;  // the ranges of no other control go so far
    if (high > kTimes) high = std::min(high, LongestFrame());
    if (Pick(4) == 0) return Pick(2) == 0 ? low : high;
    if (high <= kTimes) return std::uniform_real_distribution(low, high)(random_);
    return std::exp(std::uniform_real_distribution(std::log(std::max(low, 1e4)), std::log(high))(random_));
  }

  // Of any size within the active array, or none.
  void ChangeRegion(size_t algorithm) {
    const auto count = characteristics_.Get<int32_t>(ANDROID_CONTROL_MAX_REGIONS);
    const auto array = characteristics_.Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
    if (count.size() <= algorithm || count[algorithm] == 0 || array.size() != 4) return;
    std::array<int32_t, 5> region = {};
    if (Pick(4) != 0) {
      const int32_t left = Pick(array[2]), top = Pick(array[3]);
      region = {left, top, left + 1 + static_cast<int32_t>(Pick(array[2] - left)),
                top + 1 + static_cast<int32_t>(Pick(array[3] - top)), static_cast<int32_t>(Pick(1001))};
    }
    Set(kRegions[algorithm], std::span<const int32_t>(region));
  }

  template <typename T>
  void Set(uint32_t tag, std::span<const T> values) {
    EXPECT_EQ(asked_->Set(tag, values), OK);
    std::erase(left_out_, tag);
  }
  void Parse(const std::string& text) {
    std::string error;
    const auto parsed = ParseSettings(std::vector{text}, &error);
    CHECK(parsed != nullptr) << error;
    EXPECT_EQ(asked_->Append(parsed->GetRawCameraMetadata()), OK);
    camera_metadata_ro_entry_t entry;
    if (parsed->GetByIndex(0, &entry) == OK) std::erase(left_out_, entry.tag);
  }
  void Leave(uint32_t tag) {
    asked_->Erase(tag);
    if (std::ranges::count(left_out_, tag) == 0) left_out_.push_back(tag);
  }

  std::mt19937 random_;
  const hal::HalCameraMetadata& characteristics_;
  std::vector<std::function<void()>> changes_;
  const std::unique_ptr<hal::HalCameraMetadata> asked_ = hal::HalCameraMetadata::Create(0, 0);
  std::vector<uint32_t> left_out_;
};

const std::vector<std::string> kStreams[] = {{"yuv:640x480,preview"},
                                             {"yuv:640x480,preview", "jpeg:640x480"},
                                             {"yuv:640x480,preview", "yuv:640x480,video"},
                                             {"yuv:640x480", "raw10"},
                                             {"raw10"},
                                             {"yuv:1280x720,video"},
                                             {"yuv:640x480,preview", "jpeg_r:640x480"},
                                             {"yuv:640x480,preview", "yuv:1280x720,video", "jpeg:640x480"}};

void Run(LoadedDevice& device, uint32_t seed) {
  constexpr int kRequests = 12;
  const std::vector<uint32_t>& ids = device.service().camera_ids();
  const uint32_t id = ids[seed % ids.size()];
  const Camera& camera = device.camera(id);
  Application application(camera, seed), for_one_lens(camera, ~seed);
  const std::vector<std::string>& streams = application.PickFrom(kStreams);
  const std::vector<uint32_t> lenses = camera.device().GetPhysicalCameraIds();
  std::string asked;
  const auto edit = [&](hal::CaptureRequest& request) {
    application.Apply(*request.settings);
    if (!lenses.empty() && application.Pick(4) == 0) {
      const uint32_t lens = application.PickFrom(lenses);
      auto settings = hal::HalCameraMetadata::Clone(request.settings.get());
      for_one_lens.ApplyToLens(*settings);
      asked += fmt::format("lens {}:\n{}", lens, FormatSettings(*settings));
      request.physical_camera_settings[lens] = std::move(settings);
    }
    if (request.output_buffers.size() > 1 && application.Pick(4) == 0) {
      asked += fmt::format("without stream {}\n", request.output_buffers.back().stream_id);
      request.output_buffers.pop_back();
    }
  };
  WatchedSession session(camera, device.MakeStreams(id, streams),
                         {.spoil_settings = [&](auto& settings) { application.Apply(settings); }});
  int flushed = 0;
  for (int i = 0; i < kRequests; ++i) {
    if (application.Pick(3) == 0) application.Change(1 + application.Pick(4));
    if (application.Pick(6) == 0) for_one_lens.Change(1 + application.Pick(4));
    asked += fmt::format("request {}:\n{}", i, application.Describe());
    EXPECT_EQ(session.Submit(edit), OK);
    if (application.Pick(40) != 0) continue;
    session.Flush();
    asked += "flush\n";
    flushed = session.counts().ended - session.counts().good;
  }
  session.WaitUntilAllEnded();
  const std::vector<std::string> warnings = device.warnings().Take();
  const int lost = session.counts().ended - session.counts().good - flushed;
  EXPECT_TRUE(lost == 0 && warnings.empty())
      << fmt::format("CAMERA_SEED={}: camera {}, {}: {} of {} requests were lost; {}\n{}", seed, id,
                     fmt::join(streams, " "), lost, kRequests, fmt::join(warnings, "\n"), asked);
}

}  // namespace

void ExpectValidRequestsAreServed(const Device* device, size_t sample) {
  const std::vector<std::string> seeds = PickSeeds(sample);
  RunCases(seeds, [&](const NextCase& next) {
    LoadedDevice loaded(device);
    loaded.warnings().TolerateLostFrames();
    while (const std::optional<size_t> index = next()) Run(loaded, std::stoul(seeds[*index]));
  });
}

}  // namespace host
