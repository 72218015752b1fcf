// The registers that every image DMA of the back-end blocks has, from the base of its group, and the writes that they
// take alike. The caller sets the builder's base offset to that of the group.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "fmt/format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::dma {

inline constexpr RegisterDescriptor kEnable{"dma", "enable", 0x00};
inline constexpr RegisterDescriptor kCompCtrl{"dma", "comp_ctrl", 0x04};
inline constexpr RegisterDescriptor kDataFormat{"dma", "data_format", 0x10};
inline constexpr RegisterDescriptor kCompLossyByte32num{"dma", "comp_lossy_byte32num", 0x18};
inline constexpr RegisterDescriptor kWidth{"dma", "width", 0x20};
inline constexpr RegisterDescriptor kHeight{"dma", "height", 0x24};
inline constexpr RegisterDescriptor kStride{"dma", "stride", 0x28, 3};  // by plane
inline constexpr RegisterDescriptor kStrideHeader{"dma", "stride_header", 0x34, 2};
inline constexpr RegisterDescriptor kVotfEn{"dma", "votf_en", 0x3C};
inline constexpr RegisterDescriptor kMaxMo{"dma", "max_mo", 0x40};
inline constexpr RegisterDescriptor kMaxBl{"dma", "max_bl", 0x48};
inline constexpr RegisterDescriptor kBusinfo{"dma", "businfo", 0x4C};
// By plane, then by frame of the batch.
inline constexpr std::array<RegisterDescriptor, 3> kImgBaseAddr{{{"dma", "img_base_addr_1p_fro", 0x50, 16},
                                                                 {"dma", "img_base_addr_2p_fro", 0x90, 16},
                                                                 {"dma", "img_base_addr_3p_fro", 0xD0, 16}}};
inline constexpr std::array<RegisterDescriptor, 2> kHeaderBaseAddr{
    {{"dma", "header_base_addr_1p_fro", 0x110, 16}, {"dma", "header_base_addr_2p_fro", 0x150, 16}}};

inline constexpr RegisterField kYuvFormatField{8, 6};
inline constexpr RegisterField kLossySizeField{0, 4};
inline constexpr RegisterField kSizeField{0, 14};
inline constexpr RegisterField kStrideField{0, 17};
inline constexpr RegisterField kHeaderStrideField{0, 9};

// Of kCompCtrl.
inline constexpr uint32_t kCompressLossless = 1;
inline constexpr uint32_t kCompressLossy = 2;
inline constexpr uint32_t kCompressGpuTile = 1 << 2;
inline constexpr uint32_t kAligned64Bytes = 1 << 3;

// InvalidArgument for what the registers would cut short. `stride` is the longest of the planes'.
inline Status CheckFits(Size size, int32_t stride) {
  const auto fits = [](int32_t value, RegisterField field) { return value > 0 && field(value) == value; };
  if (fits(size.width, kSizeField) && fits(size.height, kSizeField) && fits(stride, kStrideField)) return OkStatus();
  return InvalidArgumentError(
      fmt::format("A DMA cannot take {}x{} with a stride of {} bytes", size.width, size.height, stride));
}

inline void WriteSize(IoEntryBuilder& io, int32_t block, Size size) {
  io.Write(block, kWidth, kSizeField(size.width)).Write(block, kHeight, kSizeField(size.height));
}

// One value for each plane, from the first on.
inline void WriteStrides(IoEntryBuilder& io, int32_t block, std::initializer_list<int32_t> strides) {
  for (uint32_t plane = 0; const int32_t stride : strides) io.Write(block, kStride[plane++], kStrideField(stride));
}

inline void WriteHeaderStrides(IoEntryBuilder& io, int32_t block, std::span<const int32_t> strides) {
  for (uint32_t k = 0; k < strides.size(); ++k) io.Write(block, kStrideHeader[k], kHeaderStrideField(strides[k]));
}

// `registers` is kImgBaseAddr or kHeaderBaseAddr.
inline void WriteAddresses(IoEntryBuilder& io, int32_t block, std::span<const RegisterDescriptor> registers,
                           uint32_t frame, std::span<const uint64_t> addresses) {
  for (size_t k = 0; k < addresses.size(); ++k) io.Write(block, registers[k][frame], addresses[k] & UINT32_MAX);
}

}  // namespace rezaz::dma
