// The registers that the warp engines of both chips have, as far as more than one file names them.
#pragma once

#include <cstdint>

#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::gdc {

inline constexpr int32_t kBlock = 0;

inline constexpr RegisterDescriptor kVotf{"gdc", "gdc_votf", 0x1CD8};

// One plane of a DMA. `base` is the first of 16, one for each frame of a batch.
struct PlaneRegisters {
  RegisterDescriptor stride;
  RegisterDescriptor base;
};

struct DmaRegisters {
  PlaneRegisters luma;
  PlaneRegisters chroma;
  PlaneRegisters luma_header;
  PlaneRegisters chroma_header;
};

inline constexpr DmaRegisters kReadDma = {
    {{"gdc", "rdma_stride_lum", 0x1CB4}, {"gdc", "rdma_base_lum", 0x1F00}},
    {{"gdc", "rdma_stride_chroma", 0x1CB8}, {"gdc", "rdma_base_chroma", 0x1F40}},
    {{"gdc", "rdma_stride_header_lum", 0x1CBC}, {"gdc", "rdma_header_base_lum", 0x1F80}},
    {{"gdc", "rdma_stride_header_chroma", 0x1CC0}, {"gdc", "rdma_header_base_chroma", 0x1FC0}},
};

inline constexpr DmaRegisters kWriteDma = {
    {{"gdc", "wdma_stride_lum", 0x1C20}, {"gdc", "wdma_base_lum", 0x1E00}},
    {{"gdc", "wdma_stride_chroma", 0x1C24}, {"gdc", "wdma_base_chroma", 0x1E40}},
    {{"gdc", "wdma_stride_header_lum", 0x1C28}, {"gdc", "wdma_header_base_lum", 0x1E80}},
    {{"gdc", "wdma_stride_header_chroma", 0x1C2C}, {"gdc", "wdma_header_base_chroma", 0x1EC0}},
};

}  // namespace rezaz::gdc
