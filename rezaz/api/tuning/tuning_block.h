#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace zeruzeve {

class DavadDynamicParam;
class DavadStaticParam;
class LscAfCompensation;
class LscAmberlynCompensation;
class LscTables;

}  // namespace zeruzeve

namespace rezaz {

std::string_view StripProtoPackage(std::string_view type_name);  // "zeruzeve.brackenfold.LscTuning" -> "LscTuning"

// The interpolated tuning message of one processing block. Constant once it is in a bundle, so it is shared and read
// without locks.
class TuningBlock {
 public:
  virtual ~TuningBlock() = default;
  virtual std::string_view GetTypeName() const = 0;  // full message type name
  virtual std::unique_ptr<TuningBlock> Clone() const = 0;
};

// The block named "LscTuning", for code that does not know the SoC's message. A getter of an absent part answers the
// default; a Mutable...() call creates the part.
class LscTuningBlock : public TuningBlock {
 public:
  virtual const zeruzeve::LscTables& GetLscTables() const = 0;
  virtual zeruzeve::LscTables* MutableLscTables() = 0;
  virtual zeruzeve::DavadStaticParam* MutableDavadStaticParam() = 0;
  virtual zeruzeve::DavadDynamicParam* MutableDavadDynamicParam() = 0;
  virtual const zeruzeve::LscAfCompensation& GetLscAfCompensation() const = 0;
  virtual zeruzeve::LscAfCompensation* MutableLscAfCompensation() = 0;
  virtual const zeruzeve::LscAmberlynCompensation& GetLscAmberlynCompensation() const = 0;
  virtual zeruzeve::LscAmberlynCompensation* MutableLscAmberlynCompensation() = 0;
  virtual bool GetEnableDavad() const = 0;
  virtual void SetEnableDavad(bool enable) = 0;
  virtual bool GetEnable() const = 0;
  virtual void SetEnable(bool enable) = 0;
  virtual bool GetEnableAlsc() const = 0;
  virtual void SetEnableAlsc(bool enable) = 0;

  // New cells are 1.0. Enables the block and disables adaptive shading. InvalidArgument for a negative side.
  virtual Status ResizeLscTables(Size size) = 0;
};

}  // namespace rezaz
