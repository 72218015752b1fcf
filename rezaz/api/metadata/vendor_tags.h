// The vendor tags of this camera: their numbers, and a table of their names and types from which they are registered
// with the framework. A new tag needs its enumerator here and its row in vendor_tags.cc, and one for applications also
// a place in the lists of rezaz/products/available_keys.cc.

#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/metadata/declared_vendor_tag_types.h"

namespace rezaz_vendor_tags {

// Each comment gives the element type with the count (n: any; none: one value) and where the tag is used:
// s session parameters, q request settings, r results, c characteristics.
enum VendorTagId : uint32_t {
  kHistogramLuma = 0x80000000,   // int32[n] r: luma bins of the first histogram
  kHistogramRed = 0x80000001,    // int32[n] r: red bins
  kHistogramGreen = 0x80000002,  // int32[n] r: green bins
  kHistogramBlue = 0x80000003,   // int32[n] r: blue bins

  kMulticamState = 0x83000000,                   // byte[192] q: the multi-camera state record
  kMulticamDebugValue = 0x83000001,              // int32 r: third field of MultiCameraDebugData in the maker note
  kDpmMode = 0x83000005,                         // int32 q: PowerMode for the camera: 0 Normal, 4 Standby
  kAfDebugInfo = 0x83000007,                     // byte[n] r: AF debug blob
  kWhiteBalanceEntryCount = 0x83000009,          // int32 c: number of white-balance calibration entries
  kWhiteBalanceGains1 = 0x8300000a,              // float[n] c: first gain of each entry
  kWhiteBalanceGains2 = 0x8300000b,              // float[n] c: second gain of each entry
  kWhiteBalanceGain3 = 0x8300000c,               // float c: average third gain
  kTag00e = 0x8300000e,                          // float r: 0.0 with the camera off
  kTag00f = 0x8300000f,                          // float r: 0.0 with the camera off
  kTag010 = 0x83000010,                          // float r: 0.0 with the camera off
  kPdDebugRequest = 0x83000011,                  // byte q: not 0: result carries kPdDebugData
  kAeDebugData = 0x83000012,                     // byte[n] r: large AE debug blob, not in cloned results
  kAfDebugData = 0x83000013,                     // byte[n] r: large AF debug blob, not in cloned results
  kAwbDebugData = 0x83000014,                    // byte[n] r: large AWB debug blob, not in cloned results
  kFaceResultFlag = 0x83000016,                  // byte r: result_flag of the face detection
  kFaceLandmarkCounts = 0x83000017,              // int32[n] r: landmarks per detection
  kFaceLandmarkIndices = 0x83000018,             // byte[n] r: landmark numbers, from 1
  kFaceLandmarksXy = 0x83000019,                 // float[2n] r: landmark x, y
  kFaceLandmarksZ = 0x8300001a,                  // float[n] r: landmark z
  kAvailableFaceLandmarks = 0x8300001b,          // byte[n] c: 1 to 6
  kFaceAngles = 0x8300001c,                      // float[3n] r: tilt, pan, roll
  kDebugData01e = 0x8300001e,                    // byte[n] r: large debug blob, not in cloned results
  kCalibrationVector = 0x83000021,               // float[12] cr: from the sensor calibration
  kCalibrationOpticalCenter = 0x83000022,        // float[2] cr: from the sensor calibration; x, y
  kCalibrationNormalization = 0x83000023,        // float[2] cr: from the sensor calibration; x, y
  kCalibrationActiveRectangle = 0x83000024,      // int32[4] cr: from the sensor calibration
  kCalibrationValidRectangle = 0x83000025,       // int32[4] cr: from the sensor calibration
  kTag028 = 0x83000028,                          // int32[2] c: always 0, 1
  kMeshWarpMode = 0x83000029,                    // int32 qr: 1: size and data follow; 2 in secure mode
  kMeshWarpSize = 0x8300002a,                    // int32[2] qr: mesh width, height
  kMeshWarpSensorCrop = 0x8300002b,              // int32[4] qr: left, top, width, height
  kMeshWarpData = 0x8300002c,                    // float[2n] qr: x, y of the mesh points
  kMeshWarpFlag = 0x8300002d,                    // byte qr: written as 0
  kMeshWarpIsDelta = 0x8300002e,                 // byte qr: not 0: mesh holds offsets, no positions; absent counts as 1
  kTag030 = 0x83000030,                          // float[17] r: 1.0 each with the camera off
  kToneMappingInputs = 0x83000031,               // float[6] q: six floats for the local tone mapping
  kTag036 = 0x83000036,                          // byte r: 0 with the camera off
  kVendorFlashLevel = 0x83000039,                // int32 qr: torch level of the app
  kVendorFlashLevelEnabled = 0x8300003a,         // byte q: not 0: kVendorFlashLevel sets the torch currents
  kMaxVendorFlashLevel = 0x8300003b,             // int32 c: span of the flash range
  kGlidderMode = 0x8300003c,                     // byte[n] q: bytes of GlidderModeData; first byte 5 tested
  kEisMode = 0x8300003d,                         // int32 s: stabilisation mode; 3 locks the ultra-wide lead
  kStabilizationResult = 0x8300003e,             // float[n] qr: four floats, 0.5 each by default
  kFaceTimestamp = 0x8300003f,                   // int64 r: start of exposure, ns
  kAvailableFaceAttributes = 0x83000040,         // byte[n] c: 0 age, 1 non-human
  kFaceAttributeCounts = 0x83000041,             // int32[n] r: attributes per detection
  kFaceAttributeTypes = 0x83000042,              // byte[n] r: 0 age, 1 non-human
  kFaceAttributeConfidences = 0x83000043,        // byte[n] r: percent
  kFaceAttributeValues = 0x83000044,             // float[n] r: ages
  kTag045 = 0x83000045,                          // int32 r: 120 with the camera off
  kTag046 = 0x83000046,                          // int32 r: 120 with the camera off
  kTag048 = 0x83000048,                          // byte[n] r: empty with the camera off
  kTag04a = 0x8300004a,                          // byte r: 0 with the camera off
  kAeVideoDebugData = 0x8300004c,                // byte[n] r: AE debug blob of video, not in cloned results
  kAfVideoDebugData = 0x8300004d,                // byte[n] r: AF debug blob of video, not in cloned results
  kAwbVideoDebugData = 0x8300004e,               // byte[n] r: AWB debug blob of video, not in cloned results
  k3aVideoMetadataMode = 0x8300004f,             // int32 q: not 0 while video records; 1, 2: which PD debug data
  kExactSensitivity = 0x83000052,                // float r: sensitivity before rounding
  kDynamicProfiling = 0x83000056,                // byte qr: not 0: profiler on from this request
  kAdaptiveStreamRequest = 0x83000057,           // byte sq: 0 off, 1 run, 2 default result
  kAdaptiveStreamFlag = 0x83000058,              // byte r: third value of AdaptiveStreamResult
  kFaceDeblurOption = 0x83000059,                // byte q: request option of the adaptive-stream controller
  kSimpleComputerVision = 0x8300005a,            // byte s: not 0: simple computer-vision graph
  kLookaheadEis = 0x8300005b,                    // byte s: not 0: stabilisation with look-ahead
  kVideoTelephony = 0x8300005c,                  // byte s: not 0: no warp margin, binning, no lens switch
  kEafControl00 = 0x83000066,                    // int32 q: first control of the EAF and blur-refinement contexts
  kEafControl01 = 0x83000067,                    // int32 q
  kEafControl02 = 0x83000068,                    // int32 q
  kEafControl03 = 0x83000069,                    // int32 q
  kEafControl04 = 0x8300006a,                    // int32 q
  kEafControl05 = 0x8300006b,                    // int32 q
  kEafControl06 = 0x8300006c,                    // int32 q
  kEafControl07 = 0x8300006d,                    // int32 q
  kEafControl08 = 0x8300006e,                    // int32 q
  kEafControl09 = 0x8300006f,                    // int32 q
  kEafControl10 = 0x83000070,                    // int32 q
  kEafControl11 = 0x83000071,                    // int32 q
  kEafControl12 = 0x83000072,                    // int32 q
  kSensorTemperature = 0x8300007c,               // int32 r: degrees Celsius, truncated
  kRequestedSceneMode = 0x8300007e,              // byte q: copy of android.control.sceneMode
  kVirtualTransition = 0x83000080,               // byte q: 1: camera and sibling change state together
  kFirstPartyCamera = 0x83000081,                // byte s: 1: first-party camera app
  kCameraExtension = 0x83000082,                 // byte s: 1: camera extension
  kVideoBokehRequest = 0x83000083,               // byte s: not 0: video bokeh
  kAdaptiveStreamDecision = 0x83000084,          // int32[3] r: first, second, fourth value of AdaptiveStreamResult
  kDpmMixedMode = 0x83000086,                    // byte q: bits 0-2 standby count, 3-5 normal count, 6-7 session index
  kFaceAuthenticationMode = 0x83000087,          // byte s: 0 off, 1, 2 (2: face unlock)
  kRaw10Sizes1 = 0x83000089,                     // int32[2n] c: width, height of RAW10 outputs
  kRaw10Sizes2 = 0x8300008a,                     // int32[2n] c: a second list of RAW10 output sizes
  kOisJitter = 0x8300008b,                       // byte q: not 0: OIS jitter on
  kHighFrequencyCameraModel = 0x8300008d,        // byte qr: not 0: the next four tags are filled
  kCameraModelIntrinsics = 0x8300008e,           // float[5n] r: per timestamp
  kCameraModelRotations = 0x8300008f,            // float[4n] r: per timestamp
  kCameraModelTranslations = 0x83000090,         // float[3n] r: per timestamp
  kCameraModelTimestamps = 0x83000091,           // int64[n] r: ns
  kTag093 = 0x83000093,                          // int32 q: declared by the phase-detection node
  kOisTimestamps = 0x83000094,                   // int64[n] r: ns
  kOisPositionsX = 0x83000095,                   // int32[n] r: raw positions
  kOisPositionsY = 0x83000096,                   // int32[n] r: raw positions
  kTag097 = 0x83000097,                          // int32 q: read by AF
  kSyncedDacSamples = 0x8300009a,                // byte qr: present: the next three tags are filled
  kDacSampleTimestamps = 0x8300009b,             // int64[n] r: vsync-aligned, ns
  kDacSampleCodes = 0x8300009c,                  // int32[n] r: lens DAC codes
  kDacSampleValues = 0x8300009d,                 // float[n] r: converted values
  kCaptureState = 0x8300009e,                    // byte q: 1 photo, 2 video, 3 app takes capture frames
  kAfFrameBlob = 0x8300009f,                     // byte[n] r: raw AF data of the frame
  kAfMeteringRegion = 0x830000a0,                // int32[5] r: first metering region: v0, v2, v1, v3, v4
  kLensMovementBlob = 0x830000a1,                // byte[n] r: AF lens movement
  kAfMacroMode = 0x830000a5,                     // byte q: 0 off, 1 automatic, 2 forced
  kUncoveredFaceRectangles = 0x830000a6,         // int32[4n] r: left, top, right, bottom
  kAfDebugUi = 0x830000a8,                       // byte[n] r: AF data for the debug screen
  kMakerNoteRequest = 0x830000a9,                // byte q: not 0: result carries kMakerNote
  kMakerNote = 0x830000aa,                       // byte[n] r: serialised ExifMakerNote
  kPortraitMaskRequest = 0x830000ab,             // byte q: not 0: result carries kPortraitSegmentationMask
  kPortraitSegmentationMask = 0x830000ac,        // byte[n] r: serialised PortraitSegmentationMask
  kSensitivityLimits = 0x830000ad,               // float[2] c: at the base ISO
  kSensitivityValue = 0x830000ae,                // float c: third value at the base ISO
  kTag0b0 = 0x830000b0,                          // float[2] c: optional model data
  kUnservedAfTrigger = 0x830000b1,               // byte q: 1: AF trigger start that this camera cannot serve
  kTag0b2 = 0x830000b2,                          // byte r: 0 with the camera off
  kTag0b3 = 0x830000b3,                          // byte r: 0 with the camera off
  kDpmUpdateRef = 0x830000b4,                    // int32 q: frame number of the latest return to Normal
  kDpmPreviousUpdateRef = 0x830000b5,            // int32 q: the return to Normal before the latest
  kIsFinalResult = 0x830000b6,                   // byte r: 1; 0 in a result cloned from the lead
  kTuningUseCase = 0x830000b7,                   // int32[3] r: camera sensor, sensor mode, camera use case
  kToggleZoomRequest = 0x830000b9,               // byte q: 1: zoom curve to kToggleZoomTarget
  kToggleZoomTarget = 0x830000ba,                // float q: target zoom ratio, default 1.0
  kTag0bb = 0x830000bb,                          // byte[n] c: number list of the model
  kTag0bc = 0x830000bc,                          // int32[6n] r: values 3 to 6 of each group are coordinates
  kZavavRequest = 0x830000bd,                    // byte s: not 0: zavav sensor mode
  kVuzivaz64Request = 0x830000be,                // byte sr: present: project_64 session
  kTag0bf = 0x830000bf,                          // int32 q: declared by the phase-detection node
  kLeadPhysicalCameraId = 0x830000c0,            // int32 r: number of the public lead camera
  kReprocessingConfigurations = 0x830000c1,      // int32[4n] c: format, width, height, input
  kPortraitBlurRequest = 0x830000c2,             // int32 q: passed to the portrait-blur controller
  kTofOption2 = 0x830000c3,                      // int32 s: second time-of-flight value, absent by default
  kTofOption3 = 0x830000c4,                      // int32 s: third time-of-flight value, absent by default
  kTofZoneMode = 0x830000c5,                     // int32 s: first time-of-flight value, 0 by default
  kRangingDistanceEnabled = 0x830000c6,          // byte s: not 0: result carries kRangingDistances
  kRangingDistances = 0x830000c7,                // float[n] r: measured distances, at most 64
  kSensorNodeOption = 0x830000ca,                // int32 s: handed to the sensor node
  kTag0cb = 0x830000cb,                          // int32 r: 0 with the camera off
  kAdaptiveStreamOption1 = 0x830000cc,           // int32 q: declared by the adaptive-stream nodes
  kAdaptiveStreamOption2 = 0x830000cd,           // int32 q: declared by the adaptive-stream nodes
  kRawToYuvCropRegion = 0x830000ce,              // int32[4] r: left, top, width, height
  kCamDataDumpBitMap = 0x830000cf,               // int32 sqr: what is dumped
  kCamDataDumpMode = 0x830000d0,                 // int32 sqr: dump mode
  kCamDataDumpIntent = 0x830000d1,               // int32 sqr: dump intent, default 0
  kCamDataDumpLimit = 0x830000d2,                // int32 sqr: frame limit, default 1
  kCamDataDumpRecords = 0x830000d3,              // byte[n] r: serialised tuning debug records
  kCamDataDumpRegisters = 0x830000d4,            // byte[n] r: serialised IspRegisterDump
  kTag0d5 = 0x830000d5,                          // int32 r: 0 with the camera off
  kMeanLensPosition = 0x830000d6,                // int32 r: mean lens position × scale
  kTag0d9 = 0x830000d9,                          // byte r: 0 with the camera off
  kSceneDetectionInput1 = 0x830000db,            // int32 q: input of the scene detection
  kSceneDetectionInput2 = 0x830000dc,            // int64[2] q: input of the scene detection
  kSceneDetectionInput3 = 0x830000dd,            // int32 q: input of the scene detection
  kSceneDetectionInput4 = 0x830000de,            // int64 q: input of the scene detection
  kSceneScores = 0x830000df,                     // float[2n] r: scene id, score
  kFrontEndYuvOutput = 0x830000e0,               // byte s: not 0: YUV from the front end
  kFrontEndYuvSizes = 0x830000e1,                // int32[2n] c: width, height
  kTag0e2 = 0x830000e2,                          // float[2] r: 0.0 with the camera off
  kActivatedSensorCapability = 0x830000e5,       // byte r: second capability byte
  kRaw16VerticalPdConfigurations = 0x830000e6,   // int32[4n] c: format, width, height, input
  kAnalogGain = 0x830000e7,                      // float r
  kDigitalGain = 0x830000e8,                     // float r
  kFlashFired = 0x830000e9,                      // byte r: 1 when the flash status is 1
  kFusionDeblurLogs = 0x830000ea,                // byte[n] r: log bytes of the adaptive stream
  kExactSensorTemperature = 0x830000eb,          // float r: degrees Celsius
  kLensTemperature = 0x830000ec,                 // float r: smallest normal float when unknown
  kLtcOffset = 0x830000ed,                       // int32 r: lens temperature compensation
  kAfRoiTrackingRequest = 0x830000ee,            // int32[n] q: first value a RoiTrackingRequest
  kAeRoiTrackingRequest = 0x830000ef,            // int32[n] q: first value a RoiTrackingRequest
  kAwbRoiTrackingRequest = 0x830000f0,           // int32[n] q: first value a RoiTrackingRequest
  kWideColorPreview = 0x830000f1,                // byte s: not 0: Display P3 preview
  kObjectDistanceRange = 0x830000f2,             // float[n] r: three used
  kGlimwickCameraId = 0x830000f3,                // int32 sq: proxy camera that replaces this one
  kProxyOption = 0x830000f4,                     // int32 sq: passed to the remote camera
  kProxyFailureReason = 0x830000f5,              // int32 sqr: why the remote session closes
  kContentRotation = 0x830000f6,                 // int32 r: degrees
  kSessionHint1 = 0x830000f7,                    // int32 sq: a change needs no new stream configuration
  kSessionHint2 = 0x830000f8,                    // int32 sq: a change needs no new stream configuration
  kSessionHint3 = 0x830000f9,                    // int32 sq: a change needs no new stream configuration
  kStabilizationAfValues = 0x830000fa,           // float[n] r: second and third value of kObjectDistanceRange
  kTag0fb = 0x830000fb,                          // byte r: 0 with the camera off
  kAeValue0fc = 0x830000fc,                      // float cr: from the AE characteristics
  kTag0fd = 0x830000fd,                          // float r: 0.0 with the camera off
  kTag0fe = 0x830000fe,                          // float r: 0.0 with the camera off
  kTag0ff = 0x830000ff,                          // int64 r: 0 with the camera off
  kTofTargetDistance = 0x83000103,               // float[n] r: three used
  kAfFloat104 = 0x83000104,                      // float qr: AF value for stabilisation
  kHalTouchRoiTracking = 0x83000107,             // byte cr: touch tracking inside the HAL
  kStabilizationFloats = 0x8300010c,             // float[n] r: optional stabilisation values
  kTrackedRegion = 0x8300010d,                   // int32[4] qr: left, top, right, bottom
  kRequestZoomRatio = 0x83000111,                // float qr: zoom ratio asked for
  kTag112 = 0x83000112,                          // byte[n] c: optional model data
  kAeValues113 = 0x83000113,                     // float[n] c: from the AE characteristics
  kMoonDetected = 0x83000114,                    // byte r: best-effort moon detection
  kMoonRegion = 0x83000115,                      // int32[4] r: where the moon was detected
  kLaunchedByCameraApp = 0x83000116,             // byte sq: not 0: launch by the camera app
  kVuvadidEnabled = 0x83000118,                  // byte sr: vuvadid session switch
  kRoiTrackingTimestamp = 0x8300011a,            // int64[n] q: frame that the app selected, ns
  kRoiTrackingScore = 0x8300011b,                // int32[n] qr: percent
  kSaliencyHeatMap = 0x83000121,                 // byte[384] r
  kSaliencySegmentationMask = 0x83000122,        // byte[96] r
  kRoiScale = 0x83000123,                        // float qr: zoom by which 3A regions shrink
  kBaseIso = 0x83000125,                         // float c
  kPdDebugData = 0x83000126,                     // byte[n] r: phase-detection debug blob
  kPdVideoDebugData1 = 0x83000127,               // byte[n] r: phase-detection debug blob of video mode 1
  kPdVideoDebugData2 = 0x83000128,               // byte[n] r: phase-detection debug blob of video mode 2
  kFaceAuthenticationCode = 0x8300012d,          // int32 r: a code of the product
  kStabilizationCropRegion = 0x83000130,         // float[4] r: second group of crop_roi
  kAvailablePetKinds = 0x83000131,               // byte[n] c: 0 cat, 1 dog, 2 head
  kPetRectangles = 0x83000132,                   // int32[4n] r: left, top, right, bottom
  kPetCount = 0x83000133,                        // int32 r
  kPetIds = 0x83000134,                          // int32[n] r
  kPetKinds = 0x83000135,                        // byte[n] r
  kPetScores = 0x83000136,                       // int32[n] r
  kHeadFlags = 0x83000137,                       // byte[n] r: 1 for a head
  kHfrRawBatchSize = 0x83000138,                 // int32 sc: above 0: HFR RAW streaming
  kSaliencyFloats = 0x83000139,                  // float[4] r
  kSensorModeAttributes = 0x8300013c,            // byte[2] qr
  kTag141 = 0x83000141,                          // byte c: feature switch of the model
  kSensorModeRegion = 0x83000142,                // int32[4] qr: x, y, width, height
  kAvailableMirrorTypes = 0x83000143,            // byte[n] c
  kMirrorType = 0x83000144,                      // byte q: 0 none, 1 along width, 2 along height
  kTag145 = 0x83000145,                          // int32 q: declared by the phase-detection node
  kNibbeType = 0x83000146,                       // int32 q: 2, 5: no dehaze
  kNibbeValues = 0x83000147,                     // int32[n] cq: from the AWB characteristics
  kActivatedSensorCapabilities = 0x83000148,     // byte[n] qr: SerializeActivatedSensorCapabilities
  kTag149 = 0x83000149,                          // byte[n] c: optional model data
  kNibbeCaps = 0x8300014a,                       // float[n] q
  kNibbeAura = 0x8300014b,                       // float[n] q: three used by the tone adjustment
  kAvailableSubjectClasses = 0x8300014d,         // byte[n] c: 1, 2
  kAvailableSubjectParts = 0x8300014e,           // byte[n] c: 1
  kAvailableLinkedClasses = 0x8300014f,          // byte[n] c: 0, 1, 2
  kSubjectCount = 0x83000150,                    // int32 r
  kSubjectPartCounts = 0x83000151,               // int32[n] r: per subject 0 or 1
  kSubjectPartKeys = 0x83000152,                 // byte[n] r: per part 1
  kSubjectPartRectangles = 0x83000153,           // int32[4n] r: per part
  kSubjectPartScores = 0x83000154,               // int32[n] r: percent
  kSubjectIds = 0x83000155,                      // int32[n] r
  kSubjectClasses = 0x83000156,                  // byte[n] r: 1, 2
  kLinkedSubjectIds = 0x83000157,                // int32[n] r: -1 none
  kLinkedSubjectClasses = 0x83000158,            // byte[n] r: 0 none
  kDevozaRequest = 0x83000159,                   // byte s: 1: devoza session
  kCalbrimVeskerLightFallback = 0x8300015a,      // byte q: low-light fallback
  kZoomCurveDuration = 0x8300015b,               // int32 q: ms
  kUltraHighModeCaptureResolution = 0x8300015c,  // byte qr: not 0: app drives the maximum resolution; result 1 or 2
  kTag15d = 0x8300015d,                          // int32[4n] c: format, width, height, input
  kProxyMirrorMode = 0x8300015e,                 // int32 sq: mirror mode of the remote camera
  kZoomCurveType = 0x83000161,                   // byte q: 1: type-1 curve
  kAvailableZoomCurveTypes = 0x83000162,         // byte[n] c: 0, 1
};

struct VendorTagInfo {
  uint32_t tag;
  std::string_view name;
  uint8_t type;   // TYPE_BYTE to TYPE_RATIONAL
  bool is_debug;  // not registered in user builds, and dropped from their results
};

struct TagSection {
  std::string_view name;
  std::span<const VendorTagInfo> tags;
};

extern const std::span<const TagSection> kTagSections;

using VendorTagMap = absl::flat_hash_map<uint32_t, VendorTagInfo>;

// Every tag of kTagSections. Built once, never null.
const VendorTagMap* GetTagMap();

// The vendor tags that each 3A algorithm reads from a request. Nothing in this program asks for the lists: its 3A nodes
// may read every tag.
struct AeVendorTags {
  static std::span<const uint32_t> GetAllTags();
};
struct AfVendorTags {
  static std::span<const uint32_t> GetAllTags();
};
struct AwbVendorTags {
  static std::span<const uint32_t> GetAllTags();
};

}  // namespace rezaz_vendor_tags
