#include "platform/algorithms/z3a/light_finder.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>

#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/processor/widest_vectors.h"

namespace rezaz::z3a {
namespace {

using Belief = LightFinder::Belief;

// The constants that name no other source go by the benchmark's mean error, and by the tests where a view is so plain
// that it seldom occurs there. So ask both before and after a change.

// The lights that a belief knows, from blue sky to candles, and from a little purple to the greenest tubes.
constexpr Illuminant kFirst = {.mired = 100, .green = -0.05F};
constexpr Illuminant kStep = {.mired = 16, .green = 0.05F};

// Each landmark is compared with another this far away, too: a prime, so that no regular pattern meets itself.
constexpr size_t kScatter = 389;

constexpr uint32_t kCellsOfPart = 4;  // in a row; fewer would be noisy in the dark
constexpr uint32_t kLandmarks = 7;    // every seventh part is enough to recognise a view

// Goes by the middle of the part.
bool IsIn(const RectF& area, uint32_t part, const ParsedAwbSimpleStatistics& stats) {
  const uint32_t cell = part * kCellsOfPart;
  const uint32_t columns = std::max(stats.grid_width, 1U);
  const float x = (cell % columns + kCellsOfPart / 2.0F) * stats.cell_width;
  const float y = (cell / columns + 0.5F) * stats.cell_height;
  return area.left() <= x && x < area.right() && area.top() <= y && y < area.bottom();
}

template <typename Function>
void ForEachLight(Belief& belief, Function function) {
  for (int i = 0; i < Belief::kGreens; ++i) {
    for (int j = 0; j < Belief::kMireds; ++j)
      function(Illuminant{kFirst.mired + j * kStep.mired, kFirst.green + i * kStep.green}, belief.odds[i][j]);
  }
}

// Makes probabilities of the odds.
void Normalise(Belief& belief) {
  float highest = -INFINITY;
  ForEachLight(belief, [&](const Illuminant&, float odds) { highest = std::max(highest, odds); });
  float sum = 0;
  ForEachLight(belief, [&](const Illuminant&, float& odds) { sum += odds = std::exp(odds - highest); });
  ForEachLight(belief, [&](const Illuminant&, float& odds) { odds /= sum; });
}

// Each light counts by the square of its probability, so that the unlikely ones don't tint the picture together.
Illuminant FindMean(Belief belief) {
  Normalise(belief);
  Illuminant sums = {0, 0};
  float sum = 0;
  ForEachLight(belief, [&](const Illuminant& light, float probability) {
    const float weight = probability * probability;
    sum += weight;
    sums.mired += weight * light.mired;
    sums.green += weight * light.green;
  });
  return {sums.mired / sum, sums.green / sum};
}

// All lights become others alike. What was outside is as unlikely as the least likely one.
void Change(Belief& belief, const Illuminant& change) {
  const Belief before = belief;
  belief.light = {belief.light.mired + change.mired, belief.light.green + change.green};
  float lowest = 0;
  ForEachLight(belief, [&](const Illuminant&, float odds) { lowest = std::min(lowest, odds); });
  const auto find = [&](int i, int j) {
    return i >= 0 && i < Belief::kGreens && j >= 0 && j < Belief::kMireds ? before.odds[i][j] : lowest;
  };
  ForEachLight(belief, [&](const Illuminant& light, float& odds) {
    const float y = (light.green - change.green - kFirst.green) / kStep.green;
    const float x = (light.mired - change.mired - kFirst.mired) / kStep.mired;
    const int i = static_cast<int>(std::floor(y));
    const int j = static_cast<int>(std::floor(x));
    odds = std::lerp(std::lerp(find(i, j), find(i, j + 1), x - j), std::lerp(find(i + 1, j), find(i + 1, j + 1), x - j),
                     y - i);
  });
}

// How usual a light is in such brightness, as a logarithm. All are usual between light shade and the warmest one, which
// is a lamp in a dim room and the sun outdoors: so in the sun a yellow wall is taken to be yellow, not white by a lamp.
// Others are rare, like a lamp that is close by, but not impossible. Green ones are tubes. What is colder than any tube
// comes from the sky and has hardly a tint: so the clear sky behind a face is taken to be blue, not white in a light
// that makes the face orange.
float Usualness(const Illuminant& light, float brightness) {
  constexpr float kShade = 140;
  constexpr float kColdestTube = 150;
  constexpr float kSun = 180;
  constexpr Illuminant kRarer = {.mired = 12, .green = 0.03F};  // these two by a factor of e with each
  constexpr float kRarerGreenOfSky = 0.006F;
  const float warmest = std::max(370 - 28 * brightness, kSun);  // 2700 K where 130 lux fall on a desk
  const float outside = std::max({kShade - light.mired, light.mired - warmest, 0.0F});
  const float rarer_green = light.mired < kColdestTube ? kRarerGreenOfSky : kRarer.green;
  return -outside / kRarer.mired - std::abs(light.green) / rarer_green;
}

// What is to be expected before anything is seen.
Belief Expect(Belief memory, float brightness, const std::optional<Illuminant>& sensed) {
  constexpr float kSameLight = 2;        // views in one light seldom differ by more stops
  constexpr float kSameSensed = 50;      // nor does the sensor see them in another one by more mireds
  constexpr float kLeastDoubt = 0.002F;  // so that no light becomes impossible
  const float stops = (brightness - memory.brightness) / kSameLight;
  const float mireds = sensed && memory.sensed ? (sensed->mired - memory.sensed->mired) / kSameSensed : 0;
  const float sameness = std::exp(-(stops * stops + mireds * mireds) / 2);
  const float doubt = std::max(1 - (1 - memory.doubt) * sameness, kLeastDoubt);
  Belief usual;
  ForEachLight(usual, [&](const Illuminant& light, float& odds) { odds = Usualness(light, brightness); });
  Normalise(usual);
  Normalise(memory);
  Belief expected = {
      .brightness = brightness, .sensed = sensed ? sensed : memory.sensed, .doubt = 0, .light = memory.light};
  for (int i = 0; i < Belief::kGreens; ++i) {
    for (int j = 0; j < Belief::kMireds; ++j)
      expected.odds[i][j] = std::log(std::lerp(memory.odds[i][j], usual.odds[i][j], doubt));
  }
  return expected;
}

float Square(const Illuminant& distance, const Illuminant& unit) {
  const float mireds = distance.mired / unit.mired;
  const float greens = distance.green / unit.green;
  return mireds * mireds + greens * greens;
}

// These two take how far the light under which a thing would be grey is from the real one.

// Up to 1, for one of this spread.
float Closeness(const Illuminant& distance, const Illuminant& spread) {
  const float one = 1 + Square(distance, spread);
  return 1 / (one * one);
}

// White and grey things are often a little warm or cold, but neither green nor purple.
float Greyness(const Illuminant& distance) { return Closeness(distance, {.mired = 30, .green = 0.02F}); }

// How common a colour is among all things, as a logarithm. Leaves are green, wood and skin are warm, the sky is blue,
// but hardly anything is purple.
float Commonness(const Illuminant& distance) {
  constexpr Illuminant kCommonest = {.mired = 30, .green = 0.43F};
  return -std::log(1 + Square(distance - kCommonest, {.mired = 25, .green = 0.0875F}));
}

// Dark skin has more of the same colour than pale skin.
float SkinLikeness(const Illuminant& distance) {
  constexpr Illuminant kPale = {.mired = 60, .green = -0.15F};
  constexpr Illuminant kDark = {.mired = 180, .green = -0.31F};
  constexpr Illuminant kSpread = {.mired = 25, .green = 0.06F};
  const float darkness = std::clamp((distance.mired - kPale.mired) / (kDark.mired - kPale.mired), 0.0F, 1.0F);
  const Illuminant skin = {std::lerp(kPale.mired, kDark.mired, darkness),
                           std::lerp(kPale.green, kDark.green, darkness)};
  return Closeness(distance - skin, kSpread);
}

// Of faces. Others are there when somebody has left but is still reported.
bool IsLike(const LightFinder::Skin& a, const LightFinder::Skin& b) {
  return Square(a.grey_under - b.grey_under, kStep) < 1;
}

void Add(const Belief& evidence, Belief& belief) {
  for (int i = 0; i < Belief::kGreens; ++i) {
    for (int j = 0; j < Belief::kMireds; ++j) belief.odds[i][j] += evidence.odds[i][j];
  }
}

// What something else than the view tells of the light. Much that is grey in the view still tells more.
void AddKnown(const Illuminant& known, float certainty, Belief& belief) {
  constexpr Illuminant kSpread = {.mired = 30, .green = 0.03F};
  ForEachLight(belief, [&](const Illuminant& light, float& odds) {
    odds -= certainty * std::log(1 + Square(light - known, kSpread));
  });
}

// The values of such a function for all lights of a belief, in a row for each green.
class Table {
 public:
  explicit Table(float (*function)(const Illuminant&)) {
    for (int i = -kGreens; i <= kGreens; ++i) {
      for (int j = -kMireds; j <= kMireds; ++j) values_[Index(i, j)] = function({-j * kStep.mired, -i * kStep.green});
    }
  }

  // For the belief's first light, which is that many steps from the thing's.
  const float* At(int greens, int mireds) const { return &values_[Index(greens, mireds)]; }

  static constexpr int kGreens = LightFinder::Histogram::kMargin + Belief::kGreens;
  static constexpr int kMireds = LightFinder::Histogram::kMargin + Belief::kMireds;
  static constexpr int kRow = 2 * kMireds + 1;

 private:
  static constexpr int Index(int greens, int mireds) { return (greens + kGreens) * kRow + mireds + kMireds; }

  std::array<float, (2 * kGreens + 1) * kRow> values_;
};

// Of a histogram's row. The values are what At() gives for its first bin.
WIDEST_VECTORS void AddRow(const float* __restrict shares, const float* __restrict values, float* __restrict odds) {
  for (int bin = 0; bin < LightFinder::Histogram::kMireds; ++bin, --values) {
    const float share = shares[bin];
    if (share == 0) continue;
    for (int i = 0; i < Belief::kGreens; ++i) {
      for (int j = 0; j < Belief::kMireds; ++j) odds[i * Belief::kMireds + j] += share * values[i * Table::kRow + j];
    }
  }
}

// The mean of the table's function over all colours, for each light.
Belief Average(const LightFinder::Histogram& colors, const Table& table) {
  using Histogram = LightFinder::Histogram;
  Belief means;
  for (int i = 0; i < Histogram::kGreens; ++i) {
    AddRow(&colors.shares[i * Histogram::kMireds], table.At(Histogram::kMargin - i, Histogram::kMargin),
           means.odds[0].data());
  }
  return means;
}

// A change of the light.
bool IsUnseen(const Illuminant& change) {
  constexpr Illuminant kUnseen = {.mired = 4, .green = 0.012F};
  return std::abs(change.mired) < kUnseen.mired && std::abs(change.green) < kUnseen.green;
}

float FindMedian(std::vector<float>& values) {
  const auto middle = values.begin() + values.size() / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

// The median, or 0 where that may be noise: in the dark it would add up to any colour.
float FindChangeBeyondNoise(std::vector<float>& values) {
  constexpr float kLeast = 10;  // five standard errors of the median, which noise hardly ever reaches
  const float median = FindMedian(values);
  for (float& value : values) value = std::abs(value - median);
  return std::abs(median) > kLeast * FindMedian(values) / std::sqrt(values.size()) ? median : 0;
}

// Of several cells of the statistics.
struct Sums {
  Sums(const ParsedAwbSimpleStatistics::Block& block, uint32_t first, uint32_t num_cells) {
    const auto sum = [=](const auto* plane) { return std::accumulate(plane + first, plane + first + num_cells, 0.0F); };
    count = sum(block.pixel_count);
    if (count == 0) return;  // as nearly all saturated ones
    red = sum(block.red);
    green = (sum(block.green_red) + sum(block.green_blue)) / 2;
    blue = sum(block.blue);
  }

  bool has_color() const { return count > 0 && red > 0 && green > 0 && blue > 0; }
  WhiteBalanceConfig GreyingGains() const { return {.r = green / red, .b = green / blue}; }

  float red = 0;
  float green = 0;
  float blue = 0;
  float count = 0;
};

}  // namespace

void LightFinder::StartFrom(const Belief& known, float change) {
  constexpr int kLongestAdjustment = 30;  // of exposure, in frames; later the colours glide
  memory_ = belief_ = known;
  memory_.doubt = std::lerp(known.doubt, 1.0F, change);
  view_.reset();
  skin_ = {};
  with_faces_ = {};
  parts_.clear();
  landmarks_.clear();
  guesses_left_ = kLongestAdjustment;
}

void LightFinder::TakeOver(const Findings& findings) {
  memory_ = findings.memory;
  belief_ = findings.belief;
  view_ = findings.view;
  skin_ = findings.skin;
  with_faces_ = findings.with_faces;
  parts_.clear();
  landmarks_.clear();
  guesses_left_ = 0;
}

std::optional<Illuminant> LightFinder::Follow(const ParsedAwbSimpleStatistics& stats, const Exposure& exposure,
                                              const std::optional<Illuminant>& sensed, float certainty,
                                              const FaceRoiSet& faces) {
  constexpr float kCertainty = 3;  // the best where the scene has quite another light in 14 to 25 % of the cases
  View view = LookAt(stats, exposure);
  const bool is_clear = std::ranges::count(view.landmarks, true, &Landmark::is_clear) * 2 > std::ssize(view.landmarks);
  HidePeople(stats, faces, view.landmarks);
  const std::optional<Illuminant> change = FindChange(view.landmarks);
  Complete(view, change);
  Weigh(view);
  if (view.colors.empty()) return std::nullopt;
  has_cleared_up_ = is_clear && guesses_left_ > 0;
  guesses_left_ = is_clear ? 0 : std::max(guesses_left_ - 1, 0);
  const Histogram colors = Count(view.colors, &Color::weight, view.weight);
  const std::optional<Skin> skin = FindSkin(view, stats, faces);
  NoticeChange(view, colors, change, skin);
  skin_.Follow(skin);
  const std::optional<Skin>& known = skin_.value();
  const bool has_faces = known && skin && IsLike(*skin, *known);
  belief_ = Expect(memory_, std::log2(view.light), sensed);
  if (with_faces_.value() && !has_faces) {
    belief_.odds = with_faces_.value()->odds;  // what is left tells no more than it did
  } else {
    AddEvidence(view, colors, belief_, known ? FindTrust(view, *known) : 1);
    if (known) Add(known->evidence, belief_);
  }
  with_faces_.Follow(has_faces ? std::optional(belief_) : std::nullopt);
  Belief with_sensed = belief_;  // is not remembered, or it would count again with each view
  if (sensed) AddKnown(*sensed, certainty * kCertainty, with_sensed);
  belief_.light = Refine(FindMean(with_sensed), view);
  parts_ = std::move(view.parts);
  return belief_.light;
}

std::optional<Illuminant> LightFinder::Judge(const ParsedAwbSimpleStatistics& stats, const Exposure& exposure,
                                             const Illuminant& expected) const {
  constexpr float kCertainty = 6;  // more is no better unless the flash's colour is known exactly
  View view = LookAt(stats, exposure);
  Weigh(view);
  if (view.colors.empty()) return std::nullopt;
  Belief belief;
  AddKnown(expected, kCertainty, belief);
  AddEvidence(view, Count(view.colors, &Color::weight, view.weight), belief);
  return FindMean(belief);
}

LightFinder::View LightFinder::LookAt(const ParsedAwbSimpleStatistics& stats, const Exposure& exposure) const {
  constexpr float kNoise = 0.0003F;  // of a typical sensor's pixel, of full scale and for each gain
  const uint32_t num_parts = std::min(stats.num_regions, ParsedAwbSimpleStatistics::kMaxRegions) / kCellsOfPart;
  const float saturation = std::max(stats.saturation[0], 1);
  const float black = kNoise * exposure.gain * saturation;
  const float light_of_level = std::exp2(exposure.brightness) / kTargetLevel;
  View view;
  view.parts.reserve(num_parts);
  view.landmarks.reserve(num_parts / kLandmarks + 1);
  for (uint32_t i = 0; i < num_parts; ++i) {
    const Sums clear(stats.grid.block_a, i * kCellsOfPart, kCellsOfPart);
    const Sums washed_out(stats.grid.block_c, i * kCellsOfPart, kCellsOfPart);
    const float count = std::max(clear.count + washed_out.count, 1.0F);
    Part& part = view.parts.emplace_back();
    if (clear.count > 0) part.clear = {std::nullopt, clear.count / count, light_of_level * clear.green / clear.count};
    if (clear.has_color() && clear.green > black * clear.count)
      part.clear.grey_under = locus_.FindIlluminant(clear.GreyingGains());
    if (washed_out.count > 0) {
      part.washed_out = {std::nullopt, washed_out.count / count, light_of_level * saturation};
      part.loss = (washed_out.red + washed_out.green + washed_out.blue) / (saturation * count);
      // Red and blue still tell how warm the light is that makes it grey, and it is taken to be as grey as it can be.
      const float ceiling = 0.98F * saturation * washed_out.count;
      if (washed_out.has_color() && (washed_out.red <= ceiling || washed_out.blue <= ceiling)) {
        const Illuminant grey_under = locus_.FindIlluminant(washed_out.GreyingGains());
        part.washed_out.grey_under = {grey_under.mired, std::max(grey_under.green, 0.0F)};
      }
    }
    if (i % kLandmarks != 0) continue;
    // What is left of a partly saturated part is its darker things.
    if (part.washed_out.share > 0.1F) {
      view.landmarks.push_back({.least_light = light_of_level * (clear.green + washed_out.green) / count});
    } else if (part.clear.grey_under) {
      view.landmarks.push_back({*part.clear.grey_under, true, part.clear.light, part.clear.light});
    } else {
      view.landmarks.push_back({.most_light = light_of_level * black});
    }
  }
  return view;
}

// They may leave, and what is behind them is recognised all the same.
void LightFinder::HidePeople(const ParsedAwbSimpleStatistics& stats, const FaceRoiSet& faces,
                             std::vector<Landmark>& landmarks) {
  for (const FaceRoiSet::Face& face : std::span(faces.faces).first(faces.count)) {
    if (face.id == 0) continue;
    const float shoulder = face.rect.width();
    const RectF person(face.rect.left() - shoulder, face.rect.top(), face.rect.right() + shoulder, INFINITY);
    for (size_t i = 0; i < landmarks.size(); ++i) {
      if (IsIn(person, i * kLandmarks, stats)) landmarks[i] = {};
    }
  }
}

std::optional<LightFinder::Skin> LightFinder::FindSkin(const View& view, const ParsedAwbSimpleStatistics& stats,
                                                       const FaceRoiSet& faces) {
  constexpr float kLarge = 0.015F;  // of the view; a small one may be on a poster or a screen
  constexpr float kChance = 0.1F;   // so much of a face may look like skin under any light
  constexpr float kTrustInSkin = 4;
  // In light of several colours, as of neon signs, no single one makes skin of a face, which tells nothing then.
  constexpr float kMixed = 0.25F, kPlain = 0.4F;
  std::vector<Color> colors;
  float area = 0;
  float light = 0;
  for (const FaceRoiSet::Face& face : std::span(faces.faces).first(faces.count)) {
    if (face.id == 0 || face.turned_away) continue;  // a touched region, or hair
    const RectF& skin = face.skin();
    area += skin.width() * skin.height();
    for (size_t i = 0; i < view.parts.size(); ++i) {
      const Pixels& clear = view.parts[i].clear;
      if (!clear.grey_under || !IsIn(skin, i, stats)) continue;
      colors.push_back({*clear.grey_under, clear.share, clear.share * clear.light});
      light += colors.back().weight;
    }
  }
  if (colors.empty()) return std::nullopt;
  static const Table kSkinLikeness(SkinLikeness);
  const float view_area = 1.0F * stats.num_regions * stats.cell_width * stats.cell_height;
  Skin skin = {.evidence = Average(Count(colors, &Color::weight, light), kSkinLikeness)};
  float most_alike = 0;
  ForEachLight(skin.evidence, [&](const Illuminant&, float& likeness) { most_alike = std::max(most_alike, likeness); });
  skin.certainty =
      std::min(area / (kLarge * view_area), 1.0F) * std::clamp((most_alike - kMixed) / (kPlain - kMixed), 0.0F, 1.0F);
  const float trust = kTrustInSkin * skin.certainty;
  ForEachLight(skin.evidence, [&](const Illuminant&, float& odds) { odds = trust * std::log(kChance + odds); });
  for (const Color& color : colors) {
    skin.grey_under.mired += color.weight / light * color.grey_under.mired;
    skin.grey_under.green += color.weight / light * color.grey_under.green;
  }
  return skin;
}

void LightFinder::Complete(View& view, const std::optional<Illuminant>& change) {
  if (!change || parts_.size() != view.parts.size()) return;
  for (size_t i = 0; i < parts_.size(); ++i) {
    Part& part = view.parts[i];
    if (parts_[i].loss >= part.loss) continue;
    part = parts_[i];
    for (Pixels* pixels : {&part.clear, &part.washed_out}) {
      if (pixels->grey_under) pixels->grey_under = *pixels->grey_under + *change;
    }
  }
}

// Things are bright compared with the others, so that it does not matter how they are exposed.
void LightFinder::Weigh(View& view) {
  constexpr float kWhite = 5;  // times the mean, as things reflect a fifth of the light
  for (const Part& part : view.parts) view.light += part.light();
  view.light /= view.parts.size();
  const float of_white = 1 / (kWhite * view.light);
  view.colors.reserve(view.parts.size());
  const auto add = [&](const Pixels& pixels) {
    const float brightness = std::min(pixels.light * of_white, 1.0F);
    const float weight = brightness * brightness * brightness * pixels.share;
    view.share += pixels.share;
    view.weight += weight;
    if (pixels.grey_under) view.colors.push_back({*pixels.grey_under, pixels.share, weight});
  };
  for (const Part& part : view.parts) {
    add(part.clear);
    add(part.washed_out);
  }
}

LightFinder::Histogram LightFinder::Count(std::span<const Color> colors, float Color::* amount, float sum) {
  Histogram histogram;
  for (const Color& color : colors) {
    const auto place = [](float value, float step, int bins) {
      return std::clamp(value / step + Histogram::kMargin, 0.0F, bins - 1.001F);
    };
    const float y = place(color.grey_under.green - kFirst.green, kStep.green, Histogram::kGreens);
    const float x = place(color.grey_under.mired - kFirst.mired, kStep.mired, Histogram::kMireds);
    const int row = static_cast<int>(y);
    const int column = static_cast<int>(x);
    const float share = color.*amount / sum;
    const float lower = share * (y - row);
    const float upper = share - lower;
    float* bins = &histogram.shares[row * Histogram::kMireds + column];
    bins[0] += upper * (column + 1 - x);
    bins[1] += upper * (x - column);
    bins[Histogram::kMireds] += lower * (column + 1 - x);
    bins[Histogram::kMireds + 1] += lower * (x - column);
  }
  return histogram;
}

// From 0 to 1.
float LightFinder::Difference(const Histogram& a, const Histogram& b) {
  float difference = 0;
  for (size_t i = 0; i < a.shares.size(); ++i) difference += std::abs(a.shares[i] - b.shares[i]) / 2;
  return difference;
}

void LightFinder::AddEvidence(const View& view, const Histogram& weights, Belief& belief, float trust) {
  constexpr float kChance = 0.03F;  // so much of a view may look grey under any light
  constexpr float kTrustInGrey = 2.5F;
  constexpr float kTrustInColors = 5;
  static const Table kGreyness(Greyness);
  static const Table kCommonness(Commonness);
  const Belief grey = Average(weights, kGreyness);
  const Belief common = Average(Count(view.colors, &Color::share, view.share), kCommonness);
  for (int i = 0; i < Belief::kGreens; ++i) {
    for (int j = 0; j < Belief::kMireds; ++j) {
      belief.odds[i][j] +=
          trust * (kTrustInGrey * std::log(kChance + grey.odds[i][j]) + kTrustInColors * common.odds[i][j]);
    }
  }
}

// What is grey tells the light exactly, unless it is too little. So does what was known, if it is the same light.
Illuminant LightFinder::Refine(const Illuminant& light, const View& view) const {
  constexpr Illuminant kSpread = {.mired = 12, .green = 0.035F};
  constexpr float kWeakShare = 0.02F;
  constexpr float kShareOfKnown = 0.1F;
  float sum = kWeakShare * view.weight;
  Illuminant sums = {sum * light.mired, sum * light.green};
  const auto add = [&](const Illuminant& grey, float weight) {
    const float greyness = weight * Closeness(grey - light, kSpread);
    sum += greyness;
    sums.mired += greyness * grey.mired;
    sums.green += greyness * grey.green;
  };
  for (const Color& color : view.colors) add(color.grey_under, color.weight);
  add(memory_.light, kShareOfKnown * view.weight * (1 - memory_.doubt));
  return {sums.mired / sum, sums.green / sum};
}

bool LightFinder::Landmark::HasColorOf(const Landmark& other, const Illuminant& change) const {
  return std::abs(grey_under.mired - other.grey_under.mired - change.mired) < kStep.mired &&
         std::abs(grey_under.green - other.grey_under.green - change.green) < kStep.green;
}

bool LightFinder::Landmark::MayHaveLightOf(const Landmark& other, float brighter) const {
  constexpr float kSameLight = 1.1F;
  return least_light < kSameLight * brighter * other.most_light &&
         kSameLight * most_light > brighter * other.least_light;
}

bool LightFinder::Landmark::IsLike(const Landmark& other, const Illuminant& change, float brighter) const {
  return MayHaveLightOf(other, brighter) && HasColorOf(other, change);
}

float LightFinder::FindVariety(const std::vector<Landmark>& landmarks) {
  size_t count = 0;
  size_t unlike = 0;
  for (size_t i = 0; i < landmarks.size(); ++i) {
    const Landmark& another = landmarks[i * kScatter % landmarks.size()];
    if (!landmarks[i].is_clear || !another.is_clear) continue;
    ++count;
    unlike += !landmarks[i].IsLike(another, /*change=*/{0, 0}, /*brighter=*/1);
  }
  return count == 0 ? 0 : static_cast<float>(unlike) / count;
}

float LightFinder::FindTrust(const View& view, const Skin& skin) {
  constexpr float kTrustInWall = 0.2F;
  constexpr float kRoom = 0.6F;      // of all pairs; where no more are alike, the view tells as much as without a face
  std::vector<Landmark> background;  // also what was clear before
  for (size_t i = 0; i < view.landmarks.size(); ++i) {
    const std::optional<Illuminant>& grey_under = view.parts[i * kLandmarks].clear.grey_under;
    if (grey_under && !view.landmarks[i].is_hidden()) background.push_back({.grey_under = *grey_under});
  }
  if (background.size() < 2) return 1;
  const Landmark face = {.grey_under = skin.grey_under};
  size_t alike = 0;
  for (size_t i = 0; i < background.size(); ++i) {
    if (background[i].HasColorOf(face, /*change=*/{0, 0})) continue;  // as in a portrait in black and white
    for (size_t j = 0; j < i; ++j) alike += background[i].HasColorOf(background[j], /*change=*/{0, 0});
  }
  const float share = 2.0F * alike / (background.size() * (background.size() - 1));
  return std::lerp(1.0F, kTrustInWall, skin.certainty * std::max(share - kRoom, 0.0F) / (1 - kRoom));
}

std::optional<Illuminant> LightFinder::FindChange(const std::vector<Landmark>& landmarks) const {
  constexpr size_t kFew = 15;
  constexpr float kAlike = 0.7F;   // of all landmarks
  constexpr float kPlain = 0.75F;  // of those that are the same
  const size_t count = landmarks.size();
  if (count == 0 || count != landmarks_.size()) return std::nullopt;
  std::vector<float> mireds;
  std::vector<float> greens;
  std::vector<float> lights;
  for (auto* values : {&mireds, &greens, &lights}) values->reserve(count);
  for (size_t i = 0; i < count; ++i) {
    if (!landmarks[i].is_clear || !landmarks_[i].is_clear) continue;
    mireds.push_back(landmarks[i].grey_under.mired - landmarks_[i].grey_under.mired);
    greens.push_back(landmarks[i].grey_under.green - landmarks_[i].grey_under.green);
    lights.push_back(landmarks[i].least_light / landmarks_[i].least_light);
  }
  // Hardly anything may be clear both times. Then the light is taken to be the same, if that can be.
  Illuminant change = {0, 0};
  float brighter = 1;
  if (mireds.size() >= kFew) {
    change = {FindChangeBeyondNoise(mireds), FindChangeBeyondNoise(greens)};
    brighter = FindMedian(lights);
  }
  size_t alike = 0;
  size_t hidden = 0;
  size_t same = 0;
  size_t same_as_another = 0;
  for (size_t i = 0; i < count; ++i) {
    if (landmarks[i].is_hidden() || landmarks_[i].is_hidden()) {
      ++hidden;
      continue;
    }
    if (!landmarks[i].is_clear || !landmarks_[i].is_clear) {
      alike += landmarks[i].MayHaveLightOf(landmarks_[i], brighter);
      continue;
    }
    const Landmark& another = landmarks_[i * kScatter % count];
    alike += landmarks[i].HasColorOf(landmarks_[i], change);
    same += landmarks[i].IsLike(landmarks_[i], change, brighter);
    same_as_another += another.is_clear && landmarks[i].IsLike(another, change, brighter);
  }
  if (alike < kAlike * (count - hidden)) return std::nullopt;
  // A plain wall where each part is also like the others may be another one.
  if (!IsUnseen(change) && same_as_another > kPlain * same) return std::nullopt;
  return change;
}

void LightFinder::NoticeChange(const View& view, const Histogram& colors, const std::optional<Illuminant>& change,
                               const std::optional<Skin>& skin) {
  constexpr Illuminant kOtherLight = {.mired = 100, .green = 0.1F};
  constexpr float kNewView = 0.3F;
  if (change && IsUnseen(*change)) {  // small ones are left to add up
    for (size_t i = 0; i < landmarks_.size(); ++i) {
      if (!view.landmarks[i].is_clear) continue;
      const Illuminant before = landmarks_[i].is_clear ? landmarks_[i].grey_under : view.landmarks[i].grey_under;
      landmarks_[i] = view.landmarks[i];
      landmarks_[i].grey_under = before;
    }
    return;
  }
  landmarks_ = view.landmarks;
  if (change) {
    // Both the light before and the one after it are usual ones, so they tell of each other.
    const float difference = std::hypot(change->mired / kOtherLight.mired, change->green / kOtherLight.green);
    memory_ = Expect(memory_, belief_.brightness, belief_.sensed);
    memory_.light = belief_.light;
    Change(memory_, *change);
    skin_.Change([&](Skin& known) {
      known.grey_under = known.grey_under + *change;
      Change(known.evidence, *change);
    });
    with_faces_.Change([&](Belief& known) { Change(known, *change); });
    ForEachLight(memory_, [&](const Illuminant& light, float& odds) {
      odds += std::min(difference, 1.0F) * Usualness(light, belief_.brightness);
    });
  } else if (view_ && Difference(colors, *view_) > kNewView) {
    // A plain view may be a thing in the same room; one that is full of things may be anywhere.
    memory_ = belief_;
    memory_.doubt = FindVariety(landmarks_);
    // Faces that look as before are lit as before.
    const std::optional<Skin>& known = skin_.value();
    if (!skin || !known || !IsLike(*skin, *known)) skin_.Forget();
    with_faces_.Forget();
  } else if (view_) {
    return;
  }
  view_ = colors;
}

}  // namespace rezaz::z3a
