/*
 * Builds a dump with a single record, the JPEG orientation found in a capture's settings.
 */
#include "rezaz/core/jpeg_compressor/jpeg_dump.h"

#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {

std::shared_ptr<CamDataDump> MakeJpegDump(const CameraMetadata& settings) {
  constexpr uint32_t kJpegCompressorDumpType = 0x143;
  const int32_t degrees = settings.GetFirst<int32_t>(ANDROID_JPEG_ORIENTATION).value_or(0);
  auto record = std::make_shared<TuningMetadataHolder<zeruzeve::JpegCompressorData>>(kJpegCompressorDumpType, 0);
  // A missing tag counts as 0 degrees, and a value that the enum doesn't know becomes
  // JPEG_ORIENTATION_D0, so the cast only sees declared values.
  record->payload.set_jpeg_orientation(zeruzeve::JpegOrientation_IsValid(degrees)
                                           ? static_cast<zeruzeve::JpegOrientation>(degrees)
                                           : zeruzeve::JPEG_ORIENTATION_D0);
  auto dump = std::make_shared<CamDataDump>();
  dump->metadata.push_back(std::move(record));
  return dump;
}

}  // namespace rezaz
