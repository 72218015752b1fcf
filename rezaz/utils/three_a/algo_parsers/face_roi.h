// Detected faces as exposure, white balance and scene detection take them: the first ten of a list. There is no set
// without face data; a face outside the crop keeps its place in the set, cleared.
#pragma once

#include <optional>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/math/geometry.h"

namespace rezaz {

enum class FaceDetectionType {
  kHeads = 0,
  kDogFaces = 1,
  kCatFaces = 2,
  kHumanFaces = 3,
  kDoubledHumanFaces = 4,  // twice as wide and high; for scene detection only
};

bool IsTurnedAway(const rezaz_api::DetectedFace& face);

// Rectangles in sensor-output pixels, landmarks in fractions of `base`.
std::optional<FaceRoiSet> ParseFaceRoi(const rezaz_api::FaceDetectData* face_data, Point origin, Point binning,
                                       const RectF& base, bool parse_landmarks, FaceDetectionType type);

// Everything in fractions of `crop_window`, which is in sensor-output pixels.
std::optional<FaceRoiSet> ParseAeFaceRoi(const rezaz_api::FaceDetectData* face_data, const RectF& crop_window,
                                         Point origin, Point binning, bool parse_landmarks, FaceDetectionType type);

// Human faces, plain or doubled, in fractions of `crop`.
std::optional<FaceRoiSet> ParseAsdFaceRoi(Size active_array_size, const rezaz_api::FaceDetectData* face_data,
                                          const NormalizedCrop& crop, FaceDetectionType type);

}  // namespace rezaz
