// Fills the EXIF block of a still capture from its settings and results, for the JPEG compressors.
#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/utils/exif/exif_utils.h"

namespace rezaz {

// `secondary_result` is asked for what the primary one lacks, and may be null. Missing tags are left out. The first
// failure, such as an orientation or a position that makes no sense, ends it; what was written until then stays.
Status SetExifFromMetadata(ExifUtils* exif_utils, const CameraMetadata& request, const CameraMetadata* secondary_result,
                           const CameraMetadata& primary_result, Time capture_time, uint32_t width, uint32_t height,
                           bool add_maker_note, bool flash_available);

// A serialised rezaz_api::ExifMakerNote; empty when there is nothing to tell.
std::string BuildExifMakerNote(const CameraMetadata& request, const CameraMetadata& primary_result);

}  // namespace rezaz
