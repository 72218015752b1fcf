/*
 * Keeps the detections of one frame and turns them into camera metadata or log text. Complete
 * stores the record and then signals the fence. Nothing here takes a lock, and GetMetadata does
 * not wait for that fence itself, so a consumer has to wait before it reads. GetMetadata first
 * collects flat lists in FaceTags and then writes them tier by tier, each early return ending the
 * result for a smaller mode. Entries of different lists belong together only by their position, so
 * the order of the detections must be the same in all of them.
 */
#include "rezaz/core/data_types/face_detect_data_impl.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "absl/strings/str_join.h"
#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using rezaz_api::DetectedFace;
using rezaz_api::FaceAttributeType;

// The numbers are published as they stand in kPetKinds, so changing one changes what readers of
// the tag see.
enum class PetKind : uint8_t { kCat = 0, kDog = 1, kHead = 2 };

// Adds four numbers for each rectangle and drops fractions: a left side of 1.9 becomes 1.
void AppendRectangle(const RectF& rectangle, std::vector<int32_t>& values) {
  for (const float side : {rectangle.left(), rectangle.top(), rectangle.right(), rectangle.bottom()}) {
    values.push_back(SaturatingCast<int32_t>(side));
  }
}

// The values of the result's tags, each list in the order of the detections.
struct FaceTags {
  std::vector<int32_t> ids;
  std::vector<int32_t> rectangles;
  std::vector<int32_t> landmarks;
  std::vector<int32_t> uncovered_rectangles;
  std::vector<uint8_t> scores;

  std::vector<int32_t> pet_ids;
  std::vector<int32_t> pet_rectangles;
  std::vector<uint8_t> pet_kinds;
  std::vector<int32_t> pet_scores;
  std::vector<uint8_t> head_flags;

  // Of faces and pets alike.
  std::vector<float> angles;
  // Readers need the counts to split the flat landmark lists. Counts of 4 and 0 mean that the
  // first four indices, the first eight numbers of landmarks_xy and the first four of landmarks_z
  // belong to the first detection, and none to the second.
  std::vector<int32_t> landmark_counts;
  std::vector<uint8_t> landmark_indices;
  std::vector<float> landmarks_xy;
  std::vector<float> landmarks_z;
  std::vector<int32_t> attribute_counts;
  std::vector<uint8_t> attribute_types;
  std::vector<uint8_t> attribute_confidences;
  std::vector<float> attribute_values;

  void AddFace(const DetectedFace& face) {
    constexpr size_t kPublishedLandmarks[] = {0, 1, 3};  // the eyes and the mouth
    ids.push_back(face.id);
    AppendRectangle(face.rectangle, rectangles);
    for (const size_t index : kPublishedLandmarks) {
      // The indices ascend, so once one is past the end the later ones are too.
      if (index >= face.landmarks.size()) break;
      landmarks.push_back(SaturatingCast<int32_t>(face.landmarks[index].x));
      landmarks.push_back(SaturatingCast<int32_t>(face.landmarks[index].y));
    }
    // Falling back to the plain rectangle keeps one entry for each face, so that the list stays in
    // step with ids.
    AppendRectangle(face.uncovered_rectangle.value_or(face.rectangle), uncovered_rectangles);
    scores.push_back(SaturatingCast<uint8_t>(face.score));
    AddDetails(face, /*has_age=*/true);
  }

  void AddPet(const DetectedFace& pet, PetKind kind) {
    pet_ids.push_back(pet.id);
    AppendRectangle(pet.rectangle, pet_rectangles);
    pet_kinds.push_back(static_cast<uint8_t>(kind));
    pet_scores.push_back(SaturatingCast<int32_t>(pet.score));
    head_flags.push_back(kind == PetKind::kHead);
    AddDetails(pet, /*has_age=*/kind == PetKind::kHead);
  }

 private:
  // Faces and pets share these lists, so their entries follow the order of the AddFace and AddPet
  // calls. GetMetadata adds the faces first, then cats, dogs and heads.
  void AddDetails(const DetectedFace& face, bool has_age) {
    angles.insert(angles.end(), {face.tilt, face.pan, face.roll});
    landmark_counts.push_back(std::ssize(face.landmarks));
    // Numbers start again at 1 for each detection, and count all landmarks, not just the published
    // three.
    for (uint8_t number = 1; const DetectedFace::Landmark& landmark : face.landmarks) {
      landmark_indices.push_back(number++);
      landmarks_xy.insert(landmarks_xy.end(), {landmark.x, landmark.y});
      landmarks_z.push_back(landmark.z);
    }
    attribute_counts.push_back(std::ssize(face.attributes));
    for (const DetectedFace::Attribute& attribute : face.attributes) {
      const bool is_age = attribute.type == FaceAttributeType::kAge;
      // The count above includes an age that is skipped here: a cat with nothing but an age adds a
      // count of 1, but no type, confidence or value.
      if (is_age && !has_age) continue;
      attribute_types.push_back(static_cast<uint8_t>(attribute.type));
      // Goes out as a percentage: 0.5 becomes 50.
      attribute_confidences.push_back(SaturatingCast<uint8_t>(attribute.confidence * 100));
      // Only ages have a value, so attribute_values can be shorter than attribute_types; a reader
      // takes the next value whenever the type is an age.
      if (is_age) attribute_values.push_back(attribute.value);
    }
  }
};

// Ends without a line break, because DebugStr puts one between detections.
std::string DescribeFace(const DetectedFace& face) {
  const auto describe = [](const RectF& box) {
    return fmt::format("{:f} {:f} {:f} {:f}", box.left(), box.top(), box.right(), box.bottom());
  };
  std::string text = fmt::format("Face Detection: id:{}\nFace Detection: score:{:f}\nFace Detection: rectangle:{}",
                                 face.id, face.score, describe(face.rectangle));
  for (const auto& [x, y, z] : face.landmarks) {
    text += fmt::format("\nFace Detection: landmark: {:f}, {:f}, {:f}", x, y, z);
  }
  text += fmt::format("\nFace Detection: tilt: {:f}, pan: {:f}, roll: {:f}", face.tilt, face.pan, face.roll);
  if (face.uncovered_rectangle) text += "\nFace Detection: uncovered:" + describe(*face.uncovered_rectangle);
  for (const auto& [type, confidence, value] : face.attributes) {
    text += fmt::format("\nFace Detection: type: {}, confidence: {:f}, value: {:f}", static_cast<int32_t>(type),
                        confidence, value);
  }
  return text;
}

}  // namespace

// Replaces the whole record, including a shutter notification or result flag set earlier, so the
// new record has to bring its own. The signal comes last because a waiting consumer may read
// detections_ as soon as it wakes.
void FaceDetectDataImpl::Complete(FaceDetections detections) {
  detections_ = std::move(detections);
  fence_.Signal(OkStatus());
}

void FaceDetectDataImpl::SetShutterNotification(std::shared_ptr<ShutterNotification> notification) {
  detections_.shutter_notification = std::move(notification);
}

// Does not wait: there is no value without a notification, or while the notification answers with
// an error.
std::optional<int64_t> FaceDetectDataImpl::GetStartOfExposure() const {
  if (detections_.shutter_notification == nullptr) return std::nullopt;
  const auto starts = detections_.shutter_notification->GetStartOfExposureTimestamps();
  return starts.ok() ? std::optional(starts->GetFirstExposure()) : std::nullopt;
}

std::shared_ptr<const CameraMetadata> FaceDetectDataImpl::GetMetadata() const {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  const bool extended = face_detect_mode_ == kExtendedMode;
  const bool full = extended || face_detect_mode_ == ANDROID_STATISTICS_FACE_DETECT_MODE_FULL;
  // An unknown mode is treated like the off mode: the metadata is empty, not null, and lacks even
  // the mode tag.
  if (!full && face_detect_mode_ != ANDROID_STATISTICS_FACE_DETECT_MODE_SIMPLE) return metadata;

  FaceTags values;
  for (const DetectedFace& face : detections_.faces) values.AddFace(face);
  // With the switch off, pets must stay out of FaceTags altogether, as their angles, landmarks and
  // attributes would otherwise turn up in the lists shared with faces.
  if (pet_results_enabled_) {
    for (const DetectedFace& cat : detections_.cats) values.AddPet(cat, PetKind::kCat);
    for (const DetectedFace& dog : detections_.dogs) values.AddPet(dog, PetKind::kDog);
    for (const DetectedFace& head : detections_.heads) {
      // A head with the id of a face has already been reported as that face. With face 5 and heads
      // 5 and 9, only head 9 is added.
      if (std::ranges::find(detections_.faces, head.id, &DetectedFace::id) != detections_.faces.end()) continue;
      values.AddPet(head, PetKind::kHead);
    }
  }

  const auto write = [&](uint32_t tag, const auto& list) { metadata->InsertOrUpdateRaw(tag, RawValues::Of(list)); };
  write(ANDROID_STATISTICS_FACE_DETECT_MODE, std::array{face_detect_mode_});
  write(ANDROID_STATISTICS_FACE_RECTANGLES, values.rectangles);
  write(ANDROID_STATISTICS_FACE_SCORES, values.scores);
  if (!full) return metadata;
  write(ANDROID_STATISTICS_FACE_IDS, values.ids);
  write(ANDROID_STATISTICS_FACE_LANDMARKS, values.landmarks);
  if (!extended) return metadata;

  write(tags::kFaceLandmarkCounts, values.landmark_counts);
  write(tags::kFaceAngles, values.angles);
  write(tags::kFaceResultFlag, std::array{uint8_t{detections_.reused}});
  write(tags::kFaceLandmarkIndices, values.landmark_indices);
  write(tags::kFaceLandmarksXy, values.landmarks_xy);
  write(tags::kFaceLandmarksZ, values.landmarks_z);
  write(tags::kFaceAttributeCounts, values.attribute_counts);
  write(tags::kFaceAttributeTypes, values.attribute_types);
  write(tags::kFaceAttributeConfidences, values.attribute_confidences);
  write(tags::kFaceAttributeValues, values.attribute_values);
  // The exposure time may not be known yet, so this blocks without a limit until the
  // notification's fence is done; GetMetadataTags builds the same metadata and waits too. The
  // outcome can be ignored because GetStartOfExposure checks for itself whether there is a time.
  if (const auto& shutter = detections_.shutter_notification) {
    Fence::WaitWithTimeout(shutter->GetFence(), InfiniteDuration()).IgnoreError();
  }
  // Without a time the tag is left out, not written as 0, so an extended result then has one tag
  // fewer.
  if (const std::optional<int64_t> start = GetStartOfExposure()) {
    write(tags::kFaceTimestamp, std::array{*start});
  } else {
    LOG_EVERY_N_SEC(INFO, 2) << "Failed to get start of exposure timestamp of the detected faces";
  }
  write(tags::kUncoveredFaceRectangles, values.uncovered_rectangles);
  if (!pet_results_enabled_) return metadata;

  write(tags::kPetRectangles, values.pet_rectangles);
  // Includes the heads that were added as pets: one cat and one such head give 2.
  write(tags::kPetCount, std::array{static_cast<int32_t>(values.pet_ids.size())});
  write(tags::kPetIds, values.pet_ids);
  write(tags::kPetKinds, values.pet_kinds);
  write(tags::kPetScores, values.pet_scores);
  write(tags::kHeadFlags, values.head_flags);
  return metadata;
}

std::string FaceDetectDataImpl::DebugStr() const {
  std::string text;
  // The pairs hold references, so the lists are not copied. Heads and pets are described even when
  // their publication is switched off.
  for (const auto& [label, faces] :
       {std::pair<std::string_view, const std::vector<DetectedFace>&>{"[face_data_] ", detections_.faces},
        {"[head_data_] ", detections_.heads},
        {"[cat_data_] ", detections_.cats},
        {"[dog_data_] ", detections_.dogs}}) {
    text += absl::StrJoin(faces, "\n", [&](std::string* out, const DetectedFace& face) {
      out->append(label).append(DescribeFace(face));
    });
  }
  return text;
}

}  // namespace rezaz
