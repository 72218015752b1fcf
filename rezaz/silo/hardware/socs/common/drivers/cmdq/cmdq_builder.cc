/*
 * Writes a register program into memory as headers with payload chunks, then returns the few
 * register writes that put it in a block's queue. Reserve makes both pools; Write collects address
 * and value pairs in the current chunk, while WriteMemory lets headers point straight at the
 * caller's buffer. NextHeader closes a chunk and moves on in both pools, so that between calls the
 * current header is either partly filled or empty. Build closes the last one, flushes the pools
 * and can succeed only once.
 */
#include "rezaz/silo/hardware/socs/common/drivers/cmdq/cmdq_builder.h"

#include <algorithm>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"

namespace rezaz {
namespace {

constexpr RegisterDescriptor kQueCmdH{"cmdq_generic", "que_cmd_h", 0x400};
constexpr RegisterDescriptor kQueCmdM{"cmdq_generic", "que_cmd_m", 0x404};
constexpr RegisterDescriptor kQueCmdL{"cmdq_generic", "que_cmd_l", 0x408};
constexpr RegisterDescriptor kAddToQueue{"cmdq_generic", "add_to_queue_0", 0x40C};

// In que_cmd_m, beside the frame's mode and the number of headers.
constexpr uint32_t kProgramFlag = 0x8000;
// The count shares a word with kProgramFlag. 4095 fills the low 12 bits and so stays below the
// flag at bit 15.
constexpr int32_t kMaxNumHeaders = 4095;

// The first frame runs the program; the others of the batch find the registers as it left them.
constexpr FrameCommandCodes kFrameCodes = {.first_mode = FrameSettingMode::kProgramInMemory,
                                           .position_of_only_frame = 0xFF};

constexpr RegisterField kAddressType{16, 2};
constexpr uint32_t kConsecutiveRegisters = 0;
constexpr uint64_t kChunkSize = sizeof(CmdqPayloadChunk);

constexpr char kNotSupported[] = "This function is not supported by CMDQ.";

// The type map of a chunk whose first `words` words are used, from 1 to all.
constexpr uint32_t TypeMapOfFirst(uint32_t words) { return 0x55555555u >> 2 * (CmdqHeader::kMaxRegEntries - words); }

}  // namespace

void CmdqHeader::SetAddressType(uint32_t type) {
  // Type 2 is encoded as 0b11, so the code 0b10 is never written.
  constexpr uint32_t kCodes[] = {0b00, 0b01, 0b11};
  CHECK(type < std::size(kCodes)) << "Trying to set Address type to an invalid value.";
  kAddressType.Set(control, kCodes[type]);
}

void CmdqHeader::SetTypeMap(uint32_t map) {
  type_map = map;
  // The mask selects the upper bit of each two-bit entry, which is set in both 0b10 and 0b11.
  CHECK((type_map & 0xAAAAAAAA) == 0) << fmt::format("type_map = 0x{:x} contains invalid entries (0b10 or 0b11).", map);
}

CmdqBuilder::CmdqBuilder(int32_t instance, std::shared_ptr<QmisClient> io, std::shared_ptr<Allocator> header_allocator,
                         std::shared_ptr<Allocator> payload_allocator, std::shared_ptr<RegisterWriteRecorder> recorder)
    : instance_(GetCmdqInstance(instance)),
      io_(std::move(io)),
      header_allocator_(std::move(header_allocator)),
      payload_allocator_(std::move(payload_allocator)),
      recorder_(std::move(recorder)) {
  CHECK(io_ != nullptr);
}

CmdqBuilder::~CmdqBuilder() = default;

Status CmdqBuilder::Reserve(uint32_t num_headers, uint32_t num_payload_chunks) {
  // The payload pool is the last thing that Reserve sets. After a failure it is still null, so
  // Reserve may be called again.
  CHECK(payload_pool_ == nullptr) << "Reserve shouldn't be called twice.";
  ASSIGN_OR_RETURN(header_pool_, HwBufferBackedMem<CmdqHeader>::Make(io_.get(), header_allocator_.get(), num_headers),
                   "Failed to enroll headers: " << num_headers << " of them");
  CHECK(header_pool_->GetDmaAddr() % kChunkSize == 0) << "Dma address of the headers must be 64B aligned";
  // The defaults matter: Write never sets `control` and relies on the value for address and value
  // pairs.
  std::fill_n(header_pool_->GetCpuAddr(), num_headers, CmdqHeader());
  ASSIGN_OR_RETURN(payload_pool_,
                   HwBufferBackedMem<CmdqPayloadChunk>::Make(io_.get(), payload_allocator_.get(), num_payload_chunks));
  return OkStatus();
}

void CmdqBuilder::CheckReserved() const {
  CHECK(header_pool_ != nullptr)
      << "The header pool is empty, did you forget to call Reserve() before using CmdqBuilder?";
  CHECK(payload_pool_ != nullptr)
      << "The payload pool hasn't been initialized, did you forget to call Reserve() before using CmdqBuilder?";
}

void CmdqBuilder::NextHeader() {
  CheckReserved();
  // The current header is still empty and can be used as it is. This also makes a repeated call
  // harmless.
  if (index_ == 0) return;
  // An unused header must follow each one that is closed. With one header reserved, a single Write
  // succeeds, but the NextHeader in Build then fails here.
  CHECK(std::cmp_less(header_pool_index_ + 1, header_pool_->num_entries()))
      << "The header pool is used up, please consider increase the size when calling Reserve() at the beginning.";
  CHECK(std::cmp_less(payload_pool_index_ + 1, payload_pool_->num_entries()))
      << "The payload pool is used up, please consider increase the size when calling Reserve() at the beginning.";
  // On the very first call index_ is -1 and there is no header to close yet; both pool indices
  // then go from -1 to 0.
  if (index_ > 0) header().payload_address = static_cast<uint32_t>(payload_pool_->GetDmaAddr(payload_pool_index_));
  index_ = 0;
  ++header_pool_index_;
  ++payload_pool_index_;
}

CmdqBuilder& CmdqBuilder::Write(const RegisterDescriptor& reg, uint32_t value) {
  CHECK(!built_) << "Write cannot be called after calling Build.";
  if (index_ < 0) NextHeader();
  auto& words = payload_pool_->GetCpuAddr(payload_pool_index_)->words;
  // The program needs the full bus address, whereas the recorder below gets the offset alone.
  words[index_++] = instance_.register_base + reg.offset;
  words[index_++] = value;
  // Updated with each pair, so the header can be closed at any time. After three pairs, six words
  // are in use and the map is 0x555.
  header().SetTypeMap(TypeMapOfFirst(index_));
  // Sixteen words are eight pairs. The next header is taken at once, even if no write follows, so
  // eight writes already need two headers and two chunks.
  if (index_ == CmdqPayloadChunk::kMaxRegAndPayloadEntries) NextHeader();
  if (recorder_ != nullptr) recorder_->push_back({block_id_, reg.offset, {value}});
  return *this;
}

CmdqBuilder& CmdqBuilder::WriteMemory(const RegisterDescriptor& reg, const HwBuffer& memory, uint64_t dma_address,
                                      const uint32_t* words) {
  CHECK(!built_) << "WriteBytes and its variants cannot be called after calling Build.";
  CheckReserved();
  const uint64_t size = memory.GetSize();
  const int64_t headers = DivideRoundUp(size, kChunkSize);
  // Counts the step to a fresh header, the headers for the memory and an empty one after them.
  // After 11 writes the index is 1; 140 bytes need 3 headers, and 1 + 3 + 1 = 5 must be below the
  // pool's size.
  CHECK(header_pool_index_ + headers + 1 < header_pool_->num_entries())
      << "WriteBytes needs " << headers
      << " more headers, which exceeds current header pool size. Please reserve more.";
  CHECK(dma_address % kChunkSize == 0)
      << "The starting addr of each payload chunk must be 64B aligned (required by CMDQ).";
  // Closes the pairs written so far, so that they keep their place before the memory's contents.
  NextHeader();
  if (const Status status = memory.FlushCache(BufferAccessMode::kReadWrite); !status.ok()) LOG(ERROR) << status;

  // Uses up headers but no payload chunks. Afterwards index_ is still 0 and the header at the new
  // index is empty, which is the state that Write and NextHeader expect.
  for (uint64_t done = 0; done < size; done += kChunkSize, ++header_pool_index_) {
    header().payload_address = static_cast<uint32_t>(dma_address + done);
    header().register_address = static_cast<uint32_t>(instance_.register_base + reg.offset + done);
    header().SetAddressType(kConsecutiveRegisters);
    // Only the last chunk can be partial. Of 140 bytes, 12 remain for the third header: three
    // words, map 0x15.
    header().SetTypeMap(TypeMapOfFirst(DivideRoundUp(std::min(size - done, kChunkSize), sizeof(uint32_t))));
  }
  if (recorder_ != nullptr) recorder_->push_back({block_id_, reg.offset, {words, words + size / sizeof(uint32_t)}});
  return *this;
}

StatusOr<IoEntryVec> CmdqBuilder::Build(int32_t fro_frame_num, bool flag) {
  CHECK(!built_) << "Build can only be called once per builder.";
  CHECK(fro_frame_num >= 1 && std::cmp_less_equal(fro_frame_num, kMaxFroBatchSize));
  NextHeader();
  // NextHeader has left the index on an empty header, so the index equals the number of filled
  // ones. With nothing written it is 0.
  const int32_t num_headers = header_pool_index_;
  CHECK_GT(num_headers, 0) << "Calling Build() on an empty builder is invalid.";
  CHECK_LE(num_headers, kMaxNumHeaders);
  // Must follow NextHeader, which still writes the last payload address into the header pool.
  RETURN_IF_ERROR(header_pool_->FlushCache(BufferAccessMode::kReadWrite));
  RETURN_IF_ERROR(payload_pool_->FlushCache(BufferAccessMode::kReadWrite));
  // Set only after both flushes, so Build can be repeated if one fails; the second NextHeader then
  // changes nothing.
  built_ = true;

  IoEntryBuilder io(io_.get());
  const int32_t block = instance_.queue_block_id;
  for (int32_t k = 0; k < fro_frame_num; ++k) {
    const bool first = k == 0;
    const FrameCommand command = MakeFrameCommand(k, fro_frame_num, kFrameCodes);
    // Only the first frame carries the address, the header count and the flag; later frames of the
    // batch get zero for these. Adding to the queue comes last, when the frame's three words are
    // in place.
    io.Write(block, kQueCmdH, first ? static_cast<uint32_t>(header_pool_->GetDmaAddr()) : 0);
    io.Write(block, kQueCmdM, command.mode_word | (first ? num_headers | (flag ? kProgramFlag : 0) : 0));
    io.Write(block, kQueCmdL, command.frame_word);
    io.Write(block, kAddToQueue, 1);
  }
  return io.Take();
}

// LOG(FATAL) ends the process, so the return here and in the functions below only satisfies the
// signature.
CmdqBuilder& CmdqBuilder::WriteBytes(const RegisterDescriptor&, uint64_t, const void*) {
  LOG(FATAL) << kNotSupported << " Please refer to the comments in source file for details.";
  return *this;
}

CmdqBuilder& CmdqBuilder::Modify(const RegisterDescriptor&, uint32_t, uint32_t) {
  LOG(FATAL) << kNotSupported;
  return *this;
}

CmdqBuilder& CmdqBuilder::Poll(const RegisterDescriptor&, uint32_t, uint32_t, Duration) {
  LOG(FATAL) << kNotSupported;
  return *this;
}

CmdqBuilder& CmdqBuilder::Read(const RegisterDescriptor&) {
  LOG(FATAL) << kNotSupported;
  return *this;
}

Status CmdqBuilder::Submit() {
  LOG(FATAL) << "This function is not supported.";
  return UnimplementedError(kNotSupported);
}

}  // namespace rezaz
