// The merge block's registers that more than one file names.
#pragma once

#include <cstdint>

#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::ztnr_merge {

inline constexpr int32_t kBlock = 0;

inline constexpr RegisterDescriptor kMergeOff{"ztnr_merge", "ztnr_merge_off", 0x3288};
inline constexpr RegisterDescriptor kZsharpConfig{"ztnr_merge", "zsharp_config", 0x3308};
// The sharpener's DMA keeps the address that it wrote to, by which its frame is told.
inline constexpr RegisterDescriptor kSharpenedImageAddress{"ztnr_merge", "wdma_zsharp_img_base_addr_1p_fro0", 0x3050};

inline constexpr uint32_t kMaxOutstanding = 256;  // transfers of a DMA
inline constexpr uint32_t kReadBurst = 4;
inline constexpr uint32_t kWriteBurst = 16;

}  // namespace rezaz::ztnr_merge
