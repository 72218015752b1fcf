// One JPEG made from frames that were already taken, by the camera library's snapshot block.
#pragma once

#include <memory>
#include <span>

#include "host/frame_collector.h"
#include "platform/camera_framework/process_block.h"
#include "platform/camera_framework/stream_buffer_pool.h"

namespace host {

class ZslSnapshot {
 public:
  // The answer comes to `collector` as a frame with one buffer of `jpeg`.
  ZslSnapshot(const hal::Stream& yuv, const hal::Stream& jpeg, FrameCollector& collector);

  const hal::HalStream& hal_stream() const { return hal_stream_; }

  // `request` brings the frame number and the settings, `session` the streams that `frames` were taken with. Their
  // buffers must stay as long as this object.
  android::status_t Start(std::unique_ptr<hal::ProcessBlock> block, const hal::StreamConfiguration& session,
                          hal::CaptureRequest request, std::span<const Frame> frames);

 private:
  const hal::Stream yuv_;
  const hal::Stream jpeg_;
  const hal::HalStream hal_stream_;
  FrameCollector& collector_;
  hal::StreamBufferPool output_;
  std::unique_ptr<hal::ProcessBlock> block_;  // finishes its work when it goes, so before the buffer
};

}  // namespace host
