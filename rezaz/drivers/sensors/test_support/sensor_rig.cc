/*
 * Plays the front end for a sensor driver under test: it turns on the link and its frame events,
 * sends settings, queues the shutter for each, and collects the frames that come. Frames pass from
 * the CSI model's sink into the shared state, where WaitForFrame reads them, so WatchFrames has to
 * be called before any wait.
 */
#include "rezaz/drivers/sensors/test_support/sensor_rig.h"

#include "platform/imaging_driver/models/csi.h"

namespace rezaz {
namespace {

using imaging_driver::CsiModel;

constexpr EventId kFrameEvents[] = {HwEvent(CsiModel::FrameStartCode(0)), HwEvent(CsiModel::FrameEndCode(0))};
constexpr int kBlackLevel = 64;
constexpr size_t kSampleStep = 97;

}  // namespace

SensorRig::SensorRig() : SimulatedMachine({.scene = "grey"}) {
  CHECK(csi_->RegisterWrite(CsiModel::kSystemBlock, CsiModel::kLinkEnable, 1).ok());
  RestartFrontEnd();
}

SensorDriverOptions SensorRig::Options() { return {{kFrameEvents[0], kFrameEvents[1]}}; }

void SensorRig::RestartFrontEnd() {
  // Writing 0 first turns the events off, so that the enabling write is a fresh start for the
  // count.
  for (const uint32_t control : {0u, kEventIrqEnable}) {
    CHECK(csi_->UpdateEventControls(CsiModel::kDeviceId, kFrameEvents, control).ok());
  }
  MutexLock lock(seen_->mutex);
  seen_->frames.clear();
  // A frame that began before this moment can still reach the sink after the list is cleared; the
  // sink drops it by comparing its start time.
  seen_->restart_ns = GetCurrentBootTimeNanos();
}

void SensorRig::WatchFrames() {
  machine().model<CsiModel>("csi").SetFrameSink(0, [seen = seen_](imaging_driver::RawFramePtr frame) {
    double sum = 0;
    size_t count = 0;
    // A coarse mean will do: 1000 pixels give 11 samples, at 0, 97 and so on up to 970. It is
    // computed before the lock is taken, so a waiting test is not held up.
    for (size_t i = 0; i < frame->pixels.size(); i += kSampleStep, ++count) sum += frame->pixels[i];
    MutexLock lock(seen->mutex);
    if (frame->start.count() < seen->restart_ns) return;
    seen->frames.push_back(
        {frame->number, {frame->width, frame->height}, frame->start.count(), sum / count - kBlackLevel});
    seen->arrived.SignalAll();
  });
}

SensorRig::Frame SensorRig::WaitForFrame(size_t n) {
  MutexLock lock(seen_->mutex);
  const auto has_come = [&] {
    seen_->mutex.AssertHeld();
    return seen_->frames.size() >= n;
  };
  CHECK(seen_->arrived.WaitFor(seen_->mutex, kTestTimeout, has_come)) << "frame " << n << " does not come";
  return seen_->frames[n - 1];
}

SensorRig::Request SensorRig::Apply(SensorDriver& sensor, rezaz_api::SensorPerFrameSettings settings) {
  const uint32_t id = next_request_id_++;
  return AddShutter(sensor, id,
                    sensor.ApplyPerFrameSettings({.frame_number = id, .request_id = id}, settings)->properties);
}

SensorRig::Request SensorRig::AddShutter(SensorDriver& sensor, uint32_t id, const SensorProperties& properties,
                                         int index_in_batch) {
  // The last argument is the sensor's count for the frame: with a sensor_frame_count of 7, index 2
  // in the batch expects frame 9.
  const auto shutter = std::make_shared<ShutterNotification>(
      id, std::nullopt, properties.exposure_time, SensorFrameTiming{.frame_duration = properties.frame_duration}, id,
      properties.sensor_frame_count + index_in_batch);
  sensor.AddPendingShutters({&shutter, 1});
  return {properties, shutter};
}

uint32_t SensorRig::SensorWord(uint32_t address) const {
  // The high byte is at the lower address: 0x01 followed by 0x2C reads as 300.
  return Register(kSensor, 0, address) << 8 | Register(kSensor, 0, address + 1);
}

}  // namespace rezaz
