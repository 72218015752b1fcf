#include "rezaz/core/raw_to_yuv/raw_to_yuv_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/fe/test_support/fake_front_end.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr Size kOutputSize = {320, 180};

struct FakePipe : RawToYuvController, RawToYuvContext, std::enable_shared_from_this<FakePipe> {
  std::string GetName() const override { return "FakePipe"; }
  std::vector<ScalerSpec> GetScalerSpecs() const override { return {}; }
  StatusOr<std::shared_ptr<RawToYuvContext>> CreateContext(const RawToYuvRequirements&) override {
    return shared_from_this();
  }
  bool IsOutputFormatSupported(const HalImageFormat&) const override { return true; }
  Status Flush() override { return OkStatus(); }
  bool IsHwDmaSyncEnabled(PowerMode, int64_t, const ExposureConfig*) const override { return false; }
  BufferCompression GetOutputCompression() const override { return BufferCompression::kNone; }
  Status ComputeHdrWeightMap(const RawToYuvControllerInput&, Size, RawToYuvControllerOutput&) override {
    return OkStatus();
  }

  Status UpdatePowerMode(PowerMode mode, int64_t) override {
    RETURN_IF_ERROR(std::exchange(error, {}));
    power_mode = mode;
    return OkStatus();
  }

  Status Process(bool, const std::vector<int64_t>& numbers, const RawToYuvControllerInput& given,
                 RawToYuvControllerOutput& output, const NodePerformanceAnalyzer*) override {
    EXPECT_EQ(power_mode, PowerMode::kNormal);
    RETURN_IF_ERROR(std::exchange(error, {}));
    frame_numbers = numbers;
    input = given;
    output.applied_settings = given.settings;
    SignalImages(output.yuv_images, OkStatus());
    SignalImages(output.high_frequency_images, OkStatus());
    for (const ImageSet& images : output.rgbp_images) SignalImages({&images.GetPrimaryExposure(), 1}, OkStatus());
    return OkStatus();
  }

  Status error;  // for the next call
  PowerMode power_mode = PowerMode::kStandby;
  std::vector<int64_t> frame_numbers;
  RawToYuvControllerInput input;
};

class RawToYuvNodeTest : public testing::Test, public FakeFrontEndRig {
 protected:
  // With every image output.
  void Start(int32_t batch_size = 1) {
    node_ = std::make_shared<RawToYuvNode>(pipe_, allocator,
                                           RawToYuvNodeConfig{.name = "pipe",
                                                              .camera = BayerConfig().camera,
                                                              .dump_options = {.yuv = true},
                                                              .batch_size = batch_size,
                                                              .zsl_stream_ids = {kRawStream},
                                                              .high_frequency_output_enabled = true,
                                                              .rgbp_tapout_enabled = true,
                                                              .rgbp_tapout_without_request = true,
                                                              .rgbp_tapout_format = HalPixelFormat::Y8,
                                                              .aspect_ratio_input_crop_enabled = true,
                                                              .crop_region_metadata_enabled = true});
    node_->max_frame_rate().Set(30);
    node_->output_image_size().Set(kOutputSize);
    node_->active_array_size().Set(kSize);
    node_->sensor_crop_offset().Set(Point());
    fed_.emplace(node_, std::vector{std::pair(node_->raw_image_set(), raw_->output())}, raw_->source.domain());
  }

  void Send(const RequestPayload& request = MakeFrontEndRequest(0), PowerMode mode = PowerMode::kUndefined,
            bool with_image = true) {
    const int64_t number = next_frame_++;
    with_image ? raw_->port.SendPayload(number, BayerBuffers(GetDoneFenceFactory()))
               : raw_->port.SendOwnDrop(number, nullptr);
    fed_->Put(node_->request(), request)
        .Put(node_->awb_data(), MakeDaylightAwbData())
        .Put(node_->white_balance_config(), WhiteBalanceConfig())
        .Put(node_->ae_data(), AeFrameData())
        .Put(node_->post_sensor_gain_set(),
             AppliedGainSet(ExposureSetBase<float>(rezaz_api::ExposureMode::kSingleExposure, {2.0F})))
        .Advance(1, mode);
  }

  static RequestPayload RequestWith(Tag<uint8_t> tag, uint8_t value, int32_t stream = kRawStream) {
    const auto settings = MakeFrontEndSettings();
    UpdateMetadataOrDie(tag, value, settings.get());
    return MakeFrontEndRequest(0, {stream}, settings);
  }

  const std::shared_ptr<FakePipe> pipe_ = std::make_shared<FakePipe>();
  const std::shared_ptr<SourceNode<RawImageSet>> raw_ = std::make_shared<SourceNode<RawImageSet>>(
      "raw", std::make_shared<CameraTimeDomain>(0),
      FrameTypePattern::ForImageSet(rezaz_api::ExposureMode::kSingleExposure,
                                    FrameTypePattern::Formats{HalPixelFormat::RAW10}, kSize.width, kSize.height));
  std::shared_ptr<RawToYuvNode> node_;
  std::optional<FedNode> fed_;
  int64_t next_frame_ = 0;
};

TEST_F(RawToYuvNodeTest, EveryOutputGetsEachFrameOfABatchOnce) {
  Start(4);
  const std::string images = "-xxxx-xxxx-xxxx-----xxxx";
  for (const char image : images) Send(MakeFrontEndRequest(0), PowerMode::kNormal, image == 'x');
  EXPECT_THAT(pipe_->frame_numbers, testing::ElementsAre(20, 21, 22, 23));
  for (int i = 0; i < 4; ++i) Send(MakeFrontEndRequest(0), PowerMode::kStandby);
  for (const OutputProxy& output : {node_->yuv_image(), node_->rgbp_image_tapout(), node_->high_frequency_image(),
                                    node_->crop(), node_->dump_data()}) {
    EXPECT_EQ(fed_->Pattern(output), images + "----") << output;
  }
  EXPECT_EQ(fed_->Pattern(node_->metadata()), "xxxxxxxxxxxxxxxx----xxxx----");
  EXPECT_EQ(pipe_->power_mode, PowerMode::kStandby);
}

TEST_F(RawToYuvNodeTest, AFailureCostsItsOwnFrameOnly) {
  Start();
  const auto without_buffer = [&](int image) {
    allocator->failing_call = allocator->calls + image;
    Send();
  };
  const auto refused = [&](PowerMode mode) {
    pipe_->error = InternalError("injected");
    Send(MakeFrontEndRequest(0), mode);
  };
  const std::function<void()> kFailures[] = {
      [&] { refused(PowerMode::kNormal); },
      [&] { refused(PowerMode::kUndefined); },
      [&] { without_buffer(1); },
      [&] { without_buffer(2); },
      [&] { without_buffer(3); },
      [&] { Send(MakeFrontEndRequest(0, {}, std::make_shared<CameraMetadataImplementation>())); },
      [&] { Send(RequestWith(ANDROID_TONEMAP_MODE, ANDROID_TONEMAP_MODE_GAMMA_VALUE)); },
      [&] { Send(RequestWith(ANDROID_TONEMAP_MODE, ANDROID_TONEMAP_MODE_CONTRAST_CURVE)); },  // without curves
      [&] { Send(RequestWith(ANDROID_NOISE_REDUCTION_MODE, ANDROID_NOISE_REDUCTION_MODE_MINIMAL)); },
  };
  std::string pattern;
  for (const auto& fail : kFailures) {
    fail();
    Send();
    pattern += "-x";
  }
  EXPECT_EQ(fed_->Pattern(node_->yuv_image()), pattern);
  EXPECT_EQ(fed_->Pattern(node_->metadata()), pattern);
}

TEST_F(RawToYuvNodeTest, CropsToTheShapeOfTheOutputAndReportsTheRequestsModes) {
  Start();
  for (const auto& [stream, meaning] :
       {std::pair(kRawStream, ProcessingMode::kOff), {0, ProcessingMode::kHighQuality}}) {
    Send(RequestWith(ANDROID_EDGE_MODE, ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG, stream), PowerMode::kNormal);
    EXPECT_EQ(pipe_->input.edge_override, meaning);
    EXPECT_EQ(pipe_->input.noise_reduction_override, std::nullopt);
  }
  const CameraMetadata& result = *fed_->Last<Metadata>(node_->metadata())->GetMetadata();
  EXPECT_EQ(result.GetFirst<uint8_t>(ANDROID_EDGE_MODE), ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG);
  EXPECT_EQ(result.GetFirst<uint8_t>(ANDROID_NOISE_REDUCTION_MODE), ANDROID_NOISE_REDUCTION_MODE_FAST);
  EXPECT_TRUE(result.Exists(rezaz_vendor_tags::kRawToYuvCropRegion));
  EXPECT_EQ(pipe_->input.input_crop, Rect(0, 60, 640, 420));
  EXPECT_EQ(*fed_->Last<NormalizedCrop>(node_->crop()), NormalizedCrop(0, 0.125, 1, 0.75));
  EXPECT_EQ(fed_->Last<Image>(node_->yuv_image())->GetSize(), kOutputSize);
}

}  // namespace
}  // namespace rezaz
