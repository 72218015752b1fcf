/*
 * Merges what the physical cameras answer to one request into the result of the logical camera.
 * Each arriving part goes through AddPhysicalResultMetadata, which passes on the lead's early part
 * once and assembles the final result when every camera has delivered all its parts. Final parts
 * are first completed with the settings of their request; then a copy of the lead's is converted
 * to the default camera's pixels, and the physical results that were asked for are attached. An
 * object serves a single request and remembers between calls what has come, whether anything was
 * lost and how far the lead's mesh warp moved the picture.
 */
#include "rezaz/core/multicam/coordinator/multicam_metadata_processor.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/core/multicam/coordinator/physical_settings.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<bool> kValidate{"vendor.camera.debug.multicam.enable_metadata_validation", false,
                                   "a logical result that contradicts its physical ones ends the process"};
constexpr Property<bool> kRemoveLargeEntries{"vendor.camera.debug.multicam_remove_large_entries_from_invalid_metadata",
                                             false, "the result of an idle camera carries no debug data"};

constexpr uint32_t kLargeEntries[] = {tags::kDebugData01e,    tags::kAwbDebugData,      tags::kAfDebugData,
                                      tags::kAeDebugData,     tags::kAwbVideoDebugData, tags::kAfVideoDebugData,
                                      tags::kAeVideoDebugData};

// A cancel wins over every mode. In the continuous modes a start locks the focus and otherwise it
// counts as passively focused; auto and macro are locked even without a trigger. Other modes, such
// as off, stay inactive.
uint8_t AfStateOfFixedLens(uint8_t mode, uint8_t trigger) {
  if (trigger == ANDROID_CONTROL_AF_TRIGGER_CANCEL) return ANDROID_CONTROL_AF_STATE_INACTIVE;
  switch (mode) {
    case ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO:
    case ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE:
      return trigger == ANDROID_CONTROL_AF_TRIGGER_START ? ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED
                                                         : ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;
    case ANDROID_CONTROL_AF_MODE_AUTO:
    case ANDROID_CONTROL_AF_MODE_MACRO: return ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED;
    default: return ANDROID_CONTROL_AF_STATE_INACTIVE;
  }
}

// Takes the values as x, y pairs and writes them back under the same tag. Of five values two pairs
// are moved and the fifth stays as it is; an absent or empty entry is not written at all.
template <typename T, typename Map>
void TransformPoints(Tag<T> tag, Map map, CameraMetadata& metadata) {
  const auto entry = metadata.GetEntryData(tag);
  std::vector<T> values(entry.begin(), entry.end());
  // Written as i + 1 < size because size - 1 would wrap around for an empty entry.
  for (size_t i = 0; i + 1 < values.size(); i += 2) {
    const GenericPoint<T> point = map(GenericPoint<T>{values[i], values[i + 1]});
    values[i] = point.x, values[i + 1] = point.y;
  }
  if (!values.empty()) UpdateMetadataOrDie(tag, values, &metadata);
}

}  // namespace

MetadataProcessingOptions MetadataProcessingOptions::For(const CameraId& logical_camera) {
  const auto& keys = logical_camera.GetCameraCharacteristics()->request.available_result_keys;
  return {std::ranges::count(keys, uint32_t{ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS}) != 0,
          kRemoveLargeEntries.Get(), kValidate.Get()};
}

MulticamMetadataProcessor::MulticamMetadataProcessor(const LogicalCamera& logical,
                                                     const MetadataProcessingOptions& options, Request request)
    : logical_(logical),
      options_(options),
      request_(std::move(request)),
      is_early_metadata_sent_(logical.partial_result_count < 2) {
  // With fewer than two partial results no early part will come. It then counts as sent and as
  // received from each camera, so that the final result waits for the final parts alone.
  for (const auto& [camera, settings] : request_.active_cameras) received_[camera].has_early = is_early_metadata_sent_;
}

// Returns what can be told to the session after this part: nothing, the early result, the final
// one, or both in that order. Null metadata in a result means that it is lost.
MulticamMetadataProcessor::Results MulticamMetadataProcessor::AddPhysicalResultMetadata(const Metadata& metadata,
                                                                                        const CameraId& camera,
                                                                                        uint32_t partial_result,
                                                                                        const CameraId& current_lead) {
  const auto record = received_.find(camera);
  // Parts from a camera without a request in this frame, and parts that come after the final
  // result was sent, have no effect.
  if (record == received_.end() || is_final_metadata_sent_) return {};
  const bool is_missing = metadata == nullptr || metadata->IsEmpty();
  // Stays set: one missing part of any camera, even a follower, costs the logical camera its final
  // result. Parts are still counted afterwards, so that the loss is told once, when all have come.
  is_lost_ |= is_missing;
  if (partial_result == logical_.partial_result_count) {
    record->second.has_final = true;
    if (!is_lost_) record->second.final = CompleteFinalMetadata(*metadata, camera, current_lead);
  } else {
    record->second.has_early = true;
    if (!is_missing) record->second.early = metadata;
  }

  Results results;
  // Only the lead's early part is passed on, and the flag keeps it to one time. If that part was
  // missing, or the request was withdrawn, the early result goes out as null.
  if (const ReceivedPhysicalMetadata& lead = received_.at(request_.lead); !is_early_metadata_sent_ && lead.has_early) {
    is_early_metadata_sent_ = true;
    results.push_back({is_withdrawn_ ? nullptr : lead.early, 1});
  }
  is_final_metadata_sent_ = std::ranges::all_of(
      received_, [](const auto& entry) { return entry.second.has_early && entry.second.has_final; });
  if (!is_final_metadata_sent_) return results;

  // Null until the assembly succeeds, so a failure there is told as a loss and the frame still
  // ends. Assembly needs the final part of each camera, and these are complete only when nothing
  // was lost.
  results.push_back({nullptr, logical_.partial_result_count});
  if (is_lost_) return results;
  if (StatusOr<Result> whole = AssembleFinalResult(); whole.ok()) {
    results.back() = *std::move(whole);
  } else {
    LOG_EVERY_N_SEC(ERROR, 1) << whole.status()
                              << " UpdateLogicalResult failed for frame number: " << request_.frame_number;
  }
  return results;
}

// The settings are the base and the camera's result is laid over them, so a key that the camera
// does not report keeps its requested value. This happens as each part arrives, before the other
// cameras are done.
std::shared_ptr<CameraMetadata> MulticamMetadataProcessor::CompleteFinalMetadata(const CameraMetadata& metadata,
                                                                                 const CameraId& camera,
                                                                                 const CameraId& current_lead) {
  const std::shared_ptr<CameraMetadata> result = CopyOf(*request_.active_cameras.at(camera));
  CHECK_EQ(CopyAllMetadata(metadata, result.get()), OkStatus());
  // A tag may not be in both the early and the final part. It must go after the merge, since the
  // settings may have brought it in as well.
  if (const Metadata& early = received_.at(camera).early) {
    for (const auto& [tag, entry] : *early) result->Erase(tag);
  }
  result->Erase(ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS);
  if (request_.is_reprocessing) return result;

  const CameraModel& model = logical_.ModelOf(camera);
  if (camera == request_.lead) {
    // Must be read before RemoveMeshWarpTags below takes the tags away. Only the lead's offset is
    // kept, for MoveSubjects; if it cannot be computed it counts as zero.
    if (result->Exists(tags::kMeshWarpSize)) {
      const PointF offset = GetMeshWarpOffset(*result, model).value_or(PointF());
      mesh_warp_offset_ = {SaturatingCast<int32_t>(offset.x), SaturatingCast<int32_t>(offset.y)};
    }
    // Names the lead that the caller passes with this part, which is given apart from the lead of
    // this request.
    UpdateMetadataOrDie(tags::kLeadPhysicalCameraId, static_cast<int32_t>(NumberOf(current_lead)), result.get());
  }
  // Zero dioptres is focus at infinity, given here only when the camera reports no distance
  // itself.
  if (logical_.LacksAutofocus(camera) && !result->Exists(ANDROID_LENS_FOCUS_DISTANCE)) {
    UpdateMetadataOrDie(ANDROID_LENS_FOCUS_DISTANCE, 0.0f, result.get());
  }
  RemoveMeshWarpTags(*result);
  // Without a crop the result keeps the ratio that it has.
  if (logical_.enable_zoom_ratio_recalculation) UpdateZoomRatioFromCropRegion(model.size(), *result).IgnoreError();
  return result;
}

StatusOr<MulticamMetadataProcessor::Result> MulticamMetadataProcessor::AssembleFinalResult() const {
  // A copy, because the lead's own part must stay in its own pixels for its physical result.
  const std::shared_ptr<CameraMetadata> logical_result = CopyOf(*received_.at(request_.lead).final);
  if (!request_.is_reprocessing) RETURN_IF_ERROR(AdjustToLogicalCamera(*logical_result));
  Result result = {logical_result, logical_.partial_result_count};

  // The cameras that the request names come first; those that took part are added only if the
  // application set the tag to 1 and the logical camera offers it. Being a set, it holds a camera
  // that is both only once.
  std::set<CameraId> reported = request_.requested_cameras;
  if (options_.additional_results_key_available &&
      request_.logical_settings->GetFirst<uint8_t>(ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS) == 1) {
    for (const auto& [camera, record] : received_) reported.insert(camera);
  }
  for (const CameraId& camera : reported) result.physical_metadata[camera] = MakePhysicalResult(camera);
  if (options_.enable_metadata_validation) RETURN_IF_ERROR(Validate(result));
  return result;
}

// A camera without a request in this frame has no data of its own, so it gets a copy of the
// lead's, marked as not final. If the tele was asked for but only the wide ran, the tele's entry
// is the wide's result with that mark.
std::shared_ptr<CameraMetadata> MulticamMetadataProcessor::MakePhysicalResult(const CameraId& camera) const {
  const bool is_clone = !received_.contains(camera);
  const ReceivedPhysicalMetadata& source = received_.at(is_clone ? request_.lead : camera);
  const std::shared_ptr<CameraMetadata> result = CopyOf(*source.final);
  // Puts back what CompleteFinalMetadata took out, since a physical result is delivered once and
  // whole.
  if (source.early != nullptr) CHECK_EQ(CopyAllMetadata(*source.early, result.get()), OkStatus());
  if (!is_clone) return result;

  UpdateMetadataOrDie(tags::kIsFinalResult, uint8_t{0}, result.get());
  // The pixel mode is copied from the lead, and this camera has no maximum resolution mode that it
  // could claim.
  if (!camera.GetCameraCharacteristics()->sensor.info.active_array_size_maximum_resolution &&
      result->Exists(ANDROID_SENSOR_PIXEL_MODE)) {
    UpdateMetadataOrDie(ANDROID_SENSOR_PIXEL_MODE, uint8_t{ANDROID_SENSOR_PIXEL_MODE_DEFAULT}, result.get());
  }
  if (options_.remove_large_entries_from_invalid_metadata) {
    for (const uint32_t tag : kLargeEntries) result->Erase(tag);
  }
  return result;
}

// Expects `result` in the lead's pixels and leaves it in the default camera's. An error, such as a
// missing crop region when another camera leads, makes the whole final result lost.
Status MulticamMetadataProcessor::AdjustToLogicalCamera(CameraMetadata& result) const {
  const CameraId& lead = request_.lead;
  const CameraMetadata& settings = *request_.logical_settings;
  RETURN_IF_ERROR(
      UpdateMetadata(ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID, std::to_string(NumberOf(lead)), &result));
  if (options_.additional_results_key_available) {
    CopyMetadataTag(ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS, settings, &result);
  }
  // A mesh warp shifts the picture even when the default camera leads, so this has to come before
  // the early return below.
  if (lead != logical_.default_camera() || mesh_warp_offset_ != Point()) MoveSubjects(result);
  if (lead == logical_.default_camera()) return OkStatus();

  // Before the regions are transformed, because it writes focus regions in the lead's pixels that
  // must be converted with the rest.
  if (logical_.LacksAutofocus(lead)) PretendToFocus(result);
  // The lead cannot answer for stabilisation that it does not have, so the result repeats the
  // requested mode.
  if (!HasOpticalStabilisation(lead)) CopyMetadataTag(ANDROID_LENS_OPTICAL_STABILIZATION_MODE, settings, &result);

  const RoiTransformer transformer = logical_.Transformer(lead, logical_.default_camera());
  const auto to_logical = [&](const Rect& rect) { return transformer.TransformRect(rect); };
  ASSIGN_OR_RETURN(const Rect crop, GetCropRegion(result));
  SetCropRegion(to_logical(crop), result);
  TransformAllMeteringRegions(to_logical, result);

  const std::optional<float> requested_ratio = settings.GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO);
  if (!requested_ratio) {
    // The application zooms by the crop alone, which a ratio in the result would be taken to enlarge further.
    result.Erase(tags::kRequestZoomRatio);
    return UpdateMetadata(ANDROID_CONTROL_ZOOM_RATIO, 1.0f, &result);
  }
  RETURN_IF_ERROR(UpdateMetadata(tags::kRequestZoomRatio, *requested_ratio, &result));
  // The crop is in the logical camera's pixels by now, so the ratio must be computed against the
  // default camera's size and not the lead's.
  return logical_.enable_zoom_ratio_recalculation
             ? UpdateZoomRatioFromCropRegion(logical_.ModelOf(logical_.default_camera()).size(), result)
             : UpdateMetadata(ANDROID_CONTROL_ZOOM_RATIO, *requested_ratio, &result);
}

// The logical camera says that it focuses, so it answers as a lens would that is always sharp.
void MulticamMetadataProcessor::PretendToFocus(CameraMetadata& result) const {
  const CameraMetadata& settings = *request_.logical_settings;
  // A missing mode counts as off and a missing trigger as idle, which together give an inactive
  // state.
  const uint8_t mode = settings.GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE).value_or(ANDROID_CONTROL_AF_MODE_OFF);
  const uint8_t trigger =
      settings.GetFirst<uint8_t>(ANDROID_CONTROL_AF_TRIGGER).value_or(ANDROID_CONTROL_AF_TRIGGER_IDLE);
  const std::pair<uint32_t, uint8_t> answers[] = {{ANDROID_CONTROL_AF_MODE, mode},
                                                  {ANDROID_CONTROL_AF_TRIGGER, trigger},
                                                  {ANDROID_CONTROL_AF_STATE, AfStateOfFixedLens(mode, trigger)}};
  const Metadata& early = received_.at(request_.lead).early;
  for (const auto& [tag, value] : answers) {
    // What the early result has already told is not repeated, as a tag may be in only one of the
    // two.
    if (early == nullptr || !early->Exists(tag)) UpdateMetadataOrDie(tag, value, &result);
  }
  CopyMetadataTag(ANDROID_LENS_FOCUS_DISTANCE, settings, &result);

  // They go back with the other regions.
  CopyMetadataTag(ANDROID_CONTROL_AF_REGIONS, settings, &result);
  // The regions in the settings count in the default camera's pixels, while `result` is still in
  // the lead's here. Clamping cuts off what lies outside the lead's view, so the application gets
  // back only the part that the lead covers.
  const RoiTransformer to_lead = logical_.Transformer(logical_.default_camera(), request_.lead).Clamped();
  TransformMeteringRegions(
      ANDROID_CONTROL_AF_REGIONS, [&](const Rect& rect) { return to_lead.TransformRect(rect); }, result);
}

// Converts face rectangles and both kinds of landmarks, with the mesh warp offset added to the
// transformation. When the default camera leads, it maps between the same camera and only the
// offset moves anything.
void MulticamMetadataProcessor::MoveSubjects(CameraMetadata& result) const {
  const RoiTransformer to_logical =
      logical_.Transformer(request_.lead, logical_.default_camera()).Shifted(mesh_warp_offset_);
  TransformSubjectRectangles([&](const Rect& rect) { return to_logical.TransformRect(rect); }, result);
  TransformPoints<int32_t>(
      ANDROID_STATISTICS_FACE_LANDMARKS, [&](Point point) { return to_logical.TransformPoint(point); }, result);
  TransformPoints<float>(
      tags::kFaceLandmarksXy, [&](PointF point) { return to_logical.TransformPointF(point); }, result);
}

// A contradiction between results ends the process through CHECK, whereas a crop region that
// cannot be read is returned as an error and loses the result.
Status MulticamMetadataProcessor::Validate(const Result& result) const {
  constexpr float kTolerance = 0.05f;
  if (const Metadata& early = received_.at(request_.lead).early) {
    for (const auto& [tag, entry] : *early) {
      CHECK(!result.metadata->Exists(tag))
          << MetadataTagToStringSafe(tag) << " cannot exist on both early and final metadata";
    }
  }
  for (const auto& [camera, physical] : result.physical_metadata) {
    // A camera that did not take part carries a copy of the lead's crop and ratio, which says
    // nothing about its own view.
    if (camera == logical_.default_camera() || !received_.contains(camera)) continue;
    ASSIGN_OR_RETURN(const Rect logical_crop, GetCropRegion(*result.metadata));
    ASSIGN_OR_RETURN(const Rect physical_crop, GetCropRegion(*physical));
    const Rect crop = logical_.Transformer(logical_.default_camera(), camera).Clamped().TransformRect(logical_crop);
    const float expected = ComputeZoomRatio(logical_.ModelOf(camera).size(), {crop.width(), crop.height()});
    const std::optional<float> actual = physical->GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO);
    CHECK(actual.has_value()) << "No zoom ratio in physical metadata " << NumberOf(camera);
    // The tolerance is relative: with an expected ratio of 4 the difference must stay below 0.2,
    // so 3.9 passes and 3.7 does not.
    CHECK(std::abs(expected - *actual) < expected * kTolerance)
        << "Expect zoom ratio for physical camera " << NumberOf(camera) << " is: " << expected
        << ", but actual zoom ratio is: " << *actual << ". Allowed difference: " << expected * kTolerance
        << " logical crop region: " << logical_crop << " physical crop region " << physical_crop;
  }
  return OkStatus();
}

}  // namespace rezaz
