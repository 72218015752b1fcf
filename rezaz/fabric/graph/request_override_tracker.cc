/*
 * Lets a request's settings replace some of those of the request before it, as long as nobody has
 * read the earlier ones with overrides. TrackRequest() stores the settings by request number,
 * offers the overridable part to the previous number, and returns views that share one Tracking.
 * GetOverriddenMetadata() serves either the base settings or the merged ones, and the first read
 * of the latter closes the request for further offers. When the last of the returned views is
 * gone, Tracking removes the request, so readers must hold one until they are done.
 */
#include "rezaz/fabric/graph/request_override_tracker.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/metadata/aggregate_metadata.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/overridable_tag_data.h"

namespace rezaz {

// What a request wants the one before it to use.
struct RequestOverrideTracker::RequestOverride {
  // Null when the request asks for none.
  static std::shared_ptr<const RequestOverride> From(uint32_t request_number, const MetadataByCamera& settings) {
    if (std::ranges::any_of(settings, [](const auto& camera) { return camera.second == nullptr; })) return nullptr;
    // The first camera's settings decide the group for all cameras; TrackRequest() has checked
    // that there is at least one.
    const OverridableTagData* const group = GetOverridableTagData(*settings.begin()->second);
    if (group == nullptr) return nullptr;

    MetadataByCamera metadata;
    for (const auto& [camera_id, source] : settings) {
      auto entries = std::make_shared<CameraMetadataImplementation>(group->tags.size() + 1);
      for (const uint32_t tag : group->tags) CopyMetadataTag(tag, *source, entries.get());
      UpdateMetadataOrDie(ANDROID_CONTROL_SETTINGS_OVERRIDE, group->type, entries.get());
      metadata.emplace(camera_id, std::move(entries));
    }
    return std::make_shared<RequestOverride>(RequestOverride{request_number, std::move(metadata)});
  }

  uint32_t request_number;
  MetadataByCamera metadata;
};

// One tracked request. It is open for an override until its settings are first asked for with overrides.
class RequestOverrideTracker::InflightData {
 public:
  InflightData(uint32_t request_number, MetadataByCamera metadata)
      : request_number_(request_number), base_metadata_(std::move(metadata)) {}

  uint32_t request_number() const { return request_number_; }
  bool IsParticipating(const CameraId& camera_id) const { return base_metadata_.contains(camera_id); }
  const std::shared_ptr<const CameraMetadata>& GetBaseMetadata(const CameraId& camera_id) const {
    return base_metadata_.at(camera_id);
  }

  // Ignored when the request is closed or has other cameras.
  void Offer(std::shared_ptr<const RequestOverride> request_override) {
    const auto can_override = [&](const auto& camera) {
      return camera.second != nullptr && request_override->metadata.contains(camera.first);
    };
    // Equal sizes and every base camera found mean the same set of cameras, none with null
    // settings, which ApplyOverride() relies on. base_metadata_ is const, so this needs no lock.
    if (request_override->metadata.size() != base_metadata_.size()) return;
    if (!std::ranges::all_of(base_metadata_, can_override)) return;
    MutexLock lock(mutex_);
    if (!is_finalized_) use_override_ = std::move(request_override);
  }

  std::shared_ptr<const CameraMetadata> GetFinalizedMetadata(const CameraId& camera_id) {
    MutexLock lock(mutex_);
    // The first call closes the request for all its cameras at once, so they agree on the
    // override. From then on Offer() changes nothing, and use_override_ tells whether
    // finalized_metadata_ was filled.
    if (!std::exchange(is_finalized_, true) && use_override_ != nullptr) ApplyOverride();
    return (use_override_ != nullptr ? finalized_metadata_ : base_metadata_).at(camera_id);
  }

 private:
  void ApplyOverride() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    for (const auto& [camera_id, base] : base_metadata_) {
      auto merged = std::make_shared<AggregateMetadata>(
          std::make_unique<CameraMetadataImplementation>(base->GetEntryCount() + 1), rezaz_vendor_tags::GetTagMap());
      // The base goes in first, then the override, whose values win under kOverwrite. The extra
      // entry reserved above is for the overriding request's number.
      merged->Add(base, /*skip_flagged_vendor_tags=*/false, MergePolicy::kUnique);
      merged->Add(use_override_->metadata.at(camera_id), /*skip_flagged_vendor_tags=*/false, MergePolicy::kOverwrite);
      UpdateMetadataOrDie(ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER, use_override_->request_number,
                          merged.get());
      finalized_metadata_.emplace(camera_id, std::move(merged));
    }
  }

  const uint32_t request_number_;
  const MetadataByCamera base_metadata_;

  Mutex mutex_;
  bool is_finalized_ ABSL_GUARDED_BY(mutex_) = false;
  std::shared_ptr<const RequestOverride> use_override_ ABSL_GUARDED_BY(mutex_);  // the next request's
  MetadataByCamera finalized_metadata_ ABSL_GUARDED_BY(mutex_);                  // only with an override
};

// Shared by the settings that were sent on for the cameras of a request, which is tracked for as long as this lives.
class RequestOverrideTracker::Tracking {
 public:
  Tracking(std::weak_ptr<RequestOverrideTracker> tracker, std::shared_ptr<InflightData> data)
      : tracker_(std::move(tracker)), data_(std::move(data)) {}

  ~Tracking() {
    // The views may outlive the tracker; then there is no map left to take the request out of.
    if (const auto tracker = tracker_.lock()) tracker->Untrack(*data_);
  }

 private:
  const std::weak_ptr<RequestOverrideTracker> tracker_;
  const std::shared_ptr<InflightData> data_;
};

// A view of all of one camera's settings that keeps their request tracked.
class RequestOverrideTracker::TrackedMetadataView : public MetadataView {
 public:
  TrackedMetadataView(std::shared_ptr<const CameraMetadata> source, std::shared_ptr<const Tracking> tracking)
      : MetadataView(std::move(source), std::shared_ptr<const MetadataAccessList>()), tracking_(std::move(tracking)) {}

 private:
  const std::shared_ptr<const Tracking> tracking_;
};

RequestOverrideTracker::RequestOverrideTracker(std::string name, absl::flat_hash_set<CameraId> camera_ids)
    : name_(std::move(name)), camera_ids_(std::move(camera_ids)) {}

RequestOverrideTracker::MetadataByCamera RequestOverrideTracker::TrackRequest(uint32_t request_number,
                                                                              MetadataByCamera metadata) {
  CHECK(!metadata.empty());
  // Keeps the plain settings, copied before the loop below replaces them with views. Holding the
  // views instead would close a cycle of shared pointers, from data to view to Tracking to data,
  // and the request would stay tracked for good.
  const auto data = std::make_shared<InflightData>(request_number, metadata);
  std::shared_ptr<const RequestOverride> request_override = RequestOverride::From(request_number, metadata);
  // Declared outside the block so that an entry replaced under the same number is released after
  // the lock.
  std::shared_ptr<InflightData> replaced;
  {
    MutexLock lock(mutex_);
    replaced = std::exchange(inflight_data_[request_number], data);
    // Must follow the insertion, since Link() expects the incoming request to be in the map
    // already.
    if (request_override != nullptr) Link(std::move(request_override));
  }

  const auto tracking = std::make_shared<const Tracking>(weak_from_this(), data);
  for (auto& [camera_id, settings] : metadata) {
    // A camera without settings stays null and holds no Tracking. If all are null, the request is
    // untracked as this method returns.
    if (settings != nullptr) settings = std::make_shared<TrackedMetadataView>(std::move(settings), tracking);
  }
  return metadata;
}

void RequestOverrideTracker::Link(std::shared_ptr<const RequestOverride> request_override) {
  const uint32_t request_number = request_override->request_number;
  if (const uint32_t newest = inflight_data_.rbegin()->first; newest != request_number) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Incoming request " << request_number << " is positioned before " << newest
                                << " in the inflight map.";
    return;
  }
  // Request 8 offers its settings to 7, if 7 is still tracked. For request 0 the subtraction wraps
  // to 4294967295, which is not found, as 0 is the highest number in the map here.
  const auto previous = inflight_data_.find(request_number - 1);
  if (previous != inflight_data_.end()) previous->second->Offer(std::move(request_override));
}

std::shared_ptr<MetadataView> RequestOverrideTracker::GetOverriddenMetadata(
    uint32_t request_number, const CameraId& camera_id, const std::shared_ptr<const MetadataAccessList>& tags) {
  std::shared_ptr<InflightData> inflight_data;
  {
    MutexLock lock(mutex_);
    const auto data_it = inflight_data_.find(request_number);
    CHECK(data_it != inflight_data_.end())
        << "Framework request " << request_number << " is not registered in inflight data or already untracked.";
    inflight_data = data_it->second;
  }
  CHECK(inflight_data->IsParticipating(camera_id))
      << "Camera id " << CameraIdToString(camera_id) << " is not participating in request id " << request_number;

  // A reader whose tags cannot be overridden gets the base settings and leaves the request open,
  // so the next request may still override it.
  const bool sees_overrides =
      tags == nullptr || (tags->allows_override && (!tags->tags.has_value() || tags->has_overridable_tags));
  std::shared_ptr<const CameraMetadata> settings =
      sees_overrides ? inflight_data->GetFinalizedMetadata(camera_id) : inflight_data->GetBaseMetadata(camera_id);
  return settings != nullptr ? std::make_shared<MetadataView>(std::move(settings), tags) : nullptr;
}

// The caller holds `data`, so nothing is released under the lock.
void RequestOverrideTracker::Untrack(const InflightData& data) {
  MutexLock lock(mutex_);
  const auto it = inflight_data_.find(data.request_number());
  // A request tracked again under the same number has a new entry, which the end of the old
  // Tracking must not remove.
  if (it != inflight_data_.end() && it->second.get() == &data) inflight_data_.erase(it);
}

}  // namespace rezaz
