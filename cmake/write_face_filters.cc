// Writes the filters of dlib's face detector to a header, as the table kFaceFilters. kRoughFaceFilters are simpler
// ones, which take half the time.
#include "platform/algorithms/face/frontal/dlib_without_lapack.h"

#include <dlib/image_processing/frontal_face_detector.h>

#include <fstream>
#include <string_view>

namespace {

void Write(std::string_view name, const dlib::frontal_face_detector& detector, std::ostream& header) {
  header << "inline constexpr float " << name << '[' << detector.num_detectors() << "][" << detector.get_w().size()
         << "] = {\n";
  for (unsigned long i = 0; i < detector.num_detectors(); ++i) {
    header << '{';
    for (const double weight : detector.get_w(i)) header << static_cast<float>(weight) << ',';
    header << "},\n";
  }
  header << "};\n";
}

}  // namespace

int main(int count, char** arguments) {
  constexpr double kWeakestComponent = 0.7;  // of a rough filter, as a share of its strongest
  if (count != 2) return 2;
  std::ofstream header(arguments[1]);
  header.precision(9);
  header << "#pragma once\n\n";
  dlib::frontal_face_detector detector = dlib::get_frontal_face_detector();
  Write("kFaceFilters", detector, header);
  for (unsigned long i = 0; i < detector.num_detectors(); ++i) {
    detector = dlib::threshold_filter_singular_values(detector, kWeakestComponent, i);
  }
  Write("kRoughFaceFilters", detector, header);
  return header.close(), header ? 0 : 1;
}
