// What the statistics engine will write for one request, and the objects through which that is delivered. The driver
// makes a descriptor, allocates the internal buffers for it, and assigns the outputs over them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_requirements.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_statistics_outputs.h"

namespace rezaz {

class PdafCsrConfigValue;
class QmisClient;
class ShadeletCsrConfigValue;

struct Z3aaBufferDescriptor {
  bool lsc_stats_enabled = false;
  bool ae_stats_enabled = false;
  int32_t ae_stats_num_regions = 0;
  bool awb_stats_enabled = false;
  int32_t awb_stats_num_regions = 0;
  bool uae_stats_enabled = false;  // B0 only
  int32_t uae_grid_width = 0;
  int32_t uae_grid_height = 0;
  bool pre_lsc_ae_stats_enabled = false;  // Pro only
  int32_t pre_lsc_ae_stats_num_regions = 0;
  std::array<bool, kZ3aaNumHistograms> rgby_histogram_enabled{};
  std::array<int32_t, kZ3aaNumHistograms> rgby_histogram_bins_log2{};
  bool flicker_stats_enabled = false;
  int32_t flicker_stats_param = 0;  // values: one for each pair of rows
  bool pdaf_stats_enabled = false;
  std::optional<rezaz_api::PdafStatsConfig> pdaf_config;  // present when enabled
  bool cdaf_stats_enabled = false;
  int32_t cdaf_roi_grid_width = 0;
  int32_t cdaf_roi_grid_height = 0;
  int32_t cdaf_window_count = 0;
  bool bgs_stats_enabled = false;
  int32_t bgs_grid_width = 0;
  int32_t bgs_grid_height = 0;
  bool motion_metering_enabled = false;
  int32_t motion_metering_grid_width = 0;
  int32_t motion_metering_grid_height = 0;
  bool sparse_pd_enabled = false;
  int32_t left_sparse_pd_size = 0;  // bytes
  int32_t right_sparse_pd_size = 0;

  // When present, that scaled YUV output is the framework's buffer of that stream and request.
  std::optional<int32_t> framework_yuv_stream_id;
  std::optional<int32_t> framework_request_id;
  std::optional<int32_t> framework_yuv_output_index;

  Z3aaRgbScalerOutput scaled_rgb;
  std::array<Z3aaYuvScalerOutput, kZ3aaNumYuvOutputs> scaled_yuv;
  Size bayer_size;
  Image::Sideband image_properties;
  bool batch_mode = false;
};

// Thread-safe.
class Z3aaBufferAllocator {
 public:
  // Enrols buffers with `client`, which outlives it.
  explicit Z3aaBufferAllocator(QmisClient* client) : client_(client) {}

  // Both fail as GetSparsePdStatsSize does. What is asked of a pipeline that the context lacks is left out.
  static StatusOr<Z3aaBufferDescriptor> MakeBufferDescriptor(const Z3aaFrame& frame, const Z3aaRequirements& context);
  // For a frame that a pipeline configures by itself. It has no request, so it writes into no buffer of the framework.
  static StatusOr<Z3aaBufferDescriptor> MakeDefaultBufferDescriptor(const ShadeletCsrConfigValue& bayer,
                                                                    const PdafCsrConfigValue& pdaf,
                                                                    const Z3aaRequirements& context);

  // New buffers for everything that is enabled. The fences of the scaled images are pending, all others are done.
  StatusOr<Z3aaInternalBuffers> AllocateInternalBuffers(Allocator* allocator,
                                                        const Z3aaBufferDescriptor& descriptor) const;
  static int32_t GetInternalBufferSizeInBytes(const Z3aaBufferDescriptor& descriptor);
  // The part of those that a batch reserves and the hardware does not write.
  static int32_t GetBatchPaddingSizeInBytes(const Z3aaBufferDescriptor& descriptor);

  // Every enabled output needs its buffer. InvalidArgument for settings that the hardware's layouts cannot hold;
  // `outputs` then stays as it was.
  static Status AssignStatisticsOutputs(const Z3aaBufferDescriptor& descriptor,
                                        const Z3aaInternalBuffers& internal_buffers, Z3aaStatisticsOutputs& outputs);

 private:
  StatusOr<Z3aaInternalBuffers::Slot> AllocateInternalBuffer(Allocator& allocator, int32_t size,
                                                             bool keep_unsignaled) const;
  StatusOr<Z3aaInternalBuffers::Slot> AllocateFrameworkYuvBuffer(Allocator& allocator,
                                                                 const Z3aaBufferDescriptor& descriptor) const;
  StatusOr<Z3aaInternalBuffers::Slot> Enroll(std::shared_ptr<Buffer> buffer, int32_t size) const;

  QmisClient* const client_;
};

}  // namespace rezaz
