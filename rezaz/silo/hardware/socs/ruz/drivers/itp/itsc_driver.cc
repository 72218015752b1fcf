#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itsc_driver.h"

#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_itsc_debug_logging", false,
                                       "logs the plan of the image pipe's scaler for every batch"};

constexpr int32_t kMinOutputLength = 16;

const ScalerStageSpecs kStageSpecs{.crop_and_scaler = {{0.25, 1}, {2, 4}}, .down_scaler = {{0.5, 1}, {2, 4}}};

Status CheckLength(std::string_view side, int32_t of_roi, int32_t of_output) {
  if (of_output < kMinOutputLength) {
    return InvalidArgumentErrorBuilder() << "min output " << side << " is " << kMinOutputLength << ", but got "
                                         << of_output;
  }
  const auto [least, most] = ItscDriver::GetOverallSpec().supported_scale_ratio;
  const float ratio = static_cast<float>(of_output) / static_cast<float>(of_roi);
  if (ratio >= least && ratio <= most) return OkStatus();
  return InvalidArgumentErrorBuilder() << (ratio > most ? "ITSC does not support up-scaling further than "
                                                        : "ITSC does not recommend down-scaling further than ")
                                       << (ratio > most ? most : least) << "x, but got input roi " << side << " "
                                       << of_roi << " and output " << side << " " << of_output;
}

}  // namespace

ItscDriver::ItscDriver(ChipRevision chip_revision)
    : debug_logging_(kDebugLogging.Get()),
      engine_(
          chip_revision,
          {.name = !IsPro(chip_revision) ? "ruz-itsc" : "kytpro-itsc", .register_block = kItscBlock, .in_pipe = true}) {
}

ScalerSpec ItscDriver::GetOverallSpec() { return CombineScalerSpecs(kStageSpecs); }

Status ItscDriver::Configure(const ItscConfig& config, QmisClient& client, IoEntryBuilder& io,
                             CamDataDump* dump) const {
  const ImageFormat& output = config.out_images.front()->format();
  RETURN_IF_ERROR(CheckLength("width", config.input_roi.width(), output.GetWidth()));
  RETURN_IF_ERROR(CheckLength("height", config.input_roi.height(), output.GetHeight()));
  if (!output.IsYuv(/*verbose=*/false).ok()) return InvalidArgumentError("Only support YUV output images");
  if (output.GetChromaSubsampling() != ImageFormat::ChromaSubsampling::k420) {
    return InvalidArgumentError("Only support YUV420 output images");
  }

  // The input comes from the pipe, without memory.
  ASSIGN_OR_RETURN(const ImageFormat stream, ImageFormat::Make(config.input_size, HalPixelFormat::YCBCR_420_888));
  ASSIGN_OR_RETURN(const auto input, Image::Make(stream, {}, {std::make_shared<VirtualBuffer>()}));
  ScalerBatch batch{.inputs = std::vector(config.out_images.size(), input), .roi = config.input_roi};
  for (const auto& image : config.out_images) batch.outputs.push_back({image});
  ASSIGN_OR_RETURN(const ScalerSequence sequence,
                   ScalerSequence::Configure(
                       kStageSpecs, {.io = {.is_votf = config.output_votf, .secure = config.secure}}, batch, &client));
  if (dump != nullptr) PublishScalerSetting(sequence, ScalerSettingMetadata::kRawToYuvName, *dump);

  RETURN_IF_ERROR(engine_.CheckConstraints(sequence));
  RETURN_IF_ERROR(engine_.ConfigureBlocks(sequence, io));
  if (debug_logging_) LOG(INFO) << "configuring itsc scaler sequence: " << sequence.DebugStr();
  engine_.StartProcessing(sequence.batch_size(), io);
  return OkStatus();
}

}  // namespace rezaz
