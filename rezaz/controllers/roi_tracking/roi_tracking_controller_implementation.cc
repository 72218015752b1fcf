#include "rezaz/controllers/roi_tracking/roi_tracking_controller_implementation.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kRunningMode{"vendor.camera.debug.roi_tracking_running_mode", 5,
                                         "the kind of region tracker: 1 optical flow, 2 gyroscope, 3 template, "
                                         "4 learned, 5 all of these"};
constexpr Property<bool> kGpuInput{"vendor.camera.debug.use_gpu_input", false, "region trackers read from the GPU"};
constexpr Property<bool> kTpuSupport{"vendor.camera.debug.tpu_support", true, "region trackers may use the TPU"};
constexpr Property<bool> kDspSupport{"vendor.camera.debug.dsp_support", true, "region trackers may use the DSP"};
constexpr Property<bool> kDspTracking{"vendor.camera.debug.enable_dsp_roi_tracking", true,
                                      "region trackers do use the DSP"};
constexpr Property<bool> kDspResize{"vendor.camera.debug.roi_tracking_resize_on_dsp", false,
                                    "region trackers scale their images on the DSP"};
constexpr Property<int32_t> kInstances{"vendor.camera.debug.roi_tracking_number_of_instances", 1,
                                       "region trackers: 1, or 2 to give front cameras their own"};

constexpr int32_t kLastMode = static_cast<int32_t>(rezaz_api::RoiTrackingMode::kHybrid);
constexpr std::string_view kInstanceNames[] = {"Main Roi Tracking Instance", "Secondary Roi Tracking Instance"};

int32_t GetTrackerType() {
  const int32_t mode = kRunningMode.Get();
  if (mode >= 1 && mode <= kLastMode) return mode;
  LOG_EVERY_N_SEC(WARNING, 1) << "tracking mode " << mode << " is not supported";
  return 0;
}

int32_t GetInstanceCount() {
  constexpr auto kDual = static_cast<int32_t>(RoiTrackingOperationMode::kSelfTestDualInstances);
  return kRoiTrackingOperationMode.Get() == kDual ? 2 : std::clamp(kInstances.Get(), 1, 2);
}

class Context final : public RoiTrackingContext {
 public:
  Context(std::shared_ptr<RoiTrackingInstance> instance, const RoiTrackingContextOptions& options)
      : instance_(std::move(instance)), options_(options) {}
  ~Context() override { instance_->EndSession(options_.camera); }

  Status Process(const RoiTrackingInput& input, RoiTrackingOutputs& outputs) override {
    const PerfTrace trace(0, "RoiTrackingControllerImplementation::Process");
    return instance_->Process(options_, input, outputs);
  }

 private:
  const std::shared_ptr<RoiTrackingInstance> instance_;
  const RoiTrackingContextOptions options_;
};

}  // namespace

std::string_view RoiTrackingDropToString(RoiTrackingDrop drop) {
  constexpr std::string_view kReasons[] = {"unknown source",
                                           "HAL request frame drop",
                                           "Standby mode",
                                           "power throttle",
                                           "no input yuv image",
                                           "no saliency data",
                                           "tracking request already processed",
                                           "ZIR is running tracking",
                                           "track config drop or idle request",
                                           "self test no tracking request"};
  const auto index = static_cast<size_t>(drop);
  return index < std::size(kReasons) ? kReasons[index] : "unspecified";
}

RoiTrackingControllerImplementation::RoiTrackingControllerImplementation()
    : settings_(RoiTrackingSettings::FromProperties()) {
  const TrackerOptions options = {
      .use_gpu_input = kGpuInput.Get(), .tpu_support = kTpuSupport.Get(), .dsp_support = kDspSupport.Get()};
  const int32_t type = GetTrackerType();
  LOG(INFO) << "tracker params: gpu_input = " << options.use_gpu_input << "; tpu_support = " << options.tpu_support
            << "; dsp support = " << options.dsp_support << "; main_tracker_type = " << type;
  for (int32_t i = 0; i < GetInstanceCount(); ++i) {
    std::unique_ptr<RoiTracker> tracker = RoiTracker::CreateTracker(options, type);
    if (tracker != nullptr) {
      tracker->SetDSPAvailable(kDspTracking.Get());
      tracker->SetUpdateRoiResizeOnDsp(kDspResize.Get());
    } else {
      LOG(WARNING) << GetName() << " " << i << ": there is no tracker";
    }
    instances_.push_back(std::make_shared<RoiTrackingInstance>(kInstanceNames[i], std::move(tracker), settings_));
  }
}

std::unique_ptr<RoiTrackingContext> RoiTrackingControllerImplementation::ConfigureForSession(
    const RoiTrackingContextOptions& options) {
  return std::make_unique<Context>(options.wants_second_tracker ? instances_.back() : instances_.front(), options);
}

void RoiTrackingControllerImplementation::NotifyFrameDrop(const CameraId& camera,
                                                          rezaz_api::RoiTrackingInitiator initiator,
                                                          RoiTrackingDrop drop, int64_t frame_number) {
  if (settings_.log || settings_.log_keys) {
    LOG(INFO) << "Notify Tracking Session frame drop for camera id " << CameraIdToString(camera)
              << "; track_initiator = " << initiator << "; frame_number = " << frame_number
              << "; drop_initiator = Roi tracking output drop - " << RoiTrackingDropToString(drop);
  }
  for (const auto& instance : instances_) instance->NotifyFrameDrop(camera, initiator);
}

}  // namespace rezaz
