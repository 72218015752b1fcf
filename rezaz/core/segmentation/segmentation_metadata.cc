#include "rezaz/core/segmentation/segmentation_metadata.h"

#include <cstdint>
#include <utility>
#include <vector>

#include "rezaz/api/algo/proto/portrait_segmentation_mask.pb.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using Detection = McssdDetectionResult;

constexpr int32_t kUnlinked = -1;
constexpr uint8_t kNoClass = 0;

// In the order in which they are reported, with the label of each.
constexpr std::pair<Detection::ObjectClass, uint8_t> kClasses[] = {{Detection::kHumanBody, 1},
                                                                   {Detection::kPetBody, 2}};

int32_t ToPercent(float score) { return static_cast<int32_t>(score * 100); }

// One list for each tag. Those of parts have an entry only for the subjects that show the part.
struct SubjectTags {
  void AddPart(const RectF& box, float score) {
    part_keys.push_back(static_cast<uint8_t>(Subject::Part::kFace));
    for (const float edge : {box.left(), box.top(), box.right(), box.bottom()}) {
      rectangles.push_back(static_cast<int32_t>(edge));
    }
    scores.push_back(ToPercent(score));
  }

  void Write(CameraMetadata& metadata) const {
    UpdateMetadataOrDie(tags::kSubjectCount, static_cast<int32_t>(ids.size()), &metadata);
    UpdateMetadataOrDie(tags::kSubjectPartCounts, part_counts, &metadata);
    UpdateMetadataOrDie(tags::kSubjectPartKeys, part_keys, &metadata);
    UpdateMetadataOrDie(tags::kSubjectPartRectangles, rectangles, &metadata);
    UpdateMetadataOrDie(tags::kSubjectPartScores, scores, &metadata);
    UpdateMetadataOrDie(tags::kSubjectIds, ids, &metadata);
    UpdateMetadataOrDie(tags::kSubjectClasses, classes, &metadata);
  }

  std::vector<int32_t> part_counts;
  std::vector<uint8_t> part_keys;
  std::vector<int32_t> rectangles;
  std::vector<int32_t> scores;
  std::vector<int32_t> ids;
  std::vector<uint8_t> classes;
};

struct LinkTags {
  void Add(std::optional<int32_t> linked_id, uint8_t linked_class) {
    ids.push_back(linked_id.value_or(kUnlinked));
    classes.push_back(linked_id.has_value() ? linked_class : kNoClass);
  }

  void Write(CameraMetadata& metadata) const {
    UpdateMetadataOrDie(tags::kLinkedSubjectIds, ids, &metadata);
    UpdateMetadataOrDie(tags::kLinkedSubjectClasses, classes, &metadata);
  }

  std::vector<int32_t> ids;
  std::vector<uint8_t> classes;
};

void WritePortraitMask(const Image* mask, CameraMetadata& metadata) {
  rezaz_api::PortraitSegmentationMask message;
  message.set_is_valid(true);
  if (mask != nullptr) {
    message.set_width(mask->GetWidth());
    message.set_height(mask->GetHeight());
    if (const auto& crop = mask->GetSideband().crop_region) {
      message.mutable_crop()->set_left(crop->x());
      message.mutable_crop()->set_top(crop->y());
      message.mutable_crop()->set_right(crop->x() + crop->width());
      message.mutable_crop()->set_bottom(crop->y() + crop->height());
    }
    if (const auto pixels = Image::MappedImage::Make(*mask); pixels.ok())
      message.set_mask((*pixels)->GetPointer(0), mask->GetSizeInBytes());
  }
  std::vector<uint8_t> bytes(message.ByteSizeLong());
  message.SerializeToArray(bytes.data(), static_cast<int>(bytes.size()));
  UpdateMetadataOrDie(tags::kPortraitSegmentationMask, bytes, &metadata);
}

void WriteDetectionSubjects(const Detection& detections, CameraMetadata& metadata) {
  SubjectTags subjects;
  for (const auto& [object_class, label] : kClasses) {
    for (const Detection::BoundingBox& box : detections.GetBoundingBoxes(object_class)) {
      subjects.part_counts.push_back(1);
      subjects.AddPart(box.active_array_rect.value_or(RectF()), box.score);
      subjects.ids.push_back(static_cast<int32_t>(box.object_id));
      subjects.classes.push_back(label);
    }
  }
  subjects.Write(metadata);
}

std::optional<int32_t> FindInstance(const absl::flat_hash_map<int32_t, uint8_t>& bodies, uint32_t body) {
  for (const auto& [instance, body_of_instance] : bodies) {
    if (body_of_instance == body) return instance;
  }
  return std::nullopt;
}

void WriteDetectionInstances(const Detection& detections, const HumanPetFaceBodyIdMaps& bodies,
                             CameraMetadata& metadata) {
  LinkTags links;
  for (const auto& [object_class, label] : kClasses) {
    const auto& of_class =
        object_class == Detection::kHumanBody ? bodies.human_body_by_instance : bodies.pet_body_by_instance;
    for (const Detection::BoundingBox& box : detections.GetBoundingBoxes(object_class)) {
      links.Add(FindInstance(of_class, box.object_id), label);
    }
  }
  links.Write(metadata);
}

void WriteInstanceSubjects(const SubjectList& list, Size array, CameraMetadata& metadata) {
  SubjectTags subjects;
  LinkTags links;
  for (const auto& [instance, subject] : list.subjects) {
    subjects.ids.push_back(subject.id);
    subjects.classes.push_back(static_cast<uint8_t>(subject.subject_class));
    links.Add(subject.linked_id, subject.subject_class == Subject::Class::kHuman ? 1 : 2);
    const auto face = subject.parts.find(Subject::Part::kFace);
    subjects.part_counts.push_back(face != subject.parts.end());
    if (face == subject.parts.end()) continue;
    const auto& [rect, score] = face->second;
    subjects.AddPart({rect.left() * array.width, rect.top() * array.height, rect.right() * array.width,
                      rect.bottom() * array.height},
                     score);
  }
  subjects.Write(metadata);
  links.Write(metadata);
}

}  // namespace

SharedMetadataSource BuildSegmentationMetadata(const SegmentationMetadataOptions& options, const CameraId& camera_id) {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  if (options.write_portrait_mask) WritePortraitMask(options.mask, *metadata);
  if (options.detection_result != nullptr) {
    if (options.write_detection_subjects) WriteDetectionSubjects(*options.detection_result, *metadata);
    if (options.write_detection_instances && options.bodies != nullptr) {
      WriteDetectionInstances(*options.detection_result, *options.bodies, *metadata);
    }
  }
  if (options.write_instance_subjects && options.subjects != nullptr && options.active_array_size.has_value()) {
    WriteInstanceSubjects(*options.subjects, *options.active_array_size, *metadata);
  }
  return {camera_id, std::move(metadata)};
}

}  // namespace rezaz
