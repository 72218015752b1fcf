#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "platform/algorithms/z3a/illuminant_locus.h"
#include "platform/algorithms/z3a/lasting_skin.h"
#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/algo/data_types/statistics_types.h"

namespace rezaz::z3a {

// Finds the colour of the light in a scene, for white balance, by three laws:
// - Every colour in view is evidence: things are more often green or warm than purple, bright ones often grey, and
//   faces have the colours of skin. Beside a face, a plain wall tells little, since it may have any colour.
//   What a view says counts once, however long it is looked at, and is remembered when the next one says little. It is
//   put together from all frames that show it: what is washed out now has the colour that it had.
// - A change of the light changes all colours alike, and what is believed of the light changes with it. Another view
//   changes each part of the picture in its own way.
// - In another view, what is remembered is doubted: more where that is full of things, and more where it is much
//   brighter or darker. If the light is another, it is one that is usual in such brightness.
// Nothing else is kept, so a wrong belief ends with the first view that plainly contradicts it.
class LightFinder {
 public:
  // How likely each light is, as a logarithm, whichever lens has looked at the scene.
  struct Belief {
    static constexpr int kGreens = 5;
    static constexpr int kMireds = 28;

    std::array<std::array<float, kMireds>, kGreens> odds{};
    float brightness = 0;              // in which this was believed, and
    std::optional<Illuminant> sensed;  // what a sensor beside the camera saw then
    float doubt = 1;                   // how probably the light is another by now
    Illuminant light;                  // the likeliest, more exactly
  };

  // How much of a view has which colour, in the lights' steps and beyond them.
  struct Histogram {
    static constexpr int kMargin = 20;
    static constexpr int kGreens = Belief::kGreens + 2 * kMargin;
    static constexpr int kMireds = Belief::kMireds + 2 * kMargin;

    std::array<float, kGreens * kMireds> shares{};
  };

  // Of all faces in view.
  struct Skin {
    Illuminant grey_under = {0, 0};  // the light under which it would be grey
    Belief evidence;                 // of its colours alone
    float certainty = 0;             // of that; less for small faces and in light of several colours
  };

  // What a lens hands over to the next one, which may see the same or only a part of it.
  struct Findings {
    Belief memory;                  // of what was in view before
    Belief belief;                  // with what is in view now
    std::optional<Histogram> view;  // as it began
    LastingSkin<Skin> skin;
    LastingSkin<Belief> with_faces;  // what was believed while they were in view
  };

  // Of a frame.
  struct Exposure {
    float brightness = 0;  // the APEX value of scenes that it suits
    float gain = 1;        // of the sensor, which amplifies its noise, too
  };

  explicit LightFinder(const IlluminantLocus& locus) : locus_(locus) {}

  // Begins with what was known of the light, which has changed since with the probability `change`.
  void StartFrom(const Belief& known, float change);

  // Goes on in the place of another lens, in the same light.
  void TakeOver(const Findings& findings);

  // `sensed` is the light that falls on the phone, where a sensor sees it, or what a torch makes of it. The scene may
  // be lit otherwise, above all where `certainty` is less than 1. Returns nothing while all is black or saturated,
  // which leaves what is known as it is.
  std::optional<Illuminant> Follow(const ParsedAwbSimpleStatistics& stats, const Exposure& exposure,
                                   const std::optional<Illuminant>& sensed = std::nullopt, float certainty = 1,
                                   const FaceRoiSet& faces = {});

  // The last frame was the first of which most was neither black nor washed out. What those before it told was a guess.
  bool has_cleared_up() const { return has_cleared_up_; }

  // The light of one frame, which is nearly known, as that of a flash is. Remembers nothing.
  std::optional<Illuminant> Judge(const ParsedAwbSimpleStatistics& stats, const Exposure& exposure,
                                  const Illuminant& expected) const;

  Findings findings() const { return {memory_, belief_, view_, skin_, with_faces_}; }

 private:
  struct Color {
    Illuminant grey_under;  // the light under which it would be grey
    float share = 0;        // of the view
    float weight = 0;       // more for bright things
  };

  // The pixels of a part of the picture that are washed out, or the others.
  struct Pixels {
    std::optional<Illuminant> grey_under;
    float share = 0;  // of the part
    float light = 0;  // how bright; 1 for a mean thing in a scene of APEX value 0. At least so much where washed out
  };

  struct Part {
    float light() const { return clear.share * clear.light + washed_out.share * washed_out.light; }

    Pixels clear;
    Pixels washed_out;
    float loss = 0;  // how much of its light was washed out
  };

  // A part by which the view is recognised.
  struct Landmark {
    bool HasColorOf(const Landmark& other, const Illuminant& change) const;
    bool MayHaveLightOf(const Landmark& other, float brighter) const;
    bool IsLike(const Landmark& other, const Illuminant& change, float brighter) const;

    // By a person.
    bool is_hidden() const { return !is_clear && least_light == 0 && most_light == INFINITY; }

    Illuminant grey_under;
    bool is_clear = false;  // neither black nor saturated, so that these are the same:
    float least_light = 0;
    float most_light = INFINITY;
  };

  struct View {
    std::vector<Part> parts;
    std::vector<Landmark> landmarks;
    std::vector<Color> colors;
    float share = 0;  // sums over all pixels, also those that are too dark or too bright to tell a colour
    float weight = 0;
    float light = 0;  // the mean
  };

  View LookAt(const ParsedAwbSimpleStatistics& stats, const Exposure& exposure) const;
  static void HidePeople(const ParsedAwbSimpleStatistics& stats, const FaceRoiSet& faces,
                         std::vector<Landmark>& landmarks);
  static std::optional<Skin> FindSkin(const View& view, const ParsedAwbSimpleStatistics& stats,
                                      const FaceRoiSet& faces);
  static void Weigh(View& view);
  static Histogram Count(std::span<const Color> colors, float Color::* amount, float sum);
  static float Difference(const Histogram& a, const Histogram& b);
  static void AddEvidence(const View& view, const Histogram& weights, Belief& belief, float trust = 1);
  Illuminant Refine(const Illuminant& light, const View& view) const;

  // From 0 for a plain wall to 1.
  static float FindVariety(const std::vector<Landmark>& landmarks);

  // How much the view counts beside faces, up to 1: less where it is a plain wall, which may have any colour.
  static float FindTrust(const View& view, const Skin& skin);

  // How the light has changed since landmarks_; nothing when they are not recognised.
  std::optional<Illuminant> FindChange(const std::vector<Landmark>& landmarks) const;

  // Fills in what was seen clearer before.
  void Complete(View& view, const std::optional<Illuminant>& change);

  // Remembers what was believed until now, if the light or the view has changed.
  void NoticeChange(const View& view, const Histogram& colors, const std::optional<Illuminant>& change,
                    const std::optional<Skin>& skin);

  IlluminantLocus locus_;
  Belief memory_;  // these five as in Findings
  Belief belief_;
  std::optional<Histogram> view_;
  LastingSkin<Skin> skin_;
  LastingSkin<Belief> with_faces_;
  std::vector<Part> parts_;          // of what is in view, each as it was seen best
  std::vector<Landmark> landmarks_;  // with which the next ones are compared; none before the first frame
  int guesses_left_ = 0;             // for so many frames the first clear one is still awaited; 0 after it
  bool has_cleared_up_ = false;
};

}  // namespace rezaz::z3a
