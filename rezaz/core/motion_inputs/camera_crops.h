// The crops of one camera in pixels of its active array, kept from frame to frame: a frame that brings none has the
// last. A node has one of these for each camera whose frames it sees. Not thread-safe.
#pragma once

#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

class CameraCrops {
 public:
  CameraCrops() = default;
  // Until others come, every crop is that of the sensor mode.
  CameraCrops(Size frame_size, const Rect& sensor_crop)
      : frame_size_(frame_size), sensor_crop_(sensor_crop), image_(sensor_crop), raw_to_yuv_(sensor_crop) {}

  // Null or without a crop: the last one stays.
  void UpdateImage(const Image* image);
  void UpdateRawToYuv(const NormalizedCrop* crop);

  const Rect& image() const { return image_; }
  const Rect& raw_to_yuv() const { return raw_to_yuv_; }

  // What is seen of the region that a request asks for; none when it asks for none, or for one outside the picture.
  std::optional<Rect> FindShown(const std::optional<Rect>& requested) const;

  // The same, with all that the sensor reads in place of none.
  Rect ClipToPicture(const std::optional<Rect>& requested) const { return FindShown(requested).value_or(sensor_crop_); }

 private:
  Size frame_size_;
  Rect sensor_crop_;
  Rect image_;
  Rect raw_to_yuv_;
};

// The region that a request asks for, with ordered corners; none when it has no four values.
std::optional<Rect> GetRequestedCrop(const CameraMetadata& request);

}  // namespace rezaz
