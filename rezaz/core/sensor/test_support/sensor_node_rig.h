// A sensor node on the simulated main sensor, with a source for each input and a sink for each output.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/sensor/sensor_node.h"
#include "rezaz/drivers/sensors/multisensor/test_support/multisensor_rig.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {

class SensorNodeRig : public MultiSensorRig {
 public:
  struct Calibration : SimulatedCalibrationDataController {
    StatusOr<std::vector<WhiteBalanceCalibration>> GetWhiteBalanceCalibration() const override { return white_balance; }
    StatusOr<QscCalibration> GetQscCalibration() const override { return qsc; }

    std::vector<WhiteBalanceCalibration> white_balance;
    QscCalibration qsc;
  };

  struct Request {
    std::optional<ExposureConfig> exposure = Exposure(1);  // none: a drop
    PowerMode mode = PowerMode::kNormal;
    std::shared_ptr<const CameraMetadata> settings;
    int32_t requested_frames = INT32_MAX;  // the others of the batch are drops
    PowerModeUpdateInfo transition = {};
  };

  static ExposureConfig Exposure(double milliseconds);
  static RequestPayload MakeRequest(uint32_t id, std::shared_ptr<const CameraMetadata> settings = nullptr);

  // Over the controller as it is then.
  std::shared_ptr<SensorNode> MakeNode(const SensorNodeConfig& config = {});

  // Makes the node and starts it in the graph.
  void Start(const SensorNodeConfig& config = {});

  // Feeds the four inputs that every sensor node has, for one batch; Send also runs the graph.
  void Queue(const Request& request);
  void Send(const Request& request);
  OutputPort& source(const InputProxy& input) { return *sources_.at(input.port()); }

  // Null for a drop.
  template <typename T>
  const T* Sent(const OutputProxy& output, int64_t frame_number) const {
    return sinks_.at(output.port())->frames.at(frame_number)->GetPayload<T>().value_or(nullptr);
  }
  const ShutterNotification* Shutter(int64_t frame_number) const;
  const SensorProperties* Properties(int64_t frame_number) const;

  SensorOpenRequirements requirements = Requirements(main_camera);
  const std::shared_ptr<Calibration> calibration = std::make_shared<Calibration>();
  const std::shared_ptr<TimeDomain> domain = std::make_shared<CameraTimeDomain>(0);
  std::shared_ptr<SensorNode> node;
  ManualGraph graph;
  int64_t next_frame = 0;

 private:
  int32_t batch_size_ = 1;
  std::map<const InputPort*, OutputPort*> sources_;
  std::map<const OutputPort*, std::shared_ptr<SinkNode>> sinks_;
};

}  // namespace rezaz
