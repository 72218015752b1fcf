// The receiver's register map, without that of the PHYs.
#pragma once

#include <cstdint>

#include "rezaz/api/time/time.h"
#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::csi {

inline constexpr uint32_t kCsiDeviceId = 1;
inline constexpr int32_t kCsisLinkNum = 8;
inline constexpr int32_t kNumEbufChannels = 4;
inline constexpr int32_t kNumPdpChannels = 3;
inline constexpr int32_t kNumLogicalChannels = 4;  // of a link, and of a write DMA
inline constexpr Duration kPollLimit = Milliseconds(5);

// Blocks 0 to 7 are the links.
inline constexpr int32_t kEbufBlock = 8;
inline constexpr int32_t kDmaBlock = 9;
inline constexpr int32_t kPhyBlock = 10;
inline constexpr int32_t kRoutingBlock = 11;

// A link.
inline constexpr RegisterDescriptor kVersion{"csis", "csis_version", 0x0};
inline constexpr RegisterDescriptor kCmnCtrl{"csis", "csis_cmn_ctrl", 0x4};
inline constexpr uint32_t kLinkSwReset = 1 << 1;
inline constexpr uint32_t kLinkParked = 1 << 20;
inline constexpr RegisterDescriptor kUpdateShadow{"csis", "csis_upd_sdw", 0xC};
inline constexpr RegisterDescriptor kIntSrc0{"csis", "csis_int_src0", 0x14};
inline constexpr RegisterDescriptor kIntMsk1{"csis", "csis_int_msk1", 0x18};
inline constexpr RegisterDescriptor kIntSrc1{"csis", "csis_int_src1", 0x1C};
inline constexpr RegisterDescriptor kIspConfig[] = {{"csis", "isp_config_ch0", 0x40},
                                                    {"csis", "isp_config_ch1", 0x50},
                                                    {"csis", "isp_config_ch2", 0x60},
                                                    {"csis", "isp_config_ch3", 0x70}};
inline constexpr RegisterDescriptor kIspResol[] = {{"csis", "isp_resol_ch0", 0x44},
                                                   {"csis", "isp_resol_ch1", 0x54},
                                                   {"csis", "isp_resol_ch2", 0x64},
                                                   {"csis", "isp_resol_ch3", 0x74}};
inline constexpr RegisterDescriptor kFrameCount{"csis", "frm_cnt_ch0", 0x500};
inline constexpr RegisterDescriptor kLrteConfig{"csis", "lrte_config", 0x600};
inline constexpr RegisterDescriptor kDbgOptionSuite{"csis", "dbg_option_suite", 0x690};
inline constexpr RegisterDescriptor kPhyCmnCtrl{"csis", "phy_cmn_ctrl", 0x704};

// The elastic buffer; the registers of channel n lie n strides behind these.
inline constexpr RegisterDescriptor kEbufCtrl{"csis_ebuf", "ebuf_ctrl", 0x0};
inline constexpr RegisterDescriptor kEbufNumOfCameras{"csis_ebuf", "ebuf_num_of_cameras", 0x4};
inline constexpr int32_t kEbufChannelStride = 0x20;
inline constexpr RegisterDescriptor kEbufCtrlEn{"csis_ebuf", "ebuf0_ctrl_en", 0x14};
inline constexpr RegisterDescriptor kEbufOutSyncCtrl{"csis_ebuf", "ebuf0_out_sync_ctrl", 0x18};
inline constexpr RegisterDescriptor kEbufLevelThreshold{"csis_ebuf", "ebuf0_buffer_level_threshold", 0x1C};
inline constexpr RegisterDescriptor kEbufGenFakeSignal{"csis_ebuf", "ebuf0_gen_fake_signal", 0x20};
inline constexpr RegisterDescriptor kEbufImageSize{"csis_ebuf", "ebuf0_chid0_size", 0x24};
inline constexpr RegisterDescriptor kEbufPdSize{"csis_ebuf", "ebuf0_chid1_size", 0x28};

// What all write DMAs share.
inline constexpr RegisterDescriptor kCmnDmaCtrl{"csis_dma", "csis_cmn_dma_ctrl", 0x8};
inline constexpr uint32_t kDmaSwReset = 1 << 0;
inline constexpr RegisterDescriptor kCmnDmaClkCtrl{"csis_dma", "csis_cmn_dma_clk_ctrl", 0x14};
inline constexpr RegisterDescriptor kCmnDmaCfgCsis1{"csis_dma", "csis_cmn_dma_cfg_csis1", 0x48};
inline constexpr RegisterDescriptor kCmnQurgentEn{"csis_dma", "csis_cmn_qurgent_en", 0xA0};

// Channel 0 of the write DMA "CsisDma0"; the others lie whole strides before and behind it.
inline constexpr int32_t kDmaInstanceStride = 0x1000;
inline constexpr int32_t kDmaChannelStride = 0x100;
inline constexpr uint32_t kNumDmaSlots = 32;
inline constexpr RegisterDescriptor kDmaCtrl{"csis_dma", "csis_dma0_ch0_ctrl", 0x7000};
// These fields are also in the active control word.
inline constexpr RegisterField kDmaEnable{0, 1};
inline constexpr RegisterField kDmaUpdatePointers{1, 1};
inline constexpr RegisterField kDmaFirstSlot{2, 5};
inline constexpr RegisterField kDmaSkipPointer{7, 5};

inline constexpr RegisterDescriptor kDmaFormat{"csis_dma", "csis_dma0_ch0_fmt", 0x7004};
inline constexpr RegisterDescriptor kDmaSkip{"csis_dma", "csis_dma0_ch0_skip", 0x7008};
inline constexpr RegisterDescriptor kDmaSkipSequence{"csis_dma", "csis_dma0_ch0_skip_seq", 0x700C};
inline constexpr RegisterDescriptor kDmaAddress{"csis_dma", "csis_dma0_ch0_addr1", 0x7010, kNumDmaSlots};
inline constexpr RegisterDescriptor kDmaActiveCtrl{"csis_dma", "csis_dma0_ch0_act_ctrl", 0x7090};
inline constexpr RegisterDescriptor kDmaResolution{"csis_dma", "csis_dma0_ch0_resol", 0x70A4};
inline constexpr RegisterDescriptor kDmaStride{"csis_dma", "csis_dma0_ch0_stride", 0x70A8};
inline constexpr RegisterDescriptor kDmaFrameCountSequence{"csis_dma", "csis_dma0_ch0_fcntseq", 0x70B0};
inline constexpr RegisterDescriptor kDmaFroFrame{"csis_dma", "csis_dma0_ch0_fro_frm", 0x70B8};
inline constexpr RegisterDescriptor kDmaFrameDequeueCount{"csis_dma", "csis_dma0_ch0_frm_deq_cnt", 0x70C4};

// That write DMA as a whole.
inline constexpr RegisterDescriptor kDmaDataCtrl{"csis_dma", "csis_dma0_data_ctrl", 0x7400};
inline constexpr RegisterDescriptor kDmaFroFrameNum{"csis_dma", "csis_dma0_fro_int_frame_num", 0x7420};
inline constexpr RegisterDescriptor kDmaHbwcCtrl{"csis_dma", "csis_dma0_hbwc_ctrl", 0x7440};
inline constexpr RegisterDescriptor kDmaHeaderAddress{"csis_dma", "csis_dma0_hbwc_header_addr1", 0x7444, kNumDmaSlots};
inline constexpr RegisterDescriptor kDmaHeaderStride{"csis_dma", "csis_dma0_hbwc_header_stride", 0x74C4};
inline constexpr RegisterDescriptor kDmaLossyBlockSize{"csis_dma", "csis_dma0_lossy_byte32num", 0x74D4};
inline constexpr RegisterDescriptor kDmaBwLimit0{"csis_dma", "csis_dma0_dma_bw_limit_0", 0x7560};
inline constexpr RegisterDescriptor kDmaBwLimit1{"csis_dma", "csis_dma0_dma_bw_limit_1", 0x7564};
inline constexpr RegisterDescriptor kDmaBwLimit2{"csis_dma", "csis_dma0_dma_bw_limit_2", 0x7568};

// Routing.
inline constexpr RegisterDescriptor kPdpInputSelect{"csi", "CSIS_SC_CON0", 0x408, kNumPdpChannels};  // an EBUF channel
inline constexpr uint32_t kNoPdpInput = 7;
// For each write DMA an EBUF channel, or a PDP channel on top of kFirstPdpWdmaInput.
inline constexpr RegisterDescriptor kWdmaInputSelect{"csi", "wdma_input_select", 0x414, 4};
inline constexpr uint32_t kFirstPdpWdmaInput = 8;
inline constexpr RegisterDescriptor kEbufInputSelect{"csi", "ebuf_input_select", 0x430, kNumEbufChannels};  // a link
inline constexpr RegisterDescriptor kPdpLinkEnable{"csi", "pdp_link_enable", 0x488};  // a byte for each PDP channel
inline constexpr RegisterDescriptor kLinkEnable{"csi", "link_enable", 0x500};         // a bit for each link

}  // namespace rezaz::csi
