#pragma once

#include <array>
#include <optional>
#include <vector>

#include "platform/algorithms/z3a/illuminant_locus.h"
#include "rezaz/api/algo/data_types/statistics_types.h"

namespace rezaz::z3a {

// Finds the light of a scene, for white balance, by three laws:
// - Every colour in view is evidence: bright things are often grey, and the others more often warm or green than blue.
//   What a view says counts once, however long it is looked at, and is remembered when the next one says little.
// - A change of the light changes all colours alike, and what is believed of the light changes with it. Another view
//   changes each part of the picture in its own way.
// - What is remembered is doubted in another view, the more, the more things that shows and the brighter or darker it
//   is. If the light is another, it is one that is usual in such brightness.
// Nothing else is kept, so a wrong belief ends with the first view that plainly contradicts it.
class LightFinder {
 public:
  // How likely each light is, as a logarithm, whichever lens has looked at the scene.
  struct Belief {
    static constexpr int kGreens = 5;
    static constexpr int kMireds = 28;

    std::array<std::array<float, kMireds>, kGreens> odds{};
    float brightness = 0;  // in which this was believed
    float doubt = 1;       // how probably the light is another by now
    Illuminant light;      // the likeliest, more exactly
  };

  // How much of a view has which colour, in the lights' steps and beyond them.
  struct Histogram {
    static constexpr int kMargin = 20;
    static constexpr int kGreens = Belief::kGreens + 2 * kMargin;
    static constexpr int kMireds = Belief::kMireds + 2 * kMargin;

    std::array<float, kGreens * kMireds> shares{};
  };

  // What a lens hands over to the next one, which may see the same or only a part of it.
  struct Findings {
    Belief memory;                  // of what was in view before
    Belief belief;                  // with what is in view now
    std::optional<Histogram> view;  // as it began
  };

  explicit LightFinder(const IlluminantLocus& locus) : locus_(locus) {}

  // Begins with what was known of the light. With this probability it has changed since.
  void StartFrom(const Belief& known, float change);

  // Goes on in the place of another lens, in the same light.
  void TakeOver(const Findings& findings);

  // `brightness` is an APEX value. Nothing while all is black or saturated.
  std::optional<Illuminant> Follow(const ParsedAwbSimpleStatistics& stats, float brightness);

  // The last frame told nothing, since better ones are to come.
  bool is_waiting() const { return is_waiting_; }

  // The light of one frame, which is nearly known, as that of a flash is. Remembers nothing.
  std::optional<Illuminant> Judge(const ParsedAwbSimpleStatistics& stats, const Illuminant& expected) const;

  Findings findings() const { return {memory_, belief_, view_}; }

 private:
  struct Color {
    Illuminant grey_under;  // the light under which it would be grey
    float weight = 0;
  };

  // A part of the picture, by which it is recognised.
  struct Patch {
    bool HasColorOf(const Patch& other, const Illuminant& change) const;
    bool IsLike(const Patch& other, const Illuminant& change, float brighter) const;

    Illuminant grey_under;
    float log_level = 0;
    bool is_valid = false;  // neither black nor saturated
  };

  struct View {
    std::vector<Color> colors;
    std::vector<Patch> patches;
    float weight = 0;  // with what is too bright to have a colour
  };

  View LookAt(const ParsedAwbSimpleStatistics& stats) const;
  static Histogram Count(const View& view);
  static float Difference(const Histogram& a, const Histogram& b);
  static void AddEvidence(const Histogram& colors, Belief& belief);
  Illuminant Refine(const Illuminant& light, const View& view) const;

  // While exposure still follows the light, most of a picture may be black or saturated; soon there are better ones. If
  // it stays so, as where something dark was touched, the same view may have told more before.
  bool IsWorthWaiting(const std::vector<Patch>& patches);

  // From 0 for a plain wall to 1.
  static float FindVariety(const std::vector<Patch>& patches);

  // How the light has changed since patches_; nothing when they are not recognised.
  std::optional<Illuminant> FindChange(const std::vector<Patch>& patches) const;

  // Remembers what was believed until now, if the light or the view has changed.
  void NoticeChange(std::vector<Patch> patches, const Histogram& colors);

  IlluminantLocus locus_;
  Belief memory_;  // these three as in Findings
  Belief belief_;
  std::optional<Histogram> view_;
  std::vector<Patch> patches_;   // with which the next ones are compared; none before the first frame
  ptrdiff_t clear_patches_ = 0;  // in the frame from which belief_ comes
  int patience_ = 0;             // for how many frames a better exposed picture is waited for
  bool is_waiting_ = false;      // for one
};

}  // namespace rezaz::z3a
