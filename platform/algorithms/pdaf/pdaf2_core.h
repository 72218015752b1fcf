// Turns phase-detection statistics or images into defocus: for each cell of a window the disparity of the two views,
// and that times the calibrated slope. A caller lends the library all that its records point to: the maps until
// PdafDestroy, the rest for the call. One instance serves one call at a time.
#pragma once

#include <cstdint>

namespace rezaz {

extern "C" {

struct PdafMap {
  const float* data;  // row-major; null: absent
  uint32_t width, height;
};

struct PdafInitConfig {
  uint64_t version;
  uint8_t pd_extra_config[8];
  uint32_t sensor_binning_factor_x, has_offset_map;
  uint64_t reserved_24;
  PdafMap slope, offset, intercept;
  uint32_t pd_width, pd_height;  // of one view
  uint32_t calibration_word;     // bytes between the rows of a raw image
  uint32_t reserved_92;
  uint32_t is_10_bit;  // a raw image is packed; otherwise its samples have 16 bits
  uint32_t full_width, full_height;
  float value_108;
  uint32_t sensor_model, interface_constant, value_120, reserved_124, layout, reserved_132;
  PdafMap macro_slope, macro_offset, macro_intercept;
  uint64_t reserved_184[54], all_ones_616;
  uint32_t all_ones_624;
  float values_628[2];
  uint32_t value_636;
  uint16_t value_640;
};

// The cells of the window itself come first, unless it has other grids and leaves its own out; each row by row.
struct PdafWindowDescriptor {
  int32_t id;
  uint32_t grid_height, grid_width;
  float left, top, right, bottom;  // fractions of the picture
  uint32_t roi_type;
  uint8_t has_sub_grids, include_base_grid;
  uint32_t num_sub_grids;
  const uint32_t* sub_grid_second;  // rows
  const uint32_t* sub_grid_first;   // columns
  uint64_t reserved[6];
};

struct PdafStatsFrameInput {
  uint64_t reserved_0;
  uint32_t real_time_fps, scale, frame_parameter;
  float frame_time_ns;
  uint32_t reserved_24;
  float selection_value, value_32;
  uint32_t value_36;
  uint64_t reserved_40;
  uint32_t auto_focus_mode, disparity_mode, width_downsample, reserved_60, setting_word, reserved_68;
  float value_72;
  uint32_t reserved_76, num_windows, reserved_84;
  const PdafWindowDescriptor* windows;
  int32_t disparity_range_base, disparity_range_extent;
  const void* hw_buffer;       // as the statistics engine wrote it
  uint8_t has_hardware_stats;  // 1: its full frame, 0: its windows
};

// A null list is not filled.
struct PdafValues {
  float *disparity, *confidence, *unused_1, *defocus, *unused_2;
  uint32_t count;
};

struct PdafOutputDescriptor {
  PdafValues primary, secondary;
  uint32_t* debug;
  uint32_t debug_words, reserved[5];
};

struct PdafRawFrameInput {
  const void* image;
  int32_t id;
  uint32_t reserved_12[13];
  PdafWindowDescriptor window;
  uint32_t reserved_168[10], real_time_fps, scale, frame_parameter;
  float frame_time_ns;
  uint32_t reserved_224;
  float selection_value, value_232;
  uint32_t value_236, algorithm_type, reserved_244, auto_focus_mode, disparity_mode, reserved_256;
  uint8_t raw_option;
  uint32_t reserved_264[2];
  float value_272;
  uint32_t reserved_276[3];
  uint64_t all_ones_288, reserved_296;
};

static_assert(sizeof(PdafInitConfig) == 648 && sizeof(PdafWindowDescriptor) == 104);
static_assert(sizeof(PdafStatsFrameInput) == 120 && sizeof(PdafOutputDescriptor) == 128);
static_assert(sizeof(PdafRawFrameInput) == 304);

void PdafStaticInitialize(uint32_t interface_constant, uint32_t zero);
void PdafStaticDeinitialize();
void PdafSetLogLevel(uint32_t level);
uint64_t PdafInitialize(const PdafInitConfig* config, const PdafInitConfig* same);
void PdafDestroy(uint64_t handle);

// Both return 0, or 1 when there is nothing to measure. The first debug word is the number of measured cells, the
// second the disparity of the first cell in sixteenths of a pixel.
int32_t PdafKelbProStatsToDefocus(uint64_t handle, const PdafStatsFrameInput* input,
                                  const PdafOutputDescriptor* output);
int32_t PdafFrameToDefocus(uint64_t handle, const PdafRawFrameInput* input, const PdafOutputDescriptor* output);
}

inline constexpr uint32_t kPdafInterfaceConstant = 1;

}  // namespace rezaz
