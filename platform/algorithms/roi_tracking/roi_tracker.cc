#include "platform/algorithms/roi_tracking/roi_tracker.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

namespace rezaz {
namespace {

constexpr int kMostCells = 32;  // of a patch, on each side
constexpr float kLost = 0.5f;
constexpr float kSure = 0.8f;        // the subject may look different from now on
constexpr float kUnchanged = 0.95f;  // taking a new look would only add up errors of half a pixel

// What tells colours apart varies less than luma, and counts as much.
constexpr float kColorWeight = 4;

// The sums of all values above and to the left of each place. Without the thread sanitizer, which would slow it.
class Sums {
 public:
  template <typename ValueAt>
  __attribute__((no_sanitize("thread"))) Sums(int width, int height, const ValueAt& value_at)
      : width_(width), height_(height), sums_(size_t{1} * (width_ + 1) * (height_ + 1)) {
    for (int y = 0; y < height_; ++y) {
      int32_t* const out = &sums_[size_t{1} * (y + 1) * (width_ + 1)];
      int32_t row_sum = 0;
      for (int x = 0; x < width_; ++x) {
        row_sum += value_at(x, y);
        out[x + 1] = out[x - width_] + row_sum;
      }
    }
  }

  // The mean of a square that lies at least partly in the frame.
  float Mean(int x, int y, int side) const {
    const int left = std::clamp(x, 0, width_ - 1);
    const int top = std::clamp(y, 0, height_ - 1);
    const int right = std::clamp(x + side, left + 1, width_);
    const int bottom = std::clamp(y + side, top + 1, height_);
    const int32_t sum = At(right, bottom) - At(left, bottom) - At(right, top) + At(left, top);
    return static_cast<float>(sum) / ((right - left) * (bottom - top));
  }

 private:
  int32_t At(int x, int y) const { return sums_[size_t{1} * y * (width_ + 1) + x]; }

  const int width_;
  const int height_;
  std::vector<int32_t> sums_;
};

uint8_t Sample(const TrackerFrame::Plane& plane, int x, int y) {
  return plane.data[ptrdiff_t{y} * plane.row_stride + ptrdiff_t{x} * plane.pixel_stride];
}

// A picture as the tracker compares it: its luma, and how much redder than blue it is.
struct Picture {
  explicit Picture(const TrackerFrame& frame)
      : luma(frame.width, frame.height, [&](int x, int y) { return Sample(frame.y, x, y); }),
        color(frame.width, frame.height, [&](int x, int y) {
          if (frame.cb.data == nullptr || frame.cr.data == nullptr) return 0;
          return Sample(frame.cr, x / 2, y / 2) - Sample(frame.cb, x / 2, y / 2);
        }) {}

  Sums luma;
  Sums color;
};

class PatchTracker final : public RoiTracker {
 public:
  void SetDSPAvailable(bool) override {}
  void SetUpdateRoiResizeOnDsp(bool) override {}

  bool StartTracking(const TrackerFrame& frame, TrackerRoi& roi) override {
    if (frame.y.data == nullptr || frame.width <= 0 || frame.height <= 0) return false;
    region_ = roi;
    region_.width = std::min<float>(roi.width, frame.width);
    region_.height = std::min<float>(roi.height, frame.height);
    cell_ = std::max<int>(1, std::ceil(std::max(region_.width, region_.height) / kMostCells));
    patch_ = Look(Picture(frame), std::lround(region_.x), std::lround(region_.y));
    roi = region_;
    return true;
  }

  bool UpdateRoi(const TrackerFrame& frame, TrackerRoi& roi) override {
    roi = {};
    if (frame.y.data == nullptr || frame.width <= 0 || frame.height <= 0) return false;
    if (patch_.empty()) return true;
    const Picture picture(frame);
    Match best = Compare(picture, std::lround(region_.x), std::lround(region_.y));
    const int reach = std::max<int>(region_.width, region_.height) / 2 / cell_;
    best = Search(picture, best, cell_, reach);
    for (int step = cell_; step > 1;) {
      step = (step + 1) / 2;
      best = Search(picture, best, step, 1);
    }
    if (best.likeness < kLost) return true;

    region_.x = best.x;
    region_.y = best.y;
    region_.confidence = std::min(best.likeness, 1.f);
    region_.is_refreshed = best.likeness > kSure && best.likeness < kUnchanged;
    if (region_.is_refreshed) patch_ = Look(picture, best.x, best.y);
    roi = region_;
    return true;
  }

  void StopTracking() override { patch_.clear(); }

 private:
  struct Match {
    int x = 0;
    int y = 0;
    float likeness = 0;
  };

  // The region's cells, first by luma and then by colour, each less the mean of all. All zeros of a plain region.
  std::vector<float> Look(const Picture& picture, int left, int top) const {
    std::vector<float> cells;
    const auto add = [&](const Sums& sums, float weight) {
      const auto start = std::ssize(cells);
      float total = 0;
      for (int y = 0; y + cell_ <= region_.height; y += cell_) {
        for (int x = 0; x + cell_ <= region_.width; x += cell_) {
          total += cells.emplace_back(weight * sums.Mean(left + x, top + y, cell_));
        }
      }
      const float mean = total / (std::ssize(cells) - start);
      for (auto cell = cells.begin() + start; cell != cells.end(); ++cell) *cell -= mean;
    };
    add(picture.luma, 1);
    add(picture.color, kColorWeight);
    return cells;
  }

  // The correlation of the patch with what is there now.
  Match Compare(const Picture& picture, int x, int y) const {
    const std::vector<float> cells = Look(picture, x, y);
    float both = 0, square = 0, patch_square = 0;
    for (size_t i = 0; i < cells.size(); ++i) {
      both += cells[i] * patch_[i];
      square += cells[i] * cells[i];
      patch_square += patch_[i] * patch_[i];
    }
    const float norm = std::sqrt(square * patch_square);
    return {x, y, norm > 0 ? both / norm : 0};
  }

  Match Search(const Picture& picture, const Match& centre, int step, int reach) const {
    Match best = centre;
    for (int y = -reach; y <= reach; ++y) {
      for (int x = -reach; x <= reach; ++x) {
        const Match match = Compare(picture, centre.x + x * step, centre.y + y * step);
        if (match.likeness > best.likeness) best = match;
      }
    }
    return best;
  }

  TrackerRoi region_;         // where it was last
  int cell_ = 1;              // pixels that count as one, on each side
  std::vector<float> patch_;  // what is followed; empty: nothing
};

}  // namespace

std::unique_ptr<RoiTracker> RoiTracker::CreateTracker(const TrackerOptions&, int32_t) {
  return std::make_unique<PatchTracker>();
}

}  // namespace rezaz
