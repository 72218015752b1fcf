// What the two kinds of segmentation node have in common.
#pragma once

#include <string>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/request_payload.h"

namespace rezaz {

// Which frames of a logical camera are not worth the work.
struct SegmentationLimits {
  bool bypass_follower = false;  // those of a camera that another one leads
  bool skip_first_frame_on_quick_launch = false;
};
bool IsLeftOut(const RequestPayload& request, const CameraId& camera_id, const SegmentationLimits& limits);

// What a node says when the device lacks a controller.
std::string DescribeMissing(std::string_view controller, std::string_view node, const CameraId& camera_id);

// Writes the pixels of a mask into the log, row by row. The image may be null.
void PrintMask(const Image* mask, std::string_view title);

}  // namespace rezaz
