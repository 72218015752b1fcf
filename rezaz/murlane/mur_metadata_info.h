// The tags under which data goes to and comes from the nodes of the capture-pipeline library. Each knows the type of
// its values, so that an item or an answer of another type does not compile:
//
//   items.push_back(MurItem(mur_tags::kTotalGain, total_gain));
//   RETURN_IF_ERROR(node.ReceiveData(mur_tags::kVideoGridTransform, frame, std::span(mesh)));
#pragma once

#include <concepts>
#include <cstdint>
#include <iterator>
#include <span>
#include <type_traits>

#include "platform/algorithms/murlane/murlane.h"
#include "rezaz/murlane/mur_tag_table.h"

namespace rezaz {

// The library's type for values of T, which must be exactly one of its own.
template <typename T>
consteval MetadataType MurTypeOf() {
  using enum MetadataType;
  if constexpr (std::same_as<T, uint8_t>)
    return Byte;
  else if constexpr (std::same_as<T, int32_t>)
    return Int32;
  else if constexpr (std::same_as<T, float>)
    return Float;
  else if constexpr (std::same_as<T, int64_t>)
    return Int64;
  else if constexpr (std::same_as<T, double>)
    return Double;
  else if constexpr (std::same_as<T, uint32_t>)
    return Uint32;
  else if constexpr (std::same_as<T, uint64_t>)
    return Uint64;
  else if constexpr (std::same_as<T, bool>)
    return Bool;
  else if constexpr (std::same_as<T, uint16_t>)
    return Uint16;
  else {
    static_assert(std::same_as<T, int16_t>, "the library has no such type");
    return Int16;
  }
}

void TheTagHasValuesOfAnotherType();  // exists only to be named by the compiler

// A tag with values of type T.
template <typename T>
class MurTag {
 public:
  consteval explicit MurTag(CameraMetadataTagId id) : id_(id) {
    if (mur_tags::kTable[id].type != MurTypeOf<T>()) TheTagHasValuesOfAnotherType();
  }
  constexpr CameraMetadataTagId id() const { return id_; }
  constexpr operator CameraMetadataTagId() const { return id_; }

 private:
  CameraMetadataTagId id_;
};

// How many values one item of the tag takes.
template <typename T>
consteval size_t GetMurTagLimit(MurTag<T> tag) {
  return mur_tags::kTable[tag.id()].max_count;
}

// What SendData takes. The values must live until the node has been called.
struct MurMetadataItem {
  CameraMetadataTagId tag;
  uint64_t count;
  const void* data;
};

template <typename T>
MurMetadataItem MurItem(MurTag<T> tag, std::type_identity_t<std::span<const T>> values) {
  return {tag, values.size(), values.data()};
}
template <typename T, std::same_as<T> Value>
MurMetadataItem MurItem(MurTag<T> tag, const Value& value) {
  return {tag, 1, &value};
}
template <typename T, std::same_as<T> Value>
MurMetadataItem MurItem(MurTag<T> tag, const Value&& value) = delete;  // would be gone

// Fatal for a tag that does not exist.
const MurMetadataInfo& GetMurMetadataInfo(CameraMetadataTagId tag);

// What the program sends as mur_tags::kProductId. The library has one set of parameters, so this is the first.
inline constexpr uint32_t kMurProductId = 0;

namespace mur_tags {

inline constexpr MurTag<int32_t> kSensorCropInfo{1};
inline constexpr MurTag<int32_t> kSensorFdBufferCropInfo{3};
inline constexpr MurTag<uint32_t> kExposureTime{4};
inline constexpr MurTag<int64_t> kRollingShutterSkew{5};
inline constexpr MurTag<uint32_t> kVideoStabilizationMode{7};
inline constexpr MurTag<float> kLensDistortionCoefficients{8};
inline constexpr MurTag<float> kLensDistortionOpticalCenter{9};
inline constexpr MurTag<float> kLensDistortionNormalization{10};
inline constexpr MurTag<uint32_t> kLensDistortionActiveRectangle{11};
inline constexpr MurTag<uint32_t> kLensDistortionValidRectangle{12};
inline constexpr MurTag<uint32_t> kCameraId{13};
inline constexpr MurTag<float> kRealtimeGridTransform{14};
inline constexpr MurTag<float> kVideoGridTransform{15};
inline constexpr MurTag<int32_t> kLensVcmRaw{16};
inline constexpr MurTag<int32_t> kLensVcmPosition{17};
inline constexpr MurTag<float> kFocalLengthMm{21};
inline constexpr MurTag<float> kFocusDistanceDiopter{22};
inline constexpr MurTag<float> kSensorWidthMm{23};
inline constexpr MurTag<int32_t> kActiveSensorArraySize{24};
inline constexpr MurTag<uint32_t> kDistortionCorrectionMode{26};
inline constexpr MurTag<float> kDigitalGain{29};
inline constexpr MurTag<float> kSensorAnalogGain{30};
inline constexpr MurTag<float> kGyroAzimuth{31};
inline constexpr MurTag<float> kGyroPitch{32};
inline constexpr MurTag<float> kGyroRoll{33};
inline constexpr MurTag<int64_t> kGyroTimestamp{34};
inline constexpr MurTag<int64_t> kGyroArrivalTimestamp{35};
inline constexpr MurTag<float> kEisCropMargin{36};
inline constexpr MurTag<float> kOisXReadout{37};
inline constexpr MurTag<float> kOisYReadout{38};
inline constexpr MurTag<int64_t> kOisTimestamp{39};
inline constexpr MurTag<int32_t> kOisXDacReadout{40};
inline constexpr MurTag<int32_t> kOisYDacReadout{41};
inline constexpr MurTag<int64_t> kSofHalTimestamp{51};
inline constexpr MurTag<int64_t> kSoeAlignedTimestamp{54};
inline constexpr MurTag<int64_t> kSensorFrameDuration{57};
inline constexpr MurTag<uint8_t> kVideoStreamOn{58};
inline constexpr MurTag<float> kTotalGain{60};
inline constexpr MurTag<int32_t> kScalerCropRegion{61};
inline constexpr MurTag<uint32_t> kSensorBinningFactor{65};
inline constexpr MurTag<float> kFaceRects{66};
inline constexpr MurTag<int32_t> kFaceIds{67};
inline constexpr MurTag<float> kFaceLandmarksXy{68};
inline constexpr MurTag<float> kFaceLandmarksZ{69};
inline constexpr MurTag<int32_t> kFaceNumLandmarks{70};
inline constexpr MurTag<float> kFace3dPose{71};
inline constexpr MurTag<int32_t> kDeviceOrientation{73};
inline constexpr MurTag<int32_t> kLensFacing{75};
inline constexpr MurTag<int32_t> kCodecType{76};
inline constexpr MurTag<int32_t> kCodecProfile{77};
inline constexpr MurTag<int32_t> kCodecLevel{78};
inline constexpr MurTag<int64_t> kEcoserviceTimestamp{79};
inline constexpr MurTag<int32_t> kEcoserviceFrameSequenceNo{80};
inline constexpr MurTag<int32_t> kEncodeVideoWidth{81};
inline constexpr MurTag<int32_t> kEncodeVideoHeight{82};
inline constexpr MurTag<float> kEncodeVideoFrameRate{83};
inline constexpr MurTag<int32_t> kEncodeKeyframeInterval{84};
inline constexpr MurTag<int32_t> kEncodeTargetBitRate{85};
inline constexpr MurTag<float> kEncodeAverageQp{86};
inline constexpr MurTag<uint8_t> kEncodeKeyframeType{87};
inline constexpr MurTag<int32_t> kEncodeFrameSize{88};
inline constexpr MurTag<int32_t> kDezoriEnabled{90};
inline constexpr MurTag<float> kZovaAeViewfinderShortTet{93};
inline constexpr MurTag<float> kZovaAeViewfinderLongTet{94};
inline constexpr MurTag<float> kLiveHdrManualShortTet{95};
inline constexpr MurTag<float> kLiveHdrManualLongTet{96};
inline constexpr MurTag<uint32_t> kMeshWarpMode{97};
inline constexpr MurTag<uint32_t> kCameraIdFollower{99};
inline constexpr MurTag<int32_t> kLensVcmRawFollower{100};
inline constexpr MurTag<float> kFocusDistanceDiopterFollower{101};
inline constexpr MurTag<int32_t> kOisXDacReadoutFollower{102};
inline constexpr MurTag<int32_t> kOisYDacReadoutFollower{103};
inline constexpr MurTag<int64_t> kOisTimestampFollower{104};
inline constexpr MurTag<float> kOisXPixelFollower{105};
inline constexpr MurTag<float> kOisYPixelFollower{106};
inline constexpr MurTag<uint32_t> kStabilizationMode{110};
inline constexpr MurTag<float> kStabilizationTrackedPoint{111};
inline constexpr MurTag<bool> kEndOfInputMetadata{114};
inline constexpr MurTag<float> kDezoriGuideCurve{116};
inline constexpr MurTag<uint16_t> kDezoriAffineGrid{117};
inline constexpr MurTag<float> kDezoriFilterStrengthGrid{118};
inline constexpr MurTag<float> kDezoriFilterStrengthShortTet{119};
inline constexpr MurTag<float> kDezoriFilterStrengthLongTet{120};
inline constexpr MurTag<int32_t> kElpKnotCount{121};
inline constexpr MurTag<int32_t> kElpKnotLines{122};
inline constexpr MurTag<float> kElpKnotPositions{123};
inline constexpr MurTag<uint32_t> kInputFrameSize{125};
inline constexpr MurTag<bool> kDezoriDeltaYEnable{126};
inline constexpr MurTag<bool> kDezoriDeltaYInputUseGamma{127};
inline constexpr MurTag<int32_t> kDezoriDeltaYLutSize{128};
inline constexpr MurTag<float> kDezoriDeltaYLut{129};
inline constexpr MurTag<float> kDeblurKernel{130};
inline constexpr MurTag<float> kMotionBlurKernel{131};
inline constexpr MurTag<uint8_t> kFaceDeblurTurnonAux{132};
inline constexpr MurTag<uint8_t> kFaceDeblurUploadPrimaryAux{133};
inline constexpr MurTag<uint64_t> kZtnrMotionVectorPointer{134};
inline constexpr MurTag<uint32_t> kZtnrMotionVectorSize{135};
inline constexpr MurTag<float> kAlscGuideCurve{136};
inline constexpr MurTag<uint16_t> kAlscAffineGrid{137};
inline constexpr MurTag<uint64_t> kAlscLumaShadingGainPointer{138};
inline constexpr MurTag<uint32_t> kAlscLumaShadingGainSize{139};
inline constexpr MurTag<uint64_t> kAlscLumaShadingStatsPointer{140};
inline constexpr MurTag<uint32_t> kAlscLumaShadingStatsSize{141};
inline constexpr MurTag<float> kRectifiedGridTransform{143};
inline constexpr MurTag<uint32_t> kExposureTimeFollower{144};
inline constexpr MurTag<float> kSensorAnalogGainFollower{145};
inline constexpr MurTag<float> kDigitalGainFollower{146};
inline constexpr MurTag<int32_t> kDezoriPBEnabled{147};
inline constexpr MurTag<float> kFinalPortraitTet{148};
inline constexpr MurTag<float> kIdealPortraitTet{149};
inline constexpr MurTag<float> kLiveHdrManualPortraitTet{150};
inline constexpr MurTag<float> kDezoriFilterStrengthPortraitTet{151};
inline constexpr MurTag<float> kFdNormalizedBufferCropInfo{152};
inline constexpr MurTag<float> kIspGain{153};
inline constexpr MurTag<float> kIspGainFollower{154};
inline constexpr MurTag<uint32_t> kControlAfType{155};
inline constexpr MurTag<uint32_t> kControlAfState{156};
inline constexpr MurTag<uint32_t> kControlAfRegions{157};
inline constexpr MurTag<uint32_t> kFaceDeblurTriggered{158};
inline constexpr MurTag<uint32_t> kControlAfStateSecondary{160};
inline constexpr MurTag<uint32_t> kControlAfRegionsSecondary{161};
inline constexpr MurTag<uint32_t> kFaceDeblurAlwaysOn{162};
inline constexpr MurTag<bool> kMotionDeblurEnabled{165};
inline constexpr MurTag<float> kFovMappingFactorX{166};
inline constexpr MurTag<float> kFovMappingFactorY{167};
inline constexpr MurTag<float> kCamMotionStatus{170};
inline constexpr MurTag<bool> kIsRemosaicked{172};
inline constexpr MurTag<int32_t> kAfRoi{173};
inline constexpr MurTag<int32_t> kSaliencyRoiRaw{174};
inline constexpr MurTag<int32_t> kSaliencyRoiFiltered{175};
inline constexpr MurTag<uint32_t> kControlAfMode{176};
inline constexpr MurTag<uint32_t> kControlAfModeSecondary{177};
inline constexpr MurTag<uint32_t> kControlAfTrigger{178};
inline constexpr MurTag<uint32_t> kControlAfTriggerSecondary{179};
inline constexpr MurTag<float> kFocalLengthMmSecondary{182};
inline constexpr MurTag<uint32_t> kSensorColorFilterArrangement{183};
inline constexpr MurTag<float> kSensorWidthMmSecondary{184};
inline constexpr MurTag<int32_t> kLensFacingSecondary{185};
inline constexpr MurTag<int32_t> kStabilizationTrackedRoiSize{186};
inline constexpr MurTag<int32_t> kStabilizationTrackedPointConfidence{187};
inline constexpr MurTag<int32_t> kSensorCropInfoSecondary{188};
inline constexpr MurTag<int32_t> kScalerCropRegionSecondary{189};
inline constexpr MurTag<int32_t> kActiveSensorArraySizeSecondary{190};
inline constexpr MurTag<uint64_t> kLensVcmTimestamp{191};
inline constexpr MurTag<uint64_t> kLensVcmTimestampFollower{192};
inline constexpr MurTag<float> kStabilizationCenterOfCropWindow{193};
inline constexpr MurTag<int32_t> kFaceDeblurAfDepth{200};
inline constexpr MurTag<float> kFaceDeblurNbv{204};
inline constexpr MurTag<int32_t> kGyroAxisToCamera{205};
inline constexpr MurTag<int32_t> kGyroSignToCamera{206};
inline constexpr MurTag<uint8_t> kTargetFocusTypes{207};
inline constexpr MurTag<int32_t> kSensorFdBufferCropInfoSecondary{208};
inline constexpr MurTag<float> kAccelX{210};
inline constexpr MurTag<float> kAccelY{211};
inline constexpr MurTag<float> kAccelZ{212};
inline constexpr MurTag<int64_t> kAccelTimestamp{213};
inline constexpr MurTag<int32_t> kTrackerInputRoiCoords{215};
inline constexpr MurTag<uint32_t> kHalTrackerState{217};
inline constexpr MurTag<uint32_t> kProductId{218};

}  // namespace mur_tags

}  // namespace rezaz
