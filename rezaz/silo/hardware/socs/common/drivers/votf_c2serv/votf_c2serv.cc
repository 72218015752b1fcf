#include "rezaz/silo/hardware/socs/common/drivers/votf_c2serv/votf_c2serv.h"

#include <algorithm>

#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {
namespace {

using enum VotfIp;

constexpr VotfIpInfo kIps[] = {
    {kCsis, "CSIS", 14, 0, 0, 1},
    {kPdp, "PDP", 0, 4, 0, 1},
    {kDns, "DNS", 0, 1, 0, 1},
    {kTnr, "TNR", 0, 2, 16, 32, 0x1CC5},
    {kItsc, "ITSC", 9, 0, 0, 1},
    {kMcsc, "MCSC", 0, 4, 0, 1, 0x1D05},
    {kGdc0, "GDC0", 2, 0, 0, 64, 0x1D45},
    {kGdc1, "GDC1", 2, 0, 0, 64, 0x1D48},
    {kScsc, "SCSC", 0, 3, 0, 1},
    {kRgbp, "RGBP", 1, 0, 0, 1, 0x1C46},
    {kYuvp, "YUVP", 2, 0, 0, 1, 0x1C86},
    {kZse, "ZSE", 0, 2, 0, 1, 0x1D85},
};

constexpr RegisterDescriptor kRingClkEn{"votf", "c2com_ring_clk_en", 0x0C};
constexpr RegisterDescriptor kRingEnable{"votf", "c2com_ring_enable", 0x10};
constexpr RegisterDescriptor kLocalIp{"votf", "c2com_local_ip", 0x14};
constexpr RegisterDescriptor kSwReset{"votf", "sw_reset", 0x18};
constexpr RegisterDescriptor kSelRegister{"votf", "sel_register", 0x24};
constexpr RegisterDescriptor kSelRegisterMode{"votf", "sel_register_mode", 0x28};

// Within a transmitter channel.
constexpr RegisterDescriptor kTwsEnable{"votf_tws", "enable", 0x00};
constexpr RegisterDescriptor kTwsLimit{"votf_tws", "limit", 0x04};
constexpr RegisterDescriptor kTwsDest{"votf_tws", "dest", 0x08};
constexpr RegisterDescriptor kTwsLinesInToken{"votf_tws", "lines_in_token", 0x0C};
constexpr RegisterDescriptor kTwsFlush{"votf_tws", "flush", 0x10};
constexpr RegisterField kDestIp{4, 4};
constexpr RegisterField kDestDma{0, 4};

// Within a receiver channel.
constexpr RegisterDescriptor kTrsEnable{"votf_trs", "enable", 0x00};
constexpr RegisterDescriptor kTrsRecoverConfig{"votf_trs", "connection_lost_recover_config", 0x04};
constexpr RegisterDescriptor kTrsLimit{"votf_trs", "limit", 0x08};
constexpr RegisterDescriptor kTrsLinesInFirstToken{"votf_trs", "lines_in_first_token", 0x14};
constexpr RegisterDescriptor kTrsLinesInToken{"votf_trs", "lines_in_token", 0x18};
constexpr RegisterDescriptor kTrsLinesCount{"votf_trs", "lines_count", 0x1C};
constexpr RegisterDescriptor kTrsFlush{"votf_trs", "flush", 0x20};

constexpr int32_t kNumChannels = 16;
constexpr int32_t kLinesPerCompressedBlock = 4;

constexpr int64_t Transmitter(int32_t k) { return k < 9 ? 0x100 + 0x1C * k : 0x200 + 0x1C * (k - 9); }
constexpr int64_t Receiver(int32_t k) { return 0x300 + 0x100 * (k / 5) + 0x2C * (k % 5); }

void AppendFlushOfAllChannels(IoEntryBuilder& io, int32_t block) {
  for (int32_t k = 0; k < kNumChannels; ++k) io.SetBaseOffset(Receiver(k)).Write(block, kTrsFlush, 1);
  for (int32_t k = 0; k < kNumChannels; ++k) io.SetBaseOffset(Transmitter(k)).Write(block, kTwsFlush, 1);
  io.SetBaseOffset(0);
}

void AppendReset(IoEntryBuilder& io, int32_t block) {
  io.Write(block, kSwReset, 1).Poll(block, kSwReset, 0, 1, Milliseconds(5));
}

Status CheckDmaIds(const VotfIpInfo& producer, int32_t producer_dma, const VotfIpInfo& consumer, int32_t consumer_dma) {
  if (producer_dma >= 0 && producer_dma < producer.num_write_dma && consumer_dma >= 0 &&
      consumer_dma < consumer.num_read_dma)
    return OkStatus();
  return InvalidArgumentError(StrCat("invalid dma id: producer = ", producer_dma, " consumer = ", consumer_dma));
}

// What a block takes or gives at once. DMA 0 carries luma; the others carry chroma, which has half the lines.
int32_t LinesAtOnce(const VotfIpInfo& ip, int32_t dma) {
  return dma == 0 ? ip.extra_lines + ip.process_lines : ip.process_lines / 2;
}

}  // namespace

StatusOr<VotfIpInfo> GetVotfIpInfo(VotfIp ip) {
  const auto found = std::ranges::find(kIps, ip, &VotfIpInfo::ip);
  if (found == std::end(kIps)) return NotFoundError("Votf Ip number not found!");
  return *found;
}

std::string_view BlockIdToString(VotfIp ip) { return GetVotfIpInfo(ip).value_or(VotfIpInfo{.name = "Invalid"}).name; }

VotfC2Serv::VotfC2Serv(VotfIp ip, uint8_t register_block_id, ChipRevision chip_revision, uint8_t num_write_dma,
                       uint8_t num_read_dma, uint8_t process_lines)
    : info_(GetVotfIpInfo(ip).value_or(VotfIpInfo{.ip = ip})),
      block_(register_block_id),
      chip_revision_(chip_revision) {
  info_.num_write_dma = num_write_dma;
  info_.num_read_dma = num_read_dma;
  info_.process_lines = process_lines;
  LOG(INFO) << StrCat("chip revision = ", chip_revision, ", votf ip number = ", ip, ", register block id = ", block_);
  LOG(INFO) << StrCat("num write dma = ", num_write_dma, ", num read dma = ", num_read_dma,
                      ", process lines = ", process_lines);
}

Status VotfC2Serv::ConfigureLocalIp(QmisClient* client) {
  if (info_.ip == kInvalid) return InvalidArgumentError("ERROR on config ip! votf ip not initiated");
  if (chip_revision_ <= ChipRevision::kRuzProA0)
    return client->RegisterWrite(block_, kLocalIp, RegisterField{0, 4}(static_cast<uint32_t>(info_.ip)));
  if (info_.base_address == 0) return InternalError(StrCat("Failed to get base addr for ", BlockIdToString(info_.ip)));
  return client->RegisterWrite(block_, kLocalIp, info_.base_address);
}

Status VotfC2Serv::EnableRing(QmisClient* client, bool enable) {
  IoEntryBuilder io(client);
  if (enable) io.Write(block_, kSelRegisterMode, 1).Write(block_, kSelRegister, 1);
  return io.Write(block_, kRingClkEn, enable).Write(block_, kRingEnable, enable).Submit().status();
}

Status VotfC2Serv::ResetIp(QmisClient* client) {
  IoEntryBuilder io(client);
  AppendFlushOfAllChannels(io, block_);
  AppendReset(io, block_);
  return io.Submit().status();
}

Status VotfC2Serv::BuildCleanupTransactionForFlush(QmisClient* client) {
  TransactionBuilder cleanup(client);
  AppendFlushOfAllChannels(cleanup, block_);
  return Annotate(SubmitCleanup(client, cleanup), "BuildCleanupTransactionForFlush failed");
}

Status VotfC2Serv::BuildCleanupTransactionForSwReset(QmisClient* client) {
  TransactionBuilder cleanup(client);
  cleanup.Write(block_, kRingClkEn, 0).Write(block_, kRingEnable, 0);
  AppendReset(cleanup, block_);
  return Annotate(SubmitCleanup(client, cleanup), "BuildCleanupTransactionForSwReset failed");
}

Status VotfC2Serv::SubmitCleanup(QmisClient* client, TransactionBuilder& cleanup) const {
  constexpr EventId kCleanupDone = TxEvent(1);
  constexpr EventId kCleanupFailed = TxErrorEvent(2);
  cleanup.SetTriggerEventId(kClientCleanupEvent).SetRunInEventContext(false);
  return cleanup.SetEmitSuccessEventId(kCleanupDone)
      .SetEmitErrorEventId(kCleanupFailed)
      .BuildAndSubmit(client)
      .status();
}

Status VotfC2Serv::ConfigureWriteChannel(QmisClient* client, int32_t producer_dma, VotfIp consumer,
                                         int32_t consumer_dma, const VotfLinkSettings& settings) {
  ASSIGN_OR_RETURN(const VotfIpInfo peer, GetVotfIpInfo(consumer));
  RETURN_IF_ERROR(CheckDmaIds(info_, producer_dma, peer, consumer_dma));
  // A producer that gives fewer lines at once than the consumer takes collects them in a token.
  const int32_t wanted = LinesAtOnce(peer, producer_dma);
  int32_t lines = LinesAtOnce(info_, producer_dma) < wanted ? wanted : 1;
  if (IsHbwcBufferCompression(settings.compression)) lines /= kLinesPerCompressedBlock;

  IoEntryBuilder io(client);
  io.SetBaseOffset(Transmitter(producer_dma));
  io.Write(block_, kTwsLimit, 1);
  io.Write(block_, kTwsDest, kDestIp(static_cast<uint32_t>(consumer)) | kDestDma(consumer_dma));
  io.Write(block_, kTwsLinesInToken, std::max(lines, 1));
  io.Write(block_, kTwsEnable, 1);
  return io.Submit().status();
}

Status VotfC2Serv::ConfigureReadChannel(QmisClient* client, int32_t consumer_dma, VotfIp producer, int32_t producer_dma,
                                        const VotfLinkSettings& settings) {
  ASSIGN_OR_RETURN(const VotfIpInfo peer, GetVotfIpInfo(producer));
  RETURN_IF_ERROR(CheckDmaIds(peer, producer_dma, info_, consumer_dma));
  const int32_t lines = std::max({LinesAtOnce(info_, consumer_dma), LinesAtOnce(peer, consumer_dma), 1});

  IoEntryBuilder io(client);
  io.SetBaseOffset(Receiver(consumer_dma));
  io.Write(block_, kTrsRecoverConfig, 1);
  io.Write(block_, kTrsLimit, 1);
  io.Write(block_, kTrsLinesInFirstToken, lines);
  io.Write(block_, kTrsLinesInToken, lines);
  io.Write(block_, kTrsLinesCount, settings.lines_count);
  io.Write(block_, kTrsEnable, 1);
  return io.Submit().status();
}

Status VotfC2Serv::FlushWriteChannel(QmisClient* client, int32_t producer_dma, VotfIp consumer, int32_t consumer_dma) {
  ASSIGN_OR_RETURN(const VotfIpInfo peer, GetVotfIpInfo(consumer));
  RETURN_IF_ERROR(CheckDmaIds(info_, producer_dma, peer, consumer_dma));
  return client->RegisterWrite(block_, Transmitter(producer_dma) + kTwsFlush.offset, 1);
}

Status VotfC2Serv::FlushReadChannel(QmisClient* client, int32_t consumer_dma, VotfIp producer, int32_t producer_dma) {
  ASSIGN_OR_RETURN(const VotfIpInfo peer, GetVotfIpInfo(producer));
  RETURN_IF_ERROR(CheckDmaIds(peer, producer_dma, info_, consumer_dma));
  return client->RegisterWrite(block_, Receiver(consumer_dma) + kTrsFlush.offset, 1);
}

}  // namespace rezaz
