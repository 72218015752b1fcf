/*
 * Keeps two independent sets of stream ids under one mutex. Internal ids are handed out for pairs
 * of camera and framework stream, and can be looked up in both directions. Framework streams are
 * registered by their description; when an equal stream comes again under a new id, remapping
 * updates the pair stored with the description and the two maps between original and current ids.
 * Registration must therefore come before remapping. The id lookups read only the two maps, once a
 * stream is registered.
 */
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/data_types/stream_description.h"

namespace rezaz {
namespace {

// The -1 marks an entry that a lookup has just created, not a registered one.
struct StreamIdPair {
  FrameworkStreamId curr_stream_id = -1;
  FrameworkStreamId orig_stream_id = -1;
};

}  // namespace

// Keyed by the stream's description, without its id, so a stream is found again after its id has
// changed. A struct rather than an alias, so that the header can declare it without the map's key
// type.
struct InternalStreamManager::StreamKeyMap
    : absl::flat_hash_map<HwlStreamInfo, StreamIdPair, StreamDescriptionHash, StreamDescriptionEqual> {};

InternalStreamManager::InternalStreamManager() : stream_key_to_fwk_stream_id_pair_(std::make_unique<StreamKeyMap>()) {}

// Defined here because the unique_ptr can delete StreamKeyMap only where that type is complete.
InternalStreamManager::~InternalStreamManager() = default;

bool InternalStreamManager::IsInternalStream(int32_t stream_id) const {
  MutexLock lock(mutex_);
  return internal_stream_id_map_.contains(stream_id);
}

StatusOr<int32_t> InternalStreamManager::RegisterInternalStream(FrameworkStreamId framework_stream_id,
                                                                const CameraId& camera_id) {
  const InternalStream stream{camera_id, framework_stream_id};
  // Held over both the search and the insertion, so two threads cannot register the same pair
  // twice.
  MutexLock lock(mutex_);
  for (const auto& [id, registered] : internal_stream_id_map_) {
    if (registered != stream) continue;
    return AlreadyExistsErrorBuilder() << " The camera id " << camera_id.GetVorivuCameraHalIdDeprecated()
                                       << " with stream id " << framework_stream_id << " already registered";
  }
  // Entries are not erased, so the size is the next free offset: 32768 for the first stream, then
  // 32769.
  const int32_t internal_stream_id = kFirstInternalStreamId + static_cast<int32_t>(internal_stream_id_map_.size());
  internal_stream_id_map_.emplace(internal_stream_id, stream);
  return internal_stream_id;
}

StatusOr<int32_t> InternalStreamManager::FindInternalStream(FrameworkStreamId framework_stream_id,
                                                            const CameraId& camera_id) const {
  // The map is keyed by internal id, so finding a pair means scanning it.
  const InternalStream stream{camera_id, framework_stream_id};
  MutexLock lock(mutex_);
  for (const auto& [id, registered] : internal_stream_id_map_) {
    if (registered == stream) return id;
  }
  return NotFoundErrorBuilder() << " Can't find internal stream for stream id " << framework_stream_id << " camera id "
                                << camera_id.GetVorivuCameraHalIdDeprecated();
}

StatusOr<FrameworkStreamId> InternalStreamManager::GetInternalStream(int32_t internal_stream_id) const {
  MutexLock lock(mutex_);
  const auto it = internal_stream_id_map_.find(internal_stream_id);
  if (it != internal_stream_id_map_.end()) return it->second.framework_stream_id;
  return NotFoundErrorBuilder() << " Internal stream id " << internal_stream_id << " is not registered";
}

Status InternalStreamManager::RegisterFrameworkStream(const HwlStreamInfo& stream) {
  const FrameworkStreamId id = stream.stream_id;
  MutexLock lock(mutex_);
  // On a duplicate the stored pair stays as it was, and the return comes before either id map is
  // touched.
  if (!stream_key_to_fwk_stream_id_pair_->try_emplace(stream, StreamIdPair{id, id}).second) {
    return AlreadyExistsErrorBuilder() << "Framework stream id " << id << " already registered";
  }
  // Until the first remapping, a stream's original and current ids are the same.
  orig_to_curr_stream_id_map_.try_emplace(id, id);
  curr_to_orig_stream_id_map_.try_emplace(id, id);
  return OkStatus();
}

FrameworkStreamId InternalStreamManager::RemapFrameworkStream(const HwlStreamInfo& stream) {
  const FrameworkStreamId id = stream.stream_id;
  MutexLock lock(mutex_);
  // An unknown stream gets a new entry with both ids -1, which the check below turns into a fatal
  // error.
  auto& [curr_stream_id, orig_stream_id] = (*stream_key_to_fwk_stream_id_pair_)[stream];
  CHECK(curr_stream_id != FrameworkStreamId(-1) && orig_stream_id != FrameworkStreamId(-1))
      << "Can't find fwk_stream_id_pair for stream_id: " << id << ", curr_stream_id: " << curr_stream_id
      << ", orig_stream_id: " << orig_stream_id;
  // The entry of the previous current id is left in place, so late requests that carry it still
  // resolve. For a stream registered as 5 and remapped to 9, this map holds 5 to 5 and 9 to 5,
  // while the other holds 5 to 9.
  curr_to_orig_stream_id_map_[id] = orig_stream_id;
  orig_to_curr_stream_id_map_[orig_stream_id] = id;
  LOG(INFO) << "The ZCH framework stream ID " << id << " is mapped to the Rezaz stream ID " << orig_stream_id;
  // Stores the new id in the pair and returns the one it replaces: 5 in that example, and 9 if the
  // stream is remapped again.
  return std::exchange(curr_stream_id, id);
}

StatusOr<FrameworkStreamId> InternalStreamManager::GetCurrentStreamId(FrameworkStreamId original_stream_id) const {
  MutexLock lock(mutex_);
  // Lets sessions that register no framework streams use the lookup unchanged; after the first
  // registration, an unknown id is an error.
  if (stream_key_to_fwk_stream_id_pair_->empty()) return original_stream_id;
  const auto it = orig_to_curr_stream_id_map_.find(original_stream_id);
  if (it != orig_to_curr_stream_id_map_.end()) return it->second;
  return NotFoundErrorBuilder() << " Can't find the current stream id for original stream id " << original_stream_id;
}

StatusOr<FrameworkStreamId> InternalStreamManager::GetOriginalStreamId(FrameworkStreamId current_stream_id) const {
  MutexLock lock(mutex_);
  if (stream_key_to_fwk_stream_id_pair_->empty()) return current_stream_id;
  const auto it = curr_to_orig_stream_id_map_.find(current_stream_id);
  if (it != curr_to_orig_stream_id_map_.end()) return it->second;
  return NotFoundErrorBuilder() << " Can't find the original stream id for current stream id " << current_stream_id;
}

std::string InternalStreamManager::Dump() const {
  MutexLock lock(mutex_);
  std::string text = "Dump rezaz internal stream:";
  // The map is ordered, so streams appear by ascending internal id, which is the order of
  // registration.
  for (const auto& [id, stream] : internal_stream_id_map_) {
    text += StrCat("\n internal stream ", id, " map to framework stream id ", stream.framework_stream_id,
                   " for camera id ", stream.camera_id.GetVorivuCameraHalIdDeprecated());
  }
  return text;
}

}  // namespace rezaz
