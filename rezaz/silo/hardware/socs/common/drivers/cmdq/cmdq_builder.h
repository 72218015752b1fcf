// Register programs for the command queues of the Pro chip's blocks, and the format in which those read them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/common/drivers/cmdq/hw_buffer_backed_mem.h"
#include "rezaz/silo/hardware/socs/common/drivers/cmdq/register_program_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/cmdq/cmdq_instances.h"

namespace rezaz {

struct CmdqHeader {  // as the hardware reads it
  static constexpr int32_t kMaxRegEntries = 16;

  uint32_t control = 0x00090000;  // address and value pairs
  uint32_t payload_address = 0;
  uint32_t register_address = 0;  // of the first payload word, when the payload has values only
  uint32_t type_map = 0;          // two bits for each payload word

  void SetAddressType(uint32_t type);  // 0 to 2
  void SetTypeMap(uint32_t map);
};

struct CmdqPayloadChunk {
  static constexpr int32_t kMaxRegAndPayloadEntries = 16;
  std::array<uint32_t, kMaxRegAndPayloadEntries> words;
};

struct RegisterWriteRecord {
  int32_t block_id = 0;
  uint32_t offset = 0;
  std::vector<uint32_t> values;
  bool flag = false;
};
using RegisterWriteRecorder = std::vector<RegisterWriteRecord>;

// A register program that a block fetches from memory by itself. Reserve, write, build; once.
class CmdqBuilder : public RegisterProgramBuilder {
 public:
  // Instances 6 and 7 are the warp engines. What is written is noted in `recorder`, if there is one.
  CmdqBuilder(int32_t instance, std::shared_ptr<QmisClient> io, std::shared_ptr<Allocator> header_allocator,
              std::shared_ptr<Allocator> payload_allocator, std::shared_ptr<RegisterWriteRecorder> recorder = nullptr);
  ~CmdqBuilder() override;

  // One header and one chunk for every eight writes, one header for every 64 bytes of memory, and two of each to spare.
  // Running out is fatal; memory that the kernel does not give is an error.
  Status Reserve(uint32_t num_headers, uint32_t num_payload_chunks);
  CmdqBuilder& Write(const RegisterDescriptor& reg, uint32_t value) override;
  // Consecutive registers. The block reads `memory` itself whenever the program runs: it outlives the program.
  template <typename T>
  CmdqBuilder& WriteBytes(const RegisterDescriptor& reg, const HwBufferBackedMem<T>& memory) {
    return WriteMemory(reg, memory, memory.GetDmaAddr(), reinterpret_cast<const uint32_t*>(memory.GetCpuAddr()));
  }

  // The register writes that hand the program to the block's queue for 1 to 16 frames. They can be submitted again and
  // again while the builder lives.
  StatusOr<IoEntryVec> Build(int32_t fro_frame_num, bool flag = true);
  StatusOr<IoEntryVec> Build() override { return Build(1, true); }
  void SetBlockId(int32_t block_id) override { block_id_ = block_id; }  // for the recorder; not called yet

  // A command queue only writes, and only from memory that it can reach: these are fatal.
  CmdqBuilder& WriteBytes(const RegisterDescriptor& reg, uint64_t size, const void* bytes) override;
  CmdqBuilder& Modify(const RegisterDescriptor& reg, uint32_t value, uint32_t mask) override;
  CmdqBuilder& Poll(const RegisterDescriptor& reg, uint32_t value, uint32_t mask, Duration timeout) override;
  CmdqBuilder& Read(const RegisterDescriptor& reg) override;
  Status Submit() override;

 private:
  CmdqBuilder& WriteMemory(const RegisterDescriptor& reg, const HwBuffer& memory, uint64_t dma_address,
                           const uint32_t* words);
  void CheckReserved() const;
  void NextHeader();  // seals the current header, unless it is empty, and takes the next
  CmdqHeader& header() { return *header_pool_->GetCpuAddr(header_pool_index_); }

  const CmdqInstance instance_;
  const std::shared_ptr<QmisClient> io_;
  const std::shared_ptr<Allocator> header_allocator_;
  const std::shared_ptr<Allocator> payload_allocator_;
  const std::shared_ptr<RegisterWriteRecorder> recorder_;
  int32_t block_id_ = 0;

  std::shared_ptr<HwBufferBackedMem<CmdqHeader>> header_pool_;
  std::shared_ptr<HwBufferBackedMem<CmdqPayloadChunk>> payload_pool_;
  int32_t header_pool_index_ = -1;
  int32_t payload_pool_index_ = -1;
  int32_t index_ = -1;  // the next free word of the current chunk; -1 before the first header
  bool built_ = false;
};

}  // namespace rezaz
