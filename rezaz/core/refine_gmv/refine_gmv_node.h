// Replaces the motion that the pre-processor has measured between two frames by what the product's algorithm makes of
// it and of the gyroscope. It sits between the statistics and the nodes that denoise with them.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/global_motion/global_motion_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/core/aligner/alignment_power_mode.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/fe/common_fe.h"

namespace rezaz {

struct RefineGmvNodeConfig {
  CameraId camera_id;
  int32_t batch_size = 1;  // the frames for which one measurement stands
  float sensor_width_mm = 0;
  float focal_length_mm = 0;
  NormalizedCrop normalized_sensor_crop = {};  // what the sensor's output shows of the active array
  Size sensor_size = {};                       // of the sensor's output
  bool use_ois = false;
  bool realtime_priority = false;
};

class RefineGmvNode : public Node {
 public:
  using Config = RefineGmvNodeConfig;

  // InvalidArgument without a sensor width or a focal length.
  static StatusOr<std::shared_ptr<RefineGmvNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                       const Config& config);
  // Without a throttle nothing is throttled.
  RefineGmvNode(std::string_view name, std::shared_ptr<GlobalMotionController> controller,
                std::shared_ptr<MotionSensorController> motion_sensor,
                std::shared_ptr<PowerThrottleController> throttle, const Config& config);

  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy align_stats_input() { return ProxyOf(this, align_stats_input_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy ois() { return ProxyOf(this, ois_); }
  OutputProxy align_stats_output() { return ProxyOf(this, align_stats_output_); }

  std::string GetClassName() const override { return "RefineGmvNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks&) override { flushed_ = true; }
  void DumpState(std::ostream& out) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  void Forget();

  struct History {
    int64_t frame_number = -1;    // the last whose exposure is known
    int64_t end_of_exposure = 0;  // its, in ns of the boot clock
    int64_t refined_frame = -1;   // that of `motion`
    GlobalMotion motion;          // the last result
    std::optional<Point> measured_gmv;
    double sensitivity = 0;    // 0: unknown
    bool needs_reset = false;  // since a pause the controller has not seen a frame
  };

  struct Exposure {
    int64_t start;  // of the first row, in ns of the boot clock
    int64_t end;    // of the last row
    int64_t skew;
    double sensitivity;
  };

  StatusOr<Exposure> ReadExposure(const NodeRun& run) const;
  StatusOr<TnrAlignStats> Refine(const NodeRun& run, const TnrAlignStats& measured);
  std::shared_ptr<GyroSamplePacket> GetGyroSamples(int64_t from, int64_t to);

  const Config config_;
  const std::shared_ptr<GlobalMotionController> controller_;
  const std::shared_ptr<MotionSensorController> motion_sensor_;
  const bool logs_motion_;

  const WindowParams window_ = FirstOfBatch(config_.batch_size);
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern(), window_};
  TypedInputPort<TnrAlignStats> align_stats_input_{"tnr_align_stats_input", window_};
  TypedInputPort<ShutterNotification> shutter_notification_{"shutter_notification", window_};
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", window_};
  TypedInputPort<OisSamplePacket> ois_{"ois", window_};
  TypedOutputPort<TnrAlignStats> align_stats_output_{"tnr_align_stats_output", align_stats_input_};

  std::shared_ptr<GyroContext> gyro_;  // from start to stop; null while there is none to be had
  AlignmentPowerMode power_mode_;
  History history_;
  std::atomic<bool> flushed_ = false;  // since the last frame: the history is void
  std::atomic<int64_t> last_processed_frame_ = -1;
};

}  // namespace rezaz
