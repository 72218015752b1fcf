// Which frames of an input a node gets in one run.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <string>

#include "rezaz/api/strings/printable.h"

namespace rezaz {

// Where a window lies, in frames from the frame that its run is about. One part may shrink when the sensor delivers
// only every n-th frame (decimation).
class VariableOffset : public Printable {
 public:
  // Implicit, so that `.offset = -2` reads as it should. Fatal: the second is negative.
  VariableOffset(int32_t offset = 0, int32_t decimation_dependent_offset = 0);

  // At factor 1 this is the nominal offset. Fatal: the factor is below 1.
  int32_t GetValue(int32_t decimation_factor = 1) const;
  bool IsFixed() const { return decimation_dependent_offset_ == 0; }

  std::string DebugStr() const override;

 private:
  friend struct WindowParams;

  int32_t offset_;
  int32_t decimation_dependent_offset_;  // subtracted, after it was divided by the decimation factor and rounded up
};

// Window k holds the `size` frames from k * skip + offset on; drops stand for those before the first. The default is
// one frame, that of the run.
//   {.size = 3, .offset = -2}           this frame and the two before it
//   {.size = 8, .skip = 8}              batches of eight
//   {.acceptable_slack = kAlwaysReady}  whatever is newest, without waiting
struct WindowParams {
  static constexpr int32_t kAlwaysReady = 1000000;

  int32_t size = 1;
  int32_t skip = 1;  // frames from one window to the next; the same for all inputs of a group
  VariableOffset offset = 0;
  int32_t acceptable_slack = 0;  // frames that a window may lie back so that it need not wait
  bool asynchronous = false;     // true: the frames may still be in work
  // These three wait for a node that needs them.
  bool ignore_first_window = false;                         // its frames count as drops
  std::optional<int32_t> maximum_non_drops = std::nullopt;  // older payloads that wait become drops
  int32_t drop_lookback = 0;  // how far a window with slack may go back to find payloads instead of drops

  // The same, lagging by whole windows, and by fewer frames under decimation. Fatal unless `windows` is negative.
  WindowParams WithOffset(int32_t windows) const;
};

std::ostream& operator<<(std::ostream& out, const WindowParams& params);

}  // namespace rezaz
