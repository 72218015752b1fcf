/*
 * Runs lists of register accesses made by IoEntryBuilder and checks what reaches the registers,
 * the results and the log. Calls chain on a builder and end either in Submit, which executes the
 * list, or in Take, which hands it over to be submitted, joined to another list or read entry by
 * entry. Most checks then compare register contents through Stored, so a refused or aborted list
 * shows up as a register that kept its old value.
 */
#include "rezaz/qmis/io_entry_builder.h"

#include <array>
#include <cstdlib>
#include <iostream>

#include "platform/android/properties.h"
#include "rezaz/qmis/client_test_util.h"

namespace rezaz {
namespace {

using ::testing::Pair;
using IoEntryBuilderTest = ClientTest;

TEST_F(IoEntryBuilderTest, RunsEveryKindOfEntryInOneCommand) {
  constexpr RegisterDescriptor kTable{"block", "table", 0x100, 3};
  constexpr RegisterField kField{4, 8};
  constexpr std::array<uint32_t, 3> kWords = {0x11, 0x22, 0x33};
  IoEntryBuilder io(client_.get());
  // The register ends as 0xFA5F: the field covers bits 4 to 11, so 0xFFFF keeps 0xF00F, and 0x1A5
  // adds only 0xA50 because its ninth bit falls outside the mask.
  io.Write(0, kRegA, 0xFFFF).Modify(0, kRegA, kField(0x1A5), kField.mask()).Read(0, kRegA);
  io.Poll(0, kRegA, 0xA50, 0xFF0, Milliseconds(1)).ReadAssert(0, kRegA, 0xF, 0xF).Wait(Milliseconds(2));
  // The final `true` sends all three words to the same register. That is why kRegB ends with the
  // last word, 0x33, and its neighbour stays 0.
  io.WriteBytes(0, kTable, sizeof(kWords), kWords.data()).WriteBytes(0, kRegB, sizeof(kWords), kWords.data(), true);
  // The base offset applies from here on: 0x100 + 4 starts the read at the table's second word.
  // Ten bytes then cover 0x22, 0x33 and two bytes of the word after them.
  io.SetBaseOffset(4).ReadBytes(0, kTable, 10);

  const int64_t start_ns = GetCurrentBootTimeNanos();
  ASSERT_OK_AND_ASSIGN(const auto results, io.Submit());
  EXPECT_GE(Nanoseconds(GetCurrentBootTimeNanos() - start_ns), Milliseconds(2));
  EXPECT_EQ(Commands(QMIS_CMD_ID_REGISTER_IO), 1);
  // Read and ReadBytes each leave a result; Poll and ReadAssert only check, so they add none.
  ASSERT_EQ(results.size(), 2u);
  EXPECT_EQ(results[0].Value(), 0xFA5Fu);
  EXPECT_EQ(results[1].offset, 0x104u);
  EXPECT_THAT(results[1].bytes, ElementsAre(0x22, 0, 0, 0, 0x33, 0, 0, 0, 0, 0));
  EXPECT_EQ(Stored(kRegB), 0x33u);
  EXPECT_EQ(Stored(kRegB[1]), 0u);
  EXPECT_TRUE(io.empty());
}

TEST_F(IoEntryBuilderTest, TheFirstFailingEntryEndsTheListUnlessErrorsAreSkipped) {
  const std::pair<std::function<void(IoEntryBuilder&)>, int> kCases[] = {
      {[](auto& io) { io.Poll(0, kRegA, 1, 1, Milliseconds(1)); }, -ETIMEDOUT},
      {[](auto& io) { io.ReadAssert(0, kRegA, 1, 1); }, -EIO},
      {[](auto& io) { io.Write(0, kAbsentReg, 1); }, -EINVAL},
      {[](auto& io) { io.Write(99, kRegA, 1); }, -EINVAL},
  };
  for (const auto& [add, error] : kCases) {
    // The previous case left 7 in kRegB through its second submission, which would hide a write
    // that should not have run.
    SetRegister(kDevice, 0, kRegB.offset, 0);
    IoEntryBuilder io;
    add(io);
    const IoEntryVec list = io.Write(0, kRegB, 7).Take();
    EXPECT_THAT(client_->RegisterIoSubmit(list),
                StatusIs(kInternal, HasSubstr("return code: " + std::to_string(error))));
    EXPECT_EQ(Stored(kRegB), 0u);
    // The same list again: the bad entry still fails, but now the write behind it runs.
    EXPECT_OK(client_->RegisterIoSubmitAndSkipError(list, true));
    EXPECT_EQ(Stored(kRegB), 7u);
  }
}

TEST_F(IoEntryBuilderTest, HalfASequenceNeverReachesTheHardware) {
  // 500 microseconds is refused as a poll timeout, while the 1 ms used in the tests above is
  // accepted.
  const IoEntryVec bad_poll =
      IoEntryBuilder().Write(0, kRegA, 1).Poll(0, kRegA, 0, 1, Microseconds(500)).Write(0, kRegB, 1).Take();
  const IoEntryVec bad_wait = IoEntryBuilder().Write(0, kRegA, 1).Wait(Microseconds(-1)).Write(0, kRegB, 1).Take();
  const IoEntryVec emptied = IoEntryBuilder().Wait(Microseconds(-1)).Take();
  // Append counts on from the entries already present, so the entry refused at index 0 of
  // `emptied` is reported at index 1 here.
  const IoEntryVec joined = IoEntryBuilder().Write(0, kRegB, 1).Append(emptied).Take();
  const auto refused = StatusIs(kInvalidArgument, HasSubstr("IoEntries build fails at index: 1"));
  for (const IoEntryVec& list : {bad_poll, bad_wait, joined}) {
    EXPECT_THAT(client_->RegisterIoSubmit(list), refused);
    EXPECT_THAT(client_->RegisterIoSubmitAndSkipError(list, true), refused);
    EXPECT_THAT(client_->DeviceReset(list), refused);
    EXPECT_THAT(client_->SharedMemoryPeriodicIoSubmit({Milliseconds(1), list}), refused);
    EXPECT_THAT(client_->ValidateTransaction({.entries = list, .create_completion_fence = true}), refused);
  }
  // A list refused at its very first entry is reported as empty, not by index.
  EXPECT_THAT(client_->RegisterIoSubmit(emptied), StatusIs(kInvalidArgument, HasSubstr("Empty I/O entry vector")));
  EXPECT_THAT(client_->DeviceReset(emptied), StatusIs(kInvalidArgument));
  EXPECT_EQ(Stored(kRegB), 0u);
}

TEST_F(IoEntryBuilderTest, ValuesGoToTheRegistersOfAGroupInTurn) {
  constexpr RegisterDescriptor kPorts{"block", "ports", 0x100, 2};
  IoEntryBuilder io(client_.get());
  // The base offset leaves the earlier write alone and moves the later ones by 0x20. Five values
  // over two registers wrap round: the third goes to register 2 % 2 = 0, back at 0x120.
  io.Write(0, kRegA, 9).SetBaseOffset(0x20).Write(3, kPorts, std::array<uint32_t, 5>{1, 2, 3, 4, 5});
  std::vector<std::pair<uint64_t, uint64_t>> writes;
  for (const auto& [type, block, offset, value, mask, extra] : io.Take().entries) {
    EXPECT_EQ(type, QMIS_IO_WRITE);
    EXPECT_EQ(block, writes.empty() ? 0 : 3);
    writes.emplace_back(offset, value);
  }
  EXPECT_THAT(writes, ElementsAre(Pair(kRegA.offset, 9), Pair(0x120, 1), Pair(0x124, 2), Pair(0x120, 3), Pair(0x124, 4),
                                  Pair(0x120, 5)));
}

TEST_F(IoEntryBuilderTest, AReusedBuilderGetsItsStorageBack) {
  IoEntryBuilder io(client_.get());
  // Returns the address as a number because the list, and with it the storage, is gone once the
  // lambda ends. The second call can then be given the same memory.
  const auto storage_of_next_list = [&] {
    for (uint32_t i = 0; i < 1000; ++i) io.Write(0, kRegA[i], i);
    const IoEntryVec list = io.Take();
    for (uint32_t i = 0; i < 1000; ++i) EXPECT_EQ(list.entries[i].value, i);  // also of those from before it grew
    const std::shared_ptr<Buffer> buffer = list.entries.get_allocator().GetUnderlyingBuffer(list.entries.data());
    EXPECT_GE(buffer->GetSize(), 1000 * sizeof(qmis_io_entry));
    return qmis_address(list.entries.data());
  };
  const uint64_t first = storage_of_next_list();
  EXPECT_EQ(storage_of_next_list(), first);
}

TEST_F(IoEntryBuilderTest, HistoryDumpShowsWhatRan) {
  const uint8_t bytes[] = {0x01, 0xAB};
  const LogCapture log;
  client_->SetIoHistoryDump(true);
  ASSERT_OK(IoEntryBuilder().Write(0, kRegA, 0xC).WriteBytes(0, kRegB, 2, bytes).Submit(client_.get()));
  // The bytes appear in memory order, 01 then AB, followed by their count.
  EXPECT_THAT(log.text(), HasSubstr("execute: [ #0 Write 0x0010:0x000C ][ #1 WriteBytes 0x0020:0x01AB:0x02 ]"));
}

// The mode is read once in a process, so it needs one of its own.
TEST(IoEntryDebugModeTest, NamesRegistersAndChecksAddresses) {
  const auto run = [] {
    // Must come before the first builder, or the mode would already have been read as off.
    platform::ForceProperty("vendor.camera.debug.qmis_io_entry_debug_mode_enable", "true");
    IoEntryVec list = IoEntryBuilder().SetBaseOffset(0x1000).Write(0, kRegA, 1).Take();
    // Prepend puts these two entries ahead of the write, and each entry keeps the base offset it
    // was built with. 0x20 - 0x20 gives address 0, which is still accepted.
    list.Prepend(IoEntryBuilder().Wait(ZeroDuration()).SetBaseOffset(-0x20).Read(2, kRegB).Take());
    list.Append(IoEntryBuilder().Write(0, {"block", "c", 0x30, 2}, std::array<uint32_t, 3>{5, 6, 7}).Take());
    // 0x10 - 0x11 falls below zero, so the second entry is refused. The output ends in "1 0":
    // failed index 1, and no entries kept.
    const IoEntryVec bad = IoEntryBuilder().Read(0, kRegA).SetBaseOffset(-0x11).Read(0, kRegA).Read(0, kRegB).Take();
    std::cerr << IoEntriesDebugString(list, ">") << bad.failed_entry_index << " " << bad.entries.size();
    // Leaves the child process without running destructors; the expected text has already gone to
    // stderr, which is where EXPECT_EXIT looks.
    std::_Exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0),
              HasSubstr(">  Unknown entry\n"
                        ">  Read  (block_id: 2, block::b[0x20(-0x20)])\n"
                        ">  Write (block_id: 0, block::a[0x10(+0x1000)] | value: 0x1)\n"
                        ">  Write (block_id: 0, block::c[0x30] | value: 0x5)\n"
                        ">  Write (block_id: 0, block::c[0x34] | value: 0x6)\n"
                        ">  Write (block_id: 0, block::c[0x30] | value: 0x7)\n"
                        "1 0"));
}

}  // namespace
}  // namespace rezaz
