#include "rezaz/core/subgraphs/parsed_stream_info.h"

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/stream_session_test_util.h"

namespace rezaz {
namespace {

using rezaz_api::CustomDataSpace;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
namespace tags = rezaz_vendor_tags;

constexpr Size kFull = {4000, 3000};
constexpr Size kVga = {640, 480};

StatusOr<ParsedStreamInfo> Parse(std::vector<StreamInfo> streams, const std::vector<uint32_t>& switches = {},
                                 const SubgraphConfig& config = {}) {
  static const CameraCharacteristics kCharacteristics = {.vendor = {.front_end_yuv_sizes = {kVga}}};
  return ParseStreamInfo(config, MakeConfiguration(CameraId(&kCharacteristics, 0, 0), std::move(streams), switches),
                         DeviceContext());
}

std::vector<int32_t> IdsOf(const std::vector<ScalerOutputSpec>& specs) {
  std::vector<int32_t> ids;
  for (const ScalerOutputSpec& spec : specs) ids.push_back(spec.stream_id);
  return ids;
}

TEST(ParsedStreamInfoTest, SortsStreamsByUse) {
  ASSERT_OK_AND_ASSIGN(const auto info, Parse({Yuv(kVga), Preview(k720p), Video(k1080p), Jpeg(kFull), Raw(kFull),
                                               Preview(kVga), Video(k720p)}));
  EXPECT_THAT(IdsOf(info.yuv.preview_stream_output_specs), ElementsAre(1, 5));
  EXPECT_THAT(IdsOf(info.yuv.other_stream_output_specs), ElementsAre(0, 2)) << "the last video is the one to steady";
  EXPECT_EQ(info.feature.primary_video_stream_id, 6);
  EXPECT_THAT(IdsOf(info.blob.jpeg.jpeg_input_specs), ElementsAre(3, 3));
  EXPECT_TRUE(info.blob.jpeg.jpeg_input_specs[0].jpeg_input);
  EXPECT_TRUE(info.blob.jpeg.jpeg_input_specs[1].jpeg_thumbnail);
  EXPECT_THAT(info.GetRawStreamIds(), ElementsAre(4));
  EXPECT_THAT(info.full_size_stream_ids, ElementsAre(3));
  EXPECT_TRUE(info.has_narrower_than_16x9_output);
  EXPECT_EQ(info.feature.eaf_stream_spec->stream_id, 6);
  EXPECT_THAT(IdsOf(info.GetAllYuvOutputSpecs()), ElementsAre(1, 5, 0, 2)) << "the JPEG exceeds the video";
}

TEST(ParsedStreamInfoTest, SessionAndDataSpaceChangeWhatAStreamIs) {
  const StreamInfo untyped_blob = With(Jpeg(kVga), CustomDataSpace::kUnknown);
  EXPECT_TRUE(Parse({Yuv(kVga), untyped_blob}, {tags::kFirstPartyCamera})->blob.proto_stream.has_value());
  EXPECT_EQ(Parse({Yuv(kVga), untyped_blob})->blob.jpeg.jpeg_stream_id, 1);

  const auto ultra_hdr = Parse({With(Jpeg(kFull), CustomDataSpace::kJpegR)})->blob.jpeg;
  EXPECT_EQ(ultra_hdr.jpeg_input_specs[0].format, HalImageFormat(HalPixelFormat::YCBCR_P010, 128));
  EXPECT_EQ(ultra_hdr.jpeg_input_specs[1].format, HalImageFormat(HalPixelFormat::YCBCR_420_888));

  const auto front_end = Parse({Yuv({800, 600}), Yuv(kVga), Yuv(kVga)}, {tags::kFrontEndYuvOutput})->yuv;
  EXPECT_EQ(front_end.fe_yuv_stream_output_spec->stream_id, 1) << "the first that the front end can write";
  EXPECT_THAT(IdsOf(front_end.other_stream_output_specs), ElementsAre(0, 2));

  const auto reprocessing = Parse({Raw(kFull), Preview(kVga)}, {}, {.subgraph_kind = SubgraphKind::kReprocessing});
  EXPECT_TRUE(reprocessing->raw.raw_streams.empty());
  EXPECT_THAT(IdsOf(reprocessing->yuv.reprocessing_stream_output_specs), ElementsAre(1));
}

TEST(ParsedStreamInfoTest, RawStreamsOfAGroupGiveTheSmallerSize) {
  StreamInfo grouped = Raw({2000, 1500});
  grouped.group_id = 1;
  EXPECT_EQ(Parse({Raw(kFull), grouped})->raw.raw_stream_resolution, Size(2000, 1500));
}

TEST(ParsedStreamInfoTest, RefusesWhatNoGraphServes) {
  const struct {
    std::vector<StreamInfo> streams;
    std::vector<uint32_t> switches;
    const char* text;
  } cases[] = {
      {{Jpeg(kFull), Jpeg(kVga)}, {}, "a single jpeg stream"},
      {{Raw(kFull), Raw(kVga)}, {}, "must have the same sizes"},
      {{With(Jpeg(kVga), CustomDataSpace::kUnknown)}, {tags::kFirstPartyCamera}, "no supported streams"},
      {{Preview(kVga)}, {tags::kFirstPartyCamera, tags::kVuzivaz64Request}, "fail to parse vuzivaz64"},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(Parse(c.streams, c.switches), StatusIs(StatusCode::kInvalidArgument, HasSubstr(c.text)));
  }
}

}  // namespace
}  // namespace rezaz
