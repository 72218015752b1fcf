// "SnaddTuning": how much sharpening and noise the image pipe adds to skin, sky, grass and faces.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

inline constexpr int kSnaddFaces = 10;

struct SnaddFrameInputs {
  std::span<const Rect> face_regions;  // in pixels of the pipe's input; the first ten count
  Size image_resolution;
};

struct SnaddRegisters {
  using Table = std::array<uint16_t, kSnaddFaces>;

  uint32_t snadd_bypass = 0;
  uint32_t snadd_low_power_en = 0;
  uint32_t snadd_content_for_skin = 0;
  uint32_t snadd_action_on_skin = 0;
  uint32_t snadd_action_on_skin_1 = 0;
  uint32_t snadd_skin_b_reduce_noise = 0;
  uint32_t snadd_content_for_sky = 0;
  uint32_t snadd_action_on_sky = 0;
  uint32_t snadd_content_for_grass = 0;
  uint32_t snadd_action_on_grass = 0;
  uint32_t snadd_content_dependent_cont_config = 0;

  // The faces, and the same with their margins. Two entries of 14 bits a register, 16 bits apart.
  Table snadd_face_region_x1{};
  Table snadd_face_region_y1{};
  Table snadd_face_region_x2{};
  Table snadd_face_region_y2{};
  Table snadd_roi_region_x1{};
  Table snadd_roi_region_y1{};
  Table snadd_roi_region_x2{};
  Table snadd_roi_region_y2{};

  // Four entries a register.
  Table snadd_face_sharp_level{};
  Table snadd_face_noise_level{};
  Table snadd_face_brightness_level{};

  uint32_t snadd_skin_face_brightness_gain = 0;

  // Radial gains. One entry a register.
  std::array<uint32_t, kSnaddFaces> snadd_invsxi{};
  std::array<uint32_t, kSnaddFaces> snadd_invsyi{};
};

struct SnaddConfigRegisters {
  uint32_t snadd_rgb_sharp_adder_config = 0;
  uint32_t snadd_multiplier = 0;
  uint32_t snadd_offset = 0;
  uint32_t snadd_clamp = 0;
  uint32_t snadd_noise_power = 0;
  uint32_t snadd_noise_linear_gain_weight = 0;
  uint32_t snadd_content_dependent_config = 0;
  uint32_t snadd_content_for_extra = 0;
  uint32_t snadd_action_on_extra = 0;
  uint32_t snadd_thr_skinsky_shift = 0;
  uint32_t snadd_skin_b_face_brightness_gain = 0;
  uint32_t snadd_strip_params = 0;
  uint32_t snadd_weight_val_params = 0;
  uint32_t snadd_radial_gain_params = 0;

  // Eight entries a register.
  SnaddRegisters::Table snadd_face_margin_left{};
  SnaddRegisters::Table snadd_face_margin_right{};
  SnaddRegisters::Table snadd_face_margin_up{};
  SnaddRegisters::Table snadd_face_margin_down{};
};

Status TranslateSnadd(const SnaddFrameInputs& inputs, const TuningBlock& block, SnaddRegisters* out, bool apply_tuning);
Status GetDefaultSnadd(SnaddRegisters* out, SnaddConfigRegisters* config);

}  // namespace rezaz
