/*
 * Checks the table lookups on one small product, Phone, whose cameras differ just enough to tell
 * the lookups apart. Its member initializers register the cameras, and its constructor body then
 * fills the tables that refer to them. The tests read the finished object through the public
 * interface and compare values, status codes and messages. Two of them vary something outside the
 * tables: a system property and the stream passed in.
 */
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

// A logical rear camera with three lenses behind it, and a single front camera.
class Phone : public ModelSpecificDataControllerBase {
 public:
  // The camera members are initialized before this body runs, so their ids and characteristics
  // exist when the tables and the validation need them. Passing false puts wide ahead of normal,
  // which the validation must refuse.
  explicit Phone(bool default_camera_first = true) {
    camera_ids_ = {logical, front};
    // Tele stands only in the public list, so the tests can see whether a lookup consults both
    // lists.
    public_physical_cameras_[logical] = {tele};
    exclusions_[wide] = {tele};
    graph_recycling_ids_ = {1};
    default_requests_[front] = BuildDefaultRequestMap(*front.GetCameraCharacteristics());
    ValidateLogicalCameraMap(
        {{logical, default_camera_first ? std::vector{normal, wide} : std::vector{wide, normal}}, {front, {}}});
  }

  // Declaration order sets the internal ids, 10 for logical up to 14 for tele. Reordering these
  // members changes the numbers that the tests look up.
  const CameraId logical = Add({.lens_type = LensType::kMultiFov}, 0);
  const CameraId front = Add({.position = CameraPosition::kFront}, 1);
  const CameraId normal = Add({}, 2);
  // No framework id, so wide can be found by its internal id 13 but not through the framework.
  const CameraId wide = Add({.lens_type = LensType::kWide}, std::nullopt);
  const CameraId tele = Add({.lens_type = LensType::kTele}, 4);

 private:
  // The record comes first because the id takes its address, and moving the unique_ptr into the
  // map leaves that address unchanged. The map's size is read before the insertion, so the first
  // camera gets 10 + 0.
  CameraId Add(ModuleSpec module, std::optional<uint32_t> framework_id) {
    auto record = std::make_unique<CameraCharacteristics>();
    record->module_spec = module;
    const CameraId camera(record.get(), framework_id, /*internal_id=*/10 + characteristics_.size());
    characteristics_.emplace(camera, std::move(record));
    return camera;
  }
};

TEST(ModelDataTest, KnowsWhichCamerasAreBehindALogicalOne) {
  const Phone phone;
  EXPECT_TRUE(phone.HasRearLogicalCamera());
  EXPECT_FALSE(phone.IsLogicalCamera(phone.front));
  EXPECT_FALSE(phone.IsLogicalCamera(phone.wide));
  EXPECT_THAT(phone.GetDefaultPhysicalCameraId(phone.logical), IsOkAndHolds(phone.normal));
  // Front has an entry with an empty list, so there is no first camera to return.
  EXPECT_THAT(phone.GetDefaultPhysicalCameraId(phone.front), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(phone.GetPhysicalCameraIds(phone.wide).status(),
              StatusIs(StatusCode::kInvalidArgument, "camera_id(RearWide) is invalid logical id!"));
  EXPECT_THAT(phone.GetPhysicalCameraIdMap(),
              IsOkAndHolds(UnorderedElementsAre(Pair(0, ElementsAre(phone.normal, phone.wide, phone.tele)),
                                                Pair(1, IsEmpty()))));

  EXPECT_TRUE(phone.ArePhysicalCamerasCompatible(phone.logical, phone.normal, phone.tele));
  EXPECT_TRUE(phone.ArePhysicalCamerasCompatible(phone.logical, phone.wide, phone.normal));
  EXPECT_FALSE(phone.ArePhysicalCamerasCompatible(phone.logical, phone.wide, phone.tele));
  // No exclusion names this pair; it fails because front is not behind the logical camera.
  EXPECT_FALSE(phone.ArePhysicalCamerasCompatible(phone.logical, phone.normal, phone.front));
  // The death test runs the constructor in a child process, so the fatal check does not end this
  // one.
  EXPECT_DEATH(Phone(/*default_camera_first=*/false), "first physical camera must be default camera");
}

TEST(ModelDataTest, FindsCamerasByEachIdentity) {
  const Phone phone;
  // A plain 1 picks the signed overload and 4u the unsigned one, so both are covered.
  EXPECT_THAT(phone.GetCameraIdFromZchCameraId(1), IsOkAndHolds(phone.front));
  EXPECT_THAT(phone.GetCameraIdFromZchCameraId(4u), IsOkAndHolds(phone.tele));
  EXPECT_THAT(phone.GetCameraIdFromInternalId(13), IsOkAndHolds(phone.wide));
  // Normal was added with an empty spec, and every other camera differs from it in position or
  // lens type.
  EXPECT_THAT(phone.GetCameraIdFromModuleSpec({}), IsOkAndHolds(phone.normal));

  // A camera that the framework never sees does not answer to its internal number there.
  EXPECT_THAT(phone.GetCameraIdFromZchCameraId(13), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(phone.GetCameraIdFromZchCameraId(-1), StatusIs(StatusCode::kNotFound, HasSubstr("(4294967295)")));
  EXPECT_THAT(phone.GetCameraIdFromModuleSpec({.capability = {.remosaic = true}}),
              StatusIs(StatusCode::kNotFound, HasSubstr("remosaic: 1")));
  EXPECT_THAT(phone.GetCameraIdFromProxyCameraId(0), StatusIs(StatusCode::kFailedPrecondition));
}

TEST(ModelDataTest, NamesWhatATableLacks) {
  const Phone phone;
  // Front has a request map that lacks this template, whereas tele has no map at all; the two
  // cases carry different messages.
  EXPECT_THAT(phone.GetDefaultRequest(phone.front, RequestTemplate{7}),
              StatusIs(StatusCode::kInvalidArgument, "Couldn't find the default requests for RequestTemplate(7)!"));
  EXPECT_THAT(phone.GetDefaultRequest(phone.tele, RequestTemplate::kPreview),
              StatusIs(StatusCode::kInvalidArgument, "Couldn't find the default request map for camera id(RearTele)!"));
  EXPECT_THAT(phone.GetCameraCharacteristics(CameraId()), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(phone.FindFirstCameraRecord(phone.front), IsOkAndHolds(nullptr));
}

TEST(ModelDataTest, APropertyOverridesGraphRecycling) {
  const Phone phone;
  const auto recycled = [&](std::optional<std::string> forced) {
    // The result is built before the property object is destroyed, so each call reads the value it
    // was given.
    const platform::ScopedProperty property("vendor.camera.debug.force_graph_recycling", forced);
    return phone.GetCameraIdsForGraphRecycling();
  };
  EXPECT_THAT(recycled(std::nullopt), ElementsAre(1));
  EXPECT_THAT(recycled("perhaps"), ElementsAre(1));
  // Forcing it on yields the framework ids of the cameras in camera_ids_, 0 and 1. Normal and tele
  // have framework ids too, 2 and 4, but stay out.
  EXPECT_THAT(recycled("true"), UnorderedElementsAre(0, 1));
  EXPECT_THAT(recycled("false"), IsEmpty());
}

TEST(ModelDataTest, ChoosesTheColorSpaceOfImplementationDefinedStreams) {
  using enum rezaz_api::StreamUseCase;
  using enum rezaz_api::DynamicRangeProfile;
  using Standard = ColorSpace::Standard;
  using Transfer = ColorSpace::Transfer;
  // The wide color parameter changes only the standard preview here: the recording stays BT.709
  // with it, and the HLG10 profile decides its color space by itself.
  const struct {
    rezaz_api::StreamUseCase use_case;
    rezaz_api::DynamicRangeProfile profile;
    bool wide_color;
    ColorSpace expected;
  } kCases[] = {
      {kPreview, kStandard, false, {Standard::kBt709, Transfer::kSrgb, ColorSpace::Range::kFull}},
      {kPreview, kStandard, true, {Standard::kDciP3, Transfer::kSrgb, ColorSpace::Range::kFull}},
      {kVideoRecord, kStandard, true, {Standard::kBt709, Transfer::kSmpte170M, ColorSpace::Range::kFull}},
      {kPreview, kHlg10, true, {Standard::kBt2020, Transfer::kHlg, ColorSpace::Range::kLimited}},
  };
  const Phone phone;
  for (const auto& [use_case, profile, wide_color, expected] : kCases) {
    CameraMetadataImplementation params;
    UpdateMetadataOrDie(rezaz_vendor_tags::kWideColorPreview, wide_color, &params);
    HwlStreamInfo stream = {
        .use_case = use_case, .format = HalPixelFormat::YCBCR_420_888, .dynamic_range_profile = profile};
    const DataSpace before = stream.data_space;
    phone.UpdateStreamColorSpace(phone.front, &stream, &params);
    EXPECT_EQ(stream.data_space, before);
    // Only the format changes between the two calls, so the new data space can be due to nothing
    // else.
    stream.format = HalPixelFormat::IMPLEMENTATION_DEFINED;
    phone.UpdateStreamColorSpace(phone.front, &stream, &params);
    EXPECT_EQ(stream.data_space, DataSpace(expected));
  }
}

}  // namespace
}  // namespace rezaz
