/*
 * Turns a stream configuration into a bit set of power hints. The session parameters are looked at
 * first: without them, or with the first-party request byte set, one bit is returned alone.
 * Otherwise a GPU bit is chosen from the scene mode and joined by bits that follow from the frame
 * rate range and, below 240 frames a second, from a walk over the streams in their order. The
 * switches only add bits to that result.
 */
#include "rezaz_hwl/streams/streaming_modes.h"

#include <algorithm>

#include "platform/camera_framework/hal_utils.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/powerhal/power_hal_session_config.h"

namespace rezaz {
namespace {

using enum StreamingMode;

constexpr Property<bool> kOptimizedTnr{
    "persist.vendor.camera.optimized_tnr_freq", false,
    "power hint: temporal denoising runs slower in 4K videos from 60 frames a second on, and at 240"};
constexpr Property<bool> kBackendFor120Fps{"persist.vendor.camera.adjust_backend_min_freq_for_video_120fps", false,
                                           "power hint: the back end runs faster in videos at 120 frames a second"};
constexpr Property<bool> kBackendForFront1080p{
    "persist.vendor.camera.adjust_backend_min_freq_for_1p_front_video_1080p_30fps", false,
    "power hint: the back end runs faster in the camera app's front videos in 1080p at 30 frames a second"};
constexpr Property<bool> kCpuForRear60Fps{
    "persist.vendor.camera.adjust_cam_uclamp_min_for_1p_rear_video_60fps", false,
    "power hint: the processor runs faster in the camera app's rear videos at 60 frames a second"};

// Gives 0 for a false condition, so optional hints can be joined with the others by a plain OR.
constexpr uint64_t BitIf(bool condition, StreamingMode mode) { return condition ? StreamingModeBit(mode) : 0; }

// The limits are inclusive: 1280 x 720 is small, 1281 x 720 is not.
bool IsSmall(const zch::Stream& stream) { return stream.width <= 1280 && stream.height <= 720; }
bool IsFullHd(const zch::Stream& stream) { return stream.width == 1920 && stream.height == 1080; }
bool IsUhd(const zch::Stream& stream) { return stream.width >= 3840 && stream.height >= 2160; }

// A missing tag reads as 0, the same as one that holds 0.
uint8_t FirstByte(const zch::HalCameraMetadata& metadata, uint32_t tag) {
  const auto values = metadata.Get<uint8_t>(tag);
  return values.empty() ? 0 : values[0];
}

// Expects min_fps <= max_fps, which the caller ensures by sorting the range.
struct Session {
  int32_t min_fps;
  int32_t max_fps;
  bool is_bokeh;
  bool is_first_party;
  bool is_front_camera;
};

// The first stream that is a video call, or a demanding video, decides.
uint64_t ModesOfStreams(const std::vector<zch::Stream>& streams, const Session& session,
                        const StreamingModeSwitches& switches) {
  const bool first_party_front = session.is_first_party && session.is_front_camera;
  const bool first_party_rear = session.is_first_party && !session.is_front_camera;
  // Holds the back end hints of earlier streams. The early returns in the loop include it, so
  // these are not lost when a later stream decides.
  uint64_t modes = 0;
  bool all_small = true;
  for (const zch::Stream& stream : streams) {
    const bool is_video = zch::IsVideoStream(stream);
    // Tested before the video call, so a stream that is both counts as a demanding video from 60
    // frames a second on.
    if (is_video && session.min_fps >= 60) {
      return modes | StreamingModeBit(kHigh) |
             BitIf(switches.raise_cpu_for_rear_60fps && first_party_rear && session.max_fps == 60,
                   kAdjustCamUclampMin) |
             BitIf(switches.optimized_tnr_frequency && IsUhd(stream), kTnrLow);
    }
    if (zch::IsStreamUseCasesVideoCall(stream)) return modes | StreamingModeBit(kVideoCall);

    if (is_video && session.max_fps == 30) {
      if (session.is_bokeh && IsUhd(stream)) return modes | StreamingModeBit(kHigh);
      modes |= BitIf(switches.raise_backend_for_front_1080p30 && first_party_front && IsFullHd(stream),
                     kAdjustBackendMinFreq);
    } else if (is_video && session.max_fps == 120 && switches.raise_backend_for_120fps) {
      modes |= StreamingModeBit(kAdjustBackendMinFreq);
    } else {
      // Videos handled by the two branches above do not count here. A front camera with a single
      // 1920 x 1080 video at 30 frames a second therefore still ends as a video call.
      all_small &= IsSmall(stream);
    }
  }
  // Also true for a front camera without streams, as all_small starts out true.
  const bool is_like_a_call = session.is_front_camera && all_small && session.min_fps < 60 && session.max_fps <= 60;
  return modes | StreamingModeBit(is_like_a_call ? kVideoCall : kStandard);
}

}  // namespace

StreamingModeSwitches StreamingModeSwitches::Read() {
  // The two static values keep what the first call read, so a later change of these properties has
  // no effect in this process. The other two are read on each call.
  static const bool optimized_tnr = kOptimizedTnr.Get();
  static const bool backend_for_120fps = kBackendFor120Fps.Get();
  return {
      .optimized_tnr_frequency = optimized_tnr,
      .raise_backend_for_120fps = backend_for_120fps,
      .raise_backend_for_front_1080p30 = kBackendForFront1080p.Get(),
      .raise_cpu_for_rear_60fps = kCpuForRear60Fps.Get(),
  };
}

uint64_t ChooseStreamingModes(const zch::StreamConfiguration& overall_config, bool is_first_party, bool is_front_camera,
                              const StreamingModeSwitches& switches) {
  if (overall_config.session_params == nullptr) return StreamingModeBit(kStandard);
  const zch::HalCameraMetadata& params = *overall_config.session_params;
  if (is_first_party && FirstByte(params, rezaz_vendor_tags::kVuzivaz64Request) != 0) {
    return StreamingModeBit(kVuzivaz64);
  }

  const bool is_bokeh =
      FirstByte(params, ANDROID_CONTROL_EXTENDED_SCENE_MODE) == ANDROID_CONTROL_EXTENDED_SCENE_MODE_BOKEH_CONTINUOUS;
  // Part of every result from here on, whereas the returns above carry no GPU bit.
  const uint64_t gpu = StreamingModeBit(is_bokeh ? kGpuHigh : kGpuStandard);
  const auto fps = params.Get<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (fps.size() < 2) return gpu | StreamingModeBit(kStandard);

  // Accepts the range in either order: {240, 30} becomes 30 to 240 and takes the branch for 240.
  const auto [min_fps, max_fps] = std::minmax(fps[0], fps[1]);
  if (max_fps >= 240) return gpu | StreamingModeBit(kExtreme) | BitIf(switches.optimized_tnr_frequency, kTnrLow);
  return gpu | ModesOfStreams(overall_config.streams, {min_fps, max_fps, is_bokeh, is_first_party, is_front_camera},
                              switches);
}

}  // namespace rezaz
