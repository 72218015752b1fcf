#include "rezaz_iq/z3_shared/provider/tuning_selector.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <limits>

#include "rezaz/api/log/log.h"
#include "rezaz_iq/z3_shared/protos/tuning_usecase_kinds.h"
#include "rezaz_iq/z3_shared/provider/usecase_key.h"

namespace rezaz {
namespace {

using enum zeruzeve::CameraUsecase;
using enum zeruzeve::SensorMode;

template <size_t N>
struct Features {
  uint32_t of;
  std::array<uint32_t, N> values;
};

// Generation, product, the side that it faces, and kind of module.
constexpr Features<4> kCameraSensorFeatures[] = {
    {1, {1, 1, 1, 1}},   {7, {1, 1, 1, 2}},   {8, {1, 1, 1, 3}},   {12, {1, 1, 1, 4}},  {2, {1, 1, 1, 5}},
    {9, {1, 1, 1, 6}},   {11, {1, 1, 1, 7}},  {3, {1, 1, 2, 8}},   {5, {1, 1, 2, 9}},   {6, {1, 1, 2, 10}},
    {13, {1, 1, 2, 11}}, {4, {1, 1, 2, 12}},  {10, {1, 2, 0, 0}},  {19, {1, 3, 1, 1}},  {20, {1, 3, 1, 3}},
    {21, {1, 3, 2, 9}},  {14, {2, 4, 0, 0}},  {22, {2, 5, 1, 2}},  {29, {2, 5, 1, 7}},  {23, {2, 5, 1, 13}},
    {35, {2, 5, 1, 14}}, {24, {2, 5, 1, 3}},  {25, {2, 5, 2, 15}}, {36, {2, 5, 2, 16}}, {26, {2, 6, 1, 2}},
    {31, {2, 6, 1, 17}}, {27, {2, 6, 1, 3}},  {28, {2, 6, 2, 15}}, {37, {2, 6, 2, 18}}, {32, {2, 7, 1, 19}},
    {33, {2, 7, 1, 20}}, {34, {2, 7, 2, 21}}, {40, {2, 8, 1, 9}},  {41, {2, 8, 2, 9}},  {42, {2, 9, 1, 19}},
    {43, {2, 9, 1, 22}}, {44, {2, 9, 1, 15}}, {45, {2, 9, 1, 3}},  {46, {2, 9, 3, 9}},  {47, {2, 9, 4, 15}},
};

enum Readout : uint32_t { kFullReadout = 1, kBinned };
enum Aspect : uint32_t { k4To3 = 1, k16To9 };
enum Resolution : uint32_t { kFullSize = 1, k2160p = 3, k1080p, k720p };
enum FrameRate : uint32_t { k15 = 1, k15To30, k30, k30To60, k60, k90, k120, k240 };

constexpr Features<4> kSensorModeFeatures[] = {
    {FULL_4_3_FULL_15_30FPS, {kFullReadout, k4To3, kFullSize, k15To30}},
    {FULL_16_9_FULL_15FPS, {kFullReadout, k16To9, kFullSize, k15}},
    {FULL_16_9_FULL_15_30FPS, {kFullReadout, k16To9, kFullSize, k15To30}},
    {FULL_16_9_FULL_30FPS, {kFullReadout, k16To9, kFullSize, k30}},
    {FULL_16_9_FULL_30_60FPS, {kFullReadout, k16To9, kFullSize, k30To60}},
    {FULL_16_9_FULL_60FPS, {kFullReadout, k16To9, kFullSize, k60}},
    {FULL_16_9_720P_15FPS, {kFullReadout, k16To9, k720p, k15}},
    {FULL_16_9_720P_30FPS, {kFullReadout, k16To9, k720p, k30}},
    {FULL_16_9_1080P_30FPS, {kFullReadout, k16To9, k1080p, k30}},
    {FULL_16_9_1080P_30_60FPS, {kFullReadout, k16To9, k1080p, k30To60}},
    {FULL_16_9_1080P_60FPS, {kFullReadout, k16To9, k1080p, k60}},
    {FULL_16_9_2160P_30FPS, {kFullReadout, k16To9, k2160p, k30}},
    {FULL_16_9_2160P_60FPS, {kFullReadout, k16To9, k2160p, k60}},
    {BINNING2X2_4_3_FULL_15_30FPS, {kBinned, k4To3, kFullSize, k15To30}},
    {BINNING2X2_16_9_FULL_15FPS, {kBinned, k16To9, kFullSize, k15}},
    {BINNING2X2_16_9_FULL_30FPS, {kBinned, k16To9, kFullSize, k30}},
    {BINNING2X2_16_9_720P_15FPS, {kBinned, k16To9, k720p, k15}},
    {BINNING2X2_16_9_720P_30FPS, {kBinned, k16To9, k720p, k30}},
    {BINNING2X2_16_9_720P_240FPS, {kBinned, k16To9, k720p, k240}},
    {BINNING2X2_16_9_1080P_30_60FPS, {kBinned, k16To9, k1080p, k30To60}},
    {BINNING2X2_16_9_1080P_60FPS, {kBinned, k16To9, k1080p, k60}},
    {BINNING2X2_16_9_1080P_90FPS, {kBinned, k16To9, k1080p, k90}},
    {BINNING2X2_16_9_1080P_120FPS, {kBinned, k16To9, k1080p, k120}},
    {BINNING2X2_16_9_1080P_240FPS, {kBinned, k16To9, k1080p, k240}},
};

enum Kind : uint32_t { kStill = 1, kVideo };
enum Stage : uint32_t { kViewfinder = 1, kSnapshot, kRecording, kLiveshot };
enum Variant : uint32_t {
  kPlain = 1,
  kTorch,
  kDezori,
  kDezoriTorch,
  kLowLight,
  kOtherApp,
  kTorchOtherApp,
  kLowLightOtherApp,
  kHlg,
  kHlgOtherApp
};

constexpr Features<3> kCameraUsecaseFeatures[] = {
    {VIEWFINDER, {kStill, kViewfinder, kPlain}},
    {VIEWFINDER_3P, {kStill, kViewfinder, kOtherApp}},
    {VIEWFINDER_TORCH, {kStill, kViewfinder, kTorch}},
    {VIEWFINDER_TORCH_3P, {kStill, kViewfinder, kTorchOtherApp}},
    {VIEWFINDER_DEZORI, {kStill, kViewfinder, kDezori}},
    {VIEWFINDER_DEZORI_TORCH, {kStill, kViewfinder, kDezoriTorch}},
    {VIEWFINDER_DUSKVISION, {kStill, kViewfinder, kLowLight}},
    {VIEWFINDER_DUSKVISION_3P, {kStill, kViewfinder, kLowLightOtherApp}},
    {VIEWFINDER_BT2020_HLG, {kStill, kViewfinder, kHlg}},
    {VIEWFINDER_BT2020_HLG_3P, {kStill, kViewfinder, kHlgOtherApp}},
    {SNAPSHOT, {kStill, kSnapshot, kPlain}},
    {SNAPSHOT_TORCH, {kStill, kSnapshot, kTorch}},
    {SNAPSHOT_3P, {kStill, kSnapshot, kOtherApp}},
    {SNAPSHOT_TORCH_3P, {kStill, kSnapshot, kTorchOtherApp}},
    {SNAPSHOT_BT2020_HLG, {kStill, kSnapshot, kHlg}},
    {SNAPSHOT_BT2020_HLG_3P, {kStill, kSnapshot, kHlgOtherApp}},
    {VIDEO_VIEWFINDER, {kVideo, kViewfinder, kPlain}},
    {VIDEO_VIEWFINDER_TORCH, {kVideo, kViewfinder, kTorch}},
    {VIDEO_VIEWFINDER_3P, {kVideo, kViewfinder, kOtherApp}},
    {VIDEO_VIEWFINDER_TORCH_3P, {kVideo, kViewfinder, kTorchOtherApp}},
    {VIDEO_RECORDING, {kVideo, kRecording, kPlain}},
    {VIDEO_RECORDING_TORCH, {kVideo, kRecording, kTorch}},
    {VIDEO_RECORDING_3P, {kVideo, kRecording, kOtherApp}},
    {VIDEO_RECORDING_TORCH_3P, {kVideo, kRecording, kTorchOtherApp}},
    {VIDEO_LIVESHOT, {kVideo, kLiveshot, kPlain}},
    {VIDEO_LIVESHOT_TORCH, {kVideo, kLiveshot, kTorch}},
    {VIDEO_LIVESHOT_3P, {kVideo, kLiveshot, kOtherApp}},
    {VIDEO_LIVESHOT_TORCH_3P, {kVideo, kLiveshot, kTorchOtherApp}},
    {VIDEO_LIVESHOT_BT2020_HLG, {kVideo, kLiveshot, kHlg}},
    {VIDEO_VIEWFINDER_BT2020_HLG, {kVideo, kViewfinder, kHlg}},
    {VIDEO_RECORDING_BT2020_HLG, {kVideo, kRecording, kHlg}},
    {VIDEO_VIEWFINDER_BT2020_HLG_3P, {kVideo, kViewfinder, kHlgOtherApp}},
    {VIDEO_RECORDING_BT2020_HLG_3P, {kVideo, kRecording, kHlgOtherApp}},
    {VIDEO_LIVESHOT_BT2020_HLG_3P, {kVideo, kLiveshot, kHlgOtherApp}},
};

constexpr uint32_t kUnknownFeature = std::numeric_limits<uint32_t>::max();
constexpr uint32_t kEndOfKey = 0;

template <size_t N, size_t Rows>
void AppendFeatures(const Features<N> (&table)[Rows], uint32_t of, std::vector<uint32_t>& key) {
  const auto* row = std::ranges::find(table, of, &Features<N>::of);
  for (size_t i = 0; i < N; ++i) key.push_back(row != std::end(table) ? row->values[i] : kUnknownFeature);
}

}  // namespace

std::vector<uint32_t> MakeSelectionKey(const zeruzeve::TuningUsecase& use_case) {
  if (use_case.camera_sensor() == 0) {
    LOG(ERROR) << "Invalid tuning use case: " << use_case.ShortDebugString();
    return {};
  }
  std::vector<uint32_t> key = {IsSensorOnlyUsecase(use_case) ? 1u : 2u, IsHdrUsecase(use_case) ? 2u : 1u};
  AppendFeatures(kCameraSensorFeatures, use_case.camera_sensor(), key);
  if (use_case.sensor_mode() != INVALID_SENSOR_MODE) {
    AppendFeatures(kSensorModeFeatures, use_case.sensor_mode(), key);
    if (use_case.camera_usecase() != INVALID_CAMERA_USECASE) {
      AppendFeatures(kCameraUsecaseFeatures, use_case.camera_usecase(), key);
      return key;
    }
  }
  key.push_back(kEndOfKey);
  return key;
}

void TuningSelector::AddUsecase(const zeruzeve::TuningUsecase& use_case) {
  SelectorNode* node = &root_;
  for (const uint32_t feature : MakeSelectionKey(use_case)) node = &node->children[feature];
  if (node != &root_) node->usecase = use_case;
}

const zeruzeve::TuningUsecase& TuningSelector::SelectUsecase(const zeruzeve::TuningUsecase& use_case) const {
  const SelectorNode* node = &root_;
  for (const uint32_t feature : MakeSelectionKey(use_case)) {
    if (node->children.empty()) break;
    const auto greater = node->children.upper_bound(feature);
    node = &(greater == node->children.begin() ? greater : std::prev(greater))->second;
  }
  return node->usecase;
}

}  // namespace rezaz
