#include "rezaz/core/proxy_camera/remapping_request_processor.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/free_image_buffer.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr char kNoEntryPoint[] = "FrameworkEntryPoint is unset";

}  // namespace

StatusOr<std::unique_ptr<RemappingRequestProcessor>> RemappingRequestProcessor::Create(SessionContext* session) {
  if (session == nullptr) return FailedPreconditionError("SessionContext is null");
  const GraphConfiguration& configured = *session->GetGraphConfiguration();
  const CameraId& camera = session->GetCameraId();
  GraphConfiguration remapped;
  bool has_params = false;
  for (const auto& [id, stream] : configured.streams()) {
    RETURN_IF_ERROR(remapped.AddStream(camera, stream));
    const CameraMetadata* const params = configured.GetSessionParams(stream.camera_id);
    if (params == nullptr || std::exchange(has_params, true)) continue;
    const auto copy = std::make_shared<CameraMetadataImplementation>(params->GetEntryCount());
    RETURN_IF_ERROR(CopyAllMetadata(*params, copy.get()));
    RETURN_IF_ERROR(remapped.SetSessionParams(camera, copy));
  }
  remapped.proxy_camera = configured.proxy_camera;
  return std::make_unique<RemappingRequestProcessor>(session, remapped);
}

Status RemappingRequestProcessor::CheckEntryPoint() const {
  return entry_point_ != nullptr ? OkStatus() : FailedPreconditionError(kNoEntryPoint);
}

Status RemappingRequestProcessor::InjectRequest(std::vector<GraphRequestParam> params) {
  RETURN_IF_ERROR(CheckEntryPoint());
  if (!is_remapping()) return entry_point_->InjectRequest(std::move(params));

  RETURN_IF_ERROR(NotePhysicalCameras(params));
  std::vector<uint32_t> frame_numbers;
  for (GraphRequestParam& request : params) {
    request.physical_camera_id = GetCameraId();
    frame_numbers.push_back(request.frame_number);
  }
  const Status status = entry_point_->InjectRequest(std::move(params));
  if (!status.ok()) Forget(frame_numbers);
  return status;
}

// All of the batch, or none.
Status RemappingRequestProcessor::NotePhysicalCameras(const std::vector<GraphRequestParam>& params) {
  std::vector<absl::flat_hash_set<CameraId>> cameras;
  for (const GraphRequestParam& request : params) {
    ASSIGN_OR_RETURN(cameras.emplace_back(), GetPhysicalCameras(request));
  }
  const MutexLock lock(mutex_);
  for (size_t i = 0; i < params.size(); ++i) {
    const uint32_t frame_number = params[i].frame_number;
    const bool inserted = pending_.try_emplace(frame_number, PendingResult{std::move(cameras[i])}).second;
    CHECK(inserted) << "Attempting to inject frame " << frame_number << " twice";
  }
  return OkStatus();
}

StatusOr<absl::flat_hash_set<CameraId>> RemappingRequestProcessor::GetPhysicalCameras(
    const GraphRequestParam& request) const {
  absl::flat_hash_set<CameraId> cameras;
  for (const int32_t id : request.requested_output_streams) {
    const StreamInfo* const stream = graph_configuration_.FindStream(id);
    if (stream == nullptr || !stream->is_framework_physical_stream) continue;
    ASSIGN_OR_RETURN(CameraId camera, target()->GetGraphConfiguration()->GetStreamCameraId(id));
    cameras.insert(camera);
  }
  return cameras;
}

void RemappingRequestProcessor::Forget(const std::vector<uint32_t>& frame_numbers) {
  const MutexLock lock(mutex_);
  for (const uint32_t frame_number : frame_numbers) pending_.erase(frame_number);
}

Status RemappingRequestProcessor::InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) {
  RETURN_IF_ERROR(CheckEntryPoint());
  return entry_point_->InjectFreeImageBuffer(frame_number, std::move(buffer));
}

Status RemappingRequestProcessor::WaitFlushedRequestsDone(const CameraId&) {
  RETURN_IF_ERROR(CheckEntryPoint());
  return entry_point_->WaitFlushedRequestsDone(GetCameraId());
}

Status RemappingRequestProcessor::WaitFlushedReprocessingRequestsDone(const CameraId&) {
  RETURN_IF_ERROR(CheckEntryPoint());
  return entry_point_->WaitFlushedReprocessingRequestsDone(GetCameraId());
}

void RemappingRequestProcessor::DumpInflightRequests(std::ostream& out) {
  if (entry_point_ != nullptr) return entry_point_->DumpInflightRequests(out);
  LOG(ERROR) << kNoEntryPoint;
}

uint64_t RemappingRequestProcessor::GetInflightRequestCount() {
  if (entry_point_ != nullptr) return entry_point_->GetInflightRequestCount();
  LOG(ERROR) << kNoEntryPoint;
  return 0;
}

std::optional<int64_t> RemappingRequestProcessor::GetMaxInflightManualExposureTime() {
  if (entry_point_ != nullptr) return entry_point_->GetMaxInflightManualExposureTime();
  LOG(ERROR) << kNoEntryPoint;
  return std::nullopt;
}

std::optional<uint32_t> RemappingRequestProcessor::GetOldestInflightRequestId() {
  if (entry_point_ != nullptr) return entry_point_->GetOldestInflightRequestId();
  LOG(WARNING) << kNoEntryPoint;
  return std::nullopt;
}

bool RemappingRequestProcessor::HasResponsesBeingSent() {
  if (entry_point_ != nullptr) return entry_point_->HasResponsesBeingSent();
  LOG(WARNING) << kNoEntryPoint;
  return false;
}

Status RemappingRequestProcessor::OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter, const CameraId&) {
  RETURN_IF_ERROR(CheckEntryPoint());
  return target()->OnShutterNotify(frame_number, shutter, GetCameraId());
}

Status RemappingRequestProcessor::OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata,
                                                      uint32_t frame_number, const CameraId& camera_id,
                                                      uint32_t partial_result,
                                                      const PhysicalMetadata& physical_metadata) {
  if (!is_remapping()) {
    return target()->OnMetadataFrameDone(metadata, frame_number, camera_id, partial_result, physical_metadata);
  }
  PhysicalMetadata completed = physical_metadata;
  if (metadata != nullptr && metadata->IsEmpty()) metadata = nullptr;
  const bool is_final = partial_result == target()->GetPartialResultCount(camera_id);
  RETURN_IF_ERROR(CompletePhysicalMetadata(metadata, frame_number, is_final, completed));
  return target()->OnMetadataFrameDone(metadata, frame_number, GetCameraId(), partial_result, completed);
}

// The framework takes the parts of a result from the session's camera only; those of the others come whole.
Status RemappingRequestProcessor::CompletePhysicalMetadata(const std::shared_ptr<const CameraMetadata>& metadata,
                                                           uint32_t frame_number, bool is_final,
                                                           PhysicalMetadata& physical_metadata) {
  PendingResult pending;
  {
    const MutexLock lock(mutex_);
    const auto found = pending_.find(frame_number);
    if (found == pending_.end()) {
      if (metadata == nullptr || !is_final) return OkStatus();
      return InvalidArgumentErrorBuilder() << "FrameworkRequestId " << frame_number << " not found";
    }
    if (!is_final) {
      if (!found->second.physical_cameras.empty()) found->second.early = metadata;
      return OkStatus();
    }
    pending = std::move(found->second);
    pending_.erase(found);
  }
  if (metadata == nullptr || pending.physical_cameras.empty()) return OkStatus();
  std::shared_ptr<const CameraMetadata> whole = metadata;
  if (pending.early != nullptr) {
    const auto merged =
        std::make_shared<CameraMetadataImplementation>(pending.early->GetEntryCount() + metadata->GetEntryCount());
    RETURN_IF_ERROR(CopyAllMetadata(*pending.early, merged.get()));
    RETURN_IF_ERROR(CopyAllMetadata(*metadata, merged.get()));
    whole = merged;
  }
  for (const CameraId& camera : pending.physical_cameras) physical_metadata.try_emplace(camera, whole);
  return OkStatus();
}

void RemappingRequestProcessor::UpdateHalMaxBuffers(const CameraId&,
                                                    const absl::flat_hash_map<int32_t, int32_t>& max_buffers) {
  target()->UpdateHalMaxBuffers(GetCameraId(), max_buffers);
}

void RemappingRequestProcessor::UpdateHalStreamUsage(const CameraId&,
                                                     const absl::flat_hash_map<int32_t, uint64_t>& usage_to_add) {
  target()->UpdateHalStreamUsage(GetCameraId(), usage_to_add);
}

void RemappingRequestProcessor::UpdateHalPixelFormat(const CameraId&, int32_t stream_id, HalPixelFormat format) {
  target()->UpdateHalPixelFormat(GetCameraId(), stream_id, format);
}

}  // namespace rezaz
