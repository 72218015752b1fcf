// What a camera's receiver delivers. The camera-interface node and the front-end request node get the same.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/image/image_format.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/fe/common_fe.h"

namespace rezaz {

struct CameraInterfaceConfig {
  // At least one.
  bool enable_raw_otf_output = false;  // needs a consumer that says when it is ready to start
  bool enable_raw_bayer_dma_output = false;
  bool enable_raw_dual_pd_dma_output = false;
  bool enable_raw_vertical_pd_dma_output = false;  // only with dual
  bool enable_raw_sparse_pd_dma_output = false;

  DumpOptions dump_options = {};
  bool high_speed_mode = false;

  FrameworkStreamId dma_bayer_stream_id = -1;
  FrameworkStreamId dma_pd_stream_id = -1;                         // -1: into buffers of the node's own
  std::optional<HalPixelFormat> raw_bayer_dma_output_format = {};  // else that of the sensor mode
  HalPixelFormat pd_dma_output_format = HalPixelFormat::RAW10;

  CameraId camera = {};
  int32_t frames_per_request = 1;
  BufferSecurity secure_operation_mode = BufferSecurity::kNonSecure;
  uint32_t max_fps = 0;
  int32_t frame_rate = 0;                    // the lowest
  bool raw_bayer_dma_input_enabled = false;  // frames are injected from memory
  rezaz_api::SensorModeInfo sensor_mode = {};

  // No graph of this program sets these.
  bool alternate_link_mode = false;
  bool name_dumps_by_exposure = false;
  rezaz_api::ExposureMode exposure_mode = rezaz_api::ExposureMode::kSingleExposure;
  bool use_two_stage_fences = true;
  bool bayer_wdma_crop_enabled = false;  // the request node gets a rectangle with every request
  bool drop_first_frames = false;        // on chips that spoil the first two
};

// Of the whole Bayer image in memory.
inline StatusOr<ImageFormat> MakeFullBayerFormat(const CameraInterfaceConfig& config) {
  const rezaz_api::SensorImage& image = config.sensor_mode.output.image;
  return ImageFormat::Make(image.size, config.raw_bayer_dma_output_format.value_or(GetRawPixelFormat(image.data_type)));
}

}  // namespace rezaz
