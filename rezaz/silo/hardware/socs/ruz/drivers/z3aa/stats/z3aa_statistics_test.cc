// The statistics objects against bytes placed by hand, so that a slip in the layout tables shows.

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_pdaf_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::HasSubstr;
using Shorts2 = std::array<uint16_t, 2>;
using Shorts3 = std::array<uint16_t, 3>;
using Words4 = std::array<uint32_t, 4>;

// Matches the code and a part of the message, so that a test shows which check refused and not
// merely that one did.
auto IsRefused(const char* text) { return StatusIs(StatusCode::kInvalidArgument, HasSubstr(text)); }

// The revision is a global that the statistics read when they are created, and nothing restores
// it. Each fixture therefore sets it before the test body runs.
struct B0StatisticsTest : ::testing::Test {
  B0StatisticsTest() { kChipRevision = ChipRevision::kRuzB1; }
};
struct ProStatisticsTest : ::testing::Test {
  ProStatisticsTest() { kChipRevision = ChipRevision::kRuzProA0; }
};

TEST_F(B0StatisticsTest, ExposureGrid) {
  const StatsMemory memory(196640);
  memory.Store<uint32_t>(0, 77);
  memory.Store(8, std::array<uint16_t, 4>{62, 60, 10, 3});
  // Region 23 of a grid 10 wide is row 2, column 3. The header takes 32 bytes and a row 4096,
  // which is 64 cells of 64 bytes, whatever width the grid has.
  const size_t cell = 32 + 2 * 4096 + 3 * 64;
  // This sum starts at an address that is not a multiple of four, so the decoder has to cope with
  // unaligned words.
  memory.Store<uint32_t>(cell + 10, 500);
  memory.Store<uint32_t>(cell + 32, 1000);
  memory.Store(cell + 36, Shorts3{10, 2, 3});
  ASSERT_OK_AND_ASSIGN(const auto stats, Z3aaAeStatistics::Create(memory.window(), 30));
  EXPECT_OK(stats->Validate());
  EXPECT_THAT(stats->GetAeStatsMetadata(), FieldsAre(77, 10, 3, 62, 60));
  const rezaz_api::RggbRegionStatsV1 region = stats->GetRggbRegionStatsV1(23);
  EXPECT_EQ(region.channels[1].sum, 500);
  // The last two counts are stored as 2, 3 and come out as 3, 2, which pins their order in memory.
  EXPECT_THAT(region.channels[3], FieldsAre(1000, 10, 3, 2));
  EXPECT_FALSE(region.has_extension);
}

TEST_F(ProStatisticsTest, ExposureGrid) {
  const StatsMemory memory(295008);
  memory.Store(40, Shorts2{10, 3});
  // The same region as on B0, but with a header of 64 bytes and cells of 96, so a row is 64 * 96 =
  // 6144.
  const size_t cell = 64 + 2 * 6144 + 3 * 96;
  // Numbering the values by offset makes a mix-up visible. Channel 1 gathers its fields from
  // offsets 4, 18, 66 and 42, while 28 and 52 go to the extension.
  for (uint16_t value = 1; const size_t offset : {4, 18, 28, 42, 52, 66}) memory.Store(cell + offset, value++);
  ASSERT_OK_AND_ASSIGN(const auto stats, Z3aaAeStatistics::Create(memory.window(), 30));
  const rezaz_api::RggbRegionStatsV1 region = stats->GetRggbRegionStatsV1(23);
  EXPECT_THAT(region.channels[1], FieldsAre(1, 2, 6, 4));
  EXPECT_THAT(region.extension, ElementsAre(0, 0, 5, 3, 0, 0, 0, 0));
}

TEST_F(B0StatisticsTest, WhiteBalanceGrid) {
  const StatsMemory memory(98336);
  // From offset 4 come the start, the cell size, the grid and then the dark threshold before the
  // saturation threshold. The metadata reports the two thresholds the other way round.
  memory.Store(4, std::array<uint16_t, 8>{16, 8, 62, 60, 4, 2, 2048, 30000});
  // Region 5 of a grid 4 wide is row 1, column 1: one row of 64 * 32 = 2048 bytes and one cell of
  // 32 after the header.
  memory.Store(32 + 2048 + 32, std::array<uint32_t, 7>{1, 2, 3, 4, 5, 6, 7});
  ASSERT_OK_AND_ASSIGN(const auto stats, Z3aaAwbLscStatistics::Create(memory.window(), 8));
  EXPECT_THAT(stats->GetRggbRegionStatsV2(5), FieldsAre(1, 2, 3, 4, 5, 6, 7));
  EXPECT_THAT(rezaz_api::AwbLscWindowMetadata(stats->GetAwbLscStatsMetadata()),
              FieldsAre(0, 16, 8, 4, 2, 62, 60, 30000, 2048));
  EXPECT_FALSE(stats->HasV2ExtendedData());
}

TEST_F(ProStatisticsTest, WhiteBalanceGrid) {
  const StatsMemory memory(196704);
  memory.Store<uint32_t>(20, 77);
  memory.Store(40, std::array<uint16_t, 4>{4, 2, 62, 60});
  const size_t cell = 64 + 4096 + 64;
  // The first four words are the basic values. The second group becomes the second list of the
  // extension and the third group its first, so the lists do not follow memory order.
  memory.Store(cell, std::array{Words4{1, 2, 3, 4}, Words4{11, 12, 13, 14}, Words4{21, 22, 23, 24}});
  memory.Store(cell + 48, Shorts3{5, 7, 6});
  memory.Store(cell + 56, std::array<uint32_t, 2>{31, 32});
  ASSERT_OK_AND_ASSIGN(const auto stats, Z3aaAwbLscStatistics::Create(memory.window(), 8));
  LscStatsConfigValue config;
  // Two of the four values are set and the others stay 0, so a swapped pair would show. The
  // negative threshold checks that the sign survives.
  config.SetSwLscStatsParamRoiStartY(8);
  config.SetSwLscStatsParamDarkThreshold(-5);
  stats->SetConfiguration(config);
  EXPECT_THAT(stats->GetRggbRegionStatsV2(5), FieldsAre(1, 2, 3, 4, 5, 6, 7));
  EXPECT_THAT(stats->GetRggbRegionStatsV2Extended(5),
              FieldsAre(ElementsAre(21, 22, 23, 24), ElementsAre(11, 12, 13, 14), ElementsAre(31, 32), Each(0)));
  EXPECT_THAT(rezaz_api::AwbLscWindowMetadata(stats->GetAwbLscStatsMetadata()),
              FieldsAre(77, 0, 8, 4, 2, 62, 60, 0, -5));
}

TEST_F(ProStatisticsTest, ReadsManyRegionsAtOnceWhateverTheWidthOfTheGrid) {
  // Width 64 fills the rows and takes the straight walk; width 32 goes through the base class.
  // Both must give the same result.
  for (const uint16_t width : {64, 32}) {
    const StatsMemory memory(196704);
    memory.Store(40, Shorts2{width, 2});
    const size_t cell = 64 + 4096 + 3 * 64;  // the fourth of the second row
    memory.Store(cell, Words4{1, 2, 3, 4});
    memory.Store(cell + 48, Shorts3{5, 7, 6});
    ASSERT_OK_AND_ASSIGN(const auto stats, Z3aaAwbLscStatistics::Create(memory.window(), 2 * width));
    std::array<rezaz_api::RggbRegionStatsV2, 3> regions;
    // Reading starts one region before the filled cell, so it must appear in the middle. The zero
    // neighbours catch a walk that is off by one cell.
    stats->ReadRggbRegionStatsV2(width + 2, regions);
    EXPECT_EQ(regions[0].r + regions[2].r, 0);
    EXPECT_THAT(regions[1], FieldsAre(1, 2, 3, 4, 5, 6, 7));
  }
}

TEST_F(ProStatisticsTest, RefusesWhatWouldBeReadPastTheWindow) {
  // The sizes are the full output sizes for the Pro chip, or just short of them, so most pairs
  // below sit right at a limit.
  const auto window = [](size_t size) { return StatsMemory(size).window(); };
  EXPECT_THAT(Z3aaAeStatistics::Create(window(295008), 3073),
              IsRefused("regions is 3072 but the supplied value is 3073"));
  EXPECT_THAT(Z3aaAeStatistics::Create(window(4096), 1), IsRefused("Minimum required buffer size"));
  EXPECT_THAT(Z3aaAwbLscStatistics::Create(window(196703), 1),
              IsRefused("is 196704 but the supplied buffer size is 196703"));
  // A motion row has 512 bytes for values of two bytes, so 257 columns is one too many.
  EXPECT_THAT(Z3aaMotionMeteringStatistics::Create(window(98368), 257, 1), IsRefused("does not fit"));
  // After 32 header bytes, 18080 leaves room for exactly 4512 words.
  EXPECT_OK(Z3aaFlickerStatistics::Create(window(18080), 4512));
  EXPECT_THAT(Z3aaFlickerStatistics::Create(window(18080), 4513), IsRefused("Minimum required"));
  // Four planes of 512 words and a header of 32 bytes make 8224.
  EXPECT_OK(Z3aaRgbyHistogram::Create(window(8224), 512, 32));
  EXPECT_THAT(Z3aaRgbyHistogram::Create(window(8224), 513, 32), IsRefused("number of bins 513"));
  EXPECT_THAT(Z3aaCdafRoiStatistics::Create(window(17664), 16, 13), IsRefused("does not fit"));
  EXPECT_THAT(Z3aaCdafWindowStatistics::Create(window(17664), 9), IsRefused("does not fit"));
  // A negative side must be refused before it can turn into a huge unsigned size.
  EXPECT_THAT(Z3aaBgsStatistics::Create(-1, 1), IsRefused("does not fit"));
}

TEST_F(ProStatisticsTest, AnImpossibleHeaderIsInvalidAndReadsAsZeros) {
  const StatsMemory memory(295008);
  ASSERT_OK_AND_ASSIGN(const auto stats, Z3aaAeStatistics::Create(memory.window(), 3072));
  // The first grid has no width. The other two have exactly 3072 regions but exceed 48 rows or 64
  // columns, so checking the product alone would let them through.
  for (const Shorts2 grid : {Shorts2{0, 48}, Shorts2{1, 3072}, Shorts2{3072, 1}}) {
    memory.Store(40, grid);
    EXPECT_THAT(stats->Validate(), IsRefused("Invalid AE Stats grid dimensions"));
    // The last region lies outside each of these grids' possible cells. Pro cells carry an
    // extension, so its absence shows that a default value came back.
    EXPECT_FALSE(stats->GetRggbRegionStatsV1(3071).has_extension);
  }
  memory.Store(40, Shorts2{64, 47});
  EXPECT_THAT(stats->Validate(), IsRefused("(3072) is different from HW output size 64x47"));
}

TEST_F(B0StatisticsTest, MotionMetadataComesFromHeaderAndConfiguration) {
  MotionMeteringConfigValue config;
  config.SetSwMotionRoiX(12);
  config.SetSwMotionFilterCoeff(0, -1);
  const StatsMemory memory(98368);
  // The last byte, 0xFF, is the first filter coefficient in the B0 header. It reads as 255,
  // although the configuration holds -1, so the two sources can be told apart.
  memory.Store(8, std::array<uint8_t, 8>{3, 0, 5, 1, 2, 3, 4, 0xFF});
  // Column 1 of row 2: two rows of 512 bytes after a header of 64, then one value of two bytes.
  memory.Store<uint16_t>(64 + 2 * 512 + 2, 900);
  ASSERT_OK_AND_ASSIGN(auto stats, Z3aaMotionMeteringStatistics::Create(memory.window(), 4, 3));
  stats->SetConfiguration(config);
  EXPECT_OK(stats->Validate());
  EXPECT_EQ(stats->GetValue(1, 2), 900);
  EXPECT_THAT(stats->GetMotionMeteringMetadata(), FieldsAre(0, 12, 0, 0, 0, 0, 5, 1, 2, 3, 4, ::testing::SizeIs(19)));
  EXPECT_EQ(stats->GetMotionMeteringMetadata().filter_coefficients[0], 255);

  // The same bytes are now read with the Pro layout, whose grid size lies elsewhere and is still
  // zero. The coefficients come from the configuration here, so -1 keeps its sign. A new object is
  // needed, as the chip is chosen at creation.
  kChipRevision = ChipRevision::kRuzProA0;
  ASSERT_OK_AND_ASSIGN(stats, Z3aaMotionMeteringStatistics::Create(memory.window(), 4, 3));
  stats->SetConfiguration(config);
  EXPECT_THAT(stats->Validate(), IsRefused("0 x 0. Expected: 4 x 3"));
  EXPECT_EQ(stats->GetMotionMeteringMetadata().filter_coefficients.size(), 25);
  EXPECT_EQ(stats->GetMotionMeteringMetadata().filter_coefficients[0], -1);
}

TEST_F(B0StatisticsTest, ConvertsTheUnclippedAndTheBilateralGrid) {
  const StatsMemory memory(147488);
  // Column 2 of row 1, with six 16-bit values to a cell: 12 bytes each, 128 cells to a row of
  // 1536. The largest value checks that nothing is sign-extended.
  memory.Store(32 + 1536 + 24, std::array<uint16_t, 6>{1, 2, 3, 4, 5, 65535});
  ASSERT_OK_AND_ASSIGN(const auto unclipped, Z3aaUnclippedAeStatistics::Create(3, 2));
  EXPECT_THAT(unclipped->Convert(memory.window()->GetData()), IsRefused("0x0. Expected: 3x2"));
  memory.Store(12, Shorts2{3, 2});
  // The header is right by now, so the short span is the sole reason for refusal.
  EXPECT_THAT(unclipped->Convert(memory.window()->GetData().first(1000)), IsRefused("Minimum required"));
  ASSERT_OK(unclipped->Convert(memory.window()->GetData()));
  EXPECT_THAT(*unclipped->GetCell(2, 1), ElementsAre(1, 2, 3, 4, 5, 65535));

  // Cells of 64 bytes lie 16 to a row from offset 0, so this is again column 2, row 1. Each half
  // of a cell holds 16 values, of which the first ten are kept; 10 to 15 must not appear.
  for (uint16_t i = 0; i < 32; ++i) memory.Store(1024 + 128 + 2 * i, i);
  ASSERT_OK_AND_ASSIGN(const auto bilateral, Z3aaBgsStatistics::Create(3, 2));
  ASSERT_OK(bilateral->Convert(memory.window()->GetData()));
  EXPECT_THAT(bilateral->GetBgsRegionStatsV1(2, 1).values,
              ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25));
}

TEST_F(ProStatisticsTest, HistogramAndFlicker) {
  const StatsMemory memory(18080);
  // Bin 7 of each plane, in the order red, green, blue, luma. Planes are 2048 bytes apart even
  // when only 256 bins are asked for.
  for (uint32_t value = 1; const size_t plane : {32, 2080, 4128, 6176}) memory.Store(plane + 4 * 7, value++);
  ASSERT_OK_AND_ASSIGN(const auto bins, Z3aaRgbyHistogram::Create(memory.window(), 256, 32));
  EXPECT_THAT((std::array{bins->GetRed(7), bins->GetGreen(7), bins->GetBlue(7), bins->GetLuma(7)}),
              ElementsAre(1, 2, 3, 4));
  // Flicker values also begin at offset 32, so value 7 is the word stored for the red bin.
  EXPECT_EQ((*Z3aaFlickerStatistics::Create(memory.window(), 8))->GetValue(7), 1);
}

TEST_F(B0StatisticsTest, Contrast) {
  const StatsMemory memory(14496);
  memory.Store(4, std::array<uint16_t, 11>{1, 2, 3, 4, 5, 6, 4, 4, 9, 10, 2});
  // The window fields are stored as arrays of eight, 16 bytes apart, and these offsets pick window
  // 1 in each. The last offset, 90, follows the arrays and holds a single value.
  for (uint16_t value = 21; const size_t offset : {28, 44, 60, 76, 90}) memory.Store(offset, value++);
  // Values are stored by plane, not by cell: plane 8, then entry 17 of 8 bytes, which is row 1,
  // column 1 of 16 columns. A value above 32 bits shows that the full word is read.
  memory.Store<uint64_t>(96 + 8 * 1536 + 136, uint64_t{1} << 40);
  // The windows follow the nine planes of cells, since 96 + 9 * 1536 = 13920. Each plane has eight
  // windows, so this is value 2 of window 1.
  memory.Store<uint64_t>(13920 + 2 * 64 + 8, 55);
  ASSERT_OK_AND_ASSIGN(const auto cells, Z3aaCdafRoiStatistics::Create(memory.window(), 4, 4));
  ASSERT_OK_AND_ASSIGN(const auto windows, Z3aaCdafWindowStatistics::Create(memory.window(), 2));
  EXPECT_OK(cells->Validate());
  EXPECT_EQ(cells->GetCdafStatsV1(5).values[8], uint64_t{1} << 40);
  EXPECT_FALSE(cells->GetCdafStatsV1(5).extended[0]);
  EXPECT_EQ(windows->GetCdafStatsV1(1).values[2], 55);
  EXPECT_THAT(cells->GetCdafMetaDataV1(),
              FieldsAre(0, 1, 2, 3, 4, 5, 6, 4, 4, 9, 10, 2, 25, ElementsAre(::testing::_, FieldsAre(21, 22, 23, 24))));
  // Offset 24 holds the number of windows. Nine is more than the arrays hold, so none are reported
  // instead of reading past them.
  memory.Store<uint16_t>(24, 9);
  EXPECT_TRUE(cells->GetCdafMetaDataV1().windows.empty());
}

TEST_F(ProStatisticsTest, Contrast) {
  const StatsMemory memory(17664);
  memory.Store(40, Shorts2{16, 12});
  // Pro has eleven planes. The first nine are the ordinary values, so plane 10 is the second
  // extended one. In a grid 16 wide, region 17 is row 1, column 1.
  memory.Store<uint64_t>(64 + 10 * 1536 + 136, 44);
  memory.Store<uint64_t>(16960 + 10 * 64 + 8 * 7, 55);
  EXPECT_EQ((*Z3aaCdafRoiStatistics::Create(memory.window(), 16, 12))->GetCdafStatsV1(17).extended[1], 44);
  EXPECT_EQ((*Z3aaCdafWindowStatistics::Create(memory.window(), 8))->GetCdafStatsV1(7).extended[1], 55);
  // Creation accepts 4x4, as it fits the array. Only Validate can see that the header says 16x12.
  EXPECT_THAT((*Z3aaCdafRoiStatistics::Create(memory.window(), 4, 4))->Validate(), IsRefused("(16) is different"));
}

// The first ROI stands for the full frame, so the 1x1 grid is window 0 and the adjustable one is
// window 1. Unequal sizes make an error in the window offsets visible.
rezaz_api::PdafStatsConfig PdafConfig(int last_window_width) {
  rezaz_api::PdafStatsConfig config;
  config.setting.disparity_range_extent = 3;
  config.rois.resize(3);
  config.rois[1].grid_width = config.rois[1].grid_height = 1;
  config.rois[2].grid_width = last_window_width;
  config.rois[2].grid_height = 2;
  return config;
}

TEST_F(B0StatisticsTest, PhaseDetectionIsConvertedToLists) {
  const StatsMemory memory(313344);
  memory.Store<uint32_t>(80, 7);
  memory.Store<uint32_t>(6144 + 192 + 16, 8);
  // Window 1 starts 18432 bytes after window 0, and a row takes 1536 bytes, or eight cells of 192.
  // This is row 1, column 2, with the second disparity 8 bytes into the values at 88.
  memory.Store<uint32_t>(147456 + 18432 + 1536 + 192 * 2 + 88 + 8, 9);

  ASSERT_OK_AND_ASSIGN(const auto frame,
                       Z3aaPdafFullFrameStatistics::Create(PdafConfig(2), {4000, 3000}, memory.window()));
  ASSERT_OK(Z3aaPdafConversion::ConvertFullFrame(*frame));
  const auto& data = *frame->GetPdafStats().stats;
  EXPECT_EQ(data.original_grids()[0].cell_width, 250);
  EXPECT_EQ(data.original_grids()[0].cell_height, 500);
  // One stored word appears at the same cell for each of the three disparities, whose lists are 32
  // * 24 = 768 entries apart.
  for (const int index : {0, 768, 1536}) EXPECT_EQ(data.GetDenominatorsLeft()->value().at(index), 7);
  // Disparity 2, row 1, column 1: 2 * 768 + 32 + 1.
  EXPECT_EQ(data.GetNumerators()->value().at(1536 + 33), 8);

  ASSERT_OK_AND_ASSIGN(auto windows, Z3aaPdafStatistics::CreateWindows(PdafConfig(2)));
  EXPECT_THAT(Z3aaPdafConversion::ConvertWindows(*windows, {}), IsRefused("nullptr"));
  ASSERT_OK(Z3aaPdafConversion::ConvertWindows(*windows, memory.window()->GetData()));
  // Window 0 takes the first 2 * 2 * 3 = 12 entries. Window 1 then has four rows of four for each
  // disparity, so this is disparity 1, row 1, column 2.
  EXPECT_EQ(windows->GetPdafStats().stats->GetDenominatorsRight()->value().at(2 * 2 * 3 + (1 * 4 + 1) * 4 + 2), 9);

  ASSERT_OK_AND_ASSIGN(windows, Z3aaPdafStatistics::CreateWindows(PdafConfig(5)));
  EXPECT_THAT(Z3aaPdafConversion::ConvertWindows(*windows, memory.window()->GetData()), IsRefused("does not fit"));
}

TEST_F(ProStatisticsTest, PhaseDetectionIsReadInPlace) {
  const StatsMemory memory(531456);
  // The last cell of the full frame, column 31 of row 23, catches a wrong row length. Rows are 32
  // cells of 512 bytes.
  memory.Store<uint32_t>(16384 * 23 + 512 * 31 + 216, 7);
  for (uint32_t value = 1; const size_t offset : {200, 208, 224 + 16, 320 + 16, 416 + 16})
    memory.Store(393216 + 15360 + 2560 + 512 * 4 + offset, value++);

  ASSERT_OK_AND_ASSIGN(const auto frame,
                       Z3aaPdafHwStatistics::CreateFullFrame(PdafConfig(5), {4000, 3000}, memory.window()));
  EXPECT_EQ(frame->GetPdafStats().stats->GetPixelCount(0, 31, 23), 7);
  EXPECT_EQ(frame->GetPdafMetaData().rois[0].cell_height, 250);

  ASSERT_OK_AND_ASSIGN(const auto windows, Z3aaPdafHwStatistics::CreateWindows(PdafConfig(5), memory.window()));
  const auto& data = *windows->GetPdafStats().stats;
  EXPECT_THAT((std::array{data.GetLeftSum(1, 4, 1), data.GetRightSum(1, 4, 1), data.GetNumerator(1, 4, 1, 2),
                          data.GetDenominatorLeft(1, 4, 1, 2), data.GetDenominatorRight(1, 4, 1, 2)}),
              ElementsAre(1, 2, 3, 4, 5));
  // The limit is the configured grid, not the memory: the hardware's window has a column 1 here,
  // but window 0 was set up as 1x1.
  EXPECT_DEATH(data.GetLeftSum(0, 1, 0), "Window 0 should be 1X1");
}

}  // namespace
}  // namespace rezaz
