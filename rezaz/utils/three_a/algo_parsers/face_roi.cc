#include "rezaz/utils/three_a/algo_parsers/face_roi.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

using rezaz_api::DetectedFace;
using rezaz_api::FaceDetectData;

constexpr size_t kMaxFaces = std::tuple_size_v<decltype(FaceRoiSet::faces)>;
constexpr RectF kUncoveredRegionOutsideCrop(-2, -2, -1, -1);

const std::vector<DetectedFace>* SelectFaces(const FaceDetectData& face_data, FaceDetectionType type) {
  switch (type) {
    case FaceDetectionType::kHeads: return &face_data.head_data();
    case FaceDetectionType::kDogFaces: return &face_data.dog_data();
    case FaceDetectionType::kCatFaces: return &face_data.cat_data();
    case FaceDetectionType::kHumanFaces: return &face_data.face_data();
    default: return nullptr;
  }
}

FaceRoiSet::Landmark ParseLandmark(const DetectedFace::Landmark& point, Point origin, Point binning,
                                   const RectF& base) {
  const RectF in_output = ScaleRectToSensorOutput({point.x, point.y, point.x, point.y}, binning, origin);
  const std::optional<RectF> in_base = MapAndNormalizeToRegion(in_output, base);
  if (!in_base) return {};
  return {.x = in_base->left(), .y = in_base->top(), .valid = true};
}

}  // namespace

bool IsTurnedAway(const DetectedFace& face) {
  constexpr float kMaxPanDegrees = 140;
  return std::abs(face.pan) > kMaxPanDegrees;
}

std::optional<FaceRoiSet> ParseFaceRoi(const FaceDetectData* face_data, Point origin, Point binning, const RectF& base,
                                       bool parse_landmarks, FaceDetectionType type) {
  if (face_data == nullptr) {
    LOG_EVERY_N_SEC(DEBUG, 5) << "ParseFaceRoi: FaceDetectData face_input is nullptr.";
    return std::nullopt;
  }
  const std::vector<DetectedFace>* faces = SelectFaces(*face_data, type);
  if (faces == nullptr) {
    LOG(DEBUG) << "Invalid provided face detection type: " << static_cast<int>(type);
    return std::nullopt;
  }
  if (faces->empty()) LOG_EVERY_N_SEC(DEBUG, 5) << "ParseFaceRoi: No face detected.";
  if (faces->size() > kMaxFaces) LOG(DEBUG) << "ParseFaceRoi: The count of face detection is more than limitation.";

  FaceRoiSet set;
  set.count = std::min(faces->size(), kMaxFaces);
  for (size_t i = 0; i < set.count; ++i) {
    const DetectedFace& face = (*faces)[i];
    set.faces[i] = {.rect = ScaleRectToSensorOutput(face.rectangle, binning, origin),
                    .score = face.score,
                    .score_2 = face.score,
                    .id = static_cast<uint32_t>(face.id),
                    .turned_away = IsTurnedAway(face)};
    set.angles[i] = {face.tilt, face.pan, face.roll};
    auto& landmarks = set.landmarks[i];
    if (!parse_landmarks || face.landmarks.size() < landmarks.size()) continue;
    for (size_t k = 0; k < landmarks.size(); ++k)
      landmarks[k] = ParseLandmark(face.landmarks[k], origin, binning, base);
  }
  return set;
}

std::optional<FaceRoiSet> ParseAeFaceRoi(const FaceDetectData* face_data, const RectF& crop_window, Point origin,
                                         Point binning, bool parse_landmarks, FaceDetectionType type) {
  std::optional<FaceRoiSet> set = ParseFaceRoi(face_data, origin, binning, crop_window, parse_landmarks, type);
  if (!set) {
    LOG_EVERY_N_SEC(DEBUG, 5) << "ParseAeFaceRoi: `parced_face_infos` is null.";
    return std::nullopt;
  }
  const std::vector<DetectedFace>& faces = *SelectFaces(*face_data, type);
  for (size_t i = 0; i < set->count; ++i) {
    const std::optional<RectF> rect = MapAndNormalizeToRegion(set->faces[i].rect, crop_window);
    if (!rect) {
      LOG(DEBUG) << "ParseAeFaceRoi - roi is completely outside of the crop window.";
      set->faces[i] = {};
      set->angles[i] = {};
      continue;
    }
    set->faces[i].rect = *rect;
    set->faces[i].soe_timestamp = face_data->GetStartOfExposure().value_or(0);
    if (const std::optional<RectF>& uncovered = faces[i].uncovered_rectangle) {
      set->uncovered[i] = MapAndNormalizeToRegion(ScaleRectToSensorOutput(*uncovered, binning, origin), crop_window)
                              .value_or(kUncoveredRegionOutsideCrop);
    }
  }
  return set;
}

std::optional<FaceRoiSet> ParseAsdFaceRoi(Size active_array_size, const FaceDetectData* face_data,
                                          const NormalizedCrop& crop, FaceDetectionType type) {
  if (face_data == nullptr) {
    LOG(DEBUG) << "ParseAsdFaceRoi: FaceDetectData face_input is nullptr.";
    return std::nullopt;
  }
  const std::vector<DetectedFace>& faces = face_data->face_data();
  if (faces.empty()) LOG(DEBUG) << "ParseAsdFaceRoi: No face detected.";
  if (faces.size() > kMaxFaces) LOG(DEBUG) << "ParseAsdFaceRoi The count of face detection is more than limitation.";

  const RectF crop_region = crop.ToRectF(active_array_size);
  const float factor = type == FaceDetectionType::kDoubledHumanFaces ? 2 : 1;
  FaceRoiSet set;
  set.count = std::min(faces.size(), kMaxFaces);
  for (size_t i = 0; i < set.count; ++i) {
    const DetectedFace& face = faces[i];
    const std::optional<RectF> rect = MapAndNormalizeToRegion(ScaleRect(face.rectangle, factor), crop_region);
    if (!rect) continue;
    set.faces[i] = {.rect = *rect, .score_2 = face.score, .id = static_cast<uint32_t>(face.id)};
    set.angles[i] = {face.tilt, face.pan, face.roll};
  }
  return set;
}

}  // namespace rezaz
