#include "platform/algorithms/murlane/people_mask.h"

#include <libyuv/scale.h>
#include <libyuv/scale_uv.h>

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "platform/algorithms/pixels/box_mean.h"

namespace rezaz::murlane {
namespace {

constexpr int kColumns = PeopleMask::kColumns;
constexpr int kRows = PeopleMask::kRows;
constexpr size_t kCells = kColumns * kRows;

// Of luma, and of both kinds of chroma.
constexpr int kSteps = 16;
constexpr int kColors = kSteps * kSteps * kSteps;

// The colour of each cell, as a number.
std::array<uint16_t, kCells> GetColors(const MappedFrame& picture) {
  constexpr int kLumaStep = 256 / kSteps;
  constexpr int kChromaStep = 4;  // strong colours are rare
  const MurFrame& frame = picture.description();
  const auto width = static_cast<int>(frame.width[0]);
  const auto height = static_cast<int>(frame.height[0]);
  std::array<uint8_t, kCells> luma{};
  std::array<uint8_t, 2 * kCells> chroma{};
  libyuv::ScalePlane(picture.plane(0), static_cast<int>(frame.stride[0]), width, height, luma.data(), kColumns,
                     kColumns, kRows, libyuv::kFilterBox);
  libyuv::UVScale(picture.plane(1), static_cast<int>(frame.stride[1]), width / 2, height / 2, chroma.data(),
                  2 * kColumns, kColumns, kRows, libyuv::kFilterBox);
  const auto get_step = [](uint8_t sample) {
    return std::clamp((sample - 128) / kChromaStep + kSteps / 2, 0, kSteps - 1);
  };
  std::array<uint16_t, kCells> colors;
  for (size_t i = 0; i < kCells; ++i)
    colors[i] = (luma[i] / kLumaStep * kSteps + get_step(chroma[2 * i])) * kSteps + get_step(chroma[2 * i + 1]);
  return colors;
}

// How far a place is from somebody with that face, hair, hat and shoulders included: up to 1 it is likely theirs.
float GetDistance(std::span<const float, 4> face, float x, float y) {
  // From the middle of the face, in its widths.
  constexpr float kTop = 1.2f;
  constexpr float kSideOfHead = 0.85f;
  constexpr float kSideOfShoulders = 1.5f;
  const float size = std::max(face[2] - face[0], 1.f);
  const float across = std::abs(x - (face[0] + face[2]) / 2) / size;
  const float down = (y - (face[1] + face[3]) / 2) / size;
  if (down < 0) return std::hypot(across / kSideOfHead, down / kTop);
  return across / std::clamp(down + 0.3f, kSideOfHead, kSideOfShoulders);  // wider from the chin on
}

// How common each colour is.
class Palette {
 public:
  Palette() { counts_.fill(0.01f); }

  void Add(uint16_t color, float weight) {
    counts_[color] += weight;
    total_ += weight;
  }

  // Similar colours count, too.
  void Blur() {
    for (const int neighbor : {1, kSteps, kSteps * kSteps}) {
      const std::array<float, kColors> sharp = counts_;
      for (int i = 0; i < kColors; ++i) {
        const int step = i / neighbor % kSteps;
        const float less = sharp[step > 0 ? i - neighbor : i];
        const float more = sharp[step < kSteps - 1 ? i + neighbor : i];
        counts_[i] = (less + 2 * sharp[i] + more) / 4;
      }
    }
  }

  float GetShare(uint16_t color) const { return counts_[color] / total_; }

 private:
  std::array<float, kColors> counts_;
  float total_ = 1;
};

}  // namespace

void PeopleMask::ScaleTo(uint8_t* plane, int stride, int width, int height) const {
  libyuv::ScalePlane(cells.data(), kColumns, kColumns, kRows, plane, stride, width, height, libyuv::kFilterBilinear);
}

void PeopleMask::ScaleTo(const MappedFrame& grey) const {
  const MurFrame& frame = grey.description();
  ScaleTo(grey.plane(0), static_cast<int>(frame.stride[0]), static_cast<int>(frame.width[0]),
          static_cast<int>(frame.height[0]));
}

// Who is likely where says what colours people and background have, and these say who is where.
PeopleMask MarkPeople(const MappedFrame& picture, std::span<const float> faces, const Area& shown) {
  PeopleMask mask;
  if (faces.size() < 4) return mask;
  const std::array<uint16_t, kCells> colors = GetColors(picture);
  std::array<float, kCells> odds;  // against a person, by place
  Palette people;
  Palette background;
  for (size_t i = 0; i < kCells; ++i) {
    const float x = shown.left + (i % kColumns + 0.5f) / kColumns * shown.width;
    const float y = shown.top + (i / kColumns + 0.5f) / kRows * shown.height;
    float distance = GetDistance(faces.first<4>(), x, y);
    for (size_t next = 4; next + 4 <= faces.size(); next += 4)
      distance = std::min(distance, GetDistance(faces.subspan(next).first<4>(), x, y));
    odds[i] = std::pow(distance, 6.f);
    const float share = 1 / (1 + odds[i]);
    // Places in doubt teach little.
    people.Add(colors[i], share * share);
    background.Add(colors[i], (1 - share) * (1 - share));
  }
  people.Blur();
  background.Blur();
  for (size_t i = 0; i < kCells; ++i) {
    const float ratio = background.GetShare(colors[i]) / people.GetShare(colors[i]);
    mask.cells[i] = static_cast<uint8_t>(255 / (1 + odds[i] * ratio * ratio * ratio));
  }
  // Fills gaps, such as a white label on a cap, and then takes away most of what that has added around the people.
  for (const int middle : {64, 160}) {
    constexpr int kContrast = 4;
    platform::BoxMean(mask.cells.data(), kColumns, kRows, kColumns, /*radius=*/5);
    for (uint8_t& cell : mask.cells) cell = std::clamp((cell - middle) * kContrast + 128, 0, 255);
  }
  return mask;
}

}  // namespace rezaz::murlane
