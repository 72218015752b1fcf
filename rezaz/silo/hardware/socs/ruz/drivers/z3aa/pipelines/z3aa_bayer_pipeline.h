// The Bayer path of one context: from the sensor's pixels to all statistics but phase detection, and the scaled images.
// The chip revisions differ in their list of blocks and in one output.
#pragma once

#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/pipelines/z3aa_pipeline.h"

namespace rezaz {

class Z3aaBayerPipeline final : public Z3aaPipeline {
 public:
  explicit Z3aaBayerPipeline(Params params);

  void SignalOutputs(const Z3aaStatisticsOutputs& outputs, const Status& status) const override;

 private:
  static const Path kPath;

  void AddFixedDefaults(Z3aaRegisterValues& values, const Z3aaRequirements& requirements) const override;
  void ProgramBatchMode(Z3aaBlockJob& job) const override;
  void CheckConfiguration(const Z3aaRegisterValues& values, const Z3aaRequirements& requirements,
                          const CsrSwRegistersValue* global_csrs) const override;
  Status ValidateOutputs(const Z3aaFrameRecord& frame) const override;
  Z3aaInterruptMask GetExpectedInterrupts(const Z3aaRegisterValues& values) const override;
  Status HandleEvent(Z3aaInterrupt interrupt, Z3aaFrameRecord& frame, const Z3aaRequirements& requirements) override;
  Status CheckOutputsSignalled(const Z3aaFrameRecord& frame) const override;
  void PrintRegisters(std::ostream& out, const Z3aaRegisterValues& values) const override;
  void PrintOutputs(std::ostream& out, const Z3aaStatisticsOutputs& outputs) const override;

  void DumpImages(const Z3aaFrameRecord& frame);

  const bool output_formatter_dump_;
  const bool rgb_scaler_dump_;
  int32_t dumped_frames_ = 0;  // under the pipeline's lock
};

}  // namespace rezaz
