#include "rezaz/core/segmentation/segmentation_steps.h"

#include "fmt/format.h"
#include "fmt/ranges.h"
#include "rezaz/api/log/log.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/motion_inputs/camera_role.h"

namespace rezaz {

bool IsLeftOut(const RequestPayload& request, const CameraId& camera_id, const SegmentationLimits& limits) {
  const CameraMetadata* const settings = request.request_metadata().get();
  if (settings == nullptr) return false;
  const StatusOr<MulticamState> state = GetMulticamState(*settings);
  if (!state.ok()) return false;
  if (limits.skip_first_frame_on_quick_launch && state->multicam_frame_number == 0) {
    LOG_EVERY_N_SEC(INFO, 2) << "Skipping first frame for quick launch";
    return true;
  }
  if (!limits.bypass_follower || !IsFollower(*state, NumberOf(camera_id))) return false;
  LOG_EVERY_N_SEC(INFO, 2) << "Bypassing processing for follower camera";
  return true;
}

std::string DescribeMissing(std::string_view controller, std::string_view node, const CameraId& camera_id) {
  return fmt::format("{} failed to get {} for camera_id({}) from device_context.", node, controller,
                     CameraIdToString(camera_id));
}

void PrintMask(const Image* mask, std::string_view title) {
  if (mask == nullptr) {
    LOG_EVERY_N_SEC(WARNING, 2) << "Print mask failed. " << title << " is null.";
    return;
  }
  const auto pixels = Image::MappedImage::Make(*mask);
  if (!pixels.ok()) {
    LOG(INFO) << "Print mask failed. Unable to get buffer handle.";
    return;
  }
  const int stride = mask->format().components()[0].row_stride_bytes;
  for (int y = 0; y < mask->GetHeight(); ++y) {
    const uint8_t* const row = (*pixels)->GetPointer(0) + ptrdiff_t{y} * stride;
    LOG(INFO) << fmt::format("{}: {:3d} ", title, fmt::join(row, row + mask->GetWidth(), " "));
  }
  LOG(INFO) << title << ": finished";
}

}  // namespace rezaz
