// What segmentation tells an application, as metadata.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/mcssd_detection_result.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/subject_list.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

// What to write. A part whose sources are missing is left out.
struct SegmentationMetadataOptions {
  bool write_portrait_mask = false;        // of `mask`, which may be null
  bool write_detection_subjects = false;   // of `detection_result`: each body is a subject
  bool write_detection_instances = false;  // of that and `bodies`: the instance that belongs to each body
  bool write_instance_subjects = false;    // of `subjects` and `active_array_size`

  const Image* mask = nullptr;
  const McssdDetectionResult* detection_result = nullptr;
  const HumanPetFaceBodyIdMaps* bodies = nullptr;
  const SubjectList* subjects = nullptr;
  std::optional<Size> active_array_size;
};

SharedMetadataSource BuildSegmentationMetadata(const SegmentationMetadataOptions& options, const CameraId& camera_id);

}  // namespace rezaz
