#include "platform/algorithms/face/ensemble_detector.h"

#include <libyuv/scale.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <utility>

#include "platform/algorithms/face/frontal/frontal_faces.h"

namespace zova::face::driver {
namespace {

constexpr float kMargin = 1.f / 3;  // of the face, on each side

// Of a frontal face, as fractions of the square from its brows to its chin: eyes, nose, mouth and ears.
constexpr float kLandmarks[][2] = {{0.3f, 0.27f}, {0.7f, 0.27f}, {0.5f, 0.5f}, {0.5f, 0.75f}, {0, 0.35f}, {1, 0.35f}};

// A search for new faces is spread over images, since all of it at once would hold up a frame. A step looks for some
// sizes in the whole picture, or in one of the bands that it is cut into.
constexpr int kImagesPerStep = 2;
struct SearchStep {
  float least_side;  // pixels
  int sizes;
  int bands = 1;
  int band = 0;
};

// They take about as long as one another.
constexpr SearchStep kSearch[] = {{120, FrontalFaceFinder::kAnySize},
                                  {40, 1, 3, 0},
                                  {48, 2, 3, 0},
                                  {69, 3, 2, 0},
                                  {40, 1, 3, 1},
                                  {48, 2, 3, 1},
                                  {69, 3, 2, 1},
                                  {40, 1, 3, 2},
                                  {48, 2, 3, 2}};

// Who turns away for a moment is still there, and whoever comes back to the same place soon is the same.
constexpr int kMostMissed = 3;  // images
constexpr int kMostRemembered = 30;

// Each takes a millisecond an image. Of a crowd the largest count.
constexpr size_t kMostKnown = 10;

// What only looks like faces, as a sheet of smileys does, is not to hold up a frame for long. So a search has time for
// eight guesses: the surest, and as many of the others, which take turns, since a real face may be among them.
constexpr int kMostLooks = 24;  // of a millisecond each
constexpr int kSurestGuesses = 4;

// Who is known is recognised when less sure. Noise makes nobody known.
constexpr float kLeastConfidence = 0;
constexpr float kLeastSmallConfidence = 0.6f;
constexpr float kSmallSide = 80;  // pixels
constexpr float kLeastKnownConfidence = -0.3f;

// Around a known face, the picture is scaled so that the face has this size.
constexpr float kFollowedSide = 96;  // pixels
constexpr int kFollowedSizes = 3;
constexpr float kHalfCell = 4;
constexpr float kSurroundings = 0.3f;  // of the face, on each side

// The share of what a new image says of the size, which wavers. Its place is taken as it is: videos are steadied by it,
// and one that lags behind the hand would shake them.
constexpr float kLeastSizeShare = 0.15f;

struct KnownFace {
  int32_t id;
  FrontalFace face;
  int missed = 0;
};

float SideOf(const KnownFace& known) { return known.face.side; }

// A part of a face may look like a smaller one.
bool HaveSameSize(const FrontalFace& a, const FrontalFace& b) {
  constexpr float kMostRatio = 1.3f;
  return a.side < kMostRatio * b.side && b.side < kMostRatio * a.side;
}

Track ToTrack(const KnownFace& known) {
  const auto& [x, y, side, confidence] = known.face;
  const float reach = side * (0.5f + kMargin);
  Track track = {.id = known.id,
                 .score = std::clamp(600 + 200 * confidence, 0.f, 1000.f),
                 .x0 = x - reach,
                 .y0 = y - reach,
                 .x1 = x + reach,
                 .y1 = y + reach};
  for (const auto& [across, down] : kLandmarks) {
    track.landmarks.insert(track.landmarks.end(), {x + (across - 0.5f) * side, y + (down - 0.5f) * side, 0});
  }
  return track;
}

// Looks for new faces now and then, and for known ones around where they were.
class FrontalDetector final : public EnsembleDetector {
 public:
  void SetMode(int32_t) override {}
  void InitializeAsync(const DetectorStaticMetadata&) override {}
  void Initialize(const DetectorStaticMetadata&) override {}
  bool UpdateStaticMetadata(const DetectorStaticMetadata&) override { return true; }
  bool Reset() override {
    known_.clear();
    images_ = steps_ = 0;
    next_id_ = 0;
    return true;
  }
  void SetDebugLogging(bool) override {}
  void ReportStatistics() override {}
  void ReleaseResources() override {}

  DetectorOutput Detect(const DetectorImage& image, const DetectorFrameInfo&) override {
    if (image.luma == nullptr) return {};
    std::ranges::stable_sort(known_, {}, &KnownFace::missed);  // nobody takes the place of whom we still see
    for (KnownFace known : std::exchange(known_, {})) {
      Follow(image, known);
      if (known.missed <= kMostRemembered && FindKnown(known.face) == nullptr) known_.push_back(known);
    }
    // Whoever has just vanished may be elsewhere, or larger, after the camera has zoomed.
    const bool misses_someone = std::ranges::any_of(
        known_, [](const KnownFace& known) { return known.missed > 0 && known.missed <= std::ssize(kSearch); });
    if (images_++ % kImagesPerStep == 0 || misses_someone) Search(image, kSearch[steps_++ % std::size(kSearch)]);
    if (known_.size() > kMostKnown) {
      std::ranges::stable_sort(known_, std::greater(), SideOf);
      known_.erase(known_.begin() + kMostKnown, known_.end());
    }
    DetectorOutput output;
    for (const KnownFace& known : known_) {
      if (known.missed <= kMostMissed) output.faces.push_back(ToTrack(known));
    }
    output.heads = output.uncovered = output.faces;
    return output;
  }

 private:
  KnownFace* FindKnown(const FrontalFace& face) {
    const auto known = std::ranges::find_if(known_, [&](const KnownFace& known) {
      return std::hypot(face.x - known.face.x, face.y - known.face.y) < std::max(face.side, known.face.side) / 2;
    });
    return known == known_.end() ? nullptr : &*known;
  }

  void Search(const DetectorImage& image, const SearchStep& step) {
    const float overlap = step.bands > 1 ? step.least_side * std::pow(1.2f, step.sizes - 1) : 0;
    const float height = (image.height - overlap) / step.bands;
    const float top = height * step.band;
    std::vector<FrontalFace> guesses =  // the surest first
        Look(image, 0, top, image.width, top + height + overlap, FrontalFaceFinder::kLeastRoughSide / step.least_side,
             [&](int width, int height) { return finder_.Glance(part_.data(), width, height, step.sizes); });
    const float least_side = known_.size() < kMostKnown ? 0 : SideOf(std::ranges::min(known_, {}, SideOf));
    if (std::ssize(guesses) > kSurestGuesses) {
      const auto others = guesses.begin() + kSurestGuesses;
      const size_t round = steps_ / std::size(kSearch);
      std::rotate(others, others + round * kSurestGuesses % (guesses.end() - others), guesses.end());
    }
    int looks = 0;
    for (const FrontalFace& guess : guesses) {
      if (guess.side < least_side) continue;
      const KnownFace* const known = FindKnown(guess);
      if (known != nullptr && known->missed == 0 && HaveSameSize(known->face, guess)) continue;
      const float least_confidence = guess.side < kSmallSide ? kLeastSmallConfidence : kLeastConfidence;
      // How sure the finder is wavers with the scale.
      for (const float ratio : {1.f, 0.9f, 1.12f}) {
        if (looks++ == kMostLooks) return;
        const std::vector<FrontalFace> found =
            LookAround(image, {guess.x, guess.y, ratio * guess.side}, least_confidence);
        Meet(found);
        if (!found.empty()) break;
      }
    }
  }

  void Meet(const std::vector<FrontalFace>& faces) {
    for (const FrontalFace& face : faces) {
      KnownFace* const known = FindKnown(face);
      if (known == nullptr) {
        known_.push_back({next_id_++, face});
      } else if (known->missed > 0 || face.confidence > known->face.confidence) {
        *known = {known->id, face};
      }
    }
  }

  void Follow(const DetectorImage& image, KnownFace& known) {
    FrontalFace& face = known.face;
    const std::vector<FrontalFace> found = LookAround(image, face, kLeastKnownConfidence);
    ++known.missed;
    if (found.empty()) return;
    const FrontalFace& seen = found[0];
    const float size_share = std::clamp(2 * std::abs(seen.side / face.side - 1), kLeastSizeShare, 1.f);
    face = {seen.x, seen.y, std::lerp(face.side, seen.side, size_share), seen.confidence};
    known.missed = 0;
  }

  std::vector<FrontalFace> LookAround(const DetectorImage& image, const FrontalFace& face, float least_confidence) {
    const float reach = face.side * (0.5f + kSurroundings);
    // The finder's places err to one side, and to the other one if the picture starts half a cell of its grid later.
    const float start = images_ % 2 * kHalfCell * face.side / kFollowedSide - reach;
    return Look(image, face.x + start, face.y + start, face.x + reach, face.y + reach, kFollowedSide / face.side,
                [&](int width, int height) {
                  return finder_.Find(part_.data(), width, height, kFollowedSizes, least_confidence);
                });
  }

  // Calls `find` for a part of the image, as if it were larger by `scale`. The surest face comes first.
  template <typename Find>
  std::vector<FrontalFace> Look(const DetectorImage& image, float x0, float y0, float x1, float y1, float scale,
                                const Find& find) {
    const int left = std::clamp<int>(x0, 0, image.width);
    const int top = std::clamp<int>(y0, 0, image.height);
    const int width = std::clamp<int>(x1, 0, image.width) - left;
    const int height = std::clamp<int>(y1, 0, image.height) - top;
    const int scaled_width = std::lround(width * scale);
    const int scaled_height = std::lround(height * scale);
    if (std::min(scaled_width, scaled_height) < 1) return {};
    part_.resize(size_t{1} * scaled_width * scaled_height);
    libyuv::ScalePlane(image.luma + ptrdiff_t{top} * image.luma_stride + left, image.luma_stride, width, height,
                       part_.data(), scaled_width, scaled_width, scaled_height, libyuv::kFilterBox);
    std::vector<FrontalFace> faces = find(scaled_width, scaled_height);
    for (FrontalFace& face : faces) {
      face.x = left + face.x / scale;
      face.y = top + face.y / scale;
      face.side /= scale;
    }
    return faces;
  }

  FrontalFaceFinder finder_;
  std::vector<KnownFace> known_;
  std::vector<uint8_t> part_;  // of the image
  int images_ = 0;
  int steps_ = 0;  // of searches
  int32_t next_id_ = 0;
};

}  // namespace

std::unique_ptr<EnsembleDetector> EnsembleDetector::CreateEnsembleDetector() {
  return std::make_unique<FrontalDetector>();
}

}  // namespace zova::face::driver
