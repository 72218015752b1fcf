#include "rezaz/fabric/frame/frame_type_pattern.h"

#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/test_support/test_payloads.h"

namespace rezaz {
namespace {

using Pattern = FrameTypePattern;
using rezaz_api::ExposureMode;
using ::testing::HasSubstr;

const HalImageFormat kRaw(HalPixelFormat::RAW16);
const HalImageFormat kYuv(HalPixelFormat::YCBCR_420_888);

Pattern AnyImage() { return Pattern::ForAnyImage(); }
Pattern Dpm() { return Pattern::ForControlType(DpmFrame::control_type_id()); }
Pattern Cameras(const Pattern& pattern) { return Pattern::MakeMulticamPattern(pattern); }

TEST(FrameTypePatternTest, TwoPatternsFitWhenSomeFrameSuitsBoth) {
  enum Fit { kFit, kNothingInCommon, kOtherKind };
  struct Case {
    Pattern a;
    Pattern b;
    Fit fit;
  } cases[] = {
      {Pattern(), Pattern::For<TestValue>(), kFit},
      {Pattern::For<TestValue>(), Pattern::For<TestWork>(), kNothingInCommon},
      {Pattern().SetPayloadTypeId(TypeIdOf<Image>()), AnyImage().AddHalImageFormat(kRaw), kFit},
      {AnyImage().AddHalImageFormat(kRaw).AddHalImageFormat(kYuv), AnyImage().AddHalImageFormat(kYuv), kFit},
      {AnyImage().AddHalImageFormat(kRaw), AnyImage().AddHalImageFormat(kYuv), kNothingInCommon},
      {AnyImage().SetMaxWidth(1280), AnyImage().SetMinWidth(1280), kFit},
      {AnyImage().SetMaxWidth(1280), AnyImage().SetMinWidth(1281), kNothingInCommon},
      {AnyImage().SetMinHeight(721), Pattern::ForImage(std::nullopt, 1280, 720), kNothingInCommon},
      {AnyImage().AddTransport(BufferTransport::kHeap), AnyImage().AddTransport(BufferTransport::kDmaBuf),
       kNothingInCommon},
      {AnyImage().AddAccess(BufferAccess::kCpu), AnyImage().AddAccess(BufferAccess::kGpu), kFit},
      {AnyImage().AddAccess(BufferAccess::kCpu), AnyImage().AddAccess(BufferAccess::kNone), kNothingInCommon},
      {Pattern::ForImageSet(ExposureMode::kDualExposure), Pattern::ForImageSet(ExposureMode::kDualExposure), kFit},
      {Pattern::ForImageSet(ExposureMode::kDualExposure), Pattern::ForImageSet(ExposureMode::kSingleExposure),
       kNothingInCommon},
      {Pattern::ForImageSet(ExposureMode::kSingleExposure), AnyImage(), kNothingInCommon},
      {Dpm(), Dpm(), kFit},
      {Dpm(), Pattern(), kOtherKind},
      {Cameras(AnyImage()), Cameras(Pattern()), kFit},
      {Cameras(AnyImage()), Cameras(Pattern::For<TestValue>()), kNothingInCommon},
      {Cameras(AnyImage()), AnyImage(), kOtherKind},
  };
  for (auto& [a, b, fit] : cases) {
    SCOPED_TRACE(::testing::Message() << a << " and " << b);
    EXPECT_EQ(a.IsCompatibleWith(b), fit == kFit);
    EXPECT_EQ(b.IsCompatibleWith(a), fit == kFit);
    a.Intersect(b);
    EXPECT_EQ(a.IsEmpty(), fit == kNothingInCommon);
  }
}

TEST(FrameTypePatternTest, ConsumersNarrowWhatAProducerAllocates) {
  Pattern producer = AnyImage();
  EXPECT_THAT(producer.CheckAllocationFlags(), IsOkAndHolds(0u));
  EXPECT_THAT(producer.GetRequestedImageSize(), StatusIs(StatusCode::kUnavailable, HasSubstr("specific size")));

  producer.Intersect(AnyImage().AddImageFormatAndSize(1920, 1080, kRaw).AddImageFormatAndSize(640, 480, kYuv));
  EXPECT_THAT(producer.GetRequestedImageSize(), StatusIs(StatusCode::kUnavailable, HasSubstr("ambiguous")));
  EXPECT_THAT(producer.GetRequestedHalImageFormat(), StatusIs(StatusCode::kUnavailable, HasSubstr("ambiguous")));

  const Pattern consumer = Pattern::ForImage(Pattern::Formats{kYuv}, 1280, 720)
                               .AddAccess(BufferAccess::kGpu)
                               .AddSecurity(BufferSecurity::kSecure);
  EXPECT_FALSE(producer == consumer);
  producer.Intersect(consumer);
  EXPECT_TRUE(producer == consumer);
  EXPECT_THAT(producer.GetRequestedImageSize(), IsOkAndHolds(Size{1280, 720}));
  EXPECT_THAT(producer.GetRequestedHalImageFormat(), IsOkAndHolds(kYuv));
  EXPECT_THAT(producer.CheckAllocationFlags(), IsOkAndHolds(uint32_t{kAllocSecure | kAllocGpuAccess}));
  EXPECT_THAT(Dpm().CheckAllocationFlags(), StatusIs(StatusCode::kUnavailable, HasSubstr("{DPM}")));
}

TEST(FrameTypePatternDeathTest, PropertiesNeedAKindThatHasThem) {
  EXPECT_DEATH(Pattern().SetMinWidth(1), "doesn't support image width");
  EXPECT_DEATH(Dpm().SetPayloadTypeId(TypeIdOf<TestValue>()), "ControlPatternData");
  EXPECT_DEATH(Cameras(Cameras(Pattern())), "from another MulticamPattern");
}

}  // namespace
}  // namespace rezaz
