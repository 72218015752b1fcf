// How the requests of a RequestManager are answered: by the graph's reports, or with errors in their place.
#include <algorithm>
#include <cerrno>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz_hwl/conversion/metadata_conversions.h"
#include "rezaz_hwl/session/power_hal_slot.h"
#include "rezaz_hwl/session/request_manager.h"

namespace rezaz {
namespace {

using zch::ErrorCode;
using ResultPointer = std::unique_ptr<zch::HwlPipelineResult>;

constexpr int32_t kNoStream = -1;
constexpr int32_t kNoGroup = -1;

// One entry for each real group.
std::vector<StreamGroupState> MergeGroups(const std::vector<StreamGroupState>& groups) {
  std::vector<StreamGroupState> merged;
  for (const StreamGroupState& group : groups) {
    if (group.group_id == kNoGroup) continue;
    const auto known = std::ranges::find(merged, group.group_id, &StreamGroupState::group_id);
    if (known == merged.end()) {
      merged.push_back(group);
    } else {
      known->stream_ids.insert(known->stream_ids.end(), group.stream_ids.begin(), group.stream_ids.end());
    }
  }
  return merged;
}

// Results carry no fences.
zch::StreamBuffer Finished(int32_t stream_id, const zch::StreamBuffer& buffer, bool failed) {
  return {.stream_id = stream_id,
          .buffer_id = buffer.buffer_id,
          .buffer = buffer.buffer,
          .status = failed ? zch::BufferStatus::kError : zch::BufferStatus::kOk};
}

std::vector<zch::StreamBuffer> TakeInputs(std::vector<zch::StreamBuffer>& inputs) {
  for (zch::StreamBuffer& input : inputs) input = Finished(input.stream_id, input, /*failed=*/false);
  return std::exchange(inputs, {});
}

void LogFinalMetadataSizes(const zch::HwlPipelineResult& result) {
  static const bool enabled = GetBoolProperty("vendor.camera.debug.enable_final_metadata_size_logs", false);
  if (!enabled) return;
  const auto log = [&](const char* prefix, uint32_t camera_id, const zch::HalCameraMetadata& metadata) {
    LOG(INFO) << prefix << camera_id << ", frame_number: " << result.frame_number
              << ", final metadata size: " << metadata.GetCameraMetadataSize() << " bytes";
  };
  log("Camera ID: ", result.camera_id, *result.result_metadata);
  for (const auto& [id, metadata] : result.physical_camera_results) log("Physical camera ID: ", id, *metadata);
}

status_t NoSuchRequest() {
  LOG(ERROR) << "IntermediateResult* result is nullptr!";
  return -EINVAL;
}

}  // namespace

template <typename Item, typename Deliver>
void RequestManager::Collect(std::vector<Item>& held, std::optional<Item> item, bool ends_batch,
                             const Deliver& deliver) {
  std::vector<Item> due;
  {
    MutexLock lock(batch_mutex_);
    if (item) held.push_back(*std::move(item));
    if (ends_batch || held.size() >= options_.effective_batch_size) due.swap(held);
  }
  if (!due.empty()) deliver(std::move(due));
}

status_t RequestManager::OnShutterNotify(uint32_t frame_number, uint32_t pipeline_id, int64_t soe_timestamp,
                                         int64_t readout_timestamp,
                                         const std::vector<StreamGroupState>& stream_groups) {
  if (!IsValidPipeline(pipeline_id)) {
    LOG(ERROR) << "Failed! errno: " << -EINVAL << ", pipeline_id: " << pipeline_id << ", frame_number: " << frame_number
               << ", soe_timestamp: " << soe_timestamp << ", readout_timestamp: " << readout_timestamp;
    return -EINVAL;
  }
  if (const auto request = FindIntermediateResult(frame_number, pipeline_id)) {
    MutexLock lock(request->lock);
    request->shutter_reported = true;
  }

  Pipeline& pipeline = pipelines_[pipeline_id];
  const zch::HwlPipelineCallback& callback = pipeline.record.callback;
  const std::optional<BatchPosition> position = TakeBatchFrame(pipeline, frame_number);
  if (soe_timestamp == 0 && readout_timestamp == 0) {
    if (position) Collect(pipeline.batched_messages, {}, /*ends_batch=*/true, callback.notify_batch);
    NotifyError(pipeline_id, frame_number, kNoStream, ErrorCode::kErrorRequest);
  } else if (position) {
    Collect(pipeline.batched_messages, {zch::ShutterMessage{frame_number, soe_timestamp, readout_timestamp}},
            position == BatchPosition::kLast, callback.notify_batch);
  } else {
    callback.notify(pipeline_id,
                    zch::ShutterMessage{frame_number, soe_timestamp, readout_timestamp, MergeGroups(stream_groups)});
  }
  return OK;
}

std::optional<BatchPosition> RequestManager::TakeBatchFrame(Pipeline& pipeline, uint32_t frame_number) {
  if (options_.effective_batch_size < 2) return std::nullopt;
  MutexLock lock(batch_mutex_);
  while (!pipeline.batch_frames.empty() && pipeline.batch_frames.front().first <= frame_number) {
    const auto [number, position] = pipeline.batch_frames.front();
    pipeline.batch_frames.pop_front();
    if (number == frame_number) return position;
  }
  return std::nullopt;
}

status_t RequestManager::OnMetadataFrameDone(uint32_t frame_number, uint32_t pipeline_id, bool is_dropped,
                                             std::shared_ptr<const CameraMetadata> metadata, uint32_t partial_result,
                                             const PhysicalMetadata& physical_metadata) {
  if (!IsValidPipeline(pipeline_id)) return -EINVAL;
  const auto request = GetIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) return NoSuchRequest();
  const bool is_final = partial_result == options_.partial_result_count;
  if (!is_dropped && !is_final && !physical_metadata.empty()) {
    LOG(ERROR) << "Partial metadata shouldn't have physical results";
    return -EINVAL;
  }

  Pipeline& pipeline = pipelines_[pipeline_id];
  const zch::HwlPipelineCallback& callback = pipeline.record.callback;
  ResultList& held = is_final ? pipeline.batched_final_results : pipeline.batched_partial_results;
  ResultPointer result =
      is_dropped ? nullptr : MakeMetadataResult(*request, *metadata, partial_result, physical_metadata);
  if (result == nullptr) {
    Collect(held, {}, /*ends_batch=*/true, callback.process_pipeline_batch_result);
    const bool is_empty = metadata == nullptr || metadata->IsEmpty();
    ReportLostMetadata(*request, is_empty ? ErrorCode::kErrorRequest : ErrorCode::kErrorResult);
    CountResultAndComplete(*request);
    return OK;
  }

  {
    MutexLock lock(request->lock);
    request->metadata_ended |= is_final;
    if (!is_final) request->last_partial_metadata = std::move(metadata);
  }
  if (is_final) LogFinalMetadataSizes(*result);
  if (request->batch_position == BatchPosition::kAlone) {
    callback.process_pipeline_result(std::move(result));
  } else {
    Collect(held, {std::move(result)}, request->batch_position == BatchPosition::kLast,
            callback.process_pipeline_batch_result);
  }
  CountResultAndComplete(*request);
  return OK;
}

ResultPointer RequestManager::MakeMetadataResult(IntermediateResult& request, const CameraMetadata& metadata,
                                                 uint32_t partial_result,
                                                 const PhysicalMetadata& physical_metadata) const {
  const bool is_final = partial_result == options_.partial_result_count;
  const auto convert = [&](const CameraMetadata& part, const CameraMetadata* early, MetadataKind kind,
                           uint32_t camera) {
    // Of a batch, only the last member carries metadata.
    if (request.batch_position == BatchPosition::kMember) return zch::HalCameraMetadata::Create(0, 0);
    auto converted =
        ConvertResultMetadataToZch(request.settings.get(), part, early, is_final, options_.configure_as_logical);
    if (converted != nullptr && options_.force_crash_on_debug_tags) CheckDebugOnlyTags(*converted, kind, camera);
    return converted;
  };
  const auto early = [&] {
    MutexLock lock(request.lock);
    return request.last_partial_metadata;
  }();

  ResultPointer result = MakeResult(request);
  result->partial_result = partial_result;
  result->result_metadata = convert(metadata, early.get(), MetadataKind::kResult, result->camera_id);
  if (result->result_metadata == nullptr) return nullptr;
  for (const auto& [camera_id, physical] : physical_metadata) {
    if (physical == nullptr) continue;
    auto converted = convert(*physical, nullptr, MetadataKind::kPhysicalResult, camera_id);
    if (converted == nullptr) return nullptr;
    result->physical_camera_results[camera_id] = std::move(converted);
  }
  return result;
}

void RequestManager::ReportLostMetadata(IntermediateResult& request, ErrorCode code) {
  {
    MutexLock lock(request.lock);
    if (std::exchange(request.metadata_ended, true)) return;
  }
  NotifyError(request.pipeline_id, request.frame_number, kNoStream, code);
}

status_t RequestManager::OnImageFrameDone(uint32_t frame_number, uint32_t pipeline_id, bool is_dropped,
                                          int32_t stream_id, const std::function<void(buffer_handle_t)>& finish) {
  if (!IsValidPipeline(pipeline_id)) return -EINVAL;
  const auto request = GetIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) return NoSuchRequest();

  ResultPointer result = MakeResult(*request);
  {
    MutexLock lock(request->lock);
    const auto output = request->output_buffers.find(GetStreamKey(stream_id));
    if (output == request->output_buffers.end() || std::exchange(output->second.reported, true)) {
      LOG(ERROR) << "StreamBuffer* out_buffer is nullptr!";
      return -EINVAL;
    }
    result->output_buffers = {Finished(stream_id, output->second.buffer, is_dropped)};
    if (std::ranges::all_of(request->output_buffers, [](const auto& entry) { return entry.second.reported; })) {
      result->input_buffers = TakeInputs(request->input_buffers);
    }
  }
  if (is_dropped) NotifyError(pipeline_id, frame_number, stream_id, ErrorCode::kErrorBuffer);
  if (HasMemory(result->output_buffers[0])) finish(result->output_buffers[0].buffer);

  Pipeline& pipeline = pipelines_[pipeline_id];
  if (request->batch_position != BatchPosition::kAlone && stream_id == pipeline.batch_video_stream_id) {
    Collect(pipeline.batched_image_results, {std::move(result)}, request->batch_position == BatchPosition::kLast,
            pipeline.record.callback.process_pipeline_batch_result);
  } else {
    pipeline.record.callback.process_pipeline_result(std::move(result));
  }
  CountResultAndComplete(*request);
  return OK;
}

void RequestManager::OnSnapshotDone() {
  if (shot_boost_pending_.exchange(false)) options_.camera_power_hal->CancelPowerBoost(kShotBoost);
}

void RequestManager::AbortRequest(uint32_t frame_number, uint32_t pipeline_id) {
  const auto request = FindIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) return;
  RemoveIntermediateResult(frame_number, pipeline_id);

  ResultPointer result = MakeResult(*request);
  bool shutter_reported = false;
  {
    MutexLock lock(request->lock);
    shutter_reported = request->shutter_reported;
    result->input_buffers = TakeInputs(request->input_buffers);
    for (auto& [key, output] : request->output_buffers) {
      if (std::exchange(output.reported, true)) continue;
      result->output_buffers.push_back(Finished(output.buffer.stream_id, output.buffer, /*failed=*/true));
    }
  }

  if (!shutter_reported) {
    NotifyError(pipeline_id, frame_number, kNoStream, ErrorCode::kErrorRequest);
  } else {
    ReportLostMetadata(*request, ErrorCode::kErrorResult);
    for (const zch::StreamBuffer& output : result->output_buffers) {
      NotifyError(pipeline_id, frame_number, output.stream_id, ErrorCode::kErrorBuffer);
    }
  }
  if (!result->output_buffers.empty())
    pipelines_[pipeline_id].record.callback.process_pipeline_result(std::move(result));
}

void RequestManager::AbortUninjectedRequests() {
  for (uint32_t id = 0; id < pipelines_.size(); ++id) {
    const std::vector<CaptureRequestRecord> waiting = [&] {
      MutexLock lock(batch_mutex_);
      return std::exchange(pipelines_[id].pending_requests, {});
    }();
    for (const CaptureRequestRecord& record : waiting) AbortRequest(record.frame_number, id);
  }
}

void RequestManager::AbortIncompleteVendorBatch() {
  // In other sessions a request waits only while the call that submits its batch is still running.
  if (options_.effective_batch_size == 1 && options_.batch_size > 1) AbortUninjectedRequests();
}

void RequestManager::AbortAllRequests() {
  for (Pipeline& pipeline : pipelines_) ReleaseHeldResults(pipeline);
  std::vector<std::pair<uint32_t, uint32_t>> open;
  {
    ReaderLock lock(intermediate_results_mutex_);
    for (const auto& [key, request] : intermediate_results_) open.push_back(key);
  }
  std::ranges::sort(open);
  for (const auto& [frame_number, pipeline_id] : open) AbortRequest(frame_number, pipeline_id);
}

void RequestManager::ReleaseHeldResults(Pipeline& pipeline) {
  const zch::HwlPipelineCallback& callback = pipeline.record.callback;
  Collect(pipeline.batched_messages, {}, /*ends_batch=*/true, callback.notify_batch);
  for (ResultList* held :
       {&pipeline.batched_partial_results, &pipeline.batched_final_results, &pipeline.batched_image_results}) {
    Collect(*held, {}, /*ends_batch=*/true, callback.process_pipeline_batch_result);
  }
}

void RequestManager::NotifyError(uint32_t pipeline_id, uint32_t frame_number, int32_t stream_id, ErrorCode code) const {
  pipelines_[pipeline_id].record.callback.notify(pipeline_id, zch::ErrorMessage{frame_number, stream_id, code});
}

ResultPointer RequestManager::MakeResult(const IntermediateResult& request) const {
  auto result = std::make_unique<zch::HwlPipelineResult>();
  result->camera_id = pipelines_[request.pipeline_id].record.camera_id;
  result->pipeline_id = request.pipeline_id;
  result->frame_number = request.frame_number;
  return result;
}

void RequestManager::CountResultAndComplete(IntermediateResult& request) {
  {
    MutexLock lock(request.lock);
    if (++request.received_count != request.output_buffers.size() + options_.partial_result_count) return;
  }
  RemoveIntermediateResult(request.frame_number, request.pipeline_id);
}

}  // namespace rezaz
