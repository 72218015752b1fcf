// Gathers the metadata that the physical cameras deliver for one request, and makes the logical camera's of it: the
// lead's, in the default camera's pixels, with the physical results that were asked for. Not thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "absl/container/inlined_vector.h"
#include "rezaz/core/multicam/coordinator/logical_camera.h"
#include "rezaz/core/session_context.h"

namespace rezaz {

struct MetadataProcessingOptions {
  static MetadataProcessingOptions For(const CameraId& logical_camera);  // reads properties

  bool additional_results_key_available = false;
  bool remove_large_entries_from_invalid_metadata = false;
  bool enable_metadata_validation = false;
};

class MulticamMetadataProcessor {
 public:
  using Metadata = std::shared_ptr<const CameraMetadata>;

  struct Request {
    uint32_t frame_number = 0;
    CameraId lead;
    Metadata logical_settings;
    std::map<CameraId, Metadata> active_cameras;  // whose results are awaited, with their settings
    std::set<CameraId> requested_cameras;  // with streams of their own; the lead's result stands in for an idle one's
    bool is_reprocessing = false;          // the result is that of a frame long ago, and goes out as it was stored
  };

  // A part of the logical result.
  struct Result {
    Metadata metadata;  // null: lost
    uint32_t partial_result = 0;
    SessionContext::PhysicalMetadata physical_metadata = {};
  };
  using Results = absl::InlinedVector<Result, 2>;

  MulticamMetadataProcessor(const LogicalCamera& logical, const MetadataProcessingOptions& options, Request request);

  // Null metadata is lost; that of other cameras is ignored. Gives the parts that are complete now, each once and in
  // order. `current_lead` leads the newest request.
  Results AddPhysicalResultMetadata(const Metadata& metadata, const CameraId& camera, uint32_t partial_result,
                                    const CameraId& current_lead);

  // What has not gone out yet will go out as lost.
  void MarkLost() { is_lost_ = is_withdrawn_ = true; }

 private:
  struct ReceivedPhysicalMetadata {
    Metadata early;
    std::shared_ptr<CameraMetadata> final;  // with the settings that the camera did not report on
    bool has_early = false, has_final = false;
  };

  std::shared_ptr<CameraMetadata> CompleteFinalMetadata(const CameraMetadata& metadata, const CameraId& camera,
                                                        const CameraId& current_lead);
  StatusOr<Result> AssembleFinalResult() const;
  std::shared_ptr<CameraMetadata> MakePhysicalResult(const CameraId& camera) const;
  Status AdjustToLogicalCamera(CameraMetadata& result) const;
  void PretendToFocus(CameraMetadata& result) const;
  void MoveSubjects(CameraMetadata& result) const;
  Status Validate(const Result& result) const;

  const LogicalCamera& logical_;
  const MetadataProcessingOptions options_;
  const Request request_;

  std::map<CameraId, ReceivedPhysicalMetadata> received_;
  Point mesh_warp_offset_;
  bool is_early_metadata_sent_;
  bool is_final_metadata_sent_ = false;
  bool is_lost_ = false;       // the final result
  bool is_withdrawn_ = false;  // and the early one
};

}  // namespace rezaz
