/*
 * Builds programs with CmdqBuilder and submits them to a simulated block that has little more than
 * a command queue, then compares the registers, the frames started and the recorded writes. The
 * fixture makes the client and the builder, and the client serves as allocator for headers and
 * payload alike. Each test must call Reserve itself, because the pool sizes are part of what is
 * tested. Run submits a built program and waits for the last frame of its batch.
 */
#include "rezaz/silo/hardware/socs/common/drivers/cmdq/cmdq_builder.h"

#include <numeric>

#include "platform/imaging_driver/command_queue.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using imaging_driver::CommandQueue;
using ::testing::ElementsAre;

constexpr char kDevice[] = "gdc1";
constexpr int32_t kInstance = 7;
constexpr uint32_t kBusAddress = 0x1D060000;
constexpr RegisterDescriptor kCmdqEnable{"cmdq_generic", "cmdq_enable", 0};
constexpr RegisterDescriptor kSettings{"gdc", "settings", 0x1000};
constexpr RegisterDescriptor kMesh{"gdc", "mesh", 0x2000};

// A block that only tells which frames its queue starts: the index, and 0x10 for a first and 0x20 for a last one.
class QueueOnly : public imaging_driver::DeviceModel {
 public:
  using DeviceModel::DeviceModel;
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    // The queue takes the writes that are meant for it; the rest go to the ordinary registers,
    // where the tests read them back.
    if (!queue_.Write(offset, value)) DeviceModel::WriteRegister(block, offset, value);
  }

  std::vector<int> frames;
  SoftwareFence batch_done;

 private:
  CommandQueue queue_{host(), 0, kBusAddress, [this](CommandQueue::Frame frame) {
                        frames.push_back(frame.index | (frame.first ? 0x10 : 0) | (frame.last ? 0x20 : 0));
                        if (frame.last) batch_done.Signal(OkStatus());
                      }};
};

class CmdqBuilderTest : public testing::Test, public SimulatedMachine {
 protected:
  CmdqBuilderTest() {
    machine().node(kDevice).SetModel(std::make_unique<QueueOnly>(machine().node(kDevice)));
    client_ = OpenEnabledClient(kDevice);
    builder_.emplace(kInstance, client_, client_, client_, recorder_);
  }

  std::vector<int> Run(const IoEntryVec& program) {
    auto& block = machine().model<QueueOnly>(kDevice);
    // Must come before the submission. Otherwise a second Run would find the fence still signaled
    // by the previous batch.
    block.batch_done.ResetFence();
    EXPECT_OK(IoEntryBuilder().Write(0, kCmdqEnable, 1).Append(program).Submit(client_.get()));
    EXPECT_TRUE(block.batch_done.WaitForDone(kTestTimeout));
    // Hands over the frames and empties the list, so the next Run starts from nothing.
    return std::exchange(block.frames, {});
  }

  const std::shared_ptr<RegisterWriteRecorder> recorder_ = std::make_shared<RegisterWriteRecorder>();
  std::shared_ptr<QmisClient> client_;
  std::optional<CmdqBuilder> builder_;
};

TEST_F(CmdqBuilderTest, AProgramLeavesTheRegistersThatItNames) {
  constexpr uint32_t kMeshWords = 35;  // two chunks and a bit
  ASSERT_OK_AND_ASSIGN(const auto mesh, HwBufferBackedMem<uint32_t>::Make(client_.get(), client_.get(), kMeshWords));
  std::iota(mesh->GetCpuAddr(), mesh->GetCpuAddr() + kMeshWords, 500);
  // A marker in the register just behind the mesh. It shows that the partial third chunk writes 3
  // words and not 16.
  SetRegister(kDevice, 0, kMesh[kMeshWords].offset, 77);
  // Eleven settings take two headers, the mesh three and the last setting one. With the empty
  // header that Build steps to, that makes seven of the eight. Of the chunks, three are filled and
  // a fourth is stepped to.
  ASSERT_OK(builder_->Reserve(8, 5));
  for (uint32_t i = 0; i < 11; ++i) builder_->Write(kSettings[i], 100 + i);
  builder_->WriteBytes(kMesh, *mesh).Write(kSettings[11], 111);
  ASSERT_OK_AND_ASSIGN(const IoEntryVec program, builder_->Build());
  // Entry 1 is the first frame's que_cmd_m: the program flag 0x8000, the mode 0x1000 and six
  // headers.
  EXPECT_EQ(+program.entries[1].value, 0x9006u);

  EXPECT_THAT(Run(program), ElementsAre(0x30));
  for (uint32_t i = 0; i < 12; ++i) EXPECT_EQ(Register(kDevice, 0, kSettings[i].offset), 100 + i);
  for (uint32_t i = 0; i < kMeshWords; ++i) EXPECT_EQ(Register(kDevice, 0, kMesh[i].offset), 500 + i);
  EXPECT_EQ(Register(kDevice, 0, kMesh[kMeshWords].offset), 77u);
  // Twelve single writes and one record for the whole mesh, which stands at index 11 after the
  // first eleven settings.
  ASSERT_EQ(recorder_->size(), 13u);
  EXPECT_EQ(recorder_->at(11).values.size(), kMeshWords);

  *mesh->GetCpuAddr(20) = 1;
  // The same entries run again without a new Build. The headers point at the mesh itself, so the
  // changed word reaches its register.
  Run(program);
  EXPECT_EQ(Register(kDevice, 0, kMesh[20].offset), 1u);
}

TEST_F(CmdqBuilderTest, OnlyTheFirstFrameOfABatchRunsTheProgram) {
  // Eight writes fill one header exactly, but the builder then steps to a second header and chunk
  // at once.
  ASSERT_OK(builder_->Reserve(2, 2));
  for (uint32_t i = 0; i < 8; ++i) builder_->Write(kSettings[i], i);
  ASSERT_OK_AND_ASSIGN(const IoEntryVec program, builder_->Build(3, false));
  std::vector<uint64_t> modes_and_frames;
  // Each frame has four writes, of which the second holds the mode and the third the frame word.
  // In 0x1001 the final 1 is the header count; the later frames have none.
  for (size_t i = 0; i < program.entries.size(); i += 4)
    modes_and_frames.push_back(program.entries[i + 1].value << 16 | program.entries[i + 2].value);
  EXPECT_THAT(modes_and_frames, ElementsAre(0x1001'000D, 0x3000'010C, 0x3000'020E));
  EXPECT_THAT(Run(program), ElementsAre(0x10, 0x01, 0x22));
}

TEST_F(CmdqBuilderTest, WhatTheKernelRefusesIsAnErrorAndCanBeTriedAgain) {
  for (const qmis_cmd_id command : {QMIS_CMD_ID_BUFFER_ALLOCATE, QMIS_CMD_ID_BUFFER_ENROLL}) {
    machine().FailCommand(kDevice, command, -EIO);
    // Reserve may be called again here because a failed attempt leaves the payload pool unset.
    EXPECT_FALSE(builder_->Reserve(2, 2).ok());
  }
  EXPECT_OK(builder_->Reserve(2, 2));
  // Destroying the builder must release its pools; the count also covers what the failed attempts
  // may have left enrolled.
  builder_.reset();
  EXPECT_EQ(EnrolledBuffers(kDevice), 0u);
}

// The client has no heap memory, and nothing else could be enrolled.
TEST_F(CmdqBuilderTest, HeadersAreAllocatedWithFlagsThatTheClientAccepts) {
  ASSERT_OK_AND_ASSIGN(const auto tracker, AllocationTracker::Make("headers"));
  // Wraps only the allocator for headers, so the tracker's log holds no payload allocations. The
  // quota of one item suffices because each round's builder is gone before the next begins.
  ASSERT_OK_AND_ASSIGN(const auto headers, QuotaAllocator::Create("headers", client_, ItemQuota{1}));
  headers->SetAllocationTracker(tracker);
  for (const auto& [revision, flags] :
       {std::pair{ChipRevision::kRuzProA0, kAllocUncached}, {ChipRevision{5}, kAllocDefault}}) {
    CmdqBuilder builder(kInstance, client_, headers, client_, nullptr);
    // The revision is read when memory is allocated, so it is replaced just around Reserve and
    // then put back for the other tests.
    const std::optional<ChipRevision> own_revision = std::exchange(kChipRevision, revision);
    EXPECT_OK(builder.Reserve(2, 2));
    kChipRevision = own_revision;
    EXPECT_EQ(tracker->FetchLogs().back().flags, flags);
  }
}

// EXPECT_DEATH runs its statement in a child process, so the builder here is unchanged by the
// lines before. The last case therefore starts with an empty builder: Write takes the only header
// and Build finds no second.
TEST_F(CmdqBuilderTest, MisuseIsFatal) {
  EXPECT_DEATH(builder_->Write(kSettings, 0), "did you forget to call Reserve");
  ASSERT_OK(builder_->Reserve(1, 2));
  EXPECT_DEATH(builder_->Build().IgnoreError(), "on an empty builder");
  EXPECT_DEATH(builder_->Write(kSettings, 0).Build().IgnoreError(), "header pool is used up");
}

}  // namespace
}  // namespace rezaz
