// The input on which a node gets the capture request of a frame.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/fabric/ports/input_port.h"

namespace rezaz {

// The node sees those settings that it lists, with the overrides of later requests:
//   RequestInputPort request_{"request", MetadataAccessList({ANDROID_CONTROL_MODE})};
class RequestInputPort : public TypedInputPort<RequestPayload> {
 public:
  // Skipping reprocessing gives the node the request as it was sent: all settings, no overrides.
  RequestInputPort(std::string name, MetadataAccessList tags, WindowParams window_params = {},
                   bool skips_request_reprocessing = false)
      : TypedInputPort(std::move(name), window_params),
        tags_(std::make_shared<const MetadataAccessList>(std::move(tags))),
        skips_request_reprocessing_(skips_request_reprocessing) {}

  const std::shared_ptr<const MetadataAccessList>& GetMetadataTags() const override { return tags_; }
  bool SkipsRequestReprocessing() const override { return skips_request_reprocessing_; }

 private:
  const std::shared_ptr<const MetadataAccessList> tags_;  // shared with the view of every request
  const bool skips_request_reprocessing_;
};

}  // namespace rezaz
