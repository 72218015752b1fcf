// Notices a frame that is developed or focused otherwise than the one before it. A photo with a look of its own must
// not be blended with the preview around it.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

// A member of its node, used by one group.
class LookTracker {
 public:
  // What the node must be able to read of the requests.
  static MetadataAccessList GetTags();

  LookTracker(const RequestInputPort& request, const TypedInputPort<WhiteBalanceConfig>& white_balance,
              const TypedInputPort<AwbFrameData>& awb_data)
      : request_(request), white_balance_(white_balance), awb_data_(awb_data) {}

  // Takes the run's first frame for the next to be compared with. What is missing counts as unchanged, and so do the
  // small steps in which automatic white balance goes.
  bool HasChanged(const NodeRun& run);

  // For the node's stop.
  void Reset();

 private:
  const RequestInputPort& request_;
  const TypedInputPort<WhiteBalanceConfig>& white_balance_;
  const TypedInputPort<AwbFrameData>& awb_data_;

  std::shared_ptr<const CameraMetadata> settings_;
  std::optional<WhiteBalanceConfig> gains_;
  std::shared_ptr<const AwbFrameData> colors_;
};

}  // namespace rezaz
