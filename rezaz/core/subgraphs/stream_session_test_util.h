// A session of one camera as a test describes it in a row of a table.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

inline StreamInfo Stream(HalPixelFormat format, Size size, uint64_t usage = kUsageCpuReadOften) {
  return {.format = format, .width = uint32_t(size.width), .height = uint32_t(size.height), .usage = usage};
}
inline StreamInfo Yuv(Size size) { return Stream(HalPixelFormat::YCBCR_420_888, size); }
inline StreamInfo Preview(Size size) { return Stream(HalPixelFormat::YCBCR_420_888, size, kUsageGpuTexture); }
inline StreamInfo Video(Size size) { return Stream(HalPixelFormat::YCBCR_420_888, size, kUsageVideoEncoder); }
inline StreamInfo Jpeg(Size size) { return Stream(HalPixelFormat::BLOB, size); }
inline StreamInfo Raw(Size size) { return Stream(HalPixelFormat::RAW10, size); }
inline StreamInfo With(StreamInfo stream, rezaz_api::CustomDataSpace space) {
  stream.data_space = space;
  return stream;
}

// Streams get their place in the list as their id; each switch is a session parameter of one byte that is 1.
inline GraphConfiguration MakeConfiguration(const CameraId& camera, std::vector<StreamInfo> streams,
                                            const std::vector<uint32_t>& switches = {}, uint8_t scene_mode = 0) {
  GraphConfiguration configuration;
  for (size_t id = 0; id < streams.size(); ++id) {
    streams[id].stream_id = id;
    CHECK_EQ(configuration.AddStream(camera, streams[id]), OkStatus());
  }
  auto parameters = std::make_shared<CameraMetadataImplementation>();
  for (const uint32_t tag : switches) UpdateMetadataOrDie(tag, uint8_t{1}, parameters.get());
  UpdateMetadataOrDie(ANDROID_CONTROL_SCENE_MODE, scene_mode, parameters.get());
  CHECK_EQ(configuration.SetSessionParams(camera, parameters), OkStatus());
  return configuration;
}

}  // namespace rezaz
