/*
 * Checks which zoom the readers of a request see and how long a request stays tracked. The fixture
 * enters requests whose zoom equals their number, so a zoom that is read back names the request it
 * came from. Tracking lasts as long as the returned settings are held, so the tests keep them in
 * locals and clear those to end it.
 */
#include "rezaz/fabric/graph/request_override_tracker.h"

#include <gtest/gtest.h>

#include <thread>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using Settings = RequestOverrideTracker::MetadataByCamera;

const CameraId kWide(nullptr, 0, 0);
const CameraId kTele(nullptr, 1, 1);

class RequestOverrideTrackerTest : public ::testing::Test {
 protected:
  // The zoom ratio and the sensitivity are both the request's number.
  Settings Track(uint32_t number, bool override_zoom = true, std::initializer_list<CameraId> cameras = {kWide}) {
    const auto metadata = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, static_cast<float>(number), metadata.get());
    UpdateMetadataOrDie(ANDROID_SENSOR_SENSITIVITY, number, metadata.get());
    // Android's enum has OFF as 0 and ZOOM as 1, so the bool converts directly.
    UpdateMetadataOrDie(ANDROID_CONTROL_SETTINGS_OVERRIDE, int32_t{override_zoom}, metadata.get());
    Settings settings;
    for (const CameraId& camera : cameras) settings[camera] = metadata;
    return tracker_->TrackRequest(number, std::move(settings));
  }

  std::shared_ptr<MetadataView> Read(uint32_t number, MetadataAccessList tags = {}, const CameraId& camera = kWide) {
    return tracker_->GetOverriddenMetadata(number, camera, std::make_shared<MetadataAccessList>(std::move(tags)));
  }
  float ZoomOf(uint32_t number, MetadataAccessList tags = {}) {
    return Read(number, std::move(tags))->GetEntryData<float>(ANDROID_CONTROL_ZOOM_RATIO)[0];
  }

  std::shared_ptr<RequestOverrideTracker> tracker_ =
      std::make_shared<RequestOverrideTracker>("tracker", absl::flat_hash_set<CameraId>{kWide, kTele});
};

TEST_F(RequestOverrideTrackerTest, ARequestTakesTheZoomOfTheVeryNextOne) {
  // Request 1 gets the zoom of 2, not the 3 that 2 itself reads. Request 3 keeps its own because 4
  // asks for no override, 4 because there is no 5, and 6 because 7 goes to a different set of
  // cameras.
  const Settings held[] = {Track(1), Track(2), Track(3), Track(4, false), Track(6), Track(7, true, {kWide, kTele})};
  const std::pair<uint32_t, float> zooms[] = {{1, 2}, {2, 3}, {3, 3}, {4, 4}, {6, 6}, {7, 7}};
  for (const auto& [number, zoom] : zooms) EXPECT_EQ(ZoomOf(number), zoom) << number;

  EXPECT_EQ(Read(1)->GetEntryData<int32_t>(ANDROID_SENSOR_SENSITIVITY)[0], 1);
  EXPECT_EQ(Read(1)->GetEntryData<int32_t>(ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER)[0], 2);
  EXPECT_FALSE(Read(3)->Exists(ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER));
}

TEST_F(RequestOverrideTrackerTest, OnlyAReaderOfZoomSettingsClosesARequest) {
  const MetadataAccessList as_sent({ANDROID_CONTROL_ZOOM_RATIO}, /*allows_override=*/false);
  const Settings first = Track(1);
  // Neither read settles the zoom of request 1: this one lists no zoom tag, and the next allows no
  // override.
  Read(1, MetadataAccessList({ANDROID_SENSOR_SENSITIVITY}));
  Read(1, as_sent);
  const Settings second = Track(2);
  EXPECT_EQ(ZoomOf(1), 2);
  EXPECT_EQ(ZoomOf(1, as_sent), 1);

  EXPECT_EQ(ZoomOf(2, MetadataAccessList({ANDROID_CONTROL_ZOOM_RATIO})), 2);
  const Settings third = Track(3);
  EXPECT_EQ(ZoomOf(2), 2);
}

TEST_F(RequestOverrideTrackerTest, TracksUntilEveryCameraHasLetGo) {
  Settings settings = Track(1, true, {kWide, kTele});
  settings.erase(kWide);
  EXPECT_EQ(ZoomOf(1), 1);
  settings.clear();
  EXPECT_DEATH(Read(1), "already untracked");

  settings = Track(2);
  EXPECT_EQ(tracker_->TrackRequest(3, {{kWide, nullptr}}).at(kWide), nullptr);
  tracker_.reset();
  EXPECT_TRUE(settings.at(kWide)->Exists(ANDROID_CONTROL_ZOOM_RATIO));
}

TEST_F(RequestOverrideTrackerTest, LeftoversOfAnEarlierSessionDoNoHarm) {
  Settings old_same_number = Track(1, true, {kTele});
  const Settings old_higher_number = Track(900);
  const Settings current = Track(1);
  // Must not untrack the newer request 1, which has replaced this one under the same number.
  old_same_number.clear();
  EXPECT_EQ(ZoomOf(1), 1);
}

TEST_F(RequestOverrideTrackerTest, SettingsMayHoldThoseOfAnotherRequest) {
  // The settings of request 2 own those of request 1, so releasing 2 releases 1 from within. That
  // must not happen under the tracker's mutex, which untracking needs as well.
  Settings outer = tracker_->TrackRequest(2, Track(1));
  outer.clear();
  EXPECT_DEATH(Read(1), "already untracked");
}

TEST_F(RequestOverrideTrackerTest, AllReadersOfARequestAgreeWhileTheNextArrives) {
  for (uint32_t number = 0; number < 400; number += 2) {
    const Settings settings = Track(number);
    float zooms[2];
    std::jthread first([&] { zooms[0] = ZoomOf(number); }), second([&] { zooms[1] = ZoomOf(number); });
    // The returned settings are dropped at once, so this request may be gone before a reader
    // comes. In the first round both readers may see 0 or both 1, but not one of each.
    Track(number + 1);
    first.join();
    second.join();
    ASSERT_EQ(zooms[0], zooms[1]);
  }
}

}  // namespace
}  // namespace rezaz
