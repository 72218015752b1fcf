/*
 * Follows capture requests from submission until their last result has reached the framework. A
 * request is validated, filed by frame number and pipeline, and queued until it is taken for
 * injection. Shutter, metadata and image reports then look up the filed entry, pass their result
 * to the pipeline's callback or batcher, and drop the entry once the last one is counted. These
 * reports hold reports_mutex_ shared, even during callbacks, so a callback must not enter a method
 * that takes it exclusively. A flush goes from BeginFlush through AwaitAnswers to EndFlush.
 */
#include "rezaz_hwl/session/request_manager.h"

#include <algorithm>
#include <cerrno>
#include <map>

#include "absl/container/flat_hash_set.h"
#include "platform/camera_framework/hal_utils.h"
#include "platform/camera_framework/vendor_tag_manager.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz_hwl/conversion/metadata_conversions.h"
#include "rezaz_hwl/session/power_hal_slot.h"

namespace rezaz {
namespace {

using zch::ErrorCode;
using ResultPointer = std::unique_ptr<zch::HwlPipelineResult>;

constexpr Property<bool> kLogMetadataSizes{"vendor.camera.debug.enable_final_metadata_size_logs", false,
                                           "logs the size of each result's last metadata"};

constexpr int32_t kNoStream = -1;
constexpr int32_t kNoGroup = -1;

// A handle without descriptors asks for nothing.
bool IsRequested(const zch::StreamBuffer& output) { return output.buffer == nullptr || HasMemory(output); }

// Checks that each buffer belongs to a stream of the pipeline with the given type, and that no
// stream occurs twice. An empty list passes.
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

// Moves the raw metadata out of the framework's wrapper without copying it and returns it as
// shared and const, since the filed request, the queued record and the pipeline's latest settings
// may all refer to it.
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

// One entry for each real group.
std::vector<StreamGroupState> MergeGroups(const std::vector<StreamGroupState>& groups) {
  // Entries with the same id are joined in order of first appearance: group 5 with stream 1, no
  // group with stream 2, and group 5 with stream 3 become one group 5 with streams 1 and 3.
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

void LogFinalMetadataSizes(const zch::HwlPipelineResult& result) {
  // The property is read once per process, so a later change has no effect until a restart.
  static const bool enabled = kLogMetadataSizes.Get();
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

template <typename Map>
std::optional<uint32_t> FindValue(const Map& map, typename Map::key_type key) {
  const auto found = map.find(key);
  return found != map.end() ? std::optional(found->second) : std::nullopt;
}

}  // namespace

// A pipeline's id is its index in the given list. When a camera or a stream occurs in several
// pipelines, the first one keeps the entry, because try_emplace does not overwrite.
RequestManager::RequestManager(std::vector<PipelineRecord> pipelines, Options options)
    : options_(std::move(options)),
      vendor_batch_active_(options_.effective_batch_size == 1 && options_.batch_size > 1) {
  for (uint32_t id = 0; id < pipelines.size(); ++id) {
    Pipeline& pipeline = pipelines_.emplace_back(std::move(pipelines[id]), options_.effective_batch_size);
    camera_pipeline_ids_.try_emplace(pipeline.record.camera_id, id);
    for (const zch::Stream& stream : pipeline.record.streams) {
      stream_pipeline_ids_.try_emplace(stream.id, id);
      // One such stream in any pipeline switches grouping off for the whole session; GetStreamKey
      // then files each stream under its own id.
      ignore_stream_groups_ |= stream.concurrent_multi_resolution;
      if (stream.is_physical_camera_stream && stream.group_id >= 0) {
        const auto [group, is_new] = stream_group_ids_.try_emplace(stream.id, stream.group_id);
        if (!is_new) LOG(VERBOSE) << "stream_id " << stream.id << " already in group_id " << group->second;
      }
      // Only the first video stream of a pipeline has its images batched; the images of other
      // streams go out one by one.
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

// Changes nothing, so a refused request leaves the pipeline as it was. SubmitRequest relies on
// these checks and indexes the pipelines without a test of its own.
bool RequestManager::ValidateHwlPipelineRequest(const zch::HwlPipelineRequest& request) const {
  if (request.pipeline_id >= pipelines_.size()) {
    LOG(ERROR) << "pipeline id(" << request.pipeline_id << ") is bigger than built pipeline number("
               << pipelines_.size() << ")!";
    return false;
  }
  const Pipeline& pipeline = pipelines_[request.pipeline_id];
  // A request may leave out its settings to repeat the previous ones, which the first request of a
  // pipeline cannot do.
  if (request.settings == nullptr && pipeline.latest_settings == nullptr) {
    LOG(ERROR) << "There's no valid request settings for pipeline id(" << request.pipeline_id << ")!";
    return false;
  }
  // Before the first request latest_frame_number is empty and the comparison is false, so any
  // start is accepted. After frame 7, both 7 and 6 are refused, which keeps the frame numbers
  // usable as keys.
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
  // An output with a null buffer counts as requested, since its buffer may follow through
  // SetOutputBuffer.
  if (std::ranges::none_of(request.output_buffers, IsRequested)) {
    LOG(ERROR) << "Frame " << request.frame_number << " has no output buffer";
    return false;
  }
  return NamesEachStreamOnce(request.output_buffers, zch::StreamType::kOutput, pipeline.record.streams) &&
         NamesEachStreamOnce(request.input_buffers, zch::StreamType::kInput, pipeline.record.streams) &&
         NamesEachGroupOnce(request);
}

// Of a group only one stream delivers, and would leave the others of the request open for ever.
bool RequestManager::NamesEachGroupOnce(const zch::HwlPipelineRequest& request) const {
  absl::flat_hash_set<StreamKey> keys;
  for (const zch::StreamBuffer& output : request.output_buffers) {
    // With streams 3 and 4 both in group 7, the second insertion meets the same key and the
    // request is refused. Streams without a group have their own id as key.
    if (keys.insert(GetStreamKey(output.stream_id)).second) continue;
    LOG(ERROR) << "Frame " << request.frame_number << " asks for several streams of " << GetStreamKey(output.stream_id);
    return false;
  }
  return true;
}

// Expects a request that has passed ValidateHwlPipelineRequest, and takes the settings out of it.
// The steps build on each other: settings first, then the record made from them, then the filed
// entry, and the queue last.
void RequestManager::SubmitRequest(zch::HwlPipelineRequest& request, BatchPosition position,
                                   const ThermalThrottlingState& throttling_state) {
  Pipeline& pipeline = pipelines_[request.pipeline_id];
  pipeline.latest_frame_number = request.frame_number;
  // Without new settings the pipeline's previous ones stay and serve this request as well. This
  // has to happen before MakeRecord, which reads latest_settings without a null test.
  if (request.settings != nullptr) {
    PrepareSettings(*request.settings, pipeline.record.camera_id);
    pipeline.latest_settings = TakeOver(std::move(request.settings));
  }
  CaptureRequestRecord record = MakeRecord(request, throttling_state);

  IntermediateResult::Submission submission = {.frame_number = request.frame_number,
                                               .pipeline_id = request.pipeline_id,
                                               .batch_position = position,
                                               .settings = pipeline.latest_settings,
                                               .input_buffers = request.input_buffers};
  for (const zch::StreamBuffer& output : request.output_buffers) {
    // Only requested outputs are filed, as each filed one adds an image that must arrive before
    // the request is complete.
    if (IsRequested(output)) submission.output_buffers[GetStreamKey(output.stream_id)] = output;
  }
  auto pending = std::make_shared<IntermediateResult>(std::move(submission));
  {
    // The entry is filed before the record is queued, so a report finds it however soon the record
    // is taken and injected.
    MutexLock lock(intermediate_results_mutex_);
    intermediate_results_[{request.frame_number, request.pipeline_id}] = std::move(pending);
  }

  // The batcher learns of the frame before the record can be taken, and hence before a shutter can
  // come for it.
  pipeline.batcher.AddFrame(request.frame_number, position);
  MutexLock lock(pipeline.mutex);
  pipeline.pending_requests.push_back(std::move(record));
}

// Changes the settings in place while they still belong to the request; after TakeOver they are
// const.
void RequestManager::PrepareSettings(zch::HalCameraMetadata& settings, uint32_t camera_id) {
  if (options_.camera_power_hal != nullptr && AsksForSnapshot(settings)) {
    options_.camera_power_hal->SetPowerBoost(kShotBoost, kShotBoostMs);
    // Set only when there is a power client, which lets OnSnapshotDone use the client without
    // testing for null.
    shot_boost_pending_ = true;
  }
  if (const auto scene_mode = settings.Get<uint8_t>(ANDROID_CONTROL_SCENE_MODE); scene_mode.empty()) {
    LOG(WARNING) << "Get control scene mode value failed";
  } else if (settings.Set(rezaz_vendor_tags::kRequestedSceneMode, scene_mode[0]) != OK) {
    LOG(ERROR) << "Set extended scene mode value failed";
  }
  if (const auto mode = settings.Get<uint8_t>(ANDROID_CONTROL_MODE); !mode.empty())
    SpellOutControlMode(mode[0], &settings);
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
  // The mode comes from the main settings, also when those are repeated from an earlier request,
  // and is applied to the settings of each physical camera.
  const std::optional<uint8_t> mode = pipeline.latest_settings->GetFirst<uint8_t>(ANDROID_CONTROL_MODE);
  for (auto& [camera_id, settings] : request.physical_camera_settings) {
    if (settings != nullptr && mode) SpellOutControlMode(*mode, settings.get());
    if (settings != nullptr && options_.force_crash_on_debug_tags) {
      CheckDebugOnlyTags(*settings, MetadataKind::kPhysicalRequest, camera_id);
    }
    // A physical camera without settings keeps an entry with a null value, so the record still
    // names it.
    record.physical_settings[camera_id] = settings != nullptr ? TakeOver(std::move(settings)) : nullptr;
  }
  // Empties the queue of removed descriptors into this record. Each one popped travels with a
  // single request, the next one to be recorded.
  for (int32_t fd = -1; removed_buffer_fds_.TryPop(&fd);) record.removed_buffer_fds.insert(fd);
  return record;
}

std::vector<CaptureRequestRecord> RequestManager::TakeRequestsToInject(uint32_t pipeline_id) {
  Pipeline& pipeline = pipelines_[pipeline_id];
  MutexLock lock(pipeline.mutex);
  // In a vendor batch the requests are held back until the batch is full: with a batch_size of 4,
  // three waiting requests yield an empty list and the fourth releases all of them.
  if (vendor_batch_active_ && pipeline.pending_requests.size() < options_.batch_size) return {};
  return std::exchange(pipeline.pending_requests, {});
}

// Tells the framework which streams of the groups will deliver, after making the request await an
// image of each. Buffers of grouped streams that were not chosen go back first if the caller
// passes `return_unused`.
void RequestManager::OverridePendingBuffers(
    uint32_t frame_number, uint32_t pipeline_id, const std::vector<StreamGroupState>& stream_groups,
    const std::function<void(const std::vector<zch::StreamBuffer>&)>& return_unused) {
  ReaderLock lock(reports_mutex_);
  if (IsAbandoned(frame_number, pipeline_id)) return;
  absl::flat_hash_set<int32_t> named;
  for (const StreamGroupState& group : stream_groups) named.insert(group.stream_ids.begin(), group.stream_ids.end());

  std::vector<zch::StreamBuffer> unused;
  if (const auto request = FindIntermediateResult(frame_number, pipeline_id)) {
    for (const int32_t stream_id : named) {
      const StreamKey key = GetStreamKey(stream_id);
      // A new output has no buffer yet; SetOutputBuffer supplies it. It also raises the number of
      // results the request waits for.
      if (request->AddOutput(key, stream_id)) continue;
      LOG(VERBOSE) << "Output buffer exist: frame_number : " << frame_number << " stream key : " << key.id << " , "
                   << key.type << " , pipeline_id = " << pipeline_id;
    }
    if (return_unused) {
      unused = request->TakeUnusedBuffers([&](const StreamKey& key) {
        // A grouped stream has a key of type kStream only while groups are ignored, so this picks
        // nothing in sessions that file by group.
        return key.type == StreamKey::kStream && stream_group_ids_.contains(key.id) && !named.contains(key.id);
      });
    }
  } else {
    LOG(INFO) << "Frame number: " << frame_number << " is not found. ";
    LOG(ERROR) << "Update intermediate buffers failed : " << -EINVAL;
  }
  // Called after TakeUnusedBuffers has returned, so the request's own lock is not held during the
  // callback.
  if (!unused.empty()) return_unused(unused);
  // The framework is notified even when the request was not found.
  pipelines_[pipeline_id].record.callback.notify_override_pending_buffer(frame_number, stream_groups);
}

// On success `buffer` holds what the output had before; on failure it is unchanged. The result
// tells the cases apart: -ECANCELED for an abandoned request, -EINVAL for an unknown one, -ENOSYS
// for a zero buffer id or an output that awaits no report.
status_t RequestManager::SetOutputBuffer(uint32_t frame_number, uint32_t pipeline_id, zch::StreamBuffer& buffer) {
  ReaderLock lock(reports_mutex_);
  if (IsAbandoned(frame_number, pipeline_id)) return -ECANCELED;
  const auto request = GetIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) {
    LOG(ERROR) << "Failed to get IntermediateResult, frame_number: " << frame_number
               << ", pipeline_id: " << pipeline_id;
    return -EINVAL;
  }
  const StreamKey key = GetStreamKey(buffer.stream_id);
  if (buffer.buffer_id == 0) {
    LOG(ERROR) << "Invalid buffer ID " << buffer.buffer_id;
  } else if (!request->SwapOutputBuffer(key, buffer)) {
    LOG(ERROR) << "Output buffer matching to streamkey: " << key << " doesn't exist";
  } else {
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

// Submission, buffer updates and image reports all form their keys here, so that they meet at the
// same entry. If stream 3 is in group 7, the key is group 7, or stream 3 while groups are ignored.
StreamKey RequestManager::GetStreamKey(int32_t stream_id) const {
  const auto group = stream_group_ids_.find(stream_id);
  if (ignore_stream_groups_ || group == stream_group_ids_.end()) return {stream_id, StreamKey::kStream};
  return {group->second, StreamKey::kGroup};
}

// The returned pointer shares ownership, so the caller can go on using the request after another
// thread has removed it.
std::shared_ptr<IntermediateResult> RequestManager::FindIntermediateResult(uint32_t frame_number,
                                                                           uint32_t pipeline_id) const {
  ReaderLock lock(intermediate_results_mutex_);
  const auto found = intermediate_results_.find({frame_number, pipeline_id});
  return found != intermediate_results_.end() ? found->second : nullptr;
}

std::shared_ptr<IntermediateResult> RequestManager::GetIntermediateResult(uint32_t frame_number,
                                                                          uint32_t pipeline_id) const {
  auto request = FindIntermediateResult(frame_number, pipeline_id);
  if (request != nullptr) return request;
  // The search through the other pipelines only decides which error is logged; the result is null
  // either way.
  for (uint32_t other = 0; other < pipelines_.size(); ++other) {
    if (FindIntermediateResult(frame_number, other) == nullptr) continue;
    LOG(ERROR) << "Couldn't find the capture result for the pipeline_id: " << pipeline_id;
    return nullptr;
  }
  LOG(ERROR) << "Couldn't find capture results for frame_number(" << frame_number << ")!";
  return nullptr;
}

// Harmless when the entry is already gone: only the call that erases the last entry releases the
// batchers.
void RequestManager::RemoveIntermediateResult(uint32_t frame_number, uint32_t pipeline_id) {
  bool is_last = false;
  {
    // This lock must end before flush_mutex_ is taken. AwaitAnswers takes the two in the opposite
    // order, and holding both here could deadlock.
    MutexLock lock(intermediate_results_mutex_);
    is_last = intermediate_results_.erase({frame_number, pipeline_id}) != 0 && intermediate_results_.empty();
  }
  // A member that was lost without a shutter leaves its batch incomplete, and no later one pushes the others out.
  if (is_last) {
    for (Pipeline& pipeline : pipelines_) pipeline.batcher.ReleaseAll();
  }
  // Signalling under the mutex that guards the wait keeps a removal from slipping in between the
  // waiter's test and its sleep.
  MutexLock lock(flush_mutex_);
  if (flushing_) answered_.SignalAll();
}

status_t RequestManager::OnShutterNotify(uint32_t frame_number, uint32_t pipeline_id, int64_t soe_timestamp,
                                         int64_t readout_timestamp,
                                         const std::vector<StreamGroupState>& stream_groups) {
  if (!IsValidPipeline(pipeline_id)) {
    LOG(ERROR) << "Failed! errno: " << -EINVAL << ", pipeline_id: " << pipeline_id << ", frame_number: " << frame_number
               << ", soe_timestamp: " << soe_timestamp << ", readout_timestamp: " << readout_timestamp;
    return -EINVAL;
  }
  ReaderLock lock(reports_mutex_);
  if (IsAbandoned(frame_number, pipeline_id)) return OK;
  // May be null. The notification still goes out then, and only the counting is skipped.
  const auto request = FindIntermediateResult(frame_number, pipeline_id);

  Pipeline& pipeline = pipelines_[pipeline_id];
  const std::optional<BatchPosition> position = pipeline.batcher.TakeFrame(frame_number);
  // Two zero timestamps mean that the frame has no exposure to report, so an error for the whole
  // request takes the place of the shutter.
  if (soe_timestamp == 0 && readout_timestamp == 0) {
    // Releases what the batch has gathered before the error is sent, as this frame adds no message
    // to it.
    if (position) pipeline.batcher.ReleaseMessages();
    NotifyError(pipeline_id, frame_number, kNoStream, ErrorCode::kErrorRequest);
  } else if (position) {
    pipeline.batcher.Add(zch::ShutterMessage{frame_number, soe_timestamp, readout_timestamp}, *position);
  } else {
    pipeline.record.callback.notify(
        pipeline_id, zch::ShutterMessage{frame_number, soe_timestamp, readout_timestamp, MergeGroups(stream_groups)});
  }
  // The others may all be there before it, and a flush must await it too.
  if (request != nullptr && request->CountShutter(options_.partial_result_count)) {
    RemoveIntermediateResult(frame_number, pipeline_id);
  }
  return OK;
}

// Handles one part of the metadata. Unless it is dropped, `metadata` must not be null. A delivered
// part and a lost one both count as one result, so the request can complete in either case.
status_t RequestManager::OnMetadataFrameDone(uint32_t frame_number, uint32_t pipeline_id, bool is_dropped,
                                             std::shared_ptr<const CameraMetadata> metadata, uint32_t partial_result,
                                             const PhysicalMetadata& physical_metadata) {
  if (!IsValidPipeline(pipeline_id)) return -EINVAL;
  ReaderLock lock(reports_mutex_);
  if (IsAbandoned(frame_number, pipeline_id)) return OK;
  const auto request = GetIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) return NoSuchRequest();
  // Parts are numbered up to partial_result_count: with a count of 2, part 1 is partial and part 2
  // is final.
  const bool is_final = partial_result == options_.partial_result_count;
  if (!is_dropped && !is_final && !physical_metadata.empty()) {
    LOG(ERROR) << "Partial metadata shouldn't have physical results";
    return -EINVAL;
  }

  Pipeline& pipeline = pipelines_[pipeline_id];
  const auto kind = is_final ? ResultBatcher::kFinalMetadata : ResultBatcher::kPartialMetadata;
  ResultPointer result =
      is_dropped ? nullptr : MakeMetadataResult(*request, *metadata, partial_result, physical_metadata);
  // Covers a part reported as dropped and one whose conversion failed.
  if (result == nullptr) {
    // Results of this kind that the batcher still holds are released before the error is reported.
    pipeline.batcher.Release(kind);
    const bool is_empty = metadata == nullptr || metadata->IsEmpty();
    ReportLostMetadata(*request, is_empty ? ErrorCode::kErrorRequest : ErrorCode::kErrorResult);
    // Must come before the count below, which is where completion is tested; otherwise a request
    // whose other results are all in would wait for a shutter that does not come.
    if (is_dropped) request->ForgoShutter();
    CountResultAndComplete(*request);
    return OK;
  }

  if (is_final) {
    // Marks the metadata as settled, so that a later loss or abort sends no metadata error.
    request->EndMetadata();
    LogFinalMetadataSizes(*result);
  } else {
    // Kept for the final part, whose conversion gets it as `early`. The move is possible because
    // the result above has already been made from it.
    request->KeepPartialMetadata(std::move(metadata));
  }
  if (request->batch_position() == BatchPosition::kAlone) {
    pipeline.record.callback.process_pipeline_result(std::move(result));
  } else {
    pipeline.batcher.Add(kind, std::move(result), request->batch_position());
  }
  CountResultAndComplete(*request);
  return OK;
}

// Returns null as soon as the main metadata or that of one physical camera cannot be converted;
// the caller then treats the whole part as lost.
ResultPointer RequestManager::MakeMetadataResult(const IntermediateResult& request, const CameraMetadata& metadata,
                                                 uint32_t partial_result,
                                                 const PhysicalMetadata& physical_metadata) const {
  const bool is_final = partial_result == options_.partial_result_count;
  const auto convert = [&](const CameraMetadata& part, const CameraMetadata* early, MetadataKind kind,
                           uint32_t camera) {
    // Of a batch, only the last member carries metadata.
    if (request.batch_position() == BatchPosition::kMember) return zch::HalCameraMetadata::Create(0, 0);
    auto converted =
        ConvertResultMetadataToZch(request.settings(), part, early, is_final, options_.configure_as_logical);
    if (converted == nullptr) return converted;
    // Removes these tags from the results of every camera, since `convert` handles the main and
    // the physical ones alike.
    for (const uint32_t setting : options_.missing_settings) converted->Erase(setting);
    if (options_.force_crash_on_debug_tags) CheckDebugOnlyTags(*converted, kind, camera);
    return converted;
  };

  ResultPointer result = MakeResult(request);
  result->partial_result = partial_result;
  // The temporary pointer to the last partial metadata lives until this statement ends, so it
  // outlasts the conversion that reads it.
  result->result_metadata =
      convert(metadata, request.last_partial_metadata().get(), MetadataKind::kResult, result->camera_id);
  if (result->result_metadata == nullptr) return nullptr;
  for (const auto& [camera_id, physical] : physical_metadata) {
    if (physical == nullptr) continue;
    auto converted = convert(*physical, nullptr, MetadataKind::kPhysicalResult, camera_id);
    if (converted == nullptr) return nullptr;
    result->physical_camera_results[camera_id] = std::move(converted);
  }
  return result;
}

// Sends at most one metadata error per request: if two parts are lost, EndMetadata returns true
// only for the first.
void RequestManager::ReportLostMetadata(IntermediateResult& request, ErrorCode code) {
  if (request.EndMetadata()) NotifyError(request.pipeline_id(), request.frame_number(), kNoStream, code);
}

status_t RequestManager::OnImageFrameDone(uint32_t frame_number, uint32_t pipeline_id, bool is_dropped,
                                          int32_t stream_id, const std::function<void(buffer_handle_t)>& finish) {
  if (!IsValidPipeline(pipeline_id)) return -EINVAL;
  ReaderLock lock(reports_mutex_);
  if (IsAbandoned(frame_number, pipeline_id)) return OK;
  const auto request = GetIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) return NoSuchRequest();

  ResultPointer result = MakeResult(*request);
  // Flags the output as reported and puts exactly one output buffer into the result, on which the
  // index 0 below relies. A repeated or unexpected image is not counted.
  if (!request->ReportImage(GetStreamKey(stream_id), stream_id, is_dropped, *result)) {
    LOG(ERROR) << "StreamBuffer* out_buffer is nullptr!";
    return -EINVAL;
  }
  // The error precedes the result that carries the failed buffer.
  if (is_dropped) NotifyError(pipeline_id, frame_number, stream_id, ErrorCode::kErrorBuffer);
  // Runs for dropped images too, and has to come before the hand-over, after which the buffer
  // belongs to the framework again.
  if (HasMemory(result->output_buffers[0])) finish(result->output_buffers[0].buffer);

  Pipeline& pipeline = pipelines_[pipeline_id];
  // Only images of the pipeline's chosen video stream are gathered. Without such a stream the
  // optional is empty and the comparison is false.
  if (request->batch_position() != BatchPosition::kAlone && stream_id == pipeline.batch_video_stream_id) {
    pipeline.batcher.Add(ResultBatcher::kImages, std::move(result), request->batch_position());
  } else {
    pipeline.record.callback.process_pipeline_result(std::move(result));
  }
  CountResultAndComplete(*request);
  return OK;
}

void RequestManager::OnSnapshotDone() {
  // The exchange makes sure that one boost is cancelled once, however many threads report a
  // finished snapshot.
  if (shot_boost_pending_.exchange(false)) options_.camera_power_hal->CancelPowerBoost(kShotBoost);
}

// Does nothing for a request that has already completed, so callers may pass keys from an older
// snapshot of the map.
void RequestManager::AbortRequest(uint32_t frame_number, uint32_t pipeline_id) {
  const auto request = FindIntermediateResult(frame_number, pipeline_id);
  if (request == nullptr) return;
  // Taken out of the map first, so that reports arriving from now on do not find it. A report that
  // already holds the request is kept apart by the reported flags.
  RemoveIntermediateResult(frame_number, pipeline_id);

  ResultPointer result = MakeResult(*request);
  const bool shutter_reported = request->Abort(*result);
  ReportAborted(*request, std::move(result), shutter_reported);
}

// Without a shutter, one error covers the whole request. After it, the framework gets one error
// for unsettled metadata and one for each output that is still open. The failed buffers follow the
// errors.
void RequestManager::ReportAborted(IntermediateResult& request, ResultPointer result, bool shutter_reported) {
  const uint32_t frame_number = request.frame_number(), pipeline_id = request.pipeline_id();
  if (!shutter_reported) {
    NotifyError(pipeline_id, frame_number, kNoStream, ErrorCode::kErrorRequest);
  } else {
    ReportLostMetadata(request, ErrorCode::kErrorResult);
    for (const zch::StreamBuffer& output : result->output_buffers) {
      NotifyError(pipeline_id, frame_number, output.stream_id, ErrorCode::kErrorBuffer);
    }
  }
  // With no output left there is no input to return either, since the input buffers went out with
  // the last image.
  if (!result->output_buffers.empty())
    pipelines_[pipeline_id].record.callback.process_pipeline_result(std::move(result));
}

void RequestManager::OnInjected(const std::vector<CaptureRequestRecord>& requests, uint32_t pipeline_id) {
  for (const CaptureRequestRecord& record : requests) {
    // A request may have been answered or aborted before this call, in which case there is nothing
    // to mark.
    if (const auto request = FindIntermediateResult(record.frame_number, pipeline_id)) request->EnterGraph();
  }
}

// Ends injected requests that hold no buffers, so that a flush need not wait for the graph to
// answer them. Requests that still hold one, or owe a shutter after a picture, stay open.
void RequestManager::AbandonRequestsWithoutBuffers() {
  if (options_.effective_batch_size > 1) return;  // the framework awaits whole lists
  // Exclusive, so running reports finish first and none starts until the abandoned keys are
  // recorded. Callbacks made below must not enter a report method, which would wait for this lock.
  MutexLock lock(reports_mutex_);
  // An ordered copy: errors go out by frame number and then by pipeline, and the map's lock is
  // free again when RemoveIntermediateResult needs it.
  std::map<std::pair<uint32_t, uint32_t>, std::shared_ptr<IntermediateResult>> open;
  {
    ReaderLock results_lock(intermediate_results_mutex_);
    for (const auto& [key, request] : intermediate_results_) {
      if (request->is_in_graph()) open.emplace(key, request);
    }
  }
  for (const auto& [key, request] : open) {
    ResultPointer result = MakeResult(*request);
    const std::optional<bool> shutter_reported = request->AbortWithoutBuffers(*result);
    if (!shutter_reported) continue;
    RemoveIntermediateResult(request->frame_number(), request->pipeline_id());
    // Late reports from the graph find the key here and are dropped quietly instead of being
    // logged as unknown requests.
    abandoned_.insert(key);
    ReportAborted(*request, std::move(result), *shutter_reported);
  }
}

// Must precede AwaitAnswers, which otherwise returns at once, and removals signal only while the
// flag is set.
void RequestManager::BeginFlush() {
  MutexLock lock(flush_mutex_);
  flushing_ = true;
}

void RequestManager::AwaitAnswers() {
  // The condition is tested again after each wake-up. The wait ends when no injected request is
  // left, or when EndFlush clears the flag.
  MutexLock lock(flush_mutex_);
  while (flushing_ && HasRequestsInGraph()) answered_.Wait(flush_mutex_);
}

void RequestManager::EndFlush() {
  {
    // Taken and released before flush_mutex_. A report takes flush_mutex_ while holding
    // reports_mutex_, so nesting them the other way round could deadlock.
    MutexLock lock(reports_mutex_);
    abandoned_.clear();
  }
  MutexLock lock(flush_mutex_);
  flushing_ = false;
  answered_.SignalAll();
}

// Requests that were never injected do not count, as the graph will not answer them.
bool RequestManager::HasRequestsInGraph() const {
  ReaderLock lock(intermediate_results_mutex_);
  return std::ranges::any_of(intermediate_results_, [](const auto& entry) { return entry.second->is_in_graph(); });
}

void RequestManager::AbortUninjectedRequests() {
  for (uint32_t id = 0; id < pipelines_.size(); ++id) {
    std::vector<CaptureRequestRecord> waiting;
    {
      MutexLock lock(pipelines_[id].mutex);
      // Emptied under the lock but aborted outside it, so the framework's callbacks do not run
      // with the pipeline locked.
      waiting.swap(pipelines_[id].pending_requests);
    }
    for (const CaptureRequestRecord& record : waiting) AbortRequest(record.frame_number, id);
  }
}

void RequestManager::AbortIncompleteVendorBatch() {
  // In other sessions a request waits only while the call that submits its batch is still running.
  if (options_.effective_batch_size == 1 && options_.batch_size > 1) AbortUninjectedRequests();
}

void RequestManager::AbortAllRequests() {
  // Finished results that wait in a batch go out before the errors for the open requests.
  for (Pipeline& pipeline : pipelines_) pipeline.batcher.ReleaseAll();
  std::vector<std::pair<uint32_t, uint32_t>> open;
  {
    ReaderLock lock(intermediate_results_mutex_);
    // Only keys are copied, because AbortRequest takes this lock exclusively for each removal.
    for (const auto& [key, request] : intermediate_results_) open.push_back(key);
  }
  // The hash map has no useful order; sorting the pairs reports frame 8 before frame 9 and, within
  // a frame, the lower pipeline first.
  std::ranges::sort(open);
  for (const auto& [frame_number, pipeline_id] : open) AbortRequest(frame_number, pipeline_id);
}

// A stream_id of kNoStream marks an error that concerns the frame as a whole.
void RequestManager::NotifyError(uint32_t pipeline_id, uint32_t frame_number, int32_t stream_id, ErrorCode code) const {
  pipelines_[pipeline_id].record.callback.notify(pipeline_id, zch::ErrorMessage{frame_number, stream_id, code});
}

ResultPointer RequestManager::MakeResult(const IntermediateResult& request) const {
  auto result = std::make_unique<zch::HwlPipelineResult>();
  result->camera_id = pipelines_[request.pipeline_id()].record.camera_id;
  result->pipeline_id = request.pipeline_id();
  result->frame_number = request.frame_number();
  return result;
}

// Callers hand over the result or its error first and count it last, so a flush that waits for the
// removal does not end before the framework was told or the batcher has the result.
void RequestManager::CountResultAndComplete(IntermediateResult& request) {
  if (request.CountResult(options_.partial_result_count)) {
    RemoveIntermediateResult(request.frame_number(), request.pipeline_id());
  }
}

}  // namespace rezaz
