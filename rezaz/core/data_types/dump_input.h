// Where the data dump takes the records of each node. A builder says whose they are when it offers a dump output.
#pragma once

#include <cstdint>

namespace rezaz {

enum class DumpInput : uint32_t {
  kSensor,
  kFrontEnd,  // of a chip whose front end is one node, in place of the next, the statistics and the pre-processor
  kCameraInterface,
  kTuning,
  kRawPreprocessor,
  kRawToYuv,
  kTnrMerge,
  kTnrAlign,
  kTnrAlignIntraFrameAlignment,
  kBackEndCore,
  kBackEndCoreForRawish,
  kYuvProc,
  kStatistics,
  kPreviewScaler,
  kVideoScaler,
  kRecompositionScaler,
  kScalerForSnapshotExceedingVideo,
  kMeshWarpForSnapshotExceedingVideo,
  kLocalToneMapping,
  kLocalToneMappingPostProcessing,
  kDavad,
  kAwb,
  kAe,
  kBackendAe,
  kPreviewMeshWarp,
  kVideoMeshWarp,
  kFaceDetection,
  kEisPreview,
  kEisVideo,
  kMotionEstimation,
  kIlk,
  kMlAligner,
  kMlAlignerIntraFrameAlignment,
  kMotionRefinement,
  kMotionRefinementIntraFrameAlignment,
  kOisLumaShading,
  kSoftwarePostSharpen,
  kDsnr,
  kRefineGmv,
  kRefineGmvIntraFrameAlignment,
  kPd,
  kCinematicRendering,
  kJpeg,
};

}  // namespace rezaz
