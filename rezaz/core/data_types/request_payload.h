// A capture request as it crosses a graph: what nodes read on their "request" port.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/core/data_types/graph_request.h"

namespace rezaz {

// Copies share everything: each of some sixty inputs gets a payload of its own, with its own view of the settings.
class RequestPayload : public MetadataSource {
 public:
  explicit RequestPayload(std::shared_ptr<const GraphRequestParam> request)
      : request_(std::move(request)), request_metadata_(request_->request_settings) {}

  // The same request with another view of its settings.
  RequestPayload(const RequestPayload& other, std::shared_ptr<const CameraMetadata> request_metadata)
      : request_(other.request_), request_metadata_(std::move(request_metadata)) {}

  uint32_t request_id() const { return request_->frame_number; }
  const CameraId& camera_id() const { return request_->physical_camera_id; }
  const std::shared_ptr<const CameraMetadata>& request_metadata() const { return request_metadata_; }  // may be null
  const absl::flat_hash_set<int32_t>& requested_output_streams() const { return request_->requested_output_streams; }
  const absl::flat_hash_set<int32_t>& requested_input_streams() const { return request_->requested_input_streams; }
  float device_skin_temperature() const { return request_->throttling_state.temperature; }  // degrees Celsius

  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return request_metadata_; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override {
    return request_metadata_ != nullptr ? GetTagsFromMetadata(*request_metadata_) : absl::flat_hash_set<uint32_t>();
  }

 private:
  std::shared_ptr<const GraphRequestParam> request_;
  std::shared_ptr<const CameraMetadata> request_metadata_;
};

}  // namespace rezaz
