// Where the EEPROM of a camera module has its calibration. The factory writes by it and the camera reads by it. All
// values are big-endian, and each block ends with its checksum.
#pragma once

namespace imaging_driver {

struct EepromLayout {
  int identity = 0x000;  // a serial number of 12 bytes, the factory and the module's revision
  int white_balance_version = 0x020;
  int white_balance = 0x030;  // the module's three answers to a light, then the light panel's, 16 bytes each
  int lens_distortion = 0x090;
  int lens_shading = 0x110;  // four meshes of 17 x 13 points

  // Of modules that have the part.
  int focus = 0x1000;            // the codes for infinity and macro in each of three postures, then the sensitivity
  int aperture = 0x1010;         // an opening and a closing code for each stop
  int phase_detection = 0x1100;  // a mesh of 8 x 6 slopes
  int crosstalk = 0x1200;        // of a sensor that corrects its own pixels
  int defects = 0x1240;          // of a sensor that corrects its own pixels
  int second_lens_distortion = 0x1300;  // of a sensor that corrects its own pixels
};

}  // namespace imaging_driver
