/*
 * Converts tone-map settings between camera metadata and a plain struct. Reading takes the mode
 * first, since it decides whether the three curves are needed at all; writing puts out the mode
 * and all three curves, even empty ones.
 */
#include "rezaz/metadata/tonemap_metadata.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

StatusOr<std::vector<PointF>> ReadCurve(const CameraMetadata& request, uint32_t tag) {
  ASSIGN_OR_RETURN(const auto values, GetMetadataEntryValue<float>(tag, request),
                   "ANDROID_TONEMAP_CURVE_ " << tag << " does not exist in the request");
  std::vector<PointF> curve;
  curve.reserve(values.size() / 2);
  // The values alternate between the two coordinates of a point. A last value without a partner is
  // dropped: five floats give two points.
  for (size_t i = 0; i + 1 < values.size(); i += 2) curve.push_back({values[i], values[i + 1]});
  return curve;
}

}  // namespace

StatusOr<TonemapMetadata> TonemapMetadata::FromRequest(const CameraMetadata& request) {
  ASSIGN_OR_RETURN(const auto modes, GetMetadataEntryValue<uint8_t>(ANDROID_TONEMAP_MODE, request),
                   "ANDROID_TONEMAP_MODE does not exist in the request");
  TonemapMetadata tonemap;
  tonemap.mode = modes[0];
  // These modes return before the curves are read, so curves in the request are ignored and
  // missing ones are no error.
  if (tonemap.mode == ANDROID_TONEMAP_MODE_FAST || tonemap.mode == ANDROID_TONEMAP_MODE_HIGH_QUALITY) return tonemap;
  if (tonemap.mode != ANDROID_TONEMAP_MODE_CONTRAST_CURVE) {
    return InvalidArgumentErrorBuilder() << "ANDROID_TONEMAP_MODE " << tonemap.mode << " is not supported";
  }
  ASSIGN_OR_RETURN(tonemap.curve_red, ReadCurve(request, ANDROID_TONEMAP_CURVE_RED));
  ASSIGN_OR_RETURN(tonemap.curve_green, ReadCurve(request, ANDROID_TONEMAP_CURVE_GREEN));
  ASSIGN_OR_RETURN(tonemap.curve_blue, ReadCurve(request, ANDROID_TONEMAP_CURVE_BLUE));
  return tonemap;
}

void TonemapMetadata::WriteTo(CameraMetadata* metadata) const {
  // The tag is read as a byte in FromRequest while the field is an int32_t, so the cast keeps the
  // type of the entry.
  UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, static_cast<uint8_t>(mode), metadata);
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_RED, curve_red, metadata);
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_GREEN, curve_green, metadata);
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_BLUE, curve_blue, metadata);
}

}  // namespace rezaz
