#include "platform/algorithms/face/ensemble_detector.h"

#include "platform/algorithms/pixels/find_oval.h"

namespace zova::face::driver {
namespace {

constexpr float kScore = 900;
constexpr float kMargin = 1.f / 3;  // of the face, on each side

// Eyes, nose, mouth and ears, as fractions of the face.
constexpr float kLandmarks[][2] = {{0.3f, 0.4f},  {0.7f, 0.4f},  {0.5f, 0.55f},
                                   {0.5f, 0.75f}, {0.02f, 0.5f}, {0.98f, 0.5f}};

class OvalDetector final : public EnsembleDetector {
 public:
  void SetMode(int32_t) override {}
  void InitializeAsync(const DetectorStaticMetadata&) override {}
  void Initialize(const DetectorStaticMetadata&) override {}
  bool UpdateStaticMetadata(const DetectorStaticMetadata&) override { return true; }
  bool Reset() override { return true; }
  void SetDebugLogging(bool) override {}
  void ReportStatistics() override {}
  void ReleaseResources() override {}

  DetectorOutput Detect(const DetectorImage& image, const DetectorFrameInfo&) override {
    if (image.luma == nullptr || image.chroma == nullptr) return {};
    const auto face = platform::FindOval(image.chroma, image.chroma_stride, image.width, image.height);
    if (!face) return {};
    const float width = face->width;
    const float height = face->height;
    Track track = {.score = kScore,
                   .x0 = face->left - width * kMargin,
                   .y0 = face->top - height * kMargin,
                   .x1 = face->left + width * (1 + kMargin),
                   .y1 = face->top + height * (1 + kMargin)};
    for (const auto& [x, y] : kLandmarks) {
      track.landmarks.insert(track.landmarks.end(), {face->left + x * width, face->top + y * height, 0});
    }
    return {.faces = {track}, .heads = {track}, .uncovered = {track}};
  }
};

}  // namespace

std::unique_ptr<EnsembleDetector> EnsembleDetector::CreateEnsembleDetector() {
  return std::make_unique<OvalDetector>();
}

}  // namespace zova::face::driver
