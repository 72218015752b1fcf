// Converts what nodes and drivers keep of a frame into messages of the tuning debug record. Lists are appended to.
#pragma once

#include <array>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/core/data_types/awb_dump_records.h"
#include "rezaz/core/data_types/davad_dump_metadata.h"
#include "rezaz/core/data_types/feature_dump_metadata.h"
#include "rezaz/core/data_types/scaler_dump_metadata.h"
#include "rezaz/core/data_types/sensor_dump_metadata.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {

void RectToRoi(const Rect& rect, zeruzeve::Roi* roi);
void FillSize(Size size, zeruzeve::ImageResolution* resolution);
void FillPoint(Point point, zeruzeve::Point* proto);
void FillWbTuning(const WhiteBalanceGainArray& gains, zeruzeve::brackenfold::WbTuning* tuning);
void FillCcmTuning(const ColorMatrixArray& matrix, zeruzeve::brackenfold::CcmTuning* tuning);

Status FillTuningPoint(const TuningPointOpaqueMetadata& metadata, zeruzeve::TuningPoint* proto);
Status FillSensorConfig(const SensorConfigMetadata& metadata, zeruzeve::SensorConfig* proto);
Status FillSensorOutput(const SensorOutputMetadata& metadata, zeruzeve::SensorOutput* proto);
Status FillAwbOfflineInputs(const AwbDumpSummary& metadata, zeruzeve::OfflineInputs* proto);
Status FillPreScalerMode(const ScalerSettingMetadata& metadata, zeruzeve::OfflineInputs* proto);
Status FillFinalScalerSetting(const ScalerSettingMetadata& metadata, zeruzeve::OfflineInputs* proto);
Status FillLtmItpOutputs(const LtmItpOutputMetadata& metadata, zeruzeve::OnlineTranslatorOutputs* proto);
Status FillLtmZ3aaOutputs(const Z3aaGtmOutputMetadata& metadata, zeruzeve::OnlineTranslatorOutputs* proto);
Status FillLtmControllerOutputs(const LtmControllerOutputMetadata& metadata, zeruzeve::RezazControllerOutputs* proto);
Status FillDavadControllerInputs(const DavadControllerInputMetadata& metadata, zeruzeve::RezazControllerInputs* proto);
Status FillMurNodeData(const MurNodeDataMetadata& metadata, zeruzeve::EisMurNodeData* proto);

// Waits a little for a detection that is still in work.
Status FillFaceDetectionData(const FaceDetectionOutputMetadata& metadata, zeruzeve::FaceDetectionData* proto);

}  // namespace rezaz
