// The pre-processor's register map, without the registers that the translators' records name. Block n is context n.
#pragma once

#include <cstdint>

#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::ipp {

inline constexpr int32_t kNumCores = 3;
inline constexpr uint32_t kMaxBatchSize = 16;
inline constexpr int64_t kShadowOffset = 0x8000;  // what is written there takes effect with the next batch
inline constexpr int32_t kLineBufferWidths[kNumCores] = {4512, 4640, 4496};

// A core; what all share lies in the first.
inline constexpr RegisterDescriptor kGlobalEnable{"ipp", "global_enable", 0x0};
inline constexpr RegisterDescriptor kSwReset{"ipp", "sw_reset", 0xC};
inline constexpr RegisterDescriptor kIdlenessStatus{"ipp", "idleness_status", 0x24};
inline constexpr RegisterDescriptor kIpProcessing{"ipp", "ip_processing", 0x84};
inline constexpr RegisterDescriptor kIpRolSelect{"ipp", "ip_rol_select", 0x78};
inline constexpr RegisterDescriptor kIpRolMode{"ipp", "ip_rol_mode", 0x7C};
inline constexpr RegisterDescriptor kIpIspVersion{"ipp", "ip_isp_version", 0xF0};
inline constexpr RegisterDescriptor kLic3chBufferConfig{"ipp", "lic_3ch_buffer_config", 0x130};
inline constexpr RegisterDescriptor kInputImageDimensions{"ipp", "cinfifo_ipp_0_input_image_dimensions", 0x404};
inline constexpr RegisterDescriptor kFroModeEnable{"ipp", "fro_mode_enable", 0x3D00};
inline constexpr RegisterDescriptor kFroGlobalEnable{"ipp", "fro_global_enable", 0x3D04};
inline constexpr RegisterDescriptor kFroFrameCountToRunMinus1Shadow{"ipp", "fro_frame_count_to_run_minus1_shadow",
                                                                    0x3D14};
inline constexpr RegisterDescriptor kCorexCopyFromIp0{"ipp", "corex_copy_from_ip_0", 0x3F24};
inline constexpr RegisterDescriptor kCorexStatus0{"ipp", "corex_status_0", 0x3F2C};

// Sensor gamma.
inline constexpr RegisterDescriptor kSensorGammaBypass{"ipp", "sensor_gamma_bypass", 0x4000};
inline constexpr RegisterDescriptor kSensorGammaPedestalEn{"ipp", "sensor_gamma_pedestal_en", 0x4004};
inline constexpr RegisterDescriptor kSensorGammaPedestal{"ipp", "sensor_gamma_pedestal", 0x4008};
inline constexpr RegisterDescriptor kSensorGammaRGammaTbl{"ipp", "sensor_gamma_r_gamma_tbl", 0x400C, 65};
inline constexpr RegisterDescriptor kSensorGammaXPntsTbl{"ipp", "sensor_gamma_x_pnts_tbl", 0x4110, 65};

// Black level and shading. Each set of the shading tables has two ports.
inline constexpr RegisterDescriptor kBlcPeriodicGains{"ipp", "blc_periodic_gains", 0xB50, 8};
inline constexpr RegisterDescriptor kCgrasLutSetSelect{"ipp", "cgras_lut_set_select", 0xC58};
inline constexpr RegisterDescriptor kCgrasLutStartAdd{"ipp", "cgras_lut_start_add", 0xC5C, 2};
inline constexpr RegisterDescriptor kCgrasLutAccess{"ipp", "cgras_lut_access", 0xC64, 2};
inline constexpr RegisterDescriptor kCgrasLutAccessSetb{"ipp", "cgras_lut_access_setb", 0xC6C, 2};

// White balance; gains and shifts are for R, Gr, Gb and B.
inline constexpr RegisterDescriptor kWbgBypass{"ipp", "wbg_rwc_14bit_bypass", 0x1900};
inline constexpr RegisterDescriptor kWbgWbGain{"ipp", "wbg_rwc_14bit_wb_gain", 0x190C, 4};
inline constexpr RegisterDescriptor kWbgWbShift{"ipp", "wbg_rwc_14bit_wb_shift", 0x192C, 4};
inline constexpr RegisterDescriptor kWbgPixelOrder{"ipp", "wbg_rwc_14bit_pixel_order", 0x1940};

// The Gaussian pyramid.
inline constexpr RegisterDescriptor kGpBypass{"ipp", "gp_bypass", 0x2400};
inline constexpr RegisterDescriptor kGpGlobalMotionVector{"ipp", "gp_global_motion_vector", 0x246C};
inline constexpr RegisterDescriptor kGpHBlankCycle{"ipp", "gp_h_blank_cycle", 0x2478};
inline constexpr RegisterDescriptor kGpGammTab{"ipp", "gp_gamm_tab", 0x2480, 32};

struct WriteDmaRegisters {
  RegisterDescriptor enable, width, height, stride, addresses;  // an address for each frame of a batch
};
inline constexpr int kFirstGpLevel = 2;
inline constexpr WriteDmaRegisters kGpLevelDmas[] = {
    {{"ipp", "wdma_gp_l2_en", 0x2000},
     {"ipp", "wdma_gp_l2_width", 0x2020},
     {"ipp", "wdma_gp_l2_height", 0x2024},
     {"ipp", "wdma_gp_l2_img_stride_1p", 0x2028},
     {"ipp", "wdma_gp_l2_img_base_addr_1p_fro", 0x2050, kMaxBatchSize}},
    {{"ipp", "wdma_gp_l3_en", 0x2200},
     {"ipp", "wdma_gp_l3_width", 0x2220},
     {"ipp", "wdma_gp_l3_height", 0x2224},
     {"ipp", "wdma_gp_l3_img_stride_1p", 0x2228},
     {"ipp", "wdma_gp_l3_img_base_addr_1p_fro", 0x2250, kMaxBatchSize}},
    {{"ipp", "wdma_gp_l4_en", 0x3000},
     {"ipp", "wdma_gp_l4_width", 0x3020},
     {"ipp", "wdma_gp_l4_height", 0x3024},
     {"ipp", "wdma_gp_l4_img_stride_1p", 0x3028},
     {"ipp", "wdma_gp_l4_img_base_addr_1p_fro", 0x3050, kMaxBatchSize}},
    {{"ipp", "wdma_gp_l5_en", 0x3500},
     {"ipp", "wdma_gp_l5_width", 0x3520},
     {"ipp", "wdma_gp_l5_height", 0x3524},
     {"ipp", "wdma_gp_l5_img_stride_1p", 0x3528},
     {"ipp", "wdma_gp_l5_img_base_addr_1p_fro", 0x3550, kMaxBatchSize}},
};
inline constexpr WriteDmaRegisters kAliasMapDma{{"ipp", "wdma_gp_stat_en", 0x3700},
                                                {"ipp", "wdma_gp_stat_width", 0x3720},
                                                {"ipp", "wdma_gp_stat_height", 0x3724},
                                                {"ipp", "wdma_gp_stat_img_stride_1p", 0x3728},
                                                {"ipp", "wdma_gp_stat_img_base_addr_1p_fro", 0x3750, kMaxBatchSize}};

}  // namespace rezaz::ipp
