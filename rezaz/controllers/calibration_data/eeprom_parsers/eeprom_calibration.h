// What the parsers of all calibration blocks share: checksums, and reads that stay inside the EEPROM image.
#pragma once

#include <bit>
#include <cstdint>
#include <optional>
#include <ostream>
#include <string_view>
#include <vector>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// The whole memory. Every offset of a layout counts from its first byte.
using EepromImage = Span<const uint8_t>;

enum class ByteOrder : uint32_t { kBigEndian = 0, kLittleEndian = 1 };

// How a grid is stored, relative to the sensor: with its columns reversed, its rows, or both.
enum class MirrorFlipMode : uint32_t { kNone = 0, kMirror = 1, kFlip = 2, kMirrorFlip = 3 };

struct OffsetRange {
  uint32_t begin = 0;
  uint32_t end = 0;  // included
};
std::ostream& operator<<(std::ostream& out, const OffsetRange& range);  // [3, 10]

struct ChecksumSpec {
  // The usual block: it runs from `first_byte` up to its checksum. Nothing without a checksum.
  static std::optional<ChecksumSpec> UpTo(uint32_t first_byte, std::optional<uint32_t> checksum_offset);

  OffsetRange covering_range;
  uint32_t checksum_offset = 0;  // of two bytes, the high one first
};

struct ChecksumResult {
  bool IsGood() const { return !all_0xff && sum == checksum; }

  OffsetRange covering_range;
  uint32_t checksum_offset = 0;
  uint16_t sum = 0;       // of the bytes in the range
  uint16_t checksum = 0;  // as stored
  bool all_0xff = false;  // the block was never programmed
};

// InvalidArgument when the range or the checksum lies outside the image.
StatusOr<ChecksumResult> CalculateChecksum(EepromImage image, const ChecksumSpec& spec);

// Logs a checksum that cannot be calculated or does not match, and a block that is erased. The two texts name the block
// inside and at the start of a sentence.
void LogChecksumVerdict(EepromImage image, const std::optional<ChecksumSpec>& spec, std::string_view erased_words,
                        std::string_view corrupted_words);

// Reads the values of one block. A value outside the image reads as 0 and makes the block an error, so a parser needs
// no check of its own:
//
//   EepromReader reader(image, "QSC");
//   return reader.Finish(QscCalibration{.tool_version = reader.Byte(layout.tool_version_offset)});
class EepromReader {
 public:
  EepromReader(EepromImage image, std::string_view block) : image_(image), block_(block) {}

  // Empty when outside.
  EepromImage Bytes(int64_t offset, int64_t size);

  // An unsigned number of up to 8 bytes.
  uint64_t Number(int64_t offset, int size, ByteOrder order = ByteOrder::kBigEndian);

  template <typename IntType>
  IntType ReadEepromValue(int64_t offset, ByteOrder order = ByteOrder::kBigEndian) {
    return static_cast<IntType>(Number(offset, sizeof(IntType), order));
  }
  uint8_t Byte(int64_t offset) { return ReadEepromValue<uint8_t>(offset); }
  uint16_t Word(int64_t offset) { return ReadEepromValue<uint16_t>(offset); }
  int16_t SignedWord(int64_t offset) { return ReadEepromValue<int16_t>(offset); }
  float Float(int64_t offset) { return std::bit_cast<float>(ReadEepromValue<uint32_t>(offset)); }
  float HalfFloat(int64_t offset) { return std::bit_cast<_Float16>(Word(offset)); }

  // Rows of IntType, in the sensor's order, each value divided by `divisor`.
  template <typename IntType>
  std::vector<float> Grid(int64_t offset, int32_t width, int32_t height, MirrorFlipMode mode, float divisor = 1) {
    const bool mirror = mode == MirrorFlipMode::kMirror || mode == MirrorFlipMode::kMirrorFlip;
    const bool flip = mode == MirrorFlipMode::kFlip || mode == MirrorFlipMode::kMirrorFlip;
    std::vector<float> grid;
    if (width <= 0 || height <= 0 || Bytes(offset, int64_t{width} * height * sizeof(IntType)).empty()) return grid;
    grid.reserve(width * height);
    for (int32_t row = 0; row < height; ++row) {
      for (int32_t column = 0; column < width; ++column) {
        const int64_t index = (flip ? height - 1 - row : row) * width + (mirror ? width - 1 - column : column);
        grid.push_back(ReadEepromValue<IntType>(offset + index * sizeof(IntType)) / divisor);
      }
    }
    return grid;
  }

  // OutOfRange, with the block's name, once a read was outside.
  const Status& status() const { return status_; }

  template <typename Record>
  StatusOr<Record> Finish(Record record) const {
    if (!status_.ok()) return status_;
    return record;
  }

 private:
  const EepromImage image_;
  const std::string_view block_;
  Status status_;
};

}  // namespace rezaz
