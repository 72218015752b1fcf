/*
 * Checks how pending shutters get their timestamps, first from frame starts alone and then from
 * vsync events of a fake reader. The tests queue shutters with Add, report frame starts to the
 * manager and read the times back from the shutters. In the second test the reader is shared with
 * the manager, so the test can feed it events by hand and still inspect it once the manager is
 * destroyed.
 */
#include "rezaz/drivers/sensors/common/shutter_notification_manager.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

constexpr int64_t kMs = 1'000'000;

std::shared_ptr<ShutterNotification> Add(ShutterNotificationManager& manager, int64_t frame,
                                         Duration duration = Milliseconds(20)) {
  const auto shutter = std::make_shared<ShutterNotification>(
      frame, std::nullopt, Milliseconds(1), SensorFrameTiming{.frame_duration = duration}, frame, frame);
  manager.AddPendingShutters({&shutter, 1});
  return shutter;
}

TEST(ShutterNotificationManagerTest, EachStartStampsAllThatAreDue) {
  ShutterNotificationManager manager;
  manager.SetTimestampOffsets(7, 3, true);
  const auto normal = Add(manager, 2);
  // Frame 3 gets no start of its own, so its time is counted back from frame 5: 90 ms less 2 x
  // 19.99 ms is 50.02 ms. It gets the offset 3, where frames with their own start get 7.
  const auto overdue = Add(manager, 3, Microseconds(19'990));
  const auto due = Add(manager, 5);
  const auto dropped = Add(manager, 9);
  const auto kept = Add(manager, 10);
  manager.OnStartOfFrame(1, 20 * kMs);
  EXPECT_FALSE(normal->GetFence()->IsSignaled());
  manager.OnStartOfFrame(2, 40 * kMs);
  manager.OnStartOfFrame(5, 90 * kMs);
  manager.CleanupPendingShutters(9);
  EXPECT_THAT(normal->GetTimestamp(), IsOkAndHolds(40 * kMs + 7));
  EXPECT_THAT(overdue->GetTimestamp(), IsOkAndHolds(50'020'003));
  EXPECT_THAT(due->GetTimestamp(), IsOkAndHolds(90 * kMs + 7));
  EXPECT_TRUE(dropped->GetFence()->IsSignaled());
  EXPECT_FALSE(kept->GetFence()->IsSignaled());
}

struct FakeVsyncReader : SensorVsyncReader {
  Status SetEventProcessor(std::function<void(const SensorVsyncEvent&)> next) override {
    // The exchange clears the flag, so one detach fails and leaves the old processor in place; the
    // next one succeeds.
    if (next == nullptr && std::exchange(refuses_to_detach, false)) return UnavailableError("busy");
    processor = std::move(next);
    return OkStatus();
  }
  std::optional<SensorVsyncEvent> FindClosestEvent(int64_t) override { return closest; }

  std::function<void(const SensorVsyncEvent&)> processor;
  std::optional<SensorVsyncEvent> closest;
  bool refuses_to_detach = false;  // once
};

TEST(ShutterNotificationManagerTest, PrefersTheVsyncAndBridgesItsGaps) {
  const auto reader = std::make_shared<FakeVsyncReader>();
  {
    ShutterNotificationManager manager([&](uint8_t, uint32_t) { return std::shared_ptr<SensorVsyncReader>(reader); });
    int64_t frame = 0;
    // The distance from the frame's start to its timestamp.
    const auto stamp = [&](std::optional<int64_t> vsync_offset, int64_t counter_lead = 0) {
      const auto shutter = Add(manager, ++frame);
      const int64_t sof = frame * 33 * kMs;
      if (vsync_offset) reader->processor({sof + *vsync_offset, static_cast<uint64_t>(frame + counter_lead)});
      manager.OnStartOfFrame(frame, sof);
      return shutter->GetOptionalTimeOrZero();
    };
    const auto closest = [&](int64_t offset, int64_t counter_lead) {
      // stamp() advances the frame before it uses it, so the event has to be prepared for frame +
      // 1.
      reader->closest = {(frame + 1) * 33 * kMs + offset, static_cast<uint64_t>(frame + 1 + counter_lead)};
    };
    manager.RequestVsyncSensor(1);
    do {  // until the worker has connected
      closest(kMs, -1);
    } while (stamp(std::nullopt) == 0);

    reader->closest.reset();
    EXPECT_EQ(stamp(10 * kMs, -1), 10 * kMs) << "the counters' distance was learnt";
    // With a learnt distance of -1, frame n goes with counter n - 1; n - 2 belongs to the frame
    // before it, so the earlier offset of 10 ms is kept.
    EXPECT_EQ(stamp(2 * kMs, -2), 10 * kMs) << "that vsync was the last frame's";
    EXPECT_EQ(stamp(-10 * kMs - 1, -1), 10 * kMs) << "too far away";
    EXPECT_EQ(stamp(3 * kMs, -1), 3 * kMs);
    EXPECT_EQ(stamp(std::nullopt), 3 * kMs);
    // The manager is destroyed at the closing brace below and has to get past this one refusal for
    // the processor to end up null.
    reader->refuses_to_detach = true;
  }
  EXPECT_EQ(reader->processor, nullptr) << "it would call a manager that is gone";
}

}  // namespace
}  // namespace rezaz
