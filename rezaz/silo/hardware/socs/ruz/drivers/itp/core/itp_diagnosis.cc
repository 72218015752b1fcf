#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_diagnosis.h"

#include <span>
#include <vector>

#include "fmt/format.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"

namespace rezaz {
namespace {

constexpr std::string_view kBlockNames[] = {"itp", "dns", "itsc"};
constexpr uint32_t kCrcSeed = 0x37;

// What follows the name in each of several consecutive registers.
using Suffixes = std::span<const std::string_view>;
constexpr std::string_view kAlone[] = {""};
constexpr std::string_view kFifo[] = {"_status", "_input_cnt", "_stall_cnt", "_fifo_fullness"};
constexpr std::string_view kTwo[] = {"_0", "_1"};
constexpr std::string_view kFour[] = {"_0", "_1", "_2", "_3"};

struct RegisterListEntry {
  int32_t block;
  std::string_view name;
  uint32_t offset = RegisterDescriptor::kNotPlaced;
  Suffixes suffixes = kAlone;

  RegisterDescriptor descriptor() const { return {kBlockNames[block], name, offset}; }
};

constexpr RegisterListEntry kCrcRegisters[] = {
    {kDnsBlock, "blc_stream_crc", 0x21FC},          {kDnsBlock, "wbg_stream_crc", 0x22FC},
    {kDnsBlock, "gamma_pre_stream_crc", 0x23FC},    {kDnsBlock, "hqdns_stream_crc", 0x25FC},
    {kDnsBlock, "l_gamma_rgb_stream_crc", 0x2EFC},  {kDnsBlock, "m_rgb2yuv420_stream_crc", 0x2BFC},
    {kDnsBlock, "l_rgb2yuv422_stream_crc", 0x2FFC}, {kDnsBlock, "yuv420to422_stream_crc", 0x30FC},
    {kDnsBlock, "rdma_bayer_img_crc_1p"},           {kItpBlock, "dmsc_stream_crc", 0x20FC},
    {kItpBlock, "edgedet_stream_crc", 0x38FC},      {kItpBlock, "nfltr_stream_crc", 0x37FC},
    {kItpBlock, "nsmix_stream_crc", 0x3AFC},        {kItpBlock, "prc_stream_crc", 0x35FC},
    {kItpBlock, "sharp_stream_crc", 0x36FC},        {kItpBlock, "skind_stream_crc", 0x33FC},
    {kItpBlock, "snadd_stream_crc", 0x3CFC},        {kItpBlock, "stk_stream_crc", 0x2EFC},
    {kItpBlock, "gamma_post_stream_crc", 0x21FC},   {kItpBlock, "gamma_rgb_stream_crc", 0x32FC},
    {kItpBlock, "ltm_gamma_stream_crc", 0x2BFC},
};

constexpr RegisterListEntry kOlderHangRegisters[] = {
    {kDnsBlock, "idleness_status", 0xF0C},
    {kDnsBlock, "corex_status_0", 0x62C},
    {kDnsBlock, "coutfifo_main_image_dimensions"},
    {kItpBlock, "idleness_status", 0xF0C},
    {kItpBlock, "corex_status_0", 0x62C},
    {kItscBlock, "apb_clk_gate_ctrl"},
    {kItscBlock, "scaler_reset_status"},
    {kItscBlock, "scaler_running_status"},
    {kItscBlock, "dma_running_status"},
    {kItscBlock, "scaler_input_status_0"},
    {kItscBlock, "input_img_size_0"},
    {kItscBlock, "scaler_interrupt_0"},
    {kItscBlock, "scaler_interrupt_mask_0"},
    {kDnsBlock, "rdma_bayer_width"},
    {kDnsBlock, "rdma_bayer_height"},
};

constexpr RegisterListEntry kProHangRegisters[] = {
    {kItpBlock, "byr_cinfifo0", 0x1014, kFifo},
    {kItpBlock, "byr_cinfifo1", 0x1114, kFifo},
    {kItpBlock, "yuv_coutfifo", 0x1214, kFifo},
    {kItpBlock, "idleness_status", 0xF0C},
    {kItpBlock, "corex_status", 0x62C, kTwo},
    {kItpBlock, "ip_stall_out_status", 0xF60, kFour},
    {kDnsBlock, "byr_cinfifo", 0x1014, kFifo},
    {kDnsBlock, "yuv_coutfifo1", 0x1214, kFifo},
    {kDnsBlock, "yuv_coutfifo0", 0x1314, kFifo},
    {kDnsBlock, "idleness_status", 0xF0C},
    {kDnsBlock, "corex_status", 0x62C, kTwo},
    {kDnsBlock, "ip_stall_out_status", 0xF60, kFour},
    {kItscBlock, "qch_status", 0xF08},
    {kItscBlock, "idleness_status", 0xF0C},
    {kItscBlock, "ip_busy_monitor", 0xF40, kFour},
    {kItscBlock, "ip_stall_out_status", 0xF60, kFour},
    {kItscBlock, "yuv_cinfifo_main", 0x1014, kFifo},
    {kItscBlock, "yuv_cinfifo_linear", 0x1114, kFifo},
    {kItscBlock, "yuv_coutfifo", 0x1214, kFifo},
    {kItscBlock, "stat_rdma_cl_mon_status", 0x17B0, kFour},
    {kItscBlock, "wdma0_mon_status", 0x21B0, kFour},
    {kItscBlock, "wdma1_mon_status", 0x23B0, kFour},
    {kItscBlock, "wdma2_mon_status", 0x25B0, kFour},
};

std::vector<RegisterListEntry> CrcRegistersOf(ChipRevision chip_revision) {
  std::vector<RegisterListEntry> list;
  for (const RegisterListEntry& entry : kCrcRegisters) {
    if (!IsPro(chip_revision) || entry.descriptor().IsPlaced()) list.push_back(entry);
  }
  return list;
}

std::string DumpRegisterList(std::string_view title, QmisClient& client, std::span<const RegisterListEntry> list) {
  std::string text = fmt::format("======== Dumping Registers ({}) << Start ========\n", title);
  for (const RegisterListEntry& entry : list) {
    for (uint32_t k = 0; k < entry.suffixes.size(); ++k) {
      const StatusOr<uint64_t> value = client.RegisterRead(entry.block, entry.descriptor()[k]);
      text += fmt::format("{}::{}{}: {}\n", kBlockNames[entry.block], entry.name, entry.suffixes[k],
                          value.ok() ? fmt::format("{:#x}", *value) : value.status().ToString());
    }
  }
  return text + fmt::format("======== Dumping Registers ({}) << End ========\n", title);
}

}  // namespace

void EnableCrc(ChipRevision chip_revision, IoEntryBuilder& io) {
  io.SetBaseOffset(0);
  for (const RegisterListEntry& entry : CrcRegistersOf(chip_revision))
    io.Write(entry.block, entry.descriptor(), kCrcSeed);
}

std::string DumpCrc(ChipRevision chip_revision, QmisClient& client, int64_t frame_number) {
  return DumpRegisterList(fmt::format("CRC values for frame {} ", frame_number), client, CrcRegistersOf(chip_revision));
}

std::string DumpHangRegisters(ChipRevision chip_revision, QmisClient& client, std::string_view title) {
  if (!IsPro(chip_revision)) return DumpRegisterList(title, client, kOlderHangRegisters);
  return DumpRegisterList(title, client, kProHangRegisters);
}

}  // namespace rezaz
