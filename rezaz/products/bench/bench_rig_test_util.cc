#include "rezaz/products/bench/bench_rig_test_util.h"

#include "platform/imaging_driver/factory_calibration.h"
#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/models/sensor.h"
#include "rezaz/api/util/file.h"
#include "rezaz/products/bench/bench_sensor.h"

namespace rezaz::bench {

using imaging_driver::CsiModel;
using imaging_driver::RawFramePtr;

namespace {

std::array<EventId, 2> FrameEvents(int link) {
  return {HwEvent(CsiModel::FrameStartCode(link)), HwEvent(CsiModel::FrameEndCode(link))};
}

}  // namespace

imaging_driver::MachineOptions BenchMachine(std::string scene) {
  const std::string directory = DevicePath("/eeproms");
  CHECK(imaging_driver::ProgramEeproms(directory, "bench"));
  return {.scene = std::move(scene), .eeprom_dir = directory, .device = "bench"};
}

WatchedSensor::WatchedSensor(const SimulatedMachine& bench, const ModuleSpec& module)
    : bench_(bench),
      module_(ModuleOf(module)),
      device_("sensor-bench-" + std::string(module_.name)),
      csi_(bench.OpenEnabledClient("csi")) {
  constexpr uint32_t kAllLinks = 0xFF;
  CHECK(csi_->RegisterWrite(CsiModel::kSystemBlock, CsiModel::kLinkEnable, kAllLinks).ok());
  const auto [start, end] = FrameEvents(module_.csi_port);
  driver_ = MakeSensorDriver(bench.OpenClient(device_), Describe(module_), {{start, end}}, std::nullopt);
  CHECK(driver_->PowerUpAndLoadSettings().ok());
  bench.machine().model<CsiModel>("csi").SetFrameSink(module_.csi_port, [frames = frames_](RawFramePtr frame) {
    MutexLock lock(frames->mutex);
    frames->list.push_back(std::move(frame));
  });
}

WatchedSensor::~WatchedSensor() { bench_.machine().model<CsiModel>("csi").SetFrameSink(module_.csi_port, nullptr); }

void WatchedSensor::Start(int32_t mode) {
  for (const uint32_t control : {0u, kEventIrqEnable}) {  // the kernel counts frames from 1 again
    CHECK(csi_->UpdateEventControls(CsiModel::kDeviceId, FrameEvents(module_.csi_port), control).ok());
  }
  {
    MutexLock lock(frames_->mutex);
    frames_->list.clear();
  }
  CHECK(driver_->SetMode({.frame_rate_range = {7.5, 30}, .force_sensor_mode_index = mode}).ok());
  const uint32_t first_request = next_request_;
  RequestFrame();
  CHECK(driver_->PrepareStart(false).ok());
  const std::shared_ptr<QmisFence> start = driver_->CreateStopFence();
  CHECK(driver_->StreamOn(first_request, start).ok());
  start->Signal(OkStatus());
}

void WatchedSensor::RequestFrame() {
  const uint32_t id = next_request_++;
  rezaz_api::SensorPerFrameSettings settings = {.exposure_time = Milliseconds(10), .total_gain = 4};
  CHECK(driver_->ApplyPerFrameSettings({.frame_number = id, .request_id = id}, settings).ok());
}

void WatchedSensor::Stop() {
  CHECK(driver_->StreamOff(std::nullopt).ok());
  CHECK(driver_->ResetSensorMode().ok());
}

std::vector<RawFramePtr> WatchedSensor::StepTo(uint32_t number) {
  CHECK(bench_.machine().model<imaging_driver::SensorModel>(device_).StepTo(number));
  return frames();
}

std::vector<RawFramePtr> WatchedSensor::frames() const {
  MutexLock lock(frames_->mutex);
  return frames_->list;
}

}  // namespace rezaz::bench
