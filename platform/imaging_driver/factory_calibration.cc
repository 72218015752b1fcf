/*
 * Builds the whole EEPROM image of each camera module of a product in memory and stores it as a
 * file. ProgramEeproms makes one Programmer per module, passes it through the functions that each
 * fill a block at an offset of the module's layout, and hands the content to ReplaceIfDifferent.
 * The blocks may be written in whatever order, since each sets its own start, but no byte may be
 * written twice. Bytes that no block covers stay 0xFF. The optical values are computed with
 * IlluminantResponse and Falloff, not read from tables.
 */
#include "platform/imaging_driver/factory_calibration.h"

#include <fmt/format.h>
#include <unistd.h>
#include <cerrno>
#include <cstdio>
#include <filesystem>

#include <bit>
#include <cmath>
#include <cstdint>
#include <utility>
#include <vector>

#include "platform/android/log.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/lens_registers.h"
#include "platform/imaging_driver/models/eeprom.h"
#include "platform/imaging_driver/products.h"
#include "platform/imaging_driver/scene.h"

namespace imaging_driver {
namespace {

constexpr int kFlatFieldLevel = 800;  // of green, above black

// Writes big-endian values one after another into a blank part.
class Programmer {
 public:
  explicit Programmer(std::string_view name) : name_(name) {}

  const std::string& content() const { return content_; }

  // Also marks where the sum of EndBlockWithChecksum begins, so a block with a checksum must be
  // written in one go after a single call.
  void StartBlock(size_t offset) { block_ = position_ = offset; }

  void Bytes(std::initializer_list<int> values) {
    for (const int value : values) {
      // The bound is tested first, so that written_ is not indexed behind its end. A breach is a
      // mistake in the layout and ends the process.
      CHECK(position_ < content_.size() && !written_[position_])
          << name_ << ": two blocks of its layout share byte " << position_ << ", or it lies behind the end";
      written_[position_] = true;
      // The cast keeps the low 8 bits, which lets Words pass the upper part of a value without
      // masking it.
      content_[position_++] = static_cast<char>(value);
    }
  }

  void Words(std::initializer_list<long> values) {
    // Only the low 16 bits arrive: 800, which is 0x0320, becomes the bytes 03 20.
    for (const int value : values) Bytes({value >> 8, value});
  }

  void Floats(std::initializer_list<float> values) {
    // The bit pattern of the float goes out upper half first: 1.0f is 0x3F800000 and becomes 3F 80
    // 00 00.
    for (const float value : values)
      Words({std::bit_cast<uint32_t>(value) >> 16, std::bit_cast<uint32_t>(value) & 0xFFFF});
  }

  // Adds up the bytes since StartBlock as unsigned values and appends the low 16 bits of the sum.
  // The checksum itself is not part of the sum.
  void EndBlockWithChecksum() {
    long sum = 0;
    for (size_t i = block_; i < position_; ++i) sum += static_cast<uint8_t>(content_[i]);
    Words({sum});
  }

 private:
  // Only a view: the text must outlive the Programmer.
  const std::string_view name_;
  std::string content_ = std::string(EepromModel::kSize, '\xFF');
  // Kept apart from the content, because a block may itself write 0xFF, which looks like a blank
  // byte.
  std::vector<bool> written_ = std::vector<bool>(EepromModel::kSize);
  size_t block_ = 0;
  size_t position_ = 0;
};

// Fills 14 bytes without a checksum. The serial number takes one word, so only its low 16 bits are
// kept.
void ProgramIdentity(const EepromLayout& layout, int serial_number, Programmer& eeprom) {
  constexpr int kFactoryModule = 0;
  constexpr int kRevision = 0x10;
  eeprom.StartBlock(layout.identity);
  eeprom.Words({0x5349, 0x4D00, 0, 0, 0, serial_number});
  eeprom.Bytes({kFactoryModule, kRevision});
}

void ProgramWhiteBalance(const EepromLayout& layout, Programmer& eeprom) {
  constexpr int kVersion = 1;
  constexpr int kRatioOne = 1024;
  eeprom.StartBlock(layout.white_balance_version);
  eeprom.Bytes({kVersion});
  // The module, then the light panel's reference, which a flawless module equals.
  for (int offset = layout.white_balance; const float kelvin : {3100, 4000, 5800, 3100, 4000, 5800}) {
    const auto [red, green, blue] = IlluminantResponse(kelvin);
    // Each block has 12 bytes of values and 2 of checksum but starts 16 after the one before, so
    // two bytes between neighbours stay blank.
    eeprom.StartBlock(std::exchange(offset, offset + 16));
    // Levels for R, Gr, Gb and B, then the ratios of red and blue to green, which counts as 1. A
    // red response of 0.5 gives the level 400 and the ratio 512.
    eeprom.Words({std::lround(red * kFlatFieldLevel), kFlatFieldLevel, kFlatFieldLevel,
                  std::lround(blue * kFlatFieldLevel), std::lround(red * kRatioOne), std::lround(blue * kRatioOne)});
    eeprom.EndBlockWithChecksum();
  }
}

// Fills 128 bytes, the checksum included. The offset is a parameter of its own because a module
// that corrects pixels gets this block twice, at two places and with different models.
void ProgramLensDistortion(const CameraModuleSpec& module, int offset, int model, Programmer& eeprom) {
  const int width = module.array_width;
  const int height = module.array_height;
  const float focal_length = module.FocalLengthInPixels();
  eeprom.StartBlock(offset);
  eeprom.Bytes({3, model, 0, 1});                   // block version, model, orientation, version of the fit
  for (int i = 0; i < 14; ++i) eeprom.Floats({0});  // radial, tangential and prism terms
  // The optical centre lies midway between the first and the last pixel, counted from 0: a width
  // of 3280 gives 1639.5.
  eeprom.Floats({(width - 1) / 2.f, (height - 1) / 2.f, focal_length, focal_length});
  eeprom.Words({0, 0, width, height, 0, 0, width, height});  // active and valid area
  eeprom.Floats({0, 0, 0, 0, 0, 0});                         // errors of the fit
  eeprom.Words({kNumChartPatches * 4, 0, 500});              // corners found, lens position, distance in mm
  eeprom.Bytes({1, 0, 0, 0});                                // version of the tool
  eeprom.EndBlockWithChecksum();
}

// A white field at 17 x 13 points from corner to corner, for R, Gr, Gb and B.
void ProgramLensShading(const CameraModuleSpec& module, Programmer& eeprom) {
  constexpr int kColumns = 17;
  constexpr int kRows = 13;
  const Rgb response = IlluminantResponse(5000);
  // Dividing by the diagonal makes x * x + y * y equal to 1 in the corners, whatever the shape of
  // the array.
  const float diagonal = std::hypot(module.array_width, module.array_height);
  eeprom.StartBlock(module.eeprom_layout.lens_shading);
  // Indexes into the response; green comes twice, for Gr and Gb.
  for (const int color : {0, 1, 1, 2}) {
    for (int i = 0; i < kColumns * kRows; ++i) {
      // Column 0 gives -1, column 8 gives 0 and column 16 gives 1, before the scaling to the
      // array's share of the diagonal.
      const float x = (2.f * (i % kColumns) / (kColumns - 1) - 1) * module.array_width / diagonal;
      const float y = (2.f * (i / kColumns) / (kRows - 1) - 1) * module.array_height / diagonal;
      eeprom.Words({std::lround(response[color] * kFlatFieldLevel * Falloff(color, x * x + y * y))});
    }
  }
  // One checksum covers all four planes, since the block was started only once.
  eeprom.EndBlockWithChecksum();
}

// The codes for infinity and macro, alike in the three postures, and the sensitivity in hundredths.
void ProgramFocus(const EepromLayout& layout, Programmer& eeprom) {
  using namespace actuator_registers;
  eeprom.StartBlock(layout.focus);
  eeprom.Words({kInfinityCode, kMacroCode, kInfinityCode, kMacroCode, kInfinityCode, kMacroCode, 100});
  eeprom.EndBlockWithChecksum();
}

// The defocus, in sixteenths of the actuator's codes, for a disparity of one pixel, which is a dioptre: everywhere the
// same.
void ProgramPhaseDetection(const CameraModuleSpec& module, Programmer& eeprom) {
  using namespace actuator_registers;
  constexpr int kColumns = 8, kRows = 6, kFractions = 16;
  // Codes per dioptre. A span of 500 codes over 10 dioptres would give 50, stored as 800. Without
  // an actuator the division is skipped and the value is 0.
  const float defocus = module.has_actuator() ? (kMacroCode - kInfinityCode) / module.closest_diopters : 0;
  eeprom.StartBlock(module.eeprom_layout.phase_detection);
  for (int i = 0; i < kColumns * kRows; ++i) eeprom.Words({std::lround(defocus * kFractions)});
  eeprom.EndBlockWithChecksum();
}

void ProgramAperture(const EepromLayout& layout, Programmer& eeprom) {
  eeprom.StartBlock(layout.aperture);
  for (const auto& stop : aperture_registers::kStops) eeprom.Words({stop.opening_code, stop.closing_code});
}

// What a sensor is loaded with to correct its own pixels: coefficients, and two defects as packed pairs of 12 bits.
void ProgramSensorCorrections(const EepromLayout& layout, Programmer& eeprom) {
  eeprom.StartBlock(layout.crosstalk);
  eeprom.Bytes({1, 1});  // versions
  for (int i = 0; i < 32; ++i) eeprom.Bytes({0x40 + i});
  eeprom.EndBlockWithChecksum();
  eeprom.StartBlock(layout.defects);
  // After the leading byte, three bytes hold one pair: 50 03 20 splits into 0x500 and 0x320, which
  // are 1280 and 800.
  eeprom.Bytes({2, 0x06, 0x40, 0x64, 0x50, 0x03, 0x20});  // (100, 100) and (1280, 800)
}

// Leaves an equal file untouched. Otherwise it writes a draft beside the target and renames it, so
// a reader finds either the old content or the new, never a part. The process id in the draft's
// name keeps two processes from writing the same draft.
bool ReplaceIfDifferent(const std::string& path, const std::string& content) {
  if (std::string old; android::base::ReadFileToString(path, &old) && old == content) return true;
  const std::string draft = fmt::format("{}.{}.part", path, getpid());
  if (android::base::WriteStringToFile(content, draft) && std::rename(draft.c_str(), path.c_str()) == 0) return true;
  // unlink may set errno itself, for example when the draft was never created, and the caller
  // needs the first cause.
  const int failure = errno;
  unlink(draft.c_str());
  errno = failure;
  return false;
}

}  // namespace

bool ProgramEeproms(const std::string& eeprom_dir, std::string_view product) {
  const ProductHardware* const hardware = FindProductHardware(product);
  if (hardware == nullptr) {
    errno = ENODEV;
    return false;
  }
  // Taken only so that create_directories does not throw. If the directory is missing afterwards,
  // the first file cannot be written and that failure sets errno.
  std::error_code reported_by_the_write;
  std::filesystem::create_directories(eeprom_dir, reported_by_the_write);
  // Modules are numbered from 1 in the order of the product's list, so reordering the list changes
  // the files.
  for (int serial_number = 0; const CameraModuleSpec& module : hardware->modules) {
    const EepromLayout& layout = module.eeprom_layout;
    Programmer eeprom(module.eeprom);
    ProgramIdentity(layout, ++serial_number, eeprom);
    ProgramWhiteBalance(layout, eeprom);
    ProgramLensDistortion(module, layout.lens_distortion, 1, eeprom);
    ProgramLensShading(module, eeprom);
    if (module.has_actuator()) ProgramFocus(layout, eeprom);
    if (module.phase_detection != PhaseDetection::kNone) ProgramPhaseDetection(module, eeprom);
    if (module.has_aperture) ProgramAperture(layout, eeprom);
    if (module.corrects_pixels) {
      ProgramSensorCorrections(layout, eeprom);
      ProgramLensDistortion(module, layout.second_lens_distortion, 2, eeprom);
    }
    // The first failure ends the loop; files of earlier modules stay in place.
    if (!ReplaceIfDifferent(fmt::format("{}/{}.bin", eeprom_dir, module.eeprom), eeprom.content())) return false;
  }
  return true;
}

}  // namespace imaging_driver
