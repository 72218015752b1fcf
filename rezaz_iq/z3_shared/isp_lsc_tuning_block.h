// The chip's lens-shading block. The dynamic shading correction reads and writes it as an LscTuningBlock.
#pragma once

#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_param.pb.h"

namespace rezaz {

// Specialized so that the base interface is LscTuningBlock instead of plain TuningBlock. The
// general header only declares this specialization, so code that uses the block without including
// this header fails to compile instead of getting the general class.
template <>
class IspTuningBlock<zeruzeve::brackenfold::LscTuning>
    : public IspTuningBlockBase<zeruzeve::brackenfold::LscTuning, LscTuningBlock> {
 public:
  using IspTuningBlockBase::IspTuningBlockBase;

  const zeruzeve::LscTables& GetLscTables() const override;
  // Mutable accessors return pointers into the block's own message, so these must not be deleted
  // or used after the block is gone.
  zeruzeve::LscTables* MutableLscTables() override;
  zeruzeve::DavadStaticParam* MutableDavadStaticParam() override;
  zeruzeve::DavadDynamicParam* MutableDavadDynamicParam() override;
  const zeruzeve::LscAfCompensation& GetLscAfCompensation() const override;
  zeruzeve::LscAfCompensation* MutableLscAfCompensation() override;
  const zeruzeve::LscAmberlynCompensation& GetLscAmberlynCompensation() const override;
  zeruzeve::LscAmberlynCompensation* MutableLscAmberlynCompensation() override;
  bool GetEnableDavad() const override;
  void SetEnableDavad(bool enable) override;
  bool GetEnable() const override;
  void SetEnable(bool enable) override;
  bool GetEnableAlsc() const override;
  void SetEnableAlsc(bool enable) override;
  // Also enables the block and turns ALSC off. Gains that still fit are kept.
  Status ResizeLscTables(Size size) override;
};

using IspLscTuningBlock = IspTuningBlock<zeruzeve::brackenfold::LscTuning>;

}  // namespace rezaz
