#include "platform/imaging_driver/scene.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <random>

#include "platform/android/log.h"
#include "platform/imaging_driver/row_loops/scene_rows.h"

namespace imaging_driver {
namespace {

constexpr float kFullScale = kWhiteLevel - kBlackLevel;
constexpr float kSaturatingLuxSeconds = 26.7f;
constexpr float kReflectanceOne = 0xFFFF;

constexpr int kRun = 512;  // pixels that are exposed at a time; even, so that each run starts with the same colour
constexpr uint32_t kNoiseStarts = 4093;

// Values of variance 1, from a generator whose sequence the language fixes.
const float* NoiseTile() {
  static const std::vector<float> tile = [] {
    std::minstd_rand random;
    std::vector<float> values(kNoiseStarts + kRun, -6);
    for (float& value : values) {
      for (int i = 0; i < 12; ++i) value += static_cast<float>(random()) / static_cast<float>(random.max());
    }
    return values;
  }();
  return tile.data();
}

struct RowExposure {
  std::array<float, kRun> signal_per_reflectance;  // alternates between the row's two colours
  float gains;
};

// The positions of one axis of the output that a stretch of the picture covers.
struct Span {
  int begin;
  int end;
};
Span Project(float from, float length, int array_size, int window_start, int window_size, int out_size) {
  const auto at = [&](float fraction) {
    return std::clamp<int>(std::lround((fraction * array_size - window_start) * out_size / window_size), 0, out_size);
  };
  return {at(from), at(from + length)};
}

// Which pixel of the picture each position of one axis of the output shows.
std::vector<int> SourcePositions(int picture_size, int array_size, int window_start, int window_size, int out_size) {
  std::vector<int> positions(out_size);
  for (int i = 0; i < out_size; ++i) {
    const double on_array = window_start + (i + 0.5) * window_size / out_size;
    positions[i] = static_cast<int>(std::clamp(on_array * picture_size / array_size, 0.0, picture_size - 1.0));
  }
  return positions;
}

}  // namespace

Rgb IlluminantResponse(float color_temperature) {
  constexpr float kReferenceKelvin = 5000;
  constexpr Rgb kAtReference = {0.50f, 1, 0.62f};
  constexpr Rgb kMicrometres = {0.60f, 0.54f, 0.46f};
  constexpr float kSecondRadiationConstant = 14388;  // µm K

  // Wien's law, relative to green and to the reference.
  const float cooler = 1 / std::max(color_temperature, 1000.f) - 1 / kReferenceKelvin;
  Rgb response;
  for (int color = 0; color < 3; ++color) {
    const float shorter = 1 / kMicrometres[color] - 1 / kMicrometres[1];
    response[color] = kAtReference[color] * std::exp(-kSecondRadiationConstant * shorter * cooler);
  }
  return response;
}

// Fresh memory for a frame would cost more than its pixels do.
class Scene::PixelPool : public std::enable_shared_from_this<PixelPool> {
 public:
  std::shared_ptr<RawFrame> Take() {
    const auto owner = std::make_shared<Lease>(shared_from_this());
    std::lock_guard lock(mutex_);
    if (!spare_.empty()) {
      owner->frame.pixels = std::move(spare_.back());
      spare_.pop_back();
    }
    return {owner, &owner->frame};
  }

 private:
  static constexpr size_t kMaxSpare = 4;

  struct Lease {
    explicit Lease(std::shared_ptr<PixelPool> pool) : pool(std::move(pool)) {}
    ~Lease() {
      std::lock_guard lock(pool->mutex_);
      if (pool->spare_.size() < kMaxSpare) pool->spare_.push_back(std::move(frame.pixels));
    }

    const std::shared_ptr<PixelPool> pool;
    RawFrame frame;
  };

  std::mutex mutex_;  // guards spare_
  std::vector<std::vector<uint16_t>> spare_;
};

Scene::Scene(const MachineOptions& options) : pool_(std::make_shared<PixelPool>()) {
  SetLight(options.lux, options.color_temperature);
  if (options.scene == "grey") {
    picture_ = {1, 1, {{0.18f, 0.18f, 0.18f}}};
    return;
  }
  if (options.scene != "chart") {
    std::string error;
    if (std::optional<Picture> picture = ReadPpmPicture(options.scene, &error)) {
      picture_ = *std::move(picture);
      return;
    }
    LOG(ERROR) << "Cannot show the scene " << error << "; showing the chart";
  }
  picture_ = DrawChart();
  has_moving_square_ = true;
}

void Scene::SetLight(float lux, float color_temperature) {
  lux_ = lux;
  illuminant_ = IlluminantResponse(color_temperature);
}

void Scene::Resample(const SensorWindow& w) {
  window_ = w;
  const std::vector<int> columns = SourcePositions(picture_.width, w.array_width, w.x, w.width, w.out_width);
  const std::vector<int> rows = SourcePositions(picture_.height, w.array_height, w.y, w.height, w.out_height);
  reflectances_.resize(columns.size() * rows.size());
  uint16_t* out = reflectances_.data();
  for (int y = 0; y < w.out_height; ++y) {
    const Rgb* source = &picture_.pixels[size_t{1} * rows[y] * picture_.width];
    for (int x = 0; x < w.out_width; ++x) {
      *out++ = static_cast<uint16_t>(source[columns[x]][BayerColor(x, y)] * kReflectanceOne + 0.5f);
    }
  }
}

RawFramePtr Scene::Capture(const SensorWindow& window, const Exposure& exposure, uint32_t number, Nanoseconds start,
                           Nanoseconds end) {
  CHECK(window.width > 0 && window.height > 0 && window.out_width > 0 && window.out_height > 0) << "Empty window";
  if (window != window_) Resample(window);
  const std::shared_ptr<RawFrame> frame = pool_->Take();
  *frame = {window.out_width, window.out_height, RawFrame().order, number, start, end, std::move(frame->pixels)};
  frame->pixels.resize(reflectances_.size());

  const float gains = exposure.analog_gain * exposure.digital_gain;
  const float scale = kFullScale * lux_ * exposure.seconds * gains / kSaturatingLuxSeconds / kReflectanceOne;
  RowExposure rows[2];
  for (int y = 0; y < 2; ++y) {
    rows[y].gains = gains;
    for (int x = 0; x < kRun; ++x) rows[y].signal_per_reflectance[x] = scale * illuminant_[BayerColor(x, y)];
  }

  // The square runs below the patches, where the modes of 16:9 still see it.
  const Span square_x =
      Project(0.05f + 0.01f * (number % 89), 0.015f, window.array_width, window.x, window.width, window.out_width);
  const Span square_y = Project(0.85f, 0.02f, window.array_height, window.y, window.height, window.out_height);
  std::vector<uint16_t> row_with_square;

  const float* const noise = NoiseTile();
  std::minstd_rand noise_starts(number + 1);
  for (int y = 0; y < window.out_height; ++y) {
    const size_t row_start = size_t{1} * y * window.out_width;
    const uint16_t* reflectances = &reflectances_[row_start];
    if (has_moving_square_ && y >= square_y.begin && y < square_y.end) {
      row_with_square.assign(reflectances, reflectances + window.out_width);
      std::fill(row_with_square.begin() + square_x.begin, row_with_square.begin() + square_x.end, 0xFFFF);
      reflectances = row_with_square.data();
    }
    for (int x = 0; x < window.out_width; x += kRun) {
      ExposeRun(reflectances + x, rows[y & 1].signal_per_reflectance.data(), gains,
                noise + noise_starts() % kNoiseStarts, std::min(kRun, window.out_width - x),
                &frame->pixels[row_start + x]);
    }
  }
  return frame;
}

}  // namespace imaging_driver
