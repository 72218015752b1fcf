// What the front end asks of the phase-detection processor: for a context, and for a frame.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/controllers/secure_operation/secure_operation_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_context_requirements.h"

namespace rezaz {

// These four have the values of their registers.
enum class PdpInputType : uint32_t { kCamera = 0, kStreamGenerator = 1, kReadDma = 2 };
enum class PdpBayerScalerType : uint32_t { kNone = 0, kCrop = 1, kQhdr = 2 };  // Qhdr halves both sides
enum class LicInputContextMode : uint32_t {
  k2PdMode2 = 0,
  k2PdMode1 = 1,
  kMspdNormal = 2,  // Bayer alone
  k2PdMode3 = 3,    // Bayer, and phase detection as a stream of its own
  kMspdTail = 4,
};
enum class LicInputBitMode : uint32_t { k10Bits = 0, k12Bits = 1, k14Bits = 2 };

// Where a core's input comes from and where its outputs go.
struct FrontEndRoutingConfig {
  struct LicConfiguration {  // of the line-interleaving input stage
    LicInputContextMode lic_input_context_mode = LicInputContextMode::kMspdNormal;
    LicInputBitMode lic_input_bit_mode = LicInputBitMode::k10Bits;
  };

  bool HasPdOutput() const { return enable_pd_output_to_z3aa || enable_pdstats_output_to_wdma; }

  bool votf_enable = false;
  Size bayer_size;
  Size pd_size;
  bool enable_bayer_output_to_ipp = false;
  bool enable_bayer_output_to_z3aa = false;
  bool enable_pd_output_to_z3aa = false;
  bool enable_pdstats_output_to_wdma = false;
  PdpInputType input_type = PdpInputType::kCamera;
  PdpBayerScalerType bayer_scaler_type = PdpBayerScalerType::kNone;
  LicConfiguration lic_configuration;
  bool yext_hdr_mode = false;
  int32_t pdp_channel = -1;  // -1: the driver chooses
  SecureMode secure_operation_mode = SecureMode::kNonSecure;
};

std::ostream& operator<<(std::ostream& out, const FrontEndRoutingConfig& routing);

struct PdpRequirements : ProcessingContextRequirements {
  FrontEndRoutingConfig routing;
  uint32_t max_fps = 0;
  std::optional<Size> raw_crop_size;    // with the crop scaler; centred
  bool second_virtual_channel = false;  // the sensor's output has mode id 2
  uint32_t stream_generator_line_gap = 0;

  // Of the phase-detection pixels.
  bool mpd_on = false;
  bool af_cross = false;
  bool wdr_on = false;
  bool wdr_split_on = false;
};

// How luma is drawn from the phase-detection pixels. Each member is the register of its name.
struct PdpFrameConfig {
  uint32_t yextr_maxnoskippxg = 0;
  uint32_t yextr_skiplevel_thr = 0;
  uint32_t yextr_sat_valueg = 0;
  uint32_t yextr_sat_valuer = 0;
  uint32_t yextr_sat_valueb = 0;
  uint32_t yextr_num_satg = 0;
  uint32_t yextr_num_satr = 0;
  uint32_t yextr_num_satb = 0;
  uint32_t yextr_sat_sum_g = 0;
  uint32_t yextr_sat_sum_r = 0;
  uint32_t yextr_sat_sum_b = 0;
  uint32_t yextr_clip_left = 0;
  uint32_t yextr_clip_right = 0;
  uint32_t yextr_coefg = 0;
  uint32_t yextr_coefr = 0;
  uint32_t yextr_coefb = 0;
  uint32_t yextr_yshift = 0;
  uint32_t yextr_coefg_short = 0;
  uint32_t yextr_coefr_short = 0;
  uint32_t yextr_coefb_short = 0;
  uint32_t yextr_crc = 0;
  uint32_t i_mpd_hbin = 0;
  uint32_t i_mpd_vbin = 0;
  uint32_t i_wdr_coef_long = 0;
  uint32_t i_wdr_coef_short = 0;
  uint32_t i_wdr_shft_long = 0;
  uint32_t i_wdr_shft_short = 0;
  uint32_t i_ob_value = 0;
  bool crop_bypass = false;  // cannot be taken back
};

// The memory of one frame. A context that is fed on the fly and writes no statistics has none.
struct PdpFrameImages {
  std::shared_ptr<Image> bayer;  // the two inputs are signalled when the frame has been read
  std::shared_ptr<Image> pd;
  std::shared_ptr<Image> pd_stats_output;
};

}  // namespace rezaz
