#include "platform/imaging_driver/scene.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "platform/android/log.h"
#include "platform/android/properties.h"
#include "platform/imaging_driver/picture_file.h"
#include "platform/imaging_driver/row_bands.h"

namespace imaging_driver {
namespace {

constexpr float kFullScale = kWhiteLevel - kBlackLevel;
constexpr float kSaturatingLuxSeconds = 26.7f;
constexpr float kFlashLuxPerMilliamp = 2;
constexpr float kFlashKelvin = 5500;
constexpr float kWidestFNumber = 1.7f;
constexpr float kMaxDisparity = 5;  // pixels, one for each dioptre
constexpr uint32_t kNoiseStarts = 4093;

// Values of variance 1, from a generator whose sequence the language fixes.
const float* NoiseTile() {
  static const std::vector<float> tile = [] {
    std::minstd_rand random;
    std::vector<float> values(kNoiseStarts + kExposureRun, -6);
    for (float& value : values) {
      for (int i = 0; i < 12; ++i) value += static_cast<float>(random()) / static_cast<float>(random.max());
    }
    return values;
  }();
  return tile.data();
}

// One axis of a window, between the output, the array and the picture.
struct Axis {
  static Axis X(const SensorWindow& w) {
    return {w.array_width, w.x, w.width, w.out_width, w.magnification, w.is_mirrored};
  }
  static Axis Y(const SensorWindow& w) { return {w.array_height, w.y, w.height, w.out_height, w.magnification}; }

  // The middle of an output pixel: on the array, and where an array without magnification would see the same.
  double OnArray(int position) const {
    const double middle = is_backwards ? out_size - position - 0.5 : position + 0.5;
    return start + middle * size / out_size;
  }
  double Unmagnified(int position) const {
    return OnArray(position) / magnification + array_size * 0.5 * (1 - 1 / magnification);
  }

  // `from` and `length` are fractions of the picture.
  Span Project(float from, float length) const {
    const auto at = [this](float in_picture) {
      const float fraction = in_picture * magnification + 0.5f * (1 - magnification);
      return std::clamp<int>(std::lround((fraction * array_size - start) * out_size / size), 0, out_size);
    };
    const Span span = {at(from), at(from + length)};
    return is_backwards ? Span{out_size - span.end, out_size - span.begin} : span;
  }

  // The pixels of a picture that each position sees. The middle `shown` of them fill the array. Of a picture with fine
  // detail, light is gathered from twice the width of an output pixel, so that each colour sees all of it: otherwise
  // thin grey lines and letters would be blue or brown. The margin is of positions before and after the output's.
  std::vector<Span> SourceSpans(int picture_size, double shown, bool is_fine, int margin = 0) const {
    constexpr double kRounding = 1e-6;
    const double pixel = shown * size / (magnification * array_size * out_size);  // of the picture
    const double reach = is_fine ? std::max(pixel - 0.5, pixel / 2) : 0;          // to the middle of the outermost ones
    const double first = (picture_size - shown) / 2 + kRounding;
    const auto at = [&](double position) { return static_cast<int>(std::clamp(position, 0.0, picture_size - 1.0)); };
    const auto span_of = [&](int i) {
      const double middle = first + Unmagnified(i) * shown / array_size;
      return Span{at(middle - reach), at(middle + reach) + 1};
    };
    return Map<Span>(span_of, margin);
  }

  int EvenOutputPixels(double array_pixels) const {
    return 2 * std::lround(std::clamp(array_pixels / size, -1.0, 1.0) * out_size / 2);
  }

  template <typename T>
  std::vector<T> Map(const auto& value_at, int margin = 0) const {
    std::vector<T> values(out_size + 2 * margin);
    for (int i = -margin; i < out_size + margin; ++i) values[i + margin] = static_cast<T>(value_at(i));
    return values;
  }

  int array_size;
  int start;
  int size;
  int out_size;
  float magnification;
  bool is_backwards = false;  // from the array's end to its start
};

ImageShift ShiftAt(Nanoseconds time, const Optics& optics) {
  const ImageShift shake = ShakeShift(optics.focal_length_pixels, time);
  const ImageShift ois = optics.lens.stabilising ? OisOffset(shake) : ImageShift();
  return {shake.x + ois.x, shake.y + ois.y};
}

Rgb SignalPerReflectance(float lux, float color_temperature, const Exposure& exposure, const Optics& optics) {
  const float gains = exposure.analog_gain * exposure.digital_gain;
  const float stop = kWidestFNumber / optics.lens.f_number.value_or(kWidestFNumber);
  const float scale =
      kFullScale * lux * exposure.seconds * gains / kSaturatingLuxSeconds / kReflectanceOne * stop * stop;
  Rgb signal = IlluminantResponse(color_temperature);
  for (float& color : signal) color *= scale;
  return signal;
}

RowColors ColorsOfRow(int y, BayerOrder order) { return {BayerColor(0, y, order), BayerColor(1, y, order)}; }

int RunsInRow(int width) { return (width + kExposureRun - 1) / kExposureRun; }

}  // namespace

SceneOptions SceneOptions::FromProperties(const MachineOptions& machine) {
  constexpr float kTextureOfPortrait = 0.02f;  // enough to focus by, and too faint to hide a face
  SceneOptions options = {.content = android::base::GetProperty("vendor.camera.sim.scene", machine.scene),
                          .shading = property_get_bool("vendor.camera.sim.shading", machine.shading)};
  options.tint = platform::SimProperty("tint", options.tint);
  if (options.content == "portrait") options.texture = kTextureOfPortrait;
  const float texture = platform::SimProperty("texture", options.texture);
  if (texture >= 0 && texture <= 1) options.texture = texture;
  return options;
}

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

float SubjectDiopters() {
  constexpr float kHalfAMetre = 2;
  const float diopters = platform::SimProperty("subject_diopters", kHalfAMetre);
  return diopters >= 0 ? diopters : kHalfAMetre;
}

// All that is decided for a frame before its rows are exposed.
struct Scene::Shot {
  const Exposure& exposure;
  const Optics& optics;
  Span square_rows;  // of the white square that moves over the chart
  Span square_columns;
  Rgb square_color = {};
  int swing = 0;  // how far the person is to the right
  float texture = 0;
  int shift_x = 0;
  int shift_y = 0;
  Rgb ambient = {};  // these two: signal per reflectance
  Rgb flash = {};
  float mains_hz = 0;
  Nanoseconds first_row_middle{};  // of its exposure
  Nanoseconds readout_time{};
  std::vector<const float*> noise;  // for each run of each row
};

Scene::Content Scene::ContentNamed(std::string_view name) {
  constexpr std::pair<std::string_view, Content> kBuiltIn[] = {{"chart", Content::kChart},
                                                               {"grey", Content::kGrey},
                                                               {"spiral", Content::kSpiral},
                                                               {"portrait", Content::kPortrait}};
  for (const auto& [known, content] : kBuiltIn) {
    if (name == known) return content;
  }
  return Content::kFile;
}

bool Scene::IsBuiltIn(std::string_view content) { return ContentNamed(content) != Content::kFile; }

Scene::Scene(const MachineOptions& machine, SceneOptions options)
    : options_(std::move(options)), content_(ContentNamed(options_.content)) {
  SetLight(machine.lux, machine.color_temperature);
  if (content_ == Content::kFile) {
    std::string error;
    if (std::optional<Picture> picture = ReadPictureFile(options_.content, &error)) {
      picture_ = *std::move(picture);
      return;
    }
    LOG(ERROR) << "Cannot show the scene " << error << "; showing the chart";
    content_ = Content::kChart;
  }
  if (content_ == Content::kChart) picture_ = DrawChart();
  if (content_ == Content::kGrey) picture_ = {1, 1, {{0.18f, 0.18f, 0.18f}}};
  if (content_ == Content::kPortrait) {
    picture_ = DrawPortraitBackground();
    person_ = DrawPerson();
  }
}

void Scene::SetLight(float lux, float color_temperature) { light_ = {lux, color_temperature}; }

void Scene::Resample() {
  const Axis x = Axis::X(window_);
  const Axis y = Axis::Y(window_);
  reflectances_ = Pixels(size_t{1} * x.out_size * y.out_size);
  const auto for_each_row = [&](const auto& draw) {
    ForEachRowBand(x.out_size, y.out_size, [&](int first_row, int end_row) {
      for (int row = first_row; row < end_row; ++row) draw(row, &reflectances_[size_t{1} * row * x.out_size]);
    });
  };
  if (content_ == Content::kSpiral) {
    const auto from_centre = [&](const Axis& axis) {
      return axis.Map<float>([&](int i) { return (2 * axis.Unmagnified(i) - axis.array_size) / x.array_size; });
    };
    const std::vector<float> xs = from_centre(x);
    const std::vector<float> ys = from_centre(y);
    return for_each_row([&](int row, uint16_t* out) { DrawSpiralRow(xs, ys[row], out); });
  }
  double shown_width = picture_.width;
  double shown_height = picture_.height;
  const bool is_file = content_ == Content::kFile;
  if (is_file) {  // of any shape
    const double scale = std::min(shown_width / x.array_size, shown_height / y.array_size);
    shown_width = scale * x.array_size;
    shown_height = scale * y.array_size;
  }
  const std::vector<Span> columns = x.SourceSpans(picture_.width, shown_width, is_file);
  const std::vector<Span> rows = y.SourceSpans(picture_.height, shown_height, is_file);
  for_each_row([&](int row, uint16_t* out) {
    SamplePictureRow(picture_.pixels.data(), picture_.width, rows[row], columns, ColorsOfRow(row, window_.order),
                     options_.shading, out);
  });
  if (content_ == Content::kPortrait) ResamplePerson();
}

void Scene::ResamplePerson() {
  const Axis x = Axis::X(window_);
  const int margin = x.EvenOutputPixels(kWidestSwing * x.array_size * x.magnification);
  const std::vector<Span> columns = x.SourceSpans(person_.width, person_.width, /*is_fine=*/false, margin);
  const std::vector<Span> rows = Axis::Y(window_).SourceSpans(person_.height, person_.height, /*is_fine=*/false);
  person_rows_.resize(rows.size());
  ForEachRowBand(columns.size(), rows.size(), [&](int first_row, int end_row) {
    std::vector<uint16_t> row(columns.size());
    for (int y = first_row; y < end_row; ++y) {
      SamplePictureRow(person_.pixels.data(), person_.width, rows[y], columns, ColorsOfRow(y, window_.order),
                       options_.shading, row.data());
      const auto is_person = [](uint16_t reflectance) { return reflectance != 0; };
      const auto begin = std::ranges::find_if(row, is_person);
      const auto end = std::find_if(row.rbegin(), std::reverse_iterator(begin), is_person).base();
      person_rows_[y] = {static_cast<int>(begin - row.begin()) - margin, {begin, end}};
    }
  });
}

void Scene::ComputeLensGains() {
  if (!options_.shading && options_.tint == 0) return;
  const double diagonal = std::hypot(window_.array_width, window_.array_height);
  const auto squares = [&](const Axis& axis) {
    return axis.Map<float>([&](int i) { return std::pow((2 * axis.OnArray(i) - axis.array_size) / diagonal, 2); });
  };
  const std::vector<float> xs = squares(Axis::X(window_));
  const std::vector<float> ys = squares(Axis::Y(window_));
  lens_gains_ = Pixels(reflectances_.size());
  ForEachRowBand(xs.size(), ys.size(), [&](int first_row, int end_row) {
    for (int y = first_row; y < end_row; ++y) {
      ComputeLensGainRow(xs, ys[y], ColorsOfRow(y, window_.order), options_.shading, options_.tint,
                         &lens_gains_[y * xs.size()]);
    }
  });
}

void Scene::PlaceMovingThing(uint32_t number, Shot& shot) const {
  const Axis x = Axis::X(window_);
  if (content_ == Content::kPortrait) {
    const int swing = x.EvenOutputPixels(GetPersonSwing(number) * x.array_size * x.magnification);
    shot.swing = x.is_backwards ? -swing : swing;
  }
  if (content_ != Content::kChart) return;
  const ChartPatch square = GetMovingSquare(number);
  shot.square_rows = Axis::Y(window_).Project(square.top, square.height);
  shot.square_columns = x.Project(square.left, square.width);
  shot.square_color = square.reflectance;
}

void Scene::ExposeRows(const Shot& shot, int first_row, int end_row, uint16_t* pixels) const {
  const size_t width = window_.out_width;
  std::vector<uint16_t> with_thing;
  std::vector<uint16_t> shifted(shot.shift_x != 0 ? width : 0);
  for (int y = first_row; y < end_row; ++y) {
    const RowColors colors = ColorsOfRow(y, window_.order);
    const int source_y = ClampKeepingColor(y - shot.shift_y, window_.out_height);
    std::span<const uint16_t> row(&reflectances_[source_y * width], width);
    if (!person_rows_.empty()) {
      with_thing.assign(row.begin(), row.end());
      const auto& [column, reflectances] = person_rows_[source_y];
      const int left = column + shot.swing;
      const int begin = std::max(left, 0);
      const int end = std::min<int>(left + reflectances.size(), width);
      if (begin < end) std::copy_n(&reflectances[begin - left], end - begin, &with_thing[begin]);
      row = with_thing;
    } else if (source_y >= shot.square_rows.begin && source_y < shot.square_rows.end) {
      with_thing.assign(row.begin(), row.end());
      PaintRow(shot.square_color, shot.square_columns.begin, shot.square_columns.end, colors, options_.shading,
               with_thing.data());
      row = with_thing;
    }
    if (shot.shift_x != 0) {
      ShiftRow(row, shot.shift_x, shifted.data());
      row = shifted;
    }
    const float flicker = platform::FlickerFactor(
        shot.mains_hz, shot.first_row_middle + shot.readout_time * y / window_.out_height, shot.exposure.seconds);
    const float digital_gain = shot.exposure.digital_gain;
    const float gains = shot.exposure.analog_gain * digital_gain;
    RowExposure exposure = {.full_scale = kFullScale,
                            .white_level = kWhiteLevel,
                            .shot_variance = 0.05f * gains,
                            .read_variance = 0.1f * gains * gains + digital_gain * digital_gain,
                            .texture = ((y - shot.shift_y) & kTextureSquare) == 0 ? shot.texture : -shot.texture,
                            .texture_origin = shot.shift_x};
    for (const int x : {0, 1}) {
      exposure.signal_per_reflectance[x] = shot.ambient[colors[x]] * flicker + shot.flash[colors[x]];
      exposure.black_levels[x] = shot.optics.black_levels[BayerPlace(x, y, window_.order)];
    }
    ExposeRow(exposure, row, lens_gains_.empty() ? nullptr : &lens_gains_[y * width], &shot.noise[y * RunsInRow(width)],
              pixels + y * width);
  }
}

RawFramePtr Scene::Capture(const SensorWindow& window, const Exposure& exposure, uint32_t number, Nanoseconds start,
                           Nanoseconds end, const Optics& optics) {
  CHECK(window.width > 0 && window.height > 0 && window.out_width > 0 && window.out_height > 0) << "Empty window";
  if (std::exchange(window_, window) != window) {
    Resample();
    ComputeLensGains();
  }
  const auto frame = std::make_shared<RawFrame>(RawFrame{.width = window.out_width,
                                                         .height = window.out_height,
                                                         .order = window.order,
                                                         .number = number,
                                                         .start = start,
                                                         .end = end,
                                                         .pixels = Pixels(reflectances_.size())});

  const platform::Light light = platform::CurrentLight(light_);
  Shot shot = {
      .exposure = exposure,
      .optics = optics,
      .ambient = SignalPerReflectance(light.lux, light.color_temperature, exposure, optics),
      .flash = SignalPerReflectance(kFlashLuxPerMilliamp * optics.flash_milliamps, kFlashKelvin, exposure, optics),
      .mains_hz = light.mains_hz,
      .first_row_middle = start - Nanoseconds(std::llround(exposure.seconds * 1e9 / 2)),
      .readout_time = end - start};
  PlaceMovingThing(number, shot);
  const float defocus = optics.lens.focus_diopters ? *optics.lens.focus_diopters - SubjectDiopters() : 0;
  if (optics.lens.focus_diopters && content_ != Content::kSpiral)
    shot.texture = options_.texture / (1 + std::abs(defocus));
  if (optics.has_phase_detection) frame->pd_disparity = std::lround(std::clamp(defocus, -kMaxDisparity, kMaxDisparity));
  frame->has_pd_records = optics.measures_phase;
  const ImageShift shift = ShiftAt(shot.first_row_middle, optics);
  shot.shift_x = Axis::X(window).EvenOutputPixels(shift.x);
  shot.shift_y = Axis::Y(window).EvenOutputPixels(shift.y);
  shot.noise.resize(RunsInRow(window.out_width) * window.out_height);
  std::ranges::generate(shot.noise, [tile = NoiseTile(), starts = std::minstd_rand(number + 1)]() mutable {
    return tile + starts() % kNoiseStarts;
  });

  TouchEnds(std::as_writable_bytes(std::span(frame->pixels)));
  ForEachRowBand(window.out_width, window.out_height,
                 [&](int first_row, int end_row) { ExposeRows(shot, first_row, end_row, frame->pixels.data()); });
  return frame;
}

}  // namespace imaging_driver
