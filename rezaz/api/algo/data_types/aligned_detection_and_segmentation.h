#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/algo/data_types/mcssd_detection_result.h"
#include "rezaz/api/algo/data_types/segmentation_mask_view.h"

namespace rezaz {

class FaceInstanceIdMap;
class HumanPetFaceBodyIdMaps;
class InstanceIdProbabilityMap;

// What face detection and segmentation found in one and the same frame, for the 3A algorithms. A member is null when
// its producer does not run or dropped the frame.
struct AlignedDetectionAndSegmentation {
  std::shared_ptr<rezaz_api::FaceDetectData> face_detection;
  std::shared_ptr<SegmentationMaskView> segmentation_mask;
  std::shared_ptr<SegmentationMaskView> class_mask;
  std::shared_ptr<SegmentationMaskView> class_probability_mask;
  std::shared_ptr<SegmentationMaskView> person_probability_mask;
  std::shared_ptr<McssdDetectionResult> mcssd_detection;
  std::shared_ptr<SegmentationMaskView> skin_probability_mask;
  std::shared_ptr<SegmentationMaskView> person_instance_id_mask;
  std::shared_ptr<InstanceIdProbabilityMap> person_instance_probability_map;
  std::shared_ptr<FaceInstanceIdMap> person_face_instance_map;
  std::shared_ptr<HumanPetFaceBodyIdMaps> person_pet_face_body_maps;
  std::shared_ptr<SegmentationMaskView> filtered_person_probability_mask;
  int64_t start_of_exposure = 0;  // ns
  int64_t frame_number = 0;
};

}  // namespace rezaz
