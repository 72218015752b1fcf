#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_raw_blocks.h"

#include <array>
#include <cstddef>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_block_wbg.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_blocks_common.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_register_tables.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/sensor_gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

using namespace ipp;
using Camera2Mode = zeruzeve::Camera2Api::Camera2Mode;

struct TranslatorInputs {
  TranslatorInputs(Size size, zeruzeve::BayerPattern pattern, const IppRawConfig& config) {
    constexpr zeruzeve::SensorType kBayer = zeruzeve::SENSOR_TYPE_BAYER;
    const auto bits = static_cast<int32_t>(config.sensor_bit_depth);
    blc = {pattern, kBayer, bits, config.digital_gain};
    lsc = {pattern, static_cast<uint16_t>(size.width), static_cast<uint16_t>(size.height),
           static_cast<Camera2Mode>(config.shading_mode)};
    dpc = {pattern,
           kBayer,
           bits,
           config.digital_gain,
           size.width,
           size.height,
           static_cast<Camera2Mode>(config.hot_pixel_mode)};
    disparity = {pattern, kBayer, bits, config.digital_gain, size.width, size.height};
  }

  void Record(const IppRawConfig& config, std::vector<NamedTuningRecord>& records) const {
    records.push_back(MakeTuningRecord<BlcOpaqueMetadata>(config.tuning_bundle, blc));
    records.push_back(MakeTuningRecord<DisparityOpaqueMetadata>(config.tuning_bundle, disparity));
    records.push_back(MakeTuningRecord<DpcOpaqueMetadata>(config.tuning_bundle, dpc));
    LscOpaqueMetadata shading;
    shading.tuning_bundle = config.tuning_bundle;
    shading.inputs = lsc;
    shading.lsc_tuning = config.lsc_override;
    records.push_back(MakeTuningRecord(std::move(shading)));
  }

  BlcInputs blc;
  LscInputs lsc;
  DpcInputs dpc;
  DisparityInputs disparity;
};

std::string FailureText(std::string_view block, int32_t core, int64_t batch) {
  return fmt::format("{} config failed with IPP({}), process raw failed at counter: {}", block, core, batch);
}

}  // namespace

Status IppRawBlocks::Configure(IoEntryBuilder& io, Size size, ColorFilterArrangement arrangement,
                               const IppRawConfig& config, int64_t batch, IppRawOutput& output) {
  ASSIGN_OR_RETURN(const zeruzeve::BayerPattern pattern, ColorFilterArrangementToBayerPattern(arrangement));
  if (config.tuning_bundle != nullptr) RETURN_IF_ERROR(ConfigureTunedBlocks(io, size, pattern, config, batch, output));
  if (config.white_balance_gains != nullptr) {
    RETURN_IF_ERROR(ConfigureWbg(io, core_, BayerPatternToPixelOrder(pattern), *config.white_balance_gains))
        << FailureText("WB", core_, batch);
  }
  output.hold_offsets = config.hold_offsets;
  return OkStatus();
}

Status IppRawBlocks::ConfigureTunedBlocks(IoEntryBuilder& io, Size size, zeruzeve::BayerPattern pattern,
                                          const IppRawConfig& config, int64_t batch, IppRawOutput& output) {
  const TuningBundle& bundle = *config.tuning_bundle;
  const TranslatorInputs inputs(size, pattern, config);
  if (const auto tuning = bundle.GetBlock("SensorGammaTuning"); tuning && IsPro(chip_revision_)) {
    RETURN_IF_ERROR(ConfigureSensorGamma(io, *tuning, config.sensor_gamma_enable != 0))
        << "SensorGamma config failed with IPP(" << core_ << ") at counter: " << batch;
  }

  const auto blc = bundle.GetBlock("BlcTuning");
  RETURN_IF_ERROR(ConfigureBlc(io, blc.get(), inputs.blc, config.hold_offsets)) << FailureText("BLC", core_, batch);
  if (blc != nullptr) output.dynamic_black_level = GetBlcBlackLevel(*blc, pattern);

  if (const auto tuning = config.lsc_override != nullptr ? config.lsc_override : bundle.GetBlock("LscTuning")) {
    RETURN_IF_ERROR(ConfigureCgras(io, *tuning, inputs.lsc)) << FailureText("Shading", core_, batch);
    output.applied_shading_mode = config.shading_mode;
  }
  if (const auto tuning = bundle.GetBlock("DpcTuning")) {
    RETURN_IF_ERROR(ConfigureBpc(io, *tuning, inputs.dpc)) << FailureText("BPC", core_, batch);
    output.applied_hot_pixel_mode = config.hot_pixel_mode;
  }
  if (const auto tuning = bundle.GetBlock("DisparityTuning"))
    RETURN_IF_ERROR(ConfigureReconst(io, *tuning, inputs.disparity)) << FailureText("Reconstruction", core_, batch);

  if (output.dump_data != nullptr) inputs.Record(config, output.dump_data->tuning_records);
  return OkStatus();
}

Status IppRawBlocks::ConfigureSensorGamma(IoEntryBuilder& io, const TuningBlock& tuning, bool enable) {
  if (!std::exchange(sensor_gamma_fixed_, true)) {
    IppSensorGammaFixedRegisters fixed;
    RETURN_IF_ERROR(GetDefaultSensorGammaPro(&fixed)) << "Get fixed output failed";
    io.Write(core_, kSensorGammaPedestalEn, fixed.sensor_gamma_pedestal_en);
    io.Write(core_, kSensorGammaPedestal, fixed.sensor_gamma_pedestal);
    WriteTable(io, core_, kSensorGammaXPntsTbl, PackWords<2>(fixed.sensor_gamma_x_pnts_tbl));
  }
  IppSensorGammaRegisters values;
  RETURN_IF_ERROR(TranslateSensorGammaPro(tuning, &values, enable)) << "Translate failed";
  io.Write(core_, kSensorGammaBypass, values.sensor_gamma_bypass);
  WriteTable(io, core_, kSensorGammaRGammaTbl, PackWords<2>(values.sensor_gamma_r_gamma_tbl));
  return OkStatus();
}

// Only the levels are held, for as long as that is asked: the gains carry the frame's digital gain, and the shift is
// theirs.
Status IppRawBlocks::ConfigureBlc(IoEntryBuilder& io, const TuningBlock* tuning, const BlcInputs& inputs,
                                  bool hold_offsets) {
  IppBlcRegisters values;
  if (tuning != nullptr) {
    RETURN_IF_ERROR(TranslateBlc(*tuning, inputs, &values)) << "Translate failed";
  } else {
    RETURN_IF_ERROR(GetDefaultBlc(&values)) << "ApplyDefaults failed";
  }
  if (hold_offsets && written_blc_.has_value()) {
    values.blc_bypass = written_blc_->blc_bypass;
    values.blc_config = written_blc_->blc_config;
    values.blc_periodic_offsets_before_gain = written_blc_->blc_periodic_offsets_before_gain;
  }
  WriteRecord<kBlcLevels, offsetof(IppBlcRegisters, blc_periodic_gains)>(io, core_, values);
  WriteTable(io, core_, kBlcPeriodicGains, PackWords<2>(values.blc_periodic_gains));
  written_blc_ = values;
  return OkStatus();
}

Status IppRawBlocks::ConfigureCgras(IoEntryBuilder& io, const TuningBlock& tuning, const LscInputs& inputs) {
  if (!std::exchange(cgras_fixed_, true)) {
    IppCgrasDefaultRegisters fixed;
    RETURN_IF_ERROR(GetDefaultLsc(&fixed)) << "ApplyDefaults failed";
    WriteRecord<kCgrasFixed>(io, core_, fixed);
  }
  IppCgrasRegisters values;
  RETURN_IF_ERROR(TranslateLsc(tuning, inputs, &values)) << "Translate failed";

  const RegisterDescriptor& ports = lut_set_b_ ? kCgrasLutAccessSetb : kCgrasLutAccess;
  io.Write(core_, kCgrasLutStartAdd[0], 0).Write(core_, kCgrasLutStartAdd[1], 0).Write(core_, ports, values.lut);
  io.Write(core_, kCgrasLutSetSelect, !lut_set_b_);
  lut_set_b_ = !lut_set_b_;
  WriteRecord<kCgrasPerFrame, offsetof(IppCgrasRegisters, lut)>(io, core_, values);
  return OkStatus();
}

Status IppRawBlocks::ConfigureBpc(IoEntryBuilder& io, const TuningBlock& tuning, const DpcInputs& inputs) {
  if (!bpc_) {
    IppBpcFixedRegisters fixed;
    bpc_ = IppBpcRegisters();
    RETURN_IF_ERROR(GetDefaultDpc(&*bpc_, &fixed)) << "ApplyDefaults failed";
    WriteRecord<kBpcFixed>(io, core_, fixed);
  }
  RETURN_IF_ERROR(TranslateDpc(tuning, inputs, &*bpc_)) << "Translate failed";
  WriteRecord<kBpcPerFrame>(io, core_, *bpc_);
  return OkStatus();
}

Status IppRawBlocks::ConfigureReconst(IoEntryBuilder& io, const TuningBlock& tuning, const DisparityInputs& inputs) {
  IppReconstDisparityRegisters values;
  if (!std::exchange(reconst_fixed_, true)) {
    IppReconstRegisters fixed;
    RETURN_IF_ERROR(GetDefaultDisparity(&values, &fixed)) << "ApplyDefaults failed";
    WriteRecord<kReconstFixed>(io, core_, fixed);
  }
  RETURN_IF_ERROR(TranslateDisparity(tuning, inputs, &values)) << "Translate failed";
  WriteRecord<kReconstPerFrame>(io, core_, values);
  return OkStatus();
}

}  // namespace rezaz
