// How the frames of the simulated front end reach the statistics engine, whose model derives from StatisticsInput.
//
// One frame of the phase-detection processor's core c, which feeds context c:
//   1. On the timeline, after the start events of the blocks before it: StartBayerFrame, then StartPdFrame, each only
//      while that output of the core is enabled and the engine is powered.
//   2. `process` on the engine's own thread, as soon as the pixels are there.
//   3. `finish` on the same thread, after `process` and not before the readout is over.
//   4. The ends of the blocks before it. The link's next frame starts after those.
#pragma once

#include <functional>

#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

// What one block does with one frame. Both run without a lock, and either may be empty. They are also called when the
// block has been reset or switched off since the start, and should then do nothing.
struct FrameWork {
  std::function<void(const RawFramePtr& frame)> process;  // empty: the pixels are not looked at
  std::function<void()> finish;                           // raises the end events
};

class StatisticsInput {
 public:
  virtual ~StatisticsInput() = default;

  // Called without the node's lock. They take over what was staged for this frame, copy the registers that the work
  // needs, and raise the start event.
  virtual FrameWork StartBayerFrame(int context) = 0;  // the sensor's pixels, after the processor's crop or scaler
  virtual FrameWork StartPdFrame(int context) = 0;     // the same frame, for its `pd_disparity`
};

}  // namespace imaging_driver
