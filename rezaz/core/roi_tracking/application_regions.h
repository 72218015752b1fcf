// Regions to track between the application, which speaks in metadata of what it shows, and the tracker, which works on
// pictures that nothing has stabilised.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/roi_tracking_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/core/data_types/eis_result.h"
#include "rezaz/core/data_types/warp_mesh.h"

namespace rezaz {

// What the request asks to be tracked: the focus region before the exposure region before the white-balance region.
// None without a request, and for a start without a region.
std::optional<RoiTrackingConfig> ReadTrackingRequest(const CameraMetadata& request);

// A region of ANDROID_CONTROL_AE_REGIONS or its like, in active-array pixels. None when it has no weight.
std::optional<TrackingRoi> ReadTouchRegion(const CameraMetadata& request, uint32_t tag);

// How the picture that the application shows came out of the one that is tracked. What is missing changes nothing.
struct PictureGeometry {
  Size array_size;                  // the active array of the sensor mode
  Size corrected_array_size;        // the active array in whose pixels the application gives its regions
  std::optional<Rect> scaler_crop;  // of the request; active-array pixels
  std::optional<EisCropRoi> stabilisation;
  const WarpMesh* mesh = nullptr;  // of the tracked picture; may be null
  NormalizedCrop raw_to_yuv_crop;  // what the tracked picture shows of the active array
  float zoom_ratio = 1;
  bool maps_by_crop_only = false;  // electronic stabilisation: its crop says all
  bool quiet = true;
};

TrackingRoi MapToTrackedPicture(const TrackingRoi& roi, const PictureGeometry& geometry,
                                rezaz_api::RoiTrackingInitiator initiator);

// `view_size` is the frame in which the application gets the region of its zoomed picture.
TrackingRoi MapToApplication(const TrackingRoi& roi, const PictureGeometry& geometry,
                             rezaz_api::RoiTrackingInitiator initiator, Size view_size);

}  // namespace rezaz
