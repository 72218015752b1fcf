#include "rezaz/core/multicam/coordinator/result_merger.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/framework_allocator.h"

namespace rezaz {
namespace {

constexpr int64_t kFirstReprocessingIndex = int64_t{1} << 62;  // behind all requests that stream

}  // namespace

ResultMerger::ResultMerger(SessionContext* session, const LogicalCamera& logical,
                           std::shared_ptr<InternalStreamManager> streams, Listeners listeners)
    : ForwardingSessionContext(session),
      logical_(logical),
      options_(MetadataProcessingOptions::For(logical.id)),
      internal_stream_manager_(std::move(streams)),
      listeners_(std::move(listeners)) {}

void ResultMerger::Reset(std::shared_ptr<MulticamProfiler> profiler) {
  MutexLock delivery_lock(delivery_mutex_);
  MutexLock lock(mutex_);
  last_shutter_timestamp_ = 0;
  trackers_.clear();
  pending_free_buffers_.clear();
  profiler_ = std::move(profiler);
}

std::vector<FreeImageBuffer> ResultMerger::Expect(Expectation expectation) {
  const uint32_t frame_number = expectation.metadata.frame_number;
  if (!expectation.stream_groups.empty()) {
    target()->OnFrameError(frame_number, NumberOf(logical_.id), ToFrameworkStreams(expectation.stream_groups),
                           /*return_unused_buffers=*/false);
  }
  ResultTracker tracker = {frame_number,
                           expectation.multicam_frame_number,
                           expectation.metadata.lead,
                           expectation.metadata.is_reprocessing,
                           std::move(expectation.shutters),
                           std::move(expectation.streams),
                           std::move(expectation.stream_groups)};
  tracker.processor = std::make_unique<MulticamMetadataProcessor>(logical_, options_, std::move(expectation.metadata));
  const int64_t index =
      tracker.is_reprocessing ? kFirstReprocessingIndex + frame_number : expectation.multicam_frame_number;
  MutexLock lock(mutex_);
  if (!tracker.is_reprocessing) current_lead_ = tracker.lead;
  trackers_.emplace(index, std::move(tracker));
  auto waiting = pending_free_buffers_.extract(frame_number);
  return waiting ? std::move(waiting.mapped()) : std::vector<FreeImageBuffer>();
}

void ResultMerger::Forget(uint32_t frame_number) {
  MutexLock delivery_lock(delivery_mutex_);
  MutexLock lock(mutex_);
  pending_free_buffers_.erase(frame_number);
  std::erase_if(trackers_, [&](const auto& entry) { return entry.second.frame_number == frame_number; });
}

ResultMerger::ResultTracker* ResultMerger::Find(uint32_t frame_number) {
  for (auto& [index, tracker] : trackers_) {
    if (tracker.frame_number == frame_number) return &tracker;
  }
  return nullptr;
}

void ResultMerger::EraseCompleteTrackers() {
  std::erase_if(trackers_, [](const auto& entry) {
    const ResultTracker& tracker = entry.second;
    return tracker.shutters.empty() && tracker.streams.empty() && tracker.shutter != Outcome::kPending &&
           tracker.metadata != Outcome::kPending;
  });
}

std::optional<CameraId> ResultMerger::FindLeadOrKeep(uint32_t frame_number, const FreeImageBuffer& buffer) {
  MutexLock lock(mutex_);
  if (const ResultTracker* const tracker = Find(frame_number)) return tracker->lead;
  pending_free_buffers_[frame_number].push_back(buffer);
  return std::nullopt;
}

bool ResultMerger::HasInflightCapacity(uint32_t limit) const {
  MutexLock lock(mutex_);
  for (const CameraId& camera : logical_.physical_cameras) {
    const auto awaits = [&](const auto& entry) {
      return !entry.second.is_reprocessing && entry.second.shutters.contains(camera);
    };
    if (std::ranges::count_if(trackers_, awaits) >= limit) return false;
  }
  return true;
}

void ResultMerger::NarrowStreamGroupsToLead(const std::function<bool(int32_t, const CameraId&)>& is_stream_of) {
  MutexLock lock(mutex_);
  for (auto& [index, tracker] : trackers_) {
    if (tracker.shutter != Outcome::kPending) continue;
    bool narrowed = false;
    for (auto& [group, streams] : tracker.stream_groups) {
      const auto is_leads = [&](int32_t stream) { return is_stream_of(stream, tracker.lead); };
      if (streams.size() < 2 || std::ranges::none_of(streams, is_leads)) continue;
      const auto others = std::ranges::stable_partition(streams, is_leads);
      tracker.withdrawn_streams.insert(others.begin(), others.end());
      streams.erase(others.begin(), others.end());
      narrowed = true;
    }
    if (!narrowed) continue;
    target()->OnFrameError(tracker.frame_number, NumberOf(logical_.id), ToFrameworkStreams(tracker.stream_groups),
                           /*return_unused_buffers=*/true);
  }
}

// False when it is not awaited.
bool ResultMerger::TakeShutter(uint32_t frame_number, const ShutterInfo& shutter, const CameraId& camera) {
  {
    MutexLock lock(mutex_);
    ResultTracker* const tracker = Find(frame_number);
    if (tracker == nullptr || tracker->shutters.erase(camera) == 0) return false;
    if (camera == tracker->lead) tracker->lead_shutter = shutter;
    if (tracker->is_reprocessing) return true;
  }
  listeners_.on_room(shutter);
  return true;
}

Status ResultMerger::OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter, const CameraId& camera_id) {
  if (logical_.enable_debug_logging) {
    LOG(INFO) << "Received shutter for frame number: " << frame_number << " camera: " << NumberOf(camera_id)
              << " soe: " << shutter.soe_timestamp << " readout: " << shutter.readout_timestamp
              << " frame duration: " << shutter.frame_duration;
  }
  if (!TakeShutter(frame_number, shutter, camera_id)) {
    LOG(VERBOSE) << "Unexpected shutter for frame number: " << frame_number << " camera: " << NumberOf(camera_id);
    return OkStatus();
  }
  MutexLock delivery_lock(delivery_mutex_);
  return SendShutters();
}

// The first request whose shutter has not gone out, if it is known; a reprocessed frame waits for no other.
ResultMerger::Trackers::iterator ResultMerger::FindDueShutter() {
  bool is_next = true;
  for (auto entry = trackers_.begin(); entry != trackers_.end(); ++entry) {
    const ResultTracker& tracker = entry->second;
    if (tracker.shutter != Outcome::kPending) continue;
    if (tracker.lead_shutter && (is_next || tracker.is_reprocessing)) return entry;
    is_next = false;
  }
  return trackers_.end();
}

// In the order of the requests: around a change of lead, two cameras report from their own threads.
Status ResultMerger::SendShutters() {
  Status status;
  while (true) {
    std::optional<ShutterInfo> shutter;
    std::vector<Image> images;
    uint32_t frame_number;
    std::optional<int64_t> index;  // of a request that streams
    {
      MutexLock lock(mutex_);
      const auto next = FindDueShutter();
      if (next == trackers_.end()) {
        EraseCompleteTrackers();
        return status;
      }
      frame_number = next->second.frame_number;
      if (!next->second.is_reprocessing) index = next->first;
      shutter = DecideShutter(next->second);
      images.swap(next->second.early_images);
      for (Image& image : images) DropIfLost(next->second, image);
    }
    if (shutter) {
      if (index && !shutter->IsDrop()) listeners_.on_logical_shutter(*shutter, *index);
      KeepFirstError(status, target()->OnShutterNotify(frame_number, *shutter, logical_.id));
    }
    for (Image& image : images) KeepFirstError(status, SendImage(frame_number, std::move(image)));
  }
}

// What the session is to hear; lost metadata ends a request without any shutter.
std::optional<ShutterInfo> ResultMerger::DecideShutter(ResultTracker& tracker) {
  ShutterInfo shutter = *tracker.lead_shutter;
  const bool is_valid = tracker.is_reprocessing ? !shutter.IsDrop() : shutter.soe_timestamp > last_shutter_timestamp_;
  if (is_valid && tracker.metadata != Outcome::kLost) {
    if (!tracker.is_reprocessing) last_shutter_timestamp_ = shutter.soe_timestamp;
    tracker.shutter = Outcome::kDelivered;
    shutter.stream_groups = ToFrameworkStreams(tracker.stream_groups);
    return shutter;
  }
  if (!shutter.IsDrop() && tracker.metadata != Outcome::kLost) {
    LOG(WARNING) << CameraIdToString(tracker.lead) << " frame " << tracker.frame_number
                 << " validate shutter failed due to Timestamp for new request " << tracker.frame_number << " shutter "
                 << shutter.soe_timestamp << " must be larger than last shutter " << last_shutter_timestamp_
                 << ", drop metadata and buffer";
  }
  tracker.shutter = Outcome::kLost;
  tracker.processor->MarkLost();
  return tracker.metadata == Outcome::kDelivered ? std::optional(ShutterInfo()) : std::nullopt;
}

Status ResultMerger::OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame_number,
                                         const CameraId& camera_id, uint32_t partial_result,
                                         const PhysicalMetadata& physical_metadata) {
  CHECK(physical_metadata.empty());
  if (logical_.enable_debug_logging) {
    LOG(INFO) << "Received metadata for frame number: " << frame_number << " camera: " << NumberOf(camera_id)
              << " partial result count: " << partial_result << (metadata == nullptr ? " (lost)" : "");
  }
  const bool is_final = partial_result == logical_.partial_result_count;
  // A camera that has lost its metadata reports no shutter.
  if (is_final && metadata == nullptr) TakeShutter(frame_number, ShutterInfo(), camera_id);

  MutexLock delivery_lock(delivery_mutex_);
  Status status = SendShutters();
  ResultTracker* tracker;  // stays while its metadata is pending
  CameraId current_lead;
  {
    MutexLock lock(mutex_);
    tracker = Find(frame_number);
    if (tracker == nullptr || tracker->metadata != Outcome::kPending) {
      LOG(VERBOSE) << "Received metadata from " << NumberOf(camera_id) << " request id " << frame_number
                   << " partial result count " << partial_result << ", but the final metadata already sent.";
      return status;
    }
    current_lead = current_lead_;
    if (is_final && profiler_ != nullptr && !tracker->is_reprocessing) {
      Profile(*tracker, camera_id, tracker->shutter == Outcome::kLost ? nullptr : metadata.get());
    }
  }
  for (auto& result :
       tracker->processor->AddPhysicalResultMetadata(metadata, camera_id, partial_result, current_lead)) {
    const bool is_lost = result.metadata == nullptr;
    if (result.partial_result == logical_.partial_result_count) {
      MutexLock lock(mutex_);
      tracker->metadata = is_lost ? Outcome::kLost : Outcome::kDelivered;
      EraseCompleteTrackers();
    }
    KeepFirstError(status, target()->OnMetadataFrameDone(result.metadata, frame_number, logical_.id,
                                                         result.partial_result, result.physical_metadata));
  }
  return status;
}

void ResultMerger::Profile(const ResultTracker& tracker, const CameraId& camera, const CameraMetadata* metadata) {
  MulticamProfiler::CaptureResultUpdate update = {.is_lead = camera == tracker.lead, .drop = metadata == nullptr};
  if (update.drop && !update.is_lead) return;  // as from a camera that goes to standby
  if (metadata != nullptr) {
    update.sof = metadata->GetFirst<int64_t>(ANDROID_SENSOR_TIMESTAMP).value_or(0) +
                 metadata->GetFirst<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME).value_or(0);
    update.frame_duration = metadata->GetFirst<int64_t>(ANDROID_SENSOR_FRAME_DURATION).value_or(0);
  }
  if (const Status status = profiler_->UpdateCaptureResult(tracker.multicam_frame_number, update); !status.ok()) {
    LOG(VERBOSE) << "Failed to update capture result to MulticamProfiler. res: " << status;
  }
}

Status ResultMerger::OnImageFrameDone(std::vector<int32_t> fds, int32_t stream_id, uint32_t frame_number,
                                      std::optional<int64_t> buffer_metadata) {
  Image image = {stream_id, std::move(fds), buffer_metadata};
  {
    MutexLock lock(mutex_);
    ResultTracker* const tracker = Find(frame_number);
    CHECK(tracker != nullptr && tracker->streams.erase(stream_id) != 0)
        << "Unexpected buffer for frame number: " << frame_number << " stream_id: " << stream_id;
    if (tracker->shutter == Outcome::kPending) {
      // Another camera than the lead may be read out first.
      tracker->early_images.push_back(std::move(image));
      return OkStatus();
    }
    DropIfLost(*tracker, image);
    EraseCompleteTrackers();
  }
  return SendImage(frame_number, std::move(image));
}

void ResultMerger::DropIfLost(const ResultTracker& tracker, Image& image) {
  // The framework awaits a withdrawn stream all the same, though it has the buffer back.
  if (tracker.shutter != Outcome::kLost && !tracker.withdrawn_streams.contains(image.stream_id)) return;
  image.fds.clear();
  image.buffer_metadata.reset();
}

Status ResultMerger::SendImage(uint32_t frame_number, Image image) {
  ASSIGN_OR_RETURN(const int32_t framework_stream, ToFrameworkStream(image.stream_id));
  return target()->OnImageFrameDone(std::move(image.fds), framework_stream, frame_number, image.buffer_metadata);
}

Status ResultMerger::NotifyBufferDropped(int32_t stream_id, uint32_t frame_number) {
  GetFrameworkAllocator()->UnregisterImage({frame_number, stream_id});
  ASSIGN_OR_RETURN(const int32_t framework_stream, ToFrameworkStream(stream_id));
  return target()->OnImageFrameDone({}, framework_stream, frame_number, std::nullopt);
}

StatusOr<int32_t> ResultMerger::ToFrameworkStream(int32_t stream_id) const {
  if (internal_stream_manager_->IsInternalStream(stream_id)) {
    ASSIGN_OR_RETURN(stream_id, internal_stream_manager_->GetInternalStream(stream_id));
  }
  return internal_stream_manager_->GetCurrentStreamId(stream_id);
}

std::vector<StreamGroupState> ResultMerger::ToFrameworkStreams(std::vector<StreamGroupState> stream_groups) const {
  for (auto& [group, streams] : stream_groups) {
    for (int32_t& stream : streams) stream = internal_stream_manager_->GetCurrentStreamId(stream).value_or(stream);
  }
  return stream_groups;
}

}  // namespace rezaz
