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

#include "platform/android/utils.h"
#include "platform/imaging_driver/models/eeprom.h"
#include "platform/imaging_driver/scene.h"

namespace imaging_driver {
namespace {

constexpr int kFlatFieldLevel = 800;  // of green, above black

// Writes big-endian values one after another into a blank part.
class Programmer {
 public:
  const std::string& content() const { return content_; }

  void StartBlock(size_t offset) { block_ = position_ = offset; }

  void Bytes(std::initializer_list<int> values) {
    for (const int value : values) content_[position_++] = static_cast<char>(value);
  }

  void Words(std::initializer_list<long> values) {
    for (const int value : values) Bytes({value >> 8, value});
  }

  void Floats(std::initializer_list<float> values) {
    for (const float value : values)
      Words({std::bit_cast<uint32_t>(value) >> 16, std::bit_cast<uint32_t>(value) & 0xFFFF});
  }

  void EndBlockWithChecksum() {
    long sum = 0;
    for (size_t i = block_; i < position_; ++i) sum += static_cast<uint8_t>(content_[i]);
    Words({sum});
  }

 private:
  std::string content_ = std::string(EepromModel::kSize, '\xFF');
  size_t block_ = 0;
  size_t position_ = 0;
};

void ProgramIdentity(int serial_number, Programmer& eeprom) {
  constexpr int kFactoryModule = 0;
  constexpr int kRevision = 0x10;
  eeprom.StartBlock(0x000);
  eeprom.Words({0x5349, 0x4D00, 0, 0, 0, serial_number});
  eeprom.Bytes({kFactoryModule, kRevision});
}

void ProgramWhiteBalance(Programmer& eeprom) {
  constexpr int kVersion = 1;
  constexpr int kRatioOne = 1024;
  eeprom.StartBlock(0x020);
  eeprom.Bytes({kVersion});
  // The module, then the light panel's reference, which a flawless module equals.
  for (size_t offset = 0x030; const float kelvin : {3100, 4000, 5800, 3100, 4000, 5800}) {
    const auto [red, green, blue] = IlluminantResponse(kelvin);
    eeprom.StartBlock(std::exchange(offset, offset + 16));
    eeprom.Words({std::lround(red * kFlatFieldLevel), kFlatFieldLevel, kFlatFieldLevel,
                  std::lround(blue * kFlatFieldLevel), std::lround(red * kRatioOne), std::lround(blue * kRatioOne)});
    eeprom.EndBlockWithChecksum();
  }
}

void ProgramLensDistortion(Programmer& eeprom) {
  constexpr int kWidth = SensorWindow().array_width;
  constexpr int kHeight = SensorWindow().array_height;
  constexpr float kFocalLengthPixels = 2510 / 1.12f;  // both in µm
  eeprom.StartBlock(0x090);
  eeprom.Bytes({3, 1, 0, 1});                       // block version, model, orientation, version of the fit
  for (int i = 0; i < 14; ++i) eeprom.Floats({0});  // radial, tangential and prism terms
  eeprom.Floats({(kWidth - 1) / 2.f, (kHeight - 1) / 2.f, kFocalLengthPixels, kFocalLengthPixels});
  eeprom.Words({0, 0, kWidth, kHeight, 0, 0, kWidth, kHeight});  // active and valid area
  eeprom.Floats({0, 0, 0, 0, 0, 0});                             // errors of the fit
  eeprom.Words({kNumChartPatches * 4, 0, 500});                  // corners found, lens position, distance in mm
  eeprom.Bytes({1, 0, 0, 0});                                    // version of the tool
  eeprom.EndBlockWithChecksum();
}

void ProgramLensShading(Programmer& eeprom) {
  constexpr int kMeshPoints = 17 * 13;
  const auto [red, green, blue] = IlluminantResponse(5000);
  eeprom.StartBlock(0x110);
  for (const float response : {red, green, green, blue}) {
    for (int i = 0; i < kMeshPoints; ++i) eeprom.Words({std::lround(response * kFlatFieldLevel)});
  }
  eeprom.EndBlockWithChecksum();
}

}  // namespace

bool ProgramEeproms(const std::string& eeprom_dir) {
  std::error_code reported_by_the_write;
  std::filesystem::create_directories(eeprom_dir, reported_by_the_write);
  for (int serial_number = 0; const char* device : {"eeprom-fyrax-rear", "eeprom-fyrax-front"}) {
    const std::string path = fmt::format("{}/{}.bin", eeprom_dir, device);
    ++serial_number;
    if (access(path.c_str(), F_OK) == 0) continue;

    Programmer eeprom;
    ProgramIdentity(serial_number, eeprom);
    ProgramWhiteBalance(eeprom);
    ProgramLensDistortion(eeprom);
    ProgramLensShading(eeprom);
    const std::string draft = fmt::format("{}.{}.part", path, getpid());
    if (!android::base::WriteStringToFile(eeprom.content(), draft) || std::rename(draft.c_str(), path.c_str()) != 0) {
      const int failure = errno;
      unlink(draft.c_str());
      errno = failure;
      return false;
    }
  }
  return true;
}

}  // namespace imaging_driver
