#include "rezaz/silo/hardware/socs/ruz/drivers/votf/votf_driver.h"

#include <iterator>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

using enum VotfIp;

constexpr VotfIp kIpByRegisterBlock[] = {kCsis, kPdp, kDns, kTnr, kItsc, kMcsc, kGdc0, kGdc1, kScsc};

// When the process dies the kernel flushes the ring against the flow of the images, then resets it along the flow.
constexpr VotfIp kFlushOrder[] = {kMcsc, kScsc, kGdc0, kGdc1, kTnr, kItsc, kDns, kPdp, kCsis};
constexpr VotfIp kResetOrder[] = {kCsis, kPdp, kDns, kItsc, kTnr, kGdc0, kGdc1, kMcsc, kScsc};

}  // namespace

VotfDriver::VotfDriver(std::unique_ptr<QmisClient> client, ChipRevision chip_revision)
    : io_(std::move(client)), chip_revision_(chip_revision) {
  CHECK(io_ != nullptr) << "qmis_votf is nullptr";
}

VotfDriver::~VotfDriver() = default;

Status VotfDriver::PowerUp() {
  const PerfTrace trace(0, "VotfDriver-PowerUp");
  const MutexLock lock(mutex_);
  if (powered_) return OkStatus();
  RETURN_IF_ERROR(io_->DeviceEnable());
  const Status status = StartRing();
  powered_ = status.ok();
  if (!powered_) io_->DeviceDisable();
  return status;
}

Status VotfDriver::StartRing() {
  for (uint8_t block = 0; block < std::size(kIpByRegisterBlock); ++block) {
    ASSIGN_OR_RETURN(const VotfIpInfo info, GetVotfIpInfo(kIpByRegisterBlock[block]));
    connections_.try_emplace(info.ip, info.ip, block, chip_revision_, info.num_write_dma, info.num_read_dma,
                             info.process_lines);
  }
  for (auto& [ip, connection] : connections_)
    RETURN_IF_ERROR(connection.ResetIp(io_.get())) << "resetting " << BlockIdToString(ip);
  for (auto& [ip, connection] : connections_)
    RETURN_IF_ERROR(connection.EnableRing(io_.get(), true)) << "enabling " << BlockIdToString(ip);
  for (auto& [ip, connection] : connections_) RETURN_IF_ERROR(connection.ConfigureLocalIp(io_.get()));
  return ArmCleanups();
}

// Goes on where a failed attempt stopped.
Status VotfDriver::ArmCleanups() {
  constexpr size_t kNumFlushes = std::size(kFlushOrder);
  for (size_t& i = armed_cleanups_; i < kNumFlushes + std::size(kResetOrder); ++i) {
    RETURN_IF_ERROR(i < kNumFlushes
                        ? connections_.at(kFlushOrder[i]).BuildCleanupTransactionForFlush(io_.get())
                        : connections_.at(kResetOrder[i - kNumFlushes]).BuildCleanupTransactionForSwReset(io_.get()));
  }
  return OkStatus();
}

Status VotfDriver::PowerDown() {
  const PerfTrace trace(0, "VotfDriver-PowerDown");
  const MutexLock lock(mutex_);
  if (std::exchange(powered_, false)) io_->DeviceDisable();
  return OkStatus();
}

StatusOr<VotfC2Serv*> VotfDriver::Find(VotfIp ip) {
  const auto found = connections_.find(ip);
  if (found == connections_.end())
    return InvalidArgumentErrorBuilder() << "No VOTF connection for " << BlockIdToString(ip);
  return &found->second;
}

Status VotfDriver::Connect(VotfIp producer, int32_t producer_dma, VotfIp consumer, int32_t consumer_dma,
                           const VotfLinkSettings& settings) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(VotfC2Serv* const transmitter, Find(producer));
  ASSIGN_OR_RETURN(VotfC2Serv* const receiver, Find(consumer));
  RETURN_IF_ERROR(transmitter->ConfigureWriteChannel(io_.get(), producer_dma, consumer, consumer_dma, settings));
  return receiver->ConfigureReadChannel(io_.get(), consumer_dma, producer, producer_dma, settings);
}

Status VotfDriver::Flush(VotfIp producer, int32_t producer_dma, VotfIp consumer, int32_t consumer_dma) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(VotfC2Serv* const transmitter, Find(producer));
  ASSIGN_OR_RETURN(VotfC2Serv* const receiver, Find(consumer));
  RETURN_IF_ERROR(receiver->FlushReadChannel(io_.get(), consumer_dma, producer, producer_dma));
  return transmitter->FlushWriteChannel(io_.get(), producer_dma, consumer, consumer_dma);
}

}  // namespace rezaz
