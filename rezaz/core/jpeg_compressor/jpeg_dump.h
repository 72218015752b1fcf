// What the data dump hears of a still capture: its orientation.
#pragma once

#include <memory>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

std::shared_ptr<CamDataDump> MakeJpegDump(const CameraMetadata& settings);

}  // namespace rezaz
