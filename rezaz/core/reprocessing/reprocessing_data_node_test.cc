#include "rezaz/core/reprocessing/reprocessing_data_node.h"

#include <gmock/gmock.h>

#include "rezaz/core/fe/test_support/front_end_inputs.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"

namespace rezaz {
namespace {

using Direction = ReprocessingDataNodeSpec::Direction;
constexpr int32_t kInputStream = 4;
constexpr Size kRawSize = {64, 48};

struct Store : ReprocessingDataController, ReprocessingDataStore {
  std::string GetName() const override { return "store"; }
  std::shared_ptr<ReprocessingDataStore> GetStore(const CameraId&, bool) override {
    return {std::shared_ptr<void>(), this};
  }
  void SetReprocessingCrop(Deferrable<NormalizedCrop>* given) override { crop = given; }
  Deferrable<NormalizedCrop>* GetReprocessingCrop() override { return crop; }
  Status Save(int64_t timestamp, ReprocessingData&& data, int32_t raw_fd) override {
    records[timestamp] = std::move(data);
    fds.push_back(raw_fd);
    return OkStatus();
  }
  StatusOr<ReprocessingData> Fetch(int64_t timestamp) override {
    if (!records.contains(timestamp)) return NotFoundError("unknown");
    return records.at(timestamp);
  }

  Deferrable<NormalizedCrop>* crop = nullptr;
  std::map<int64_t, ReprocessingData> records;
  std::vector<int32_t> fds;
};

struct LentBuffer : VirtualBuffer {
  using VirtualBuffer::VirtualBuffer;
  int GetFrameworkFd() const override { return 77; }
};

struct StubTuningPoint : TuningPoint {
  float GetZavavRatio() const override { return 1; }
  const TuningCoordinates& GetCoordinates() const override { return coordinates; }
  TuningCoordinates& GetCoordinates() override { return coordinates; }
  std::shared_ptr<const zeruzeve::TuningUsecase> GetTuningUsecase() const override { return nullptr; }
  rezaz_api::ColorSpace GetColorSpace() const override { return {}; }
  rezaz_api::DynamicRangeProfile GetDynamicRangeProfile() const override { return {}; }
  std::unique_ptr<TuningPoint> CloneForReprocessing() const override { return std::make_unique<StubTuningPoint>(); }
  std::unique_ptr<TuningPoint> Clone() const override { return nullptr; }
  std::unique_ptr<TuningPoint> CloneAsStandardDynamicRange() const override { return nullptr; }
  std::unique_ptr<TuningPoint> CloneWithStreamMode(rezaz_api::StreamMode) const override { return nullptr; }

  TuningCoordinates coordinates;
};

enum class RawImage { kNone, kBeforeData, kAfterData };

class ReprocessingTest : public testing::Test {
 protected:
  std::shared_ptr<ReprocessingDataNode> Make(Direction direction) {
    allocator_->streams[kInputStream] = raw_format_;
    auto node = std::make_shared<ReprocessingDataNode>(
        "reprocessing", allocator_, ReprocessingDataNode::Environment{.controller = store_, .raw_size = kRawSize},
        ReprocessingDataNodeSpec{direction}, ReprocessingDataNodeOptions{.enable_gp_scaler_request = true});
    if (direction == Direction::kSaver) node->reprocessing_crop().Set({0.1, 0.1, 0.8, 0.8});
    return node;
  }

  // Streams a frame whose exposure has `gain`, and gives its timestamp.
  int64_t Stream(float gain, RawImage raw = RawImage::kBeforeData, bool with_scaler_request = true,
                 PowerMode mode = PowerMode::kUndefined) {
    const auto buffer = std::make_shared<LentBuffer>(GetSoftwareFenceFactory());
    if (raw != RawImage::kNone) saving_.Put(saver_->saver_framework_image(), *Image::Make(raw_format_, {}, {buffer}));
    if (raw == RawImage::kBeforeData) buffer->GetFence()->Signal(OkStatus());
    saving_.graph.RunUntilIdle();
    const auto shutter =
        std::make_shared<ShutterNotification>(0, std::nullopt, Milliseconds(1), SensorFrameTiming(), -1, -1);
    const int64_t start = static_cast<int64_t>(gain * 1e9);
    shutter->SetTimestampsAndSignal(start, start, /*vsync_valid=*/true, 0, 0);
    const std::shared_ptr<TuningPoint> point = std::make_shared<StubTuningPoint>();
    point->GetFence()->Signal(OkStatus());
    const auto exposure = std::make_shared<ExposureConfig>();
    exposure->total_gain = gain;
    const auto put = [&](const char* port, auto payload) { saving_.Put(saver_->input(port), std::move(payload)); };
    put("exposure_configs", exposure);
    put("tuning_point", TuningPointSet(ExposureSetBase<std::shared_ptr<TuningPoint>>(
                            rezaz_api::ExposureMode::kSingleExposure, {point})));
    put("ae_stats_config", std::make_shared<AeStatsConfig>());
    put("ae_data", std::make_shared<AeFrameData>());
    put("awb_config", std::make_shared<AwbStatsConfig>());
    put("awb_frame_data", MakeDaylightAwbData());
    put("white_balance_config", std::make_shared<WhiteBalanceConfig>());
    for (const char* port : {"metadata", "early_metadata"}) put(port, Metadata(CameraId(), nullptr));
    put("shutter_notification", shutter);
    put("sensor_properties", std::make_shared<SensorProperties>());
    if (with_scaler_request) put("gp_scaler_request", ScalerRequest());
    saving_.Put(saver_->request(), Settings().Request()).Advance(1, mode);
    if (raw == RawImage::kAfterData) {
      buffer->GetFence()->Signal(OkStatus());
      saving_.graph.RunUntilIdle();
    }
    return *shutter->GetMetadata()->GetFirst<int64_t>(ANDROID_SENSOR_TIMESTAMP);
  }

  // The gain that is replayed; 0 when all is dropped.
  float Reprocess(const Settings& settings) {
    fetching_.Put(fetcher_->request(), settings.Request({}, {kInputStream})).Advance();
    const auto* const exposure = fetching_.Last<ExposureConfig>(fetcher_->output("exposure_config"));
    for (OutputPort* port : fetcher_->output_ports()) {
      EXPECT_EQ(fetching_.Sent({fetcher_.get(), port}).back()->IsUsable(), exposure != nullptr) << port->name();
    }
    return exposure != nullptr ? exposure->total_gain : 0;
  }
  float Reprocess(int64_t timestamp) { return Reprocess(Settings().With(ANDROID_SENSOR_TIMESTAMP, timestamp)); }

  const ImageFormat raw_format_ = *ImageFormat::Make(kRawSize, HalPixelFormat::RAW10);
  const std::shared_ptr<Store> store_ = std::make_shared<Store>();
  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  const std::shared_ptr<ReprocessingDataNode> saver_ = Make(Direction::kSaver), fetcher_ = Make(Direction::kFetcher);
  FedNode saving_{saver_}, fetching_{fetcher_};
};

TEST_F(ReprocessingTest, ReplaysTheFrameOfATimestamp) {
  const int64_t first = Stream(2), second = Stream(3);
  EXPECT_EQ(Reprocess(second), 3);
  EXPECT_EQ(Reprocess(first), 2);
  EXPECT_THAT(store_->fds, testing::ElementsAre(77, 77));
  EXPECT_EQ(fetching_.Last<Image>(fetcher_->raw_bayer_dma())->buffers().front(), allocator_->buffers.back());
  EXPECT_NE(fetching_.Last<TuningPointSet>(fetcher_->output("tuning_point"))->GetPrimaryExposure(),
            store_->records.at(first).tuning_point->GetPrimaryExposure());
  EXPECT_FLOAT_EQ(fetcher_->reprocessing_crop().Get().width(), 0.8);
  saving_.graph.StopAll();
  EXPECT_EQ(store_->crop, nullptr);
}

TEST_F(ReprocessingTest, AFrameIsSavedWhoseImageComesAfterItsData) {
  const int64_t late = Stream(2, RawImage::kAfterData), next = Stream(3);
  EXPECT_EQ(Reprocess(late), 2);
  EXPECT_EQ(Reprocess(next), 3);
}

TEST_F(ReprocessingTest, WhatWasNotSavedFailsThatRequestAlone) {
  const int64_t good = Stream(2);
  EXPECT_EQ(Reprocess(Stream(3, RawImage::kNone)), 0);
  EXPECT_EQ(Reprocess(Stream(4, RawImage::kBeforeData, /*with_scaler_request=*/false)), 0);
  EXPECT_EQ(Reprocess(Stream(5, RawImage::kBeforeData, /*with_scaler_request=*/true, PowerMode::kStandby)), 0);
  EXPECT_EQ(Reprocess(Settings()), 0);
  allocator_->failing_call = allocator_->calls + 1;
  EXPECT_EQ(Reprocess(good), 0);
  EXPECT_EQ(Reprocess(good), 2);
}

}  // namespace
}  // namespace rezaz
