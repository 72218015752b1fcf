// The simulated bench, and its sensors' drivers with the test in the front end's place.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/sensor_driver.h"
#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz::bench {

// With programmed EEPROMs.
imaging_driver::MachineOptions BenchMachine(std::string scene = "chart");

// A powered sensor whose frames are kept. It must go before its machine.
class WatchedSensor {
 public:
  WatchedSensor(const SimulatedMachine& bench, const ModuleSpec& module);
  ~WatchedSensor();

  SensorDriver& driver() { return *driver_; }

  // Forgets the frames of the stream before. Every frame is well exposed.
  void Start(int32_t mode);
  // Sends the request for one more frame.
  void RequestFrame();
  void Stop();
  // The frames since the start, when that one has been read out; the next one waits.
  std::vector<imaging_driver::RawFramePtr> StepTo(uint32_t number);
  std::vector<imaging_driver::RawFramePtr> frames() const;

 private:
  struct Frames {
    Mutex mutex;
    std::vector<imaging_driver::RawFramePtr> list ABSL_GUARDED_BY(mutex);
  };

  const SimulatedMachine& bench_;
  const Module& module_;
  const std::string device_;
  const std::unique_ptr<QmisClient> csi_;
  std::unique_ptr<SensorDriver> driver_;
  uint32_t next_request_ = 0;
  const std::shared_ptr<Frames> frames_ = std::make_shared<Frames>();  // shared with the receiver's thread
};

}  // namespace rezaz::bench
