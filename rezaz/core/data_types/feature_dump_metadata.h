// What the nodes that look at the scene, map tones and stabilise put into the tuning records of a data dump:
//
//   auto record = std::make_shared<FaceDetectionOutputMetadata>();
//   record->faces = result;
//   dump->tuning_records.push_back({std::string(record->kName), std::move(record)});
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/algorithms/murlane/murlane.h"
#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/metadata/opaque_metadata.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

namespace rezaz {

struct LtmControllerOutputMetadata : OpaqueMetadata {
  static constexpr std::string_view kName = "LtmControllerOutput";

  std::shared_ptr<const LocalToneMappingDataV1> data;
};

// May be sent before the detection is done.
struct FaceDetectionOutputMetadata : OpaqueMetadata {
  static constexpr std::string_view kName = "FaceDetectionNodeOutputs";

  std::shared_ptr<const rezaz_api::FaceDetectData> faces;
};

// What the stabilisation node of the capture-pipeline library was sent, or gave. MakeMurNodeDataMetadata fills it.
struct MurNodeDataMetadata : OpaqueMetadata {
  static constexpr std::string_view kName = "ElectronicImageStabilization";

  struct Item {
    CameraMetadataTagId tag = 0;
    MetadataType type = MetadataType::Byte;
    uint64_t count = 0;
    std::vector<std::byte> values;
  };

  bool is_input = false;
  std::vector<Item> items;
};

}  // namespace rezaz
