#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"

#include <algorithm>

#include "gtest/gtest.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ztnr/motion_vector_buffer.h"

namespace rezaz {
namespace {

class Daylight : public AwbFrameData {
 public:
  float GetCct() const override { return 5000; }
  const rezaz_api::ColorCorrectionTransformParams& GetColorCorrectionTransform() const override { return transform_; }

 private:
  rezaz_api::ColorCorrectionTransformParams transform_;
};

void AddNoiseInputs(ZtnrAlignControllerInput& input) {
  const auto sensor = std::make_shared<SensorProperties>();
  sensor->noise_profile = {1e-3, 1e-5, 1e-3, 1e-5, 1e-3, 1e-5, 1e-3, 1e-5};
  input.sensor_properties = sensor;
  const auto shading = SampleBlock("LscTuning");
  input.lsc_tables = {shading, &static_cast<const LscTuningBlock&>(*shading).GetLscTables()};
  input.awb_data = std::make_shared<Daylight>();
  input.white_balance_config = std::make_shared<WhiteBalanceConfig>();
}

}  // namespace

std::shared_ptr<Buffer> AlignRig::NewBuffer(uint64_t size) const {
  auto buffer = *AllocateBuffer(*memory_, size, kAllocDefault, GetSoftwareFenceFactory(), {"test"});
  std::fill_n((*buffer->Map(0, size, BufferAccessMode::kWrite))->GetData(), size, kUntouched);
  return buffer;
}

GaussianPyramidSet AlignRig::NewPyramid(Point moved, Size size, int first_level, int last_level) const {
  uint64_t bytes = 0;
  for (int level = first_level; level <= last_level; ++level)
    bytes += image_pyramid_utils::GetBufferSizeForFrameInterleavedLevel(size, level, 32, 8, 1);
  const auto pyramid = *ImagePyramid::MakeFromSpans(first_level, last_level, size, NewBuffer(bytes),
                                                    HalImageFormat(HalPixelFormat::Y8, 32, 1));
  if (first_level == 2) {
    const auto level = *pyramid->GetImageForLevel(2);
    const auto mapped = *Image::MappedImage::Make(*level, BufferAccessMode::kWrite);
    const int stride = level->format().components().front().row_stride_bytes;
    for (int y = 0; y < level->GetHeight(); ++y) {
      for (int x = 0; x < level->GetWidth(); ++x) {
        const uint32_t hash = (1000u + x - moved.x / 4) * 2654435761u ^ (1000u + y - moved.y / 4) * 40503u * 65537u;
        mapped->GetPointer(0)[y * stride + x] = hash >> 13;
      }
    }
  }
  pyramid->Signal(OkStatus());
  ExposureSetBase<std::shared_ptr<ImagePyramid>> set(rezaz_api::ExposureMode::kSingleExposure);
  set.GetFirstExposure() = pyramid;
  return GaussianPyramidSet(std::move(set));
}

AlignRig::Batch AlignRig::NewBatch(Point motion, size_t frames, Size size) const {
  Batch batch;
  batch.input.gp_input_resolution = batch.input.pre_scaler_output_size = size;
  batch.input.pre_scaler_crop = Rect(0, 0, size.width, size.height);
  AddNoiseInputs(batch.input);
  const uint64_t alignment_bytes = MotionVectorLayout{GetMotionVectorGridSize(size)}.GetBufferSize();
  for (size_t k = 0; k < frames; ++k) {
    batch.input.current_pyramid_sets.push_back(NewPyramid(motion, size));
    batch.input.previous_pyramid_sets.push_back(NewPyramid({}, size));
    batch.input.alias_maps.push_back(NewBuffer(64));
    batch.output.alignment_maps.push_back(
        AlignmentMap::Make(size, NewBuffer(alignment_bytes), AlignmentMap::EntryType::kPacked, 2, 16));
    batch.output.noise_maps.push_back(
        NewBuffer(image_pyramid_utils::GetBufferSizeForFrameInterleavedLevel(size, 4, 32, 16, 1)));
  }
  return batch;
}

Status WaitForMap(const FencedObject& map) {
  return map.WaitForDone(kTestTimeout).value_or(UnknownError("The map is still pending"));
}

std::vector<Point> MotionOf(const AlignmentMap& map) {
  EXPECT_EQ(WaitForMap(map), OkStatus());
  Buffer& buffer = *map.GetBuffer();
  const auto mapped = *buffer.Map(0, buffer.GetSize(), BufferAccessMode::kRead);
  const auto* const entries = reinterpret_cast<const AlignmentMapEntry*>(mapped->GetData());
  std::vector<Point> motion;
  for (int y = 0; y < map.GetHeight(); ++y) {
    for (int x = 0; x < map.GetWidth(); ++x) {
      const AlignmentMapEntry& entry = entries[y * map.GetRowStride() + x];
      EXPECT_EQ(entry.matching_error(), 0);
      motion.emplace_back(entry.x(), entry.y());
    }
  }
  return motion;
}

int FirstNoise(Buffer& map) {
  EXPECT_EQ(WaitForMap(map), OkStatus());
  return *reinterpret_cast<const uint16_t*>((*map.Map(0, sizeof(uint16_t), BufferAccessMode::kRead))->GetData());
}

}  // namespace rezaz
