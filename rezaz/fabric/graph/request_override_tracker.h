// Lets the zoom of a request take effect one request earlier, when the application asks for that with
// android.control.settingsOverride.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/metadata/metadata_access_list.h"
#include "rezaz/metadata/metadata_view.h"

namespace rezaz {

// The node that accepts requests enters them here; connectors ask for the settings that they hand to nodes. A request
// takes the zoom of the next one until the first node that reads zoom settings has got it, so all nodes see the same.
// One for a graph, made with std::make_shared. Thread-safe.
class RequestOverrideTracker : public std::enable_shared_from_this<RequestOverrideTracker> {
 public:
  using MetadataByCamera = absl::flat_hash_map<CameraId, std::shared_ptr<const CameraMetadata>>;

  RequestOverrideTracker(std::string name, absl::flat_hash_set<CameraId> camera_ids);

  const std::string& name() const { return name_; }
  const absl::flat_hash_set<CameraId>& camera_ids() const { return camera_ids_; }  // that the graph was built for

  // Returns the settings to send on; null ones stay null. The request is tracked until all of them are released. It
  // replaces one of the same number, which a node may still hold from the session before.
  MetadataByCamera TrackRequest(uint32_t request_number, MetadataByCamera metadata);

  // What a node that reads `tags` sees of the settings; null for null settings. Fatal unless the request is tracked for
  // this camera.
  std::shared_ptr<MetadataView> GetOverriddenMetadata(uint32_t request_number, const CameraId& camera_id,
                                                      const std::shared_ptr<const MetadataAccessList>& tags);

 private:
  struct RequestOverride;
  class InflightData;
  class Tracking;
  class TrackedMetadataView;

  // Offers the override to the request before its own.
  void Link(std::shared_ptr<const RequestOverride> request_override) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Untrack(const InflightData& data);

  const std::string name_;
  const absl::flat_hash_set<CameraId> camera_ids_;

  // Taken before a request's own lock. Settings are released without it: they may be the last that keeps another
  // request tracked.
  Mutex mutex_;
  std::map<uint32_t, std::shared_ptr<InflightData>> inflight_data_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
