// One camera's path through the receiver: the resources that its context holds, and what flows through them. A plain
// record, worked out from the requirements before any hardware is touched; whatever no routing holds is free.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "absl/container/inlined_vector.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_requirements.h"

namespace rezaz {

using CsiResourceSet = std::bitset<25>;

// What a write DMA can store.
enum CsiStream { kImageStream, kPdStream, kEmbeddedStream, kImageStatsStream, kNumCsiStreams };

struct CsiWdmaRoute {
  // Of all streams together.
  int64_t GetWdmaPixelBytes() const;  // of one line

  CsisWdmaId id = CsisWdmaId::kZsl0;
  std::array<std::optional<uint32_t>, kNumCsiStreams> data_formats = {};
  std::array<Size, kNumCsiStreams> sizes = {};
  int64_t bandwidth = 0;  // bytes per second
};

struct CsiRouting {
  struct PdStream {
    PdType type = PdType::kDual;
    int32_t channel = 1;  // of the link and of the write DMA: 1 or 3
    rezaz_api::SensorImage image;
  };

  bool HasLink() const { return csis_link >= 0; }
  bool IsImmediate() const { return (usage & UsageMask::kImmediate) != 0; }

  const PdStream* FindPdStream(PdType type) const;  // null: it is not routed
  const PdStream* FindPdStreamOnChannel(int32_t channel) const;

  // What a channel of the link carries; null for nothing.
  const rezaz_api::SensorImage* GetChannelStream(int32_t channel) const;

  std::string GetCameraText() const;  // its number, or "not set"
  std::string ToString() const;

  uint32_t usage = 0;
  CsiResourceSet acquired_resources;
  uint32_t max_fps = 0;
  float frame_rate = 0;
  int32_t batch_size = 1;
  int64_t required_bytes = 0;  // that the write DMAs store of one frame

  // These come with the link.
  int32_t csis_link = -1;
  int32_t ebuf_channel = -1;
  std::optional<CameraId> camera_id;
  std::shared_ptr<PerCameraBarrier> sensor_start_barrier;
  std::shared_ptr<PerCameraBarrier> sensor_stop_barrier;
  CsiInfo csi_info;
  rezaz_api::SensorOutput sensor_output;
  absl::InlinedVector<PdStream, 2> pd_streams;
  uint64_t mipi_rate = 0;
  float min_fps = 0;
  int64_t pixel_rate = 0;       // per second, while a line is read out
  double active_line_time = 0;  // seconds; 0: not known

  int32_t pdp_channel = -1;
  int32_t ipp_channel = -1;
  std::optional<CsiWdmaRoute> csis_wdma;
  std::optional<CsiWdmaRoute> pdp_wdma;
  std::optional<CsiWdmaRoute> zsl_wdma;
};

// `routing` and what the requirements add to it. ResourceExhausted when that needs one of the `taken` resources, or
// more than `num_ebuf_channels`.
StatusOr<CsiRouting> ExtendRouting(CsiRouting routing, const CsiRequirements& requirements, CsiResourceSet taken,
                                   int32_t num_ebuf_channels);

}  // namespace rezaz
