#include "rezaz/products/bench/reprocessing/bench_reprocessing_data.h"

#include <gtest/gtest.h>

#include <future>

#include "rezaz/api/time/time.h"

namespace rezaz::bench {
namespace {

TEST(BenchReprocessingDataTest, KeepsTheLatestFramesOfEachCamera) {
  BenchReprocessingData data;
  const CameraId camera, other(nullptr, 1, 1);
  constexpr int64_t kFrames = BenchReprocessingData::kMaxRecords + 5;
  for (int64_t time = 1; time <= kFrames; ++time) {
    ReprocessingData record;
    record.exposure_configs = std::make_shared<ExposureConfig>(ExposureConfig{.exposure_time_ns = time});
    ASSERT_TRUE(data.GetStore(camera, false)->Save(time, std::move(record), 3).ok());
  }
  const auto store = data.GetStore(camera, false);
  EXPECT_EQ(store->Fetch(5).status().code(), StatusCode::kNotFound);
  for (const int64_t time : {int64_t{6}, kFrames, int64_t{6}}) {
    const StatusOr<ReprocessingData> record = store->Fetch(time);
    ASSERT_TRUE(record.ok());
    EXPECT_EQ(record->exposure_configs->exposure_time_ns, time);
  }
  EXPECT_FALSE(data.GetStore(other, false)->Fetch(6).ok());
}

TEST(BenchReprocessingDataTest, AFrameMayComeBackBeforeItIsSaved) {
  BenchReprocessingData data;
  const auto store = data.GetStore({}, false);
  std::future<bool> is_found = std::async(std::launch::async, [&] { return store->Fetch(7).ok(); });
  SleepFor(Milliseconds(20));  // long enough for the other to ask first
  ASSERT_TRUE(store->Save(7, {}, 3).ok());
  EXPECT_TRUE(is_found.get());
}

}  // namespace
}  // namespace rezaz::bench
