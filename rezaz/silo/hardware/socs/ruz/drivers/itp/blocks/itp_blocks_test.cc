// What the simulated pipe does not look at: the registers of the blocks that leave no trace in its pictures.

#include <set>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/clut_block.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/color_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/detail_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

// Gives the tests a black 256x128 raw image and a builder to write into. The frame keeps
// references to the tuning, the settings and the image, so those members have to be declared
// before it, and a test that replaces the bundle in tuning_ is seen through frame_ without
// building it again.
class ItpBlocksTest : public testing::Test, public BackEndRig {
 protected:
  const std::shared_ptr<Image> image_ = PaintRaw({256, 128}, [](int, int) { return Rgb{}; });
  ItpTuningInput tuning_{.bundle = MakeSampleTuningBundle()};
  const RawToYuvRequestSettings settings_;
  const ItpBlockInputs frame_{tuning_, settings_, *image_, {256, 128}};
  IoEntryBuilder io_;
};

TEST_F(ItpBlocksTest, EachBlockWritesRegistersOfItsOwnInTheShadowBank) {
  const struct {
    Status (*configure)(const ItpBlockInputs&, IoEntryBuilder&);
    // The exact number of entries the block writes with the sample tuning; a register added to or
    // dropped from a block has to be counted here.
    size_t registers;
  } kBlocks[] = {{ConfigureHqdns, 72},   {ConfigureDmsc, 57},  {ConfigureNsmix, 91},    {ConfigurePrc, 110},
                 {ConfigureSnadd, 103},  {ConfigureStk, 205},  {ConfigureEdgedet, 3},   {ConfigureNfltr, 13},
                 {ConfigureSharp, 14},   {ConfigureSkind, 24}, {ConfigureLtmGamma, 98}, {ConfigureCcm, 13},
                 {ConfigureRgbToYuv, 25}};
  // Kept across the whole loop, so it catches a register written twice by one block as well as one
  // that two blocks share.
  std::set<std::pair<int32_t, uint64_t>> written;
  for (const auto& [configure, registers] : kBlocks) {
    ASSERT_OK(configure(frame_, io_));
    EXPECT_EQ(io_.size(), registers);
    // Take has to leave the builder empty, or the count checked for the next block would include
    // this one's entries.
    for (const qmis_io_entry& entry : io_.Take().entries) {
      EXPECT_GE(entry.offset, kShadowBankOffset);
      EXPECT_TRUE(written.emplace(entry.block, entry.offset).second) << std::hex << entry.offset;
    }
  }
}

// The order of the last five writes is the point: 0x2608 is cleared, the load runs, and 0x2608 is
// set again at the end. Version 5 shows as 5 << 16 = 0x50000 in 0x2620, with 0x1000000 added in
// the write before the table size and gone in the one after.
TEST_F(ItpBlocksTest, TheColourTableIsSwitchedToOnlyWhenItIsLoaded) {
  ClutRegisters settings{};
  WriteClutSettings(settings, /*version=*/5, ClutSet::kB, io_);
  const IoEntries entries = io_.Take().entries;
  std::vector<std::pair<uint64_t, uint64_t>> last;
  for (const qmis_io_entry& entry : std::span(entries).last(5)) last.emplace_back(entry.offset, entry.value);
  using testing::Pair;
  EXPECT_THAT(
      last, testing::ElementsAre(Pair(0x2608, 0), Pair(0x2620, 0x1050000), Pair(0x2624, sizeof(settings.clut_3dlut_uv)),
                                 Pair(0x2620, 0x50000), Pair(0x2608, 0x11)));

  // With the bypass set and no table set given, a single write is left and nothing is loaded.
  settings.clut_bypass = 1;
  WriteClutSettings(settings, /*version=*/6, std::nullopt, io_);
  EXPECT_EQ(io_.size(), 1);
}

// The message has to name the tuning block, and for the first one the refused field and its value
// as well, so that a bad tuning file can be traced from the log.
TEST_F(ItpBlocksTest, ARefusedTuningIsNamed) {
  const auto bundle = MakeSampleTuningBundle();
  bundle->AddBlock(SampleBlock("HqdnsTuning", "dynamic_param { std_lut_c: 1 }"));
  bundle->AddBlock(SampleBlock("ClutTuning", "dynamic_param { lut_v: 0 }"));
  tuning_.bundle = bundle;
  EXPECT_THAT(ConfigureHqdns(frame_, io_),
              StatusIs(StatusCode::kInvalidArgument, testing::ContainsRegex("std_lut_c 1 .*HqdnsTuning")));
  ClutRegisters settings{};
  EXPECT_THAT(TranslateClutSettings(frame_, settings),
              StatusIs(StatusCode::kInvalidArgument, testing::HasSubstr("ClutTuning")));
}

}  // namespace
}  // namespace rezaz
