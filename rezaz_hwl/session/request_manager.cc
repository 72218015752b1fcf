// How requests are checked, recorded and taken back. request_manager_results.cc has how they are answered.
#include "rezaz_hwl/session/request_manager.h"

#include <algorithm>
#include <cerrno>

#include "absl/container/flat_hash_set.h"
#include "platform/camera_framework/hal_utils.h"
#include "platform/camera_framework/vendor_tag_manager.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz_hwl/conversion/metadata_conversions.h"
#include "rezaz_hwl/session/power_hal_slot.h"

namespace rezaz {
namespace {

// A handle without descriptors asks for nothing.
bool IsRequested(const zch::StreamBuffer& output) { return output.buffer == nullptr || HasMemory(output); }

bool NamesEachStreamOnce(const std::vector<zch::StreamBuffer>& buffers, zch::StreamType type,
                         const std::vector<zch::Stream>& streams) {
  for (const zch::StreamBuffer& buffer : buffers) {
    const auto stream = std::ranges::find(streams, buffer.stream_id, &zch::Stream::id);
    if (stream == streams.end() || stream->stream_type != type) {
      LOG(ERROR) << "The pipeline has no " << (type == zch::StreamType::kInput ? "input" : "output") << " stream "
                 << buffer.stream_id;
      return false;
    }
    if (std::ranges::count(buffers, buffer.stream_id, &zch::StreamBuffer::stream_id) > 1) {
      LOG(ERROR) << "The request has several buffers of stream " << buffer.stream_id;
      return false;
    }
  }
  return true;
}

std::shared_ptr<const NativeCameraMetadata> TakeOver(std::unique_ptr<zch::HalCameraMetadata> metadata) {
  auto adopted = std::make_shared<NativeCameraMetadata>(NativeCameraMetadata::Adopt(metadata->ReleaseCameraMetadata()));
  adopted->Finalize();
  return adopted;
}

bool AsksForSnapshot(const zch::HalCameraMetadata& settings) {
  const auto intent = settings.Get<uint8_t>(zch::kOutputIntent);
  return !intent.empty() && (zch::OutputIntent{intent[0]} == zch::OutputIntent::kSnapshot ||
                             zch::OutputIntent{intent[0]} == zch::OutputIntent::kVideoSnapshot);
}

template <typename Map>
std::optional<uint32_t> FindValue(const Map& map, typename Map::key_type key) {
  const auto found = map.find(key);
  return found != map.end() ? std::optional(found->second) : std::nullopt;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const StreamKey& key) {
  return out << (key.type == StreamKey::kGroup ? "group " : "") << key.id;
}

RequestManager::RequestManager(std::vector<PipelineRecord> pipelines, Options options)
    : options_(std::move(options)),
      pipelines_(pipelines.size()),
      vendor_batch_active_(options_.effective_batch_size == 1 && options_.batch_size > 1) {
  for (uint32_t id = 0; id < pipelines_.size(); ++id) {
    Pipeline& pipeline = pipelines_[id];
    pipeline.record = std::move(pipelines[id]);
    camera_pipeline_ids_.try_emplace(pipeline.record.camera_id, id);
    for (const zch::Stream& stream : pipeline.record.streams) {
      stream_pipeline_ids_.try_emplace(stream.id, id);
      ignore_stream_groups_ |= stream.concurrent_multi_resolution;
      if (stream.is_physical_camera_stream && stream.group_id >= 0) {
        const auto [group, is_new] = stream_group_ids_.try_emplace(stream.id, stream.group_id);
        if (!is_new) LOG(VERBOSE) << "stream_id " << stream.id << " already in group_id " << group->second;
      }
      if (options_.effective_batch_size > 1 && !pipeline.batch_video_stream_id && zch::IsVideoStream(stream)) {
        pipeline.batch_video_stream_id = stream.id;
      }
    }
  }
}

std::optional<uint32_t> RequestManager::FindPipelineOfCamera(uint32_t camera_id) const {
  return FindValue(camera_pipeline_ids_, camera_id);
}

std::optional<uint32_t> RequestManager::FindPipelineOfStream(int32_t stream_id) const {
  return FindValue(stream_pipeline_ids_, stream_id);
}

const zch::Stream* RequestManager::FindStream(uint32_t pipeline_id, int32_t stream_id) const {
  const std::vector<zch::Stream>& streams = pipelines_.at(pipeline_id).record.streams;
  const auto stream = std::ranges::find(streams, stream_id, &zch::Stream::id);
  return stream == streams.end() ? nullptr : &*stream;
}

bool RequestManager::ValidateHwlPipelineRequest(const zch::HwlPipelineRequest& request) const {
  if (request.pipeline_id >= pipelines_.size()) {
    LOG(ERROR) << "pipeline id(" << request.pipeline_id << ") is bigger than built pipeline number("
               << pipelines_.size() << ")!";
    return false;
  }
  const Pipeline& pipeline = pipelines_[request.pipeline_id];
  if (request.settings == nullptr && pipeline.latest_settings == nullptr) {
    LOG(ERROR) << "There's no valid request settings for pipeline id(" << request.pipeline_id << ")!";
    return false;
  }
  if (request.frame_number <= pipeline.latest_frame_number) {
    LOG(ERROR) << "Frame " << request.frame_number << " does not follow frame " << *pipeline.latest_frame_number;
    return false;
  }
  if (request.frame_number == UINT32_MAX) {
    LOG(ERROR) << "Frame number " << request.frame_number << " is reserved for frames without a request";
    return false;
  }
  if (!zch::AreSettingsSound(request.settings.get(), request.physical_camera_settings)) {
    LOG(ERROR) << "The settings of frame " << request.frame_number << " are broken";
    return false;
  }
  if (std::ranges::none_of(request.output_buffers, IsRequested)) {
    LOG(ERROR) << "Frame " << request.frame_number << " has no output buffer";
    return false;
  }
  return NamesEachStreamOnce(request.output_buffers, zch::StreamType::kOutput, pipeline.record.streams) &&
         NamesEachStreamOnce(request.input_buffers, zch::StreamType::kInput, pipeline.record.streams);
}

void RequestManager::SubmitRequest(zch::HwlPipelineRequest& request, BatchPosition position,
                                   const ThermalThrottlingState& throttling_state) {
  Pipeline& pipeline = pipelines_[request.pipeline_id];
  pipeline.latest_frame_number = request.frame_number;
  if (request.settings != nullptr) {
    PrepareSettings(*request.settings, pipeline.record.camera_id);
    pipeline.latest_settings = TakeOver(std::move(request.settings));
  }
  CaptureRequestRecord record = MakeRecord(request, throttling_state);

  auto pending = std::make_shared<IntermediateResult>();
  pending->frame_number = request.frame_number;
  pending->pipeline_id = request.pipeline_id;
  pending->batch_position = position;
  pending->settings = pipeline.latest_settings;
  {
    MutexLock lock(pending->lock);
    pending->input_buffers = request.input_buffers;
    for (const zch::StreamBuffer& output : request.output_buffers) {
      if (IsRequested(output)) pending->output_buffers[GetStreamKey(output.stream_id)] = {output};
    }
  }
  {
    MutexLock lock(intermediate_results_mutex_);
    intermediate_results_[{request.frame_number, request.pipeline_id}] = std::move(pending);
  }

  MutexLock lock(batch_mutex_);
  pipeline.pending_requests.push_back(std::move(record));
  if (position != BatchPosition::kAlone && options_.effective_batch_size > 1) {
    pipeline.batch_frames.emplace_back(request.frame_number, position);
  }
}

void RequestManager::PrepareSettings(zch::HalCameraMetadata& settings, uint32_t camera_id) {
  if (options_.camera_power_hal != nullptr && AsksForSnapshot(settings)) {
    options_.camera_power_hal->SetPowerBoost(kShotBoost, kShotBoostMs);
    shot_boost_pending_ = true;
  }
  if (const auto scene_mode = settings.Get<uint8_t>(ANDROID_CONTROL_SCENE_MODE); scene_mode.empty()) {
    LOG(WARNING) << "Get control scene mode value failed";
  } else if (settings.Set(rezaz_vendor_tags::kRequestedSceneMode, scene_mode[0]) != OK) {
    LOG(ERROR) << "Set extended scene mode value failed";
  }
  ConvertCoordinatesForPixelMode(&settings, CoordinateDirection::kToDefaultResolution);
  if (options_.force_crash_on_debug_tags) CheckDebugOnlyTags(settings, MetadataKind::kRequest, camera_id);
}

CaptureRequestRecord RequestManager::MakeRecord(zch::HwlPipelineRequest& request,
                                                const ThermalThrottlingState& throttling_state) {
  const Pipeline& pipeline = pipelines_[request.pipeline_id];
  CaptureRequestRecord record = {.frame_number = request.frame_number,
                                 .camera_id = pipeline.record.camera_id,
                                 .settings = pipeline.latest_settings,
                                 .throttling_state = throttling_state};
  for (const zch::StreamBuffer& output : request.output_buffers) {
    if (IsRequested(output)) record.output_stream_ids.insert(output.stream_id);
  }
  for (const zch::StreamBuffer& input : request.input_buffers) record.input_stream_ids.insert(input.stream_id);
  for (auto& [camera_id, settings] : request.physical_camera_settings) {
    if (settings != nullptr && options_.force_crash_on_debug_tags) {
      CheckDebugOnlyTags(*settings, MetadataKind::kPhysicalRequest, camera_id);
    }
    record.physical_settings[camera_id] = settings != nullptr ? TakeOver(std::move(settings)) : nullptr;
  }
  for (int32_t fd = -1; removed_buffer_fds_.TryPop(&fd);) record.removed_buffer_fds.insert(fd);
  return record;
}

std::vector<CaptureRequestRecord> RequestManager::TakeRequestsToInject(uint32_t pipeline_id) {
  MutexLock lock(batch_mutex_);
  std::vector<CaptureRequestRecord>& waiting = pipelines_[pipeline_id].pending_requests;
  if (vendor_batch_active_ && waiting.size() < options_.batch_size) return {};
  return std::exchange(waiting, {});
}

void RequestManager::OverridePendingBuffers(
    uint32_t frame_number, uint32_t pipeline_id, const std::vector<StreamGroupState>& stream_groups,
    const std::function<void(const std::vector<zch::StreamBuffer>&)>& return_unused) {
  absl::flat_hash_set<int32_t> named;
  for (const StreamGroupState& group : stream_groups) named.insert(group.stream_ids.begin(), group.stream_ids.end());

  std::vector<zch::StreamBuffer> unused;
  if (const auto request = FindIntermediateResult(frame_number, pipeline_id)) {
    MutexLock lock(request->lock);
    for (const int32_t stream_id : named) {
      const StreamKey key = GetStreamKey(stream_id);
      if (request->output_buffers.try_emplace(key, zch::StreamBuffer{.stream_id = stream_id}).second) continue;
      LOG(VERBOSE) << "Output buffer exist: frame_number : " << frame_number << " stream key : " << key.id << " , "
                   << key.type << " , pipeline_id = " << pipeline_id;
    }
    for (auto& [key, output] : request->output_buffers) {
      const bool left_out =
          key.type == StreamKey::kStream && stream_group_ids_.contains(key.id) && !named.contains(key.id);
      if (!return_unused || !left_out || output.reported || output.buffer.buffer == nullptr) continue;
      // The entry still awaits its report, which must not hand the same buffer back again.
      unused.push_back(std::exchange(output.buffer, {.stream_id = key.id}));
    }
  } else {
    LOG(INFO) << "Frame number: " << frame_number << " is not found. ";
    LOG(ERROR) << "Update intermediate buffers failed : " << -EINVAL;
  }
  if (!unused.empty()) return_unused(unused);
  pipelines_[pipeline_id].record.callback.notify_override_pending_buffer(frame_number, stream_groups);
}

status_t RequestManager::SetOutputBuffer(uint32_t frame_number, uint32_t pipeline_id, zch::StreamBuffer& buffer) {
  const auto request = GetIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) {
    LOG(ERROR) << "Failed to get IntermediateResult, frame_number: " << frame_number
               << ", pipeline_id: " << pipeline_id;
    return -EINVAL;
  }
  const StreamKey key = GetStreamKey(buffer.stream_id);
  MutexLock lock(request->lock);
  const auto output = request->output_buffers.find(key);
  if (buffer.buffer_id == 0) {
    LOG(ERROR) << "Invalid buffer ID " << buffer.buffer_id;
  } else if (output == request->output_buffers.end() || output->second.reported) {
    LOG(ERROR) << "Output buffer matching to streamkey: " << key << " doesn't exist";
  } else {
    std::swap(output->second.buffer, buffer);
    return OK;
  }
  LOG(ERROR) << "Failed to set output buffer ID, errno: " << -EINVAL;
  return -ENOSYS;
}

bool RequestManager::IsValidPipeline(uint32_t pipeline_id) const {
  if (pipeline_id < pipelines_.size()) return true;
  LOG(ERROR) << "pipeline_id is invalid! pipeline_id: " << pipeline_id << ", pipeline number: " << pipelines_.size();
  return false;
}

StreamKey RequestManager::GetStreamKey(int32_t stream_id) const {
  const auto group = stream_group_ids_.find(stream_id);
  if (ignore_stream_groups_ || group == stream_group_ids_.end()) return {stream_id, StreamKey::kStream};
  return {group->second, StreamKey::kGroup};
}

std::shared_ptr<RequestManager::IntermediateResult> RequestManager::FindIntermediateResult(uint32_t frame_number,
                                                                                           uint32_t pipeline_id) const {
  ReaderLock lock(intermediate_results_mutex_);
  const auto found = intermediate_results_.find({frame_number, pipeline_id});
  return found != intermediate_results_.end() ? found->second : nullptr;
}

std::shared_ptr<RequestManager::IntermediateResult> RequestManager::GetIntermediateResult(uint32_t frame_number,
                                                                                          uint32_t pipeline_id) const {
  auto request = FindIntermediateResult(frame_number, pipeline_id);
  if (request != nullptr) return request;
  for (uint32_t other = 0; other < pipelines_.size(); ++other) {
    if (FindIntermediateResult(frame_number, other) == nullptr) continue;
    LOG(ERROR) << "Couldn't find the capture result for the pipeline_id: " << pipeline_id;
    return nullptr;
  }
  LOG(ERROR) << "Couldn't find capture results for frame_number(" << frame_number << ")!";
  return nullptr;
}

void RequestManager::RemoveIntermediateResult(uint32_t frame_number, uint32_t pipeline_id) {
  MutexLock lock(intermediate_results_mutex_);
  intermediate_results_.erase({frame_number, pipeline_id});
}

}  // namespace rezaz
