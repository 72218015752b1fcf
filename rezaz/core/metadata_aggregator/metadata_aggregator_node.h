// Merges the bits of metadata that the nodes of a graph report for a frame into the request's early and final result.
#pragma once

#include <deque>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

// Its metadata inputs take any payload that is a MetadataSource. Each tag has one producer; a second one is fatal. A
// dropped input only leaves its tags out, a dropped request drops the final result.
class MetadataAggregatorNode : public Node {
 public:
  struct Spec {
    CameraId metadata_source;  // the camera that the results tell about
    int32_t num_early_metadata_inputs = 0;
    int32_t num_final_metadata_inputs = 0;
    std::vector<int32_t> best_effort_input_delays = {};  // one input each, which may lag by that many windows
    uint32_t window_size = 1;                            // the frames of a batch
  };

  static StatusOr<std::shared_ptr<MetadataAggregatorNode>> Make(std::string_view name, const Spec& spec);

  MetadataAggregatorNode(std::string_view name, const Spec& spec);

  InputProxy request() { return {this, &request_}; }
  // An index out of range is fatal.
  InputProxy GetEarlyMetadataInputPort(size_t index);
  InputProxy GetFinalMetadataInputPort(size_t index);
  InputProxy GetBestEffortMetadataInputPort(size_t index);

  // Disabled without early inputs.
  OutputProxy early_metadata() { return {this, &early_metadata_, !early_metadata_input_ports_.empty()}; }
  OutputProxy final_metadata() { return {this, &final_metadata_}; }

  // Tags that every final result has unless a producer supplies them; may be null. The node does not start before the
  // builder has assigned it.
  Deferrable<std::shared_ptr<const CameraMetadata>>& mandatory_metadata() { return mandatory_metadata_; }

  std::string GetClassName() const override { return "MetadataAggregatorNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;

  // The result of the frames at one position of the windows; null when the request among them was dropped.
  StatusOr<std::shared_ptr<const CameraMetadata>> Aggregate(Span<const RelFrameBundle* const> windows, size_t position,
                                                            bool is_final) const;

  const CameraId camera_id_;
  const bool is_user_build_;
  TypedInputPort<RequestPayload> request_;
  std::deque<InputPort> early_metadata_input_ports_;
  std::deque<InputPort> final_metadata_input_ports_;
  std::deque<InputPort> best_effort_metadata_input_ports_;
  TypedOutputPort<SharedMetadataSource> early_metadata_;
  TypedOutputPort<SharedMetadataSource> final_metadata_;
  Deferrable<std::shared_ptr<const CameraMetadata>> mandatory_metadata_;
};

}  // namespace rezaz
