// Writes the filters of dlib's face detector to a header, as the table kFaceFilters.
#include "platform/algorithms/face/frontal/dlib_without_lapack.h"

#include <dlib/image_processing/frontal_face_detector.h>

#include <fstream>

int main(int count, char** arguments) {
  if (count != 2) return 2;
  const dlib::frontal_face_detector detector = dlib::get_frontal_face_detector();
  std::ofstream header(arguments[1]);
  header.precision(9);
  header << "#pragma once\n\ninline constexpr float kFaceFilters[" << detector.num_detectors() << "]["
         << detector.get_w().size() << "] = {\n";
  for (unsigned long i = 0; i < detector.num_detectors(); ++i) {
    header << '{';
    for (const double weight : detector.get_w(i)) header << static_cast<float>(weight) << ',';
    header << "},\n";
  }
  header << "};\n";
  return header.close(), header ? 0 : 1;
}
