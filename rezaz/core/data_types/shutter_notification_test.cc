#include "rezaz/core/data_types/shutter_notification.h"

#include <vector>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;
using enum rezaz_api::SensorExposureOrder;

TEST(ShutterNotificationTest, PlacesTheStartOfEachExposure) {
  const struct {
    absl::InlinedVector<Duration, 2> exposures;
    rezaz_api::SensorExposureOrder order;
    bool readout_delays;
    std::vector<int64_t> starts;
    std::optional<int64_t> reported;
  } cases[] = {
      {{Nanoseconds(100)}, kUnset, false, {899}, 899},
      {{Nanoseconds(100)}, kLongFirst, false, {899}, 899},
      {{Nanoseconds(100), Nanoseconds(400)}, kLongFirst, true, {919, 599}, 599},
      {{Nanoseconds(100), Nanoseconds(400)}, kShortFirst, true, {899, 629}, 899},
      {{Nanoseconds(100), Nanoseconds(400)}, kLongFirst, false, {949, 599}, 599},
      {{Nanoseconds(100), Nanoseconds(400)}, kShortFirst, false, {}, std::nullopt},
      {{Nanoseconds(100), Nanoseconds(200), Nanoseconds(400)}, kLongFirst, true, {}, std::nullopt},
  };
  for (const auto& [exposures, order, readout_delays, starts, reported] : cases) {
    const SensorFrameTiming timing = {.exposure_order = order,
                                      .first_exposure_start_offset = Nanoseconds(-50),
                                      .exposure_end_offset = Nanoseconds(1),
                                      .last_exposure_readout_delay = Nanoseconds(30),
                                      .first_exposure_readout_delay = Nanoseconds(readout_delays ? 20 : 0)};
    const auto mode = static_cast<ExposureMode>(exposures.size() - 1);
    ShutterNotification shutter(0, std::nullopt, ExposureSet<Duration>({mode, exposures}), timing, -1, -1);
    shutter.SetTimestampsAndSignal(1000, 0, false, 0, 0);

    const auto set = shutter.GetStartOfExposureTimestamps();
    EXPECT_EQ(set.ok() ? std::vector<int64_t>(set->set().begin(), set->set().end()) : std::vector<int64_t>(), starts);
    const auto metadata = shutter.GetMetadata();
    const auto timestamp = metadata->GetEntryData<int64_t>(ANDROID_SENSOR_TIMESTAMP);
    EXPECT_EQ(timestamp.empty() ? std::nullopt : std::optional(timestamp[0]), reported);
    EXPECT_EQ(metadata->GetEntryData<int64_t>(ANDROID_SENSOR_FRAME_DURATION)[0], 33'000'000);
  }
}

TEST(ShutterNotificationTest, TheFirstStampCounts) {
  for (const auto& [vsync_valid, timestamp] : {std::pair{true, 1105}, {false, 1045}}) {
    ShutterNotification shutter(0, std::nullopt, ZeroDuration(), {}, -1, -1);
    EXPECT_THAT(shutter.GetStartOfExposureTimestamp(), StatusIs(StatusCode::kUnavailable));
    shutter.SetTimestampsAndSignal(1000, 1100, vsync_valid, 5, 40);
    shutter.SignalWithCurrentTimeIfPending();
    shutter.SetTimestampsAndSignal(2000, 0, false, 0, 0);
    EXPECT_THAT(shutter.GetTimestamp(), IsOkAndHolds(timestamp));
    EXPECT_EQ(shutter.GetOptionalTimeOrZero(), timestamp - 1000);
  }
}

TEST(ShutterNotificationTest, AFlushedFrameHasNoMetadata) {
  ShutterNotification shutter(0, std::nullopt, ZeroDuration(), {}, -1, -1);
  shutter.GetFence()->Signal(AbortedError("graph flush"));
  EXPECT_TRUE(shutter.GetMetadata()->IsEmpty());
}

}  // namespace
}  // namespace rezaz
