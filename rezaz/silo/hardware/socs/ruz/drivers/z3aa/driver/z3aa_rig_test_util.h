// The driver on the simulated engine, which the test feeds frame by frame in place of sensor and receiver.
#pragma once

#include <memory>
#include <vector>

#include "platform/imaging_driver/scene.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"
#include "rezaz/qmis/test_support/simulated_machine.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_driver.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

namespace rezaz {

class Z3aaRig : public SimulatedMachine {
 public:
  explicit Z3aaRig(Size size = {640, 480}) : size_(size) {}
  ~Z3aaRig();

  // Made at the first call, so that properties can be set before.
  Z3aaDriver& driver(bool input_dma = false);
  QmisClient* z3aa_client() const { return client_; }  // the driver's
  Allocator* allocator() const { return allocator_.get(); }
  PerCameraBarrierImpl& barrier() const { return *barrier_; }
  Size size() const { return size_; }

  // Of a 10-bit BGGR sensor, with phase detection in the first two contexts. Each context is a camera of its own.
  Z3aaRequirements Requirements(int context_index = 0, int batch_size = 1) const;
  // Everything that can be measured, with a black level of 64 and one YUV picture of half the size.
  Z3aaFrame FullFrame() const;
  // Fatal when it fails. What the test has not released is released at its end.
  Z3aaContext* Acquire(const Z3aaRequirements& requirements);

  // All pixels `level` above black.
  imaging_driver::RawFramePtr FlatFrame(int level, int disparity = 0) const;
  // Returns when the engine has ended the frame in these contexts; the driver may not have seen that yet.
  void Feed(const imaging_driver::RawFramePtr& frame, const std::vector<int>& contexts = {0}) const;
  // Also waits until the driver has.
  void Step(const imaging_driver::RawFramePtr& frame, const std::vector<int>& contexts = {0}) const;

 private:
  const Size size_;
  const std::shared_ptr<PerCameraBarrierImpl> barrier_ = std::make_shared<PerCameraBarrierImpl>();
  const std::unique_ptr<QmisClient> allocator_ = OpenClient("ipp");
  std::unique_ptr<Z3aaDriver> driver_;
  QmisClient* client_ = nullptr;
  std::vector<Z3aaContext*> contexts_;
};

// Of one channel (r, gr, gb, b) of a cell, in 15 bits.
double AeMean(const Z3aaAeStatistics& stats, size_t region = 0, int channel = 1);

// Undoes the falloff of the simulated lens.
std::shared_ptr<const TuningBlock> MakeLensShadingTuning(Size size);

}  // namespace rezaz
