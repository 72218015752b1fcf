/*
 * Sorts the records of a frame by name into the caller's TuningDebugBundleFiller. Names in
 * kFileRecords are passed over, names in kFrameRecords are written by their row into a message of
 * the frame, and the rest go to the translator code through FillTranslatorRecord. The rows hold
 * plain function pointers of one signature; FillWith and Apply adapt the typed fill functions to
 * it and bring each record back to its own type.
 */
#include "rezaz_iq/cam_data_dump/ruz_cam_data_dump_controller.h"

#include <string_view>

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz_iq/cam_data_dump/cam_data_dump_utils.h"
#include "rezaz_iq/cam_data_dump/translator_inputs.h"

namespace rezaz {
namespace {

// Files of their own.
constexpr std::string_view kFileRecords[] = {kAwbDumpDebugBlob, kAwbDumpStatistics};

// A record that goes into a message of the frame rather than of a block.
struct FrameRecordRow {
  std::string_view name;
  // FillWith asks the bundle for this key as the row's Message type, so the two have to belong
  // together.
  std::string_view message_key;  // in the bundle
  Status (*fill)(const OpaqueMetadata& metadata, std::string_view message_key, TuningDebugBundleFiller& bundle);
  // When set, records whose exposure_type is not 0 are skipped without a log. A SensorOutput with
  // 2 is dropped, while a SensorConfig with 2 is written.
  bool first_exposure_only = false;
};

template <typename Record, typename Message>
Status Apply(Status (*fill)(const Record&, Message*), const OpaqueMetadata& metadata, Message* message) {
  // Record is deduced from the fill function, so the rows need not name it. A cast to a reference
  // throws std::bad_cast for another type, so a node has to store the type that goes with its
  // record's name.
  return fill(dynamic_cast<const Record&>(metadata), message);
}

template <typename Message, auto kFill>
Status FillWith(const OpaqueMetadata& metadata, std::string_view message_key, TuningDebugBundleFiller& bundle) {
  // The message is created before the record is cast or read, so a failed fill can leave it in the
  // bundle.
  return Apply(kFill, metadata, bundle.GetOrCreateMetadataProto<Message>(message_key));
}

using zeruzeve::OfflineInputs;
using zeruzeve::OnlineTranslatorOutputs;

// Rows may share a key: three write into OfflineInputs and two into OnlineTranslatorOutputs. Their
// fill functions have to leave each other's fields alone.
constexpr FrameRecordRow kFrameRecords[] = {
    {"TuningPoint", "TuningPoint", &FillWith<zeruzeve::TuningPoint, &FillTuningPoint>, /*first_exposure_only=*/true},
    {"SensorConfig", "SensorConfig", &FillWith<zeruzeve::SensorConfig, &FillSensorConfig>},
    {"SensorOutput", "SensorOutput", &FillWith<zeruzeve::SensorOutput, &FillSensorOutput>,
     /*first_exposure_only=*/true},
    {kAwbDumpSummary, "OfflineInputs", &FillWith<OfflineInputs, &FillAwbOfflineInputs>},
    {"LtmItpOutputName", "OnlineTranslatorOutputs", &FillWith<OnlineTranslatorOutputs, &FillLtmItpOutputs>},
    {"LtmZ3aaOutputName", "OnlineTranslatorOutputs", &FillWith<OnlineTranslatorOutputs, &FillLtmZ3aaOutputs>},
    {"FinalScalerSetting", "OfflineInputs", &FillWith<OfflineInputs, &FillFinalScalerSetting>},
    {"RawToYuvScalerSetting", "OfflineInputs", &FillWith<OfflineInputs, &FillPreScalerMode>},
    {"LtmControllerOutput", "ControllerOutputs",
     &FillWith<zeruzeve::RezazControllerOutputs, &FillLtmControllerOutputs>},
    {"DavadControllerInput", "ControllerInputs",
     &FillWith<zeruzeve::RezazControllerInputs, &FillDavadControllerInputs>},
    {"FaceDetectionNodeOutputs", "FaceDetectionNodeOutputs",
     &FillWith<zeruzeve::FaceDetectionData, &FillFaceDetectionData>},
    {"ElectronicImageStabilization", "ElectronicImageStabilization",
     &FillWith<zeruzeve::EisMurNodeData, &FillMurNodeData>},
};

Status FillTranslatorRecord(const NamedTuningRecord& record, TuningDebugBundleFiller& bundle) {
  const std::string_view key = GetTranslatorInputsKey(record.name);
  TuningMetadata* const holder = bundle.GetOrCreateTuningMetadata(key);
  // The data may be null, which FillTranslatorMetadata turns into an error. The block has been
  // requested from the bundle by then.
  if (holder != nullptr) return FillTranslatorMetadata(record.name, record.data.get(), holder);
  // A key that the bundle has no block for is logged but counts as success, so the remaining
  // records still get their turn.
  LOG_EVERY_N_SEC(ERROR, 1) << "RuzCamDataDumpController::DeprecatedGenerateSerializedTuningData not able to get "
                               "metadata from bundle for "
                            << key;
  return OkStatus();
}

}  // namespace

// The flag is read once, so changing it later has no effect on this controller.
RuzCamDataDumpController::RuzCamDataDumpController() : logs_records_(kCamDataDumpDebug.Get()) {}

Status RuzCamDataDumpController::DeprecatedGenerateSerializedTuningData(Span<const NamedTuningRecord> records,
                                                                        TuningDebugBundleFiller* bundle,
                                                                        uint32_t /*exposure_type*/) {
  for (const NamedTuningRecord& record : records) {
    if (logs_records_) LOG(INFO) << "DeprecatedGenerateSerializedTuningData name: " << record.name;
    // Has to come before the lookup, or these names would be handed on as translator records.
    if (absl::c_linear_search(kFileRecords, record.name)) continue;
    const auto* const row =
        absl::c_find_if(kFrameRecords, [&](const FrameRecordRow& row) { return row.name == record.name; });
    if (row == std::end(kFrameRecords)) {
      // An error ends the loop here. What earlier records wrote stays in the bundle.
      RETURN_IF_ERROR(FillTranslatorRecord(record, *bundle));
    } else if (record.data != nullptr && (record.exposure_type == 0 || !row->first_exposure_only)) {
      if (const Status status = row->fill(*record.data, row->message_key, *bundle); !status.ok()) {
        LOG_EVERY_N_SEC(ERROR, 1) << record.name << ": " << status;
      }
    }
  }
  return OkStatus();
}

std::shared_ptr<CamDataDumpController> MakeRuzCamDataDumpController() {
  return std::make_shared<RuzCamDataDumpController>();
}

}  // namespace rezaz
