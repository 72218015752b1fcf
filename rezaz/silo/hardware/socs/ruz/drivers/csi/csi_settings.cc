#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_settings.h"

#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_csi_debug_logging", false,
                                       "logs every step of the receiver"};
constexpr Property<bool> kLogReceivedFrames{"vendor.camera.debug.csi_log_received_frames", false,
                                            "logs every raw image that is signalled"};
constexpr Property<bool> kFrameRateProfiling{"vendor.camera.debug.enable_csi_frame_rate_profiling", false,
                                             "logs the frame rate of each link"};
constexpr Property<int32_t> kProfilingInterval{
    "vendor.camera.debug.set_csi_frame_rate_profiling_interval_seconds", 1,
    "seconds between the frame rates that enable_csi_frame_rate_profiling logs"};
constexpr Property<bool> kEbufEnable{"vendor.camera.debug.csi_ebuf_enable", true, "false: bypasses the elastic buffer"};
constexpr Property<bool> kFrontCameraDisablesEbuf{"vendor.camera.debug.csi_fcam_ebuf_force_disable", false,
                                                  "bypasses the elastic buffer once a front camera has run"};
constexpr Property<bool> kEbufQurgentEnable{"vendor.camera.debug.csi_ebuf_qurgent_enable", true,
                                            "the elastic buffer may ask for the bus urgently"};
constexpr Property<bool> kDmaQurgentEnable{"vendor.camera.debug.csi_dma_qurgent_enable", true,
                                           "the write DMAs may ask for the bus urgently"};
constexpr Property<int32_t> kEbufLevelThreshold0{"vendor.camera.debug.ebuf_level_threshold_0", 2,
                                                 "lower fill level of the elastic buffer, 0 to 15"};
constexpr Property<int32_t> kEbufLevelThreshold1{"vendor.camera.debug.ebuf_level_threshold_1", 4,
                                                 "upper fill level of the elastic buffer, 0 to 15"};
constexpr Property<bool> kBypassCrcError{"persist.vendor.camera.debug.bypass_csi_link_crc_error", false,
                                         "the first checksum errors of a link are not fatal"};
constexpr Property<bool> kBypassLinkError{"persist.vendor.camera.debug.bypass_csi_link_error", false,
                                          "the first errors of a link, of any kind, are not fatal"};
constexpr Property<bool> kWdmaDetect{"vendor.camera.debug.enable_wdma_detect", true,
                                     "checks that a write DMA runs at the frame that it was programmed for"};
constexpr Property<bool> kBwLimiterEnable{"vendor.camera.debug.csi_bw_limiter_enable", false,
                                          "limits the write DMAs to the bandwidth that they need"};
constexpr Property<float> kBwLimiterHeadroom{
    "vendor.camera.debug.bw_limiter_headroom", 0.2f,
    "the share by which the limit of csi_bw_limiter_enable exceeds what the write DMAs need"};

uint32_t GetThreshold(const Property<int32_t>& property) {
  const int32_t value = property.Get();
  return value >= 0 && value <= 15 ? value : property.default_value;
}

}  // namespace

CsiSettings CsiSettings::FromProperties(ChipRevision chip_revision, bool force_process_frame_number) {
  return {
      .chip_revision = chip_revision,
      .process_frame_number =
          force_process_frame_number || kProcessFrameNumber.Find().value_or(chip_revision >= ChipRevision::kRuzB0),
      .debug_logging = kDebugLogging.Get(),
      .event_log = kEnableFrontEndEventLog.Get(),
      .log_received_frames = kLogReceivedFrames.Get(),
      .frame_rate_profiling = kFrameRateProfiling.Get(),
      .profiling_interval_seconds = kProfilingInterval.Get(),
      .ebuf_enable = kEbufEnable.Get(),
      .front_camera_disables_ebuf = kFrontCameraDisablesEbuf.Get(),
      .ebuf_qurgent_enable = kEbufQurgentEnable.Get(),
      .dma_qurgent_enable = kDmaQurgentEnable.Get(),
      .max_ebuf_cameras = GetReceiverLimit(),
      .ebuf_level_thresholds = {GetThreshold(kEbufLevelThreshold0), GetThreshold(kEbufLevelThreshold1)},
      .bypass_crc_error = kBypassCrcError.Get(),
      .bypass_link_error = kBypassLinkError.Get(),
      .hang_detection = kEnableHangDetection.Get(),
      .wdma_detect = kWdmaDetect.Get(),
      .bw_limiter_enable = kBwLimiterEnable.Get(),
      .bw_limiter_headroom = kBwLimiterHeadroom.Get(),
  };
}

}  // namespace rezaz
