// A front end without hardware, which finishes every window at once, and the nodes of a 640 x 480 camera over it.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/core/camera_interface/camera_interface_node.h"
#include "rezaz/core/fe/test_support/front_end_inputs.h"
#include "rezaz/core/frontend_request/frontend_request_node.h"
#include "rezaz/core/raw_preprocessor/raw_preprocessor_node.h"
#include "rezaz/core/statistics/statistics_node.h"

namespace rezaz {

// It is its own context, in every role.
class FakeFrontEnd : public CameraInterfaceController,
                     public RawPreprocessorController,
                     public FrontEndStatsController,
                     public CameraInterfaceContext,
                     public RawPreprocessorContext,
                     public FrontEndStatsContext,
                     public std::enable_shared_from_this<FakeFrontEnd> {
 public:
  // Since the last call, like "Normal process Standby(incomplete) ".
  std::string TakeCalls() { return std::exchange(calls_, {}); }

  // Each is answered once.
  Status power_mode_error;
  Status process_error;

  // Of the latest window.
  std::vector<CameraInterfaceOutput> captured;
  RawPreprocessorInputs raw_inputs;
  FrontEndControllerInputs stats_inputs;

  std::string GetName() const override { return "FakeFrontEnd"; }
  Status UpdatePowerMode(PowerMode mode, int64_t, const PowerModeUpdateInfo&, bool incomplete) override;

  StatusOr<std::shared_ptr<CameraInterfaceContext>> AcquireCameraInterfaceContext(
      const CameraInterfaceRequirements&) override {
    return shared_from_this();
  }
  Status Process(std::span<const int64_t>, const CameraInterfaceInput&,
                 std::span<const CameraInterfaceOutput> outputs) override;
  Status Flush(bool long_exposure) override;

  StatusOr<std::shared_ptr<RawPreprocessorContext>> AcquireRawContext(const RawPreprocessorRequirements&) override {
    return shared_from_this();
  }
  Status Process(std::span<const RawPreprocessorInputs> inputs, std::span<const int64_t>,
                 std::span<RawPreprocessorOutputs> outputs) override;
  bool IsWaitingForWarmUp() const override { return false; }
  BufferCompression GetOutputCompression() const override { return BufferCompression::kNone; }
  StatusOr<BlackLevels> GetDynamicBlackLevel(const std::shared_ptr<const TuningPoint>&,
                                             ColorFilterArrangement) override {
    return BlackLevels();
  }

  StatusOr<std::shared_ptr<FrontEndStatsContext>> AcquireStatsContext(const FrontEndStatsRequirements&) override {
    return shared_from_this();
  }
  Status Process(Allocator& allocator, std::span<const FrontEndControllerInputs> inputs, int64_t,
                 std::span<FrontEndStatsResult> results, CpaHandle) override;
  Status NotifyGraphStop() override { return OkStatus(); }
  Size GetScalerOutputSize(Size input, YuvOutputUse) const override { return input; }
  int GetYuvOutputIndex(YuvOutputUse, const YuvOutputRouting&) const override { return 0; }
  ScalerSpec GetScalerSpec() const override { return {}; }
  std::unique_ptr<CropCoordinator> CreateCropCoordinator(
      Size, Deferrable<Size>&, std::array<Deferrable<Size>, kMaxNumberOfYuvOutputPorts>&) const override {
    return nullptr;
  }
  void DumpEventHistory(std::ostream&) const override {}

 private:
  Status NoteWindow();

  std::string calls_;
};

// Camera, sensor mode and sizes are filled in.
class FakeFrontEndRig {
 public:
  static constexpr Size kSize = {640, 480};
  static constexpr Size kPdSize = {320, 120};

  // With the RAW stream, and nothing on the fly.
  CameraInterfaceConfig BayerConfig() const;
  std::shared_ptr<CameraInterfaceNode> MakeCameraInterface(const CameraInterfaceConfig& config);
  std::shared_ptr<FrontendRequestNode> MakeRequestNode(const CameraInterfaceConfig& config,
                                                       FrameworkStreamId secondary_stream = -1);
  std::shared_ptr<RawPreprocessorNode> MakeRawPreprocessor(RawPreprocessorNodeConfig config);
  std::shared_ptr<StatisticsNode> MakeStatistics(const StatisticsNodeConfig& config);

  static std::shared_ptr<SensorProperties> Properties(int64_t sensor_frame = 5, Duration exposure = Milliseconds(10));
  static RawImageSet OnTheFlyImages(const FenceFactory& fence_factory = GetDoneFenceFactory(),
                                    const Status& sensor_start = OkStatus());
  static RawImageSet BayerBuffers(const FenceFactory& fence_factory = GetSoftwareFenceFactory());

  const std::shared_ptr<FakeFrontEnd> front_end = std::make_shared<FakeFrontEnd>();
  const std::shared_ptr<StreamAllocator> allocator =
      std::make_shared<StreamAllocator>(*ImageFormat::Make(kSize, HalPixelFormat::RAW10));

 private:
  const CameraCharacteristics record_ = {};
  const CameraId camera_{&record_, 0, 0};
};

}  // namespace rezaz
