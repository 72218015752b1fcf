// The registers of the ring over which blocks pass image lines to each other; VotfDriver has one set for each block.
#pragma once

#include <cstdint>
#include <string_view>

#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

enum class VotfIp : int32_t {  // a block's port on the ring
  kInvalid = -1,
  kCsis = 0,
  kPdp = 1,
  kDns = 3,
  kTnr = 4,
  kItsc = 7,
  kMcsc = 8,
  kGdc0 = 10,
  kGdc1 = 12,
  kScsc = 13,
  kRgbp = 14,
  kYuvp = 15,
  kZse = 16,
};
std::string_view BlockIdToString(VotfIp ip);  // "CSIS"

// What the chip gives a port.
struct VotfIpInfo {
  VotfIp ip = VotfIp::kInvalid;
  std::string_view name;
  uint8_t num_write_dma = 0;
  uint8_t num_read_dma = 0;
  uint8_t extra_lines = 0;
  uint8_t process_lines = 0;
  uint16_t base_address = 0;  // its identity on the ring of later chips; 0: none
};
StatusOr<VotfIpInfo> GetVotfIpInfo(VotfIp ip);

struct VotfLinkSettings {  // of one image plane
  uint16_t lines_count = 0;
  BufferCompression compression = BufferCompression::kNone;
};

// One block's connection to the ring: a transmitter for each of its write DMAs, a receiver for each read DMA.
class VotfC2Serv {
 public:
  VotfC2Serv(VotfIp ip, uint8_t register_block_id, ChipRevision chip_revision, uint8_t num_write_dma,
             uint8_t num_read_dma, uint8_t process_lines);

  Status ConfigureLocalIp(QmisClient* client);
  Status EnableRing(QmisClient* client, bool enable);
  Status ResetIp(QmisClient* client);
  Status BuildCleanupTransactionForFlush(QmisClient* client);
  Status BuildCleanupTransactionForSwReset(QmisClient* client);
  Status ConfigureWriteChannel(QmisClient* client, int32_t producer_dma, VotfIp consumer, int32_t consumer_dma,
                               const VotfLinkSettings& settings);
  Status ConfigureReadChannel(QmisClient* client, int32_t consumer_dma, VotfIp producer, int32_t producer_dma,
                              const VotfLinkSettings& settings);
  Status FlushWriteChannel(QmisClient* client, int32_t producer_dma, VotfIp consumer, int32_t consumer_dma);
  Status FlushReadChannel(QmisClient* client, int32_t consumer_dma, VotfIp producer, int32_t producer_dma);

 private:
  Status SubmitCleanup(QmisClient* client, TransactionBuilder& cleanup) const;

  VotfIpInfo info_;
  const uint8_t block_;
  const ChipRevision chip_revision_;
};

}  // namespace rezaz
