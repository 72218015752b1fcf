// The register map of the phase-detection processor, without the registers that a frame's configuration names.
#pragma once

#include <cstdint>

#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::pdp {

// Blocks 0 to 2 are the cores. The last four belong to the neighbours.
inline constexpr int32_t kNumCores = 3;
// Cores are numbered from 0 and serve as their own block index, so a loop up to kNumCores ends
// just short of this block.
inline constexpr int32_t kGlueBlock = 3;
inline constexpr int32_t kZ3aaBlock = 4;
inline constexpr int32_t kFirstIppBlock = 5;

// A core; what all share lies in the first.
inline constexpr RegisterDescriptor kGlobalEnable{"pdp", "global_enable", 0x0};
inline constexpr RegisterDescriptor kOneShotEnable{"pdp", "one_shot_enable", 0x4};
inline constexpr RegisterDescriptor kSwReset{"pdp", "sw_reset", 0xC};
inline constexpr RegisterDescriptor kSwCoreReset{"pdp", "sw_core_reset", 0x10};
inline constexpr RegisterDescriptor kIdlenessStatus{"pdp", "idleness_status", 0x24};
inline constexpr RegisterDescriptor kIpChainInputSelect{"pdp", "ip_chain_input_select", 0x68};
inline constexpr RegisterDescriptor kIpUseInputFrameStartIn{"pdp", "ip_use_input_frame_start_in", 0x70};
inline constexpr RegisterDescriptor kIpProcessing{"pdp", "ip_processing", 0x84};
inline constexpr RegisterDescriptor kOutSizeV{"pdp", "out_size_v", 0xC4};
inline constexpr RegisterDescriptor kIpStallOut{"pdp", "ip_stall_out", 0xD0};
inline constexpr RegisterDescriptor kIpPdstatPathOn{"pdp", "ip_pdstat_path_on", 0xD8};
// Takes the value of a PdpBayerScalerType as it stands: 0 for none, 1 for the crop scaler, 2 for
// Qhdr. Renumbering that enum would therefore select another path.
inline constexpr RegisterDescriptor kIpBayerScalerSel{"pdp", "ip_bayer_scaler_sel", 0xE8};
inline constexpr RegisterDescriptor kIpVersion{"pdp", "ip_version", 0xF0};
inline constexpr RegisterDescriptor kContintLevelPulseNSel{"pdp", "contint_level_pulse_n_sel", 0x100};
// The groups go by purpose and not by address: this one lies at 0x604, beyond the stream
// generator's 0x400 to 0x4FC.
inline constexpr RegisterDescriptor kFrameSeqCounterReset{"pdp", "frame_seq_counter_reset", 0x604};

// The stream generator.
inline constexpr RegisterDescriptor kStrgenEnable{"pdp", "strgen_enable", 0x400};
inline constexpr RegisterDescriptor kStrgenConfig{"pdp", "strgen_config", 0x404};
inline constexpr RegisterDescriptor kStrgenPreFrameGap{"pdp", "strgen_pre_frame_gap", 0x408};
inline constexpr RegisterDescriptor kStrgenPixelGap{"pdp", "strgen_pixel_gap", 0x40C};
// The one gap that a context can ask for, as stream_generator_line_gap in PdpRequirements; the
// gaps before a frame and between pixels have no requirement of their own.
inline constexpr RegisterDescriptor kStrgenLineGap{"pdp", "strgen_line_gap", 0x410};
// CheckLicInputRequirement holds a generated image to 8192 on each side, and to less where the
// limit of the context mode is smaller.
inline constexpr RegisterDescriptor kStrgenImageWidth{"pdp", "strgen_image_width", 0x414};
inline constexpr RegisterDescriptor kStrgenImageHeight{"pdp", "strgen_image_height", 0x418};
inline constexpr RegisterDescriptor kStrgenDataValue{"pdp", "strgen_data_value", 0x41C};
inline constexpr RegisterDescriptor kStrgenStreamCrc{"pdp", "strgen_stream_crc", 0x4FC};

// The line-interleaving input stage.
inline constexpr RegisterDescriptor kLicBufferCommonConfig{"pdp", "lic_buffer_common_config", 0x804};
// Concerns the cores together, which is why ConfigureLicDynamicAlloc takes the requirements of
// them all and no core index.
inline constexpr RegisterDescriptor kLicDynamicAllocConfig{"pdp", "lic_dynamic_alloc_config", 0x808};
inline constexpr RegisterDescriptor kLicInputConfig1{"pdp", "lic_input_config1", 0x820};
inline constexpr RegisterDescriptor kLicInputConfig2{"pdp", "lic_input_config2", 0x824};
inline constexpr RegisterDescriptor kLicInputConfig3{"pdp", "lic_input_config3", 0x828};
inline constexpr RegisterDescriptor kLicOutputConfig{"pdp", "lic_output_config", 0x82C};
inline constexpr RegisterDescriptor kLicDebugConfig{"pdp", "lic_debug_config", 0x830};
inline constexpr RegisterDescriptor kLicGammaEn{"pdp", "lic_gamma_en", 0x83C};
inline constexpr RegisterDescriptor kLicVirtualLineConfigCommon{"pdp", "lic_virtual_line_config_common", 0x8D0};

// Phase detection.
inline constexpr RegisterDescriptor kYextrHdrMode{"pdp", "yextr_hdr_mode", 0xE00};
// The four switches i_mpd_on, i_af_cross, i_wdr_on and i_wdr_split_on have their counterparts in
// PdpRequirements and so hold for a whole context. The binning, coefficients and shifts that go
// with them change by frame; they are members of PdpFrameConfig and are left out here.
inline constexpr RegisterDescriptor kIMpdOn{"pdp", "i_mpd_on", 0xF00};
inline constexpr RegisterDescriptor kIAfCross{"pdp", "i_af_cross", 0xF04};
inline constexpr RegisterDescriptor kICol{"pdp", "i_col", 0xF10};
inline constexpr RegisterDescriptor kIWdrOn{"pdp", "i_wdr_on", 0xF14};
inline constexpr RegisterDescriptor kIWdrSplitOn{"pdp", "i_wdr_split_on", 0xF28};
inline constexpr RegisterDescriptor kIRow{"pdp", "i_row", 0xF30};
// Main and sub each have a bypass register, while PdpFrameConfig has the single flag crop_bypass.
// That flag is not named after a register, so both are listed here.
inline constexpr RegisterDescriptor kCropRoiMainBypass{"pdp", "crop_roi_main_bypass", 0x1100};
inline constexpr RegisterDescriptor kCropRoiSubBypass{"pdp", "crop_roi_sub_bypass", 0x1104};
inline constexpr RegisterDescriptor kPdstatSatOn{"pdp", "pdstat_sat_on", 0x1C00};
inline constexpr RegisterDescriptor kPdstatXcorHOn{"pdp", "pdstat_xcor_h_on", 0x1DA8};
// Enable and first address are 0x50 apart, as they are in the two read DMAs below.
inline constexpr RegisterDescriptor kWdmaStatEn{"pdp", "wdma_stat_en", 0x2000};
inline constexpr RegisterDescriptor kWdmaStatImgBaseAddr1pFro0{"pdp", "wdma_stat_img_base_addr_1p_fro0", 0x2050};

// The two scalers.
inline constexpr RegisterDescriptor kQhdrConfig{"pdp", "qhdr_config", 0x1A04};
// Qhdr halves both sides: an input of 4096x3072 leaves it as 2048x1536. CheckLicInputRequirement
// makes sure that the halved width is still a multiple of 4.
inline constexpr RegisterDescriptor kQhdrImgWidth{"pdp", "qhdr_img_width", 0x1A08};
inline constexpr RegisterDescriptor kQhdrImgHeight{"pdp", "qhdr_img_height", 0x1A0C};
// Where Qhdr has one register for the width and one for the height, this scaler has a single
// register for each size or position. It also tells apart the source window, the destination and a
// crop of the output.
inline constexpr RegisterDescriptor kMnscCtrl{"pdp", "mnsc_ctrl", 0x2600};
inline constexpr RegisterDescriptor kMnscVInitPhaseOffset{"pdp", "mnsc_v_init_phase_offset", 0x2604};
inline constexpr RegisterDescriptor kMnscInputSize{"pdp", "mnsc_input_size", 0x2608};
inline constexpr RegisterDescriptor kMnscSrcPos{"pdp", "mnsc_src_pos", 0x260C};
inline constexpr RegisterDescriptor kMnscSrcSize{"pdp", "mnsc_src_size", 0x2610};
inline constexpr RegisterDescriptor kMnscDstSize{"pdp", "mnsc_dst_size", 0x2614};
inline constexpr RegisterDescriptor kMnscOutCropPos{"pdp", "mnsc_out_crop_pos", 0x2620};
inline constexpr RegisterDescriptor kMnscOutCropSize{"pdp", "mnsc_out_crop_size", 0x2624};

// The shadow registers' engine.
inline constexpr RegisterDescriptor kCorexEnable{"pdp", "corex_enable", 0x2F00};
inline constexpr RegisterDescriptor kCorexFastMode{"pdp", "corex_fast_mode", 0x2F08};
// Update type and update mode are listed for both 0 and 1, but the copy from the IP for 0 alone.
inline constexpr RegisterDescriptor kCorexUpdateType0{"pdp", "corex_update_type_0", 0x2F0C};
inline constexpr RegisterDescriptor kCorexUpdateType1{"pdp", "corex_update_type_1", 0x2F10};
inline constexpr RegisterDescriptor kCorexUpdateMode0{"pdp", "corex_update_mode_0", 0x2F14};
inline constexpr RegisterDescriptor kCorexUpdateMode1{"pdp", "corex_update_mode_1", 0x2F18};
inline constexpr RegisterDescriptor kCorexCopyFromIp0{"pdp", "corex_copy_from_ip_0", 0x2F24};
inline constexpr RegisterDescriptor kCorexTypeWrite{"pdp", "corex_type_write", 0x2F48};
inline constexpr RegisterDescriptor kCorexTypeWriteTrigger{"pdp", "corex_type_write_trigger", 0x2F4C};

// The glue block.
inline constexpr RegisterDescriptor kLhGlueCon{"pdp", "LH_GLUE_CON", 0x490};
// The glue offsets 0x490, 0x49C and 0x434 fall into 0x400 to 0x4FC, where a core has its stream
// generator, and the descriptors carry the same "pdp". Only the block index tells them apart: sent
// to a core's block instead of kGlueBlock, such a write would land in the generator's range.
inline constexpr RegisterDescriptor kLhGlueConType{"pdp", "LH_GLUE_CON_TYPE", 0x49C};
inline constexpr RegisterDescriptor kPdpVcCon{"pdp", "PDP_VC_CON0", 0x434, kNumCores};

// Offset 0x0 is also that of kGlobalEnable, so this must go to kZ3aaBlock and never to a core.
inline constexpr RegisterDescriptor kZ3aaUserCon0{"z3aa", "Z3AA_USER_CON0", 0x0};
// Has the same name and offset, 0xC, as the cores' kSwReset; the block it is sent to decides what
// is reset.
inline constexpr RegisterDescriptor kIppSwReset{"ipp", "sw_reset", 0xC};
inline constexpr RegisterDescriptor kIppInputStopStall{"ipp", "cinfifo_ipp_0_input_stop_stall", 0x430};

// One output of a core towards a neighbour. The three instances below are laid out alike, with the
// dimensions at +0x4 and the error enable at +0x44 from the enable, so code that takes this struct
// can serve each of them.
struct OutputRegisters {
  // The instances are initialised by position, and all members have one type, so a changed order
  // would compile and swap registers silently.
  RegisterDescriptor enable, image_dimensions, error_enable;
};
inline constexpr OutputRegisters kIppOutput{{"pdp", "cinfifo_output_cinfifo_enable", 0x900},
                                            {"pdp", "cinfifo_output_image_dimensions", 0x904},
                                            {"pdp", "cinfifo_output_error_enable", 0x944}};
inline constexpr OutputRegisters kZ3aaBayerOutput{{"pdp", "cinfifo_output_3aab_cinfifo_enable", 0x2800},
                                                  {"pdp", "cinfifo_output_3aab_image_dimensions", 0x2804},
                                                  {"pdp", "cinfifo_output_3aab_error_enable", 0x2844}};
inline constexpr OutputRegisters kZ3aaYOutput{{"pdp", "cinfifo_output_3aay_cinfifo_enable", 0x2900},
                                              {"pdp", "cinfifo_output_3aay_image_dimensions", 0x2904},
                                              {"pdp", "cinfifo_output_3aay_error_enable", 0x2944}};

// One read DMA. Both instances have the same layout from their enable on: format +0x10, width
// +0x20, height +0x24, stride +0x28, line gap +0x44, address +0x50. For Bayer that makes 0x2200 +
// 0x50 = 0x2250.
struct ReadDmaRegisters {
  // Filled by position as well; stride and line gap are neighbours here and easily exchanged.
  RegisterDescriptor enable, data_format, width, height, stride, line_gap, address;
};
inline constexpr ReadDmaRegisters kRdmaBayer{{"pdp", "rdma_bayer_en", 0x2200},
                                             {"pdp", "rdma_bayer_data_format", 0x2210},
                                             {"pdp", "rdma_bayer_width", 0x2220},
                                             {"pdp", "rdma_bayer_height", 0x2224},
                                             {"pdp", "rdma_bayer_img_stride_1p", 0x2228},
                                             {"pdp", "rdma_bayer_linegap", 0x2244},
                                             {"pdp", "rdma_bayer_img_base_addr_1p_fro0", 0x2250}};
// The second reader, 0x200 above the Bayer one.
inline constexpr ReadDmaRegisters kRdmaAf{{"pdp", "rdma_af_en", 0x2400},
                                          {"pdp", "rdma_af_data_format", 0x2410},
                                          {"pdp", "rdma_af_width", 0x2420},
                                          {"pdp", "rdma_af_height", 0x2424},
                                          {"pdp", "rdma_af_img_stride_1p", 0x2428},
                                          {"pdp", "rdma_af_linegap", 0x2444},
                                          {"pdp", "rdma_af_img_base_addr_1p_fro0", 0x2450}};
// Lies inside the Bayer reader's range, at +0x40, but stays out of ReadDmaRegisters because no
// counterpart is listed for the other reader.
inline constexpr RegisterDescriptor kRdmaBayerMaxMo{"pdp", "rdma_bayer_max_mo", 0x2240};

}  // namespace rezaz::pdp
