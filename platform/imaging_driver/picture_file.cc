#include "platform/imaging_driver/picture_file.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <csetjmp>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <limits>
#include <memory>
#include <sstream>
#include <utility>
#include <variant>

#include <jpeglib.h>
#include <libexif/exif-data.h>
#include <sys/stat.h>

#include "platform/android/utils.h"

namespace imaging_driver {
namespace {

using PictureOrFault = std::variant<Picture, std::string>;

float SrgbToLinear(float value) {
  return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

// Three samples a pixel; above a maximum of 255 they have two bytes, the high one first.
Picture Linearise(int width, int height, int maximum, const uint8_t* sample) {
  std::vector<float> linear(maximum + 1);
  for (int code = 0; code <= maximum; ++code) linear[code] = SrgbToLinear(static_cast<float>(code) / maximum);
  Picture picture = {width, height, std::vector<Rgb>(size_t{1} * width * height)};
  const bool wide = maximum > 0xFF;
  for (Rgb& pixel : picture.pixels) {
    for (float& channel : pixel) {
      channel = linear[std::min(wide ? sample[0] << 8 | sample[1] : sample[0], maximum)];
      sample += wide ? 2 : 1;
    }
  }
  return picture;
}

// 0 when there is no positive number.
int ReadHeaderNumber(std::istream& in) {
  while ((in >> std::ws).peek() == '#') in.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  int number = 0;
  return in >> number ? std::max(number, 0) : 0;
}

PictureOrFault DecodePpm(const std::string& content) {
  std::istringstream header(content.substr(0, 4096));
  header.ignore(2);
  const int width = ReadHeaderNumber(header);
  const int height = ReadHeaderNumber(header);
  const int maximum = ReadHeaderNumber(header);
  if (width == 0 || height == 0 || maximum == 0 || maximum > 0xFFFF || !std::isspace(header.get())) {
    return "its header is broken";
  }
  const size_t start = header.tellg();
  const size_t pixel_bytes = maximum > 0xFF ? 6 : 3;
  if (uint64_t{1} * width * height > (content.size() - start) / pixel_bytes) return "its pixels are cut short";
  return Linearise(width, height, maximum, reinterpret_cast<const uint8_t*>(content.data()) + start);
}

// How the stored picture lies, in Exif's numbers from 1 (upright) to 8.
int ReadOrientation(const std::string& jpeg) {
  const std::unique_ptr<ExifData, decltype(&exif_data_unref)> exif(
      exif_data_new_from_data(reinterpret_cast<const uint8_t*>(jpeg.data()), jpeg.size()), exif_data_unref);
  if (exif == nullptr) return 1;
  const ExifEntry* const entry = exif_content_get_entry(exif->ifd[EXIF_IFD_0], EXIF_TAG_ORIENTATION);
  if (entry == nullptr || entry->format != EXIF_FORMAT_SHORT || entry->size < sizeof(ExifShort)) return 1;
  return exif_get_short(entry->data, exif_data_get_byte_order(exif.get()));
}

struct Samples {
  int width = 0;
  int height = 0;
  std::vector<std::array<uint8_t, 3>> pixels;
};

Samples TurnUpright(Samples stored, int orientation) {
  constexpr struct {
    bool on_its_side;
    bool from_right;  // these two of the stored picture
    bool from_bottom;
  } kWays[] = {{false, false, false}, {false, true, false}, {false, true, true}, {false, false, true},
               {true, false, false},  {true, false, true},  {true, true, true},  {true, true, false}};
  if (orientation <= 1 || orientation > std::ssize(kWays)) return stored;
  const auto& way = kWays[orientation - 1];
  Samples upright = {stored.width, stored.height};
  if (way.on_its_side) std::swap(upright.width, upright.height);
  upright.pixels.reserve(stored.pixels.size());
  for (int y = 0; y < upright.height; ++y) {
    for (int x = 0; x < upright.width; ++x) {
      const auto [across, down] = way.on_its_side ? std::pair(y, x) : std::pair(x, y);
      const int column = way.from_right ? stored.width - 1 - across : across;
      const int row = way.from_bottom ? stored.height - 1 - down : down;
      upright.pixels.push_back(stored.pixels[size_t{1} * row * stored.width + column]);
    }
  }
  return upright;
}

// The library reports a fault by a call that must not return, so all that has a destructor lives here.
class JpegDecoder {
 public:
  JpegDecoder() {
    info_.err = jpeg_std_error(&errors_);
    info_.client_data = this;
    errors_.error_exit = Fail;
    errors_.emit_message = [](j_common_ptr info, int level) {
      if (level < 0) Fail(info);  // damaged data, which it would paint grey
    };
  }
  ~JpegDecoder() { jpeg_destroy_decompress(&info_); }

  PictureOrFault Decode(const std::string& content) {
    if (setjmp(failure_) != 0) return fault_;
    jpeg_create_decompress(&info_);
    jpeg_mem_src(&info_, reinterpret_cast<const uint8_t*>(content.data()), content.size());
    jpeg_read_header(&info_, TRUE);
    const uint64_t pixels = uint64_t{1} * info_.image_width * info_.image_height;
    if (pixels > kMaxStoredPixels) return "it is too large";
    info_.scale_num = info_.scale_denom = 1;
    while (pixels / (info_.scale_denom * info_.scale_denom) > kMaxKeptPixels) info_.scale_denom *= 2;
    info_.out_color_space = JCS_RGB;
    jpeg_start_decompress(&info_);
    samples_ = {static_cast<int>(info_.output_width), static_cast<int>(info_.output_height)};
    samples_.pixels.resize(size_t{1} * info_.output_width * info_.output_height);
    while (info_.output_scanline < info_.output_height) {
      uint8_t* row = samples_.pixels[size_t{1} * info_.output_width * info_.output_scanline].data();
      jpeg_read_scanlines(&info_, &row, 1);
    }
    samples_ = TurnUpright(std::move(samples_), ReadOrientation(content));
    return Linearise(samples_.width, samples_.height, 0xFF, samples_.pixels.front().data());
  }

 private:
  static constexpr uint64_t kMaxStoredPixels = 256'000'000;
  static constexpr uint64_t kMaxKeptPixels = 16'000'000;

  [[noreturn]] static void Fail(j_common_ptr info) {
    auto& self = *static_cast<JpegDecoder*>(info->client_data);
    info->err->format_message(info, self.fault_);
    std::longjmp(self.failure_, 1);
  }

  jpeg_decompress_struct info_ = {};
  jpeg_error_mgr errors_ = {};
  std::jmp_buf failure_;
  char fault_[JMSG_LENGTH_MAX] = {};
  Samples samples_;
};

PictureOrFault ReadAndDecode(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return std::strerror(errno);
  // Each camera reads the file anew with each stream, which a pipe does not allow.
  if (!S_ISREG(status.st_mode)) return "not a regular file";
  std::string content;
  if (!android::base::ReadFileToString(path, &content, /*follow_symlinks=*/true)) return std::strerror(errno);
  if (content.starts_with("P6")) return DecodePpm(content);
  if (content.starts_with("\xFF\xD8")) return JpegDecoder().Decode(content);
  return "neither a JPEG nor a binary PPM file";
}

}  // namespace

std::optional<Picture> ReadPictureFile(const std::string& path, std::string* error) {
  PictureOrFault result = ReadAndDecode(path);
  if (auto* const picture = std::get_if<Picture>(&result)) return std::move(*picture);
  *error = path + ": " + std::get<std::string>(result);
  return std::nullopt;
}

}  // namespace imaging_driver
