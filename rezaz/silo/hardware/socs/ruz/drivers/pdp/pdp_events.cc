/*
 * Names the interrupts of the three cores and tells which of them count as errors. Two bit lists,
 * one for each interrupt source, are spread by the event table over the cores at 0x20 codes a
 * core, so that a code holds source, core and bit together. The classifier takes such a code apart
 * again and therefore depends on the same base and stride as the table.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_events.h"

#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_registers.h"

namespace rezaz {
namespace {

// Bits 0 and 1 have to stay the frame's start and end, since FrameStartEvent and FrameEndEvent
// compute their codes from these positions without consulting the list.
constexpr EventBit kSource1[] = {
    {0, "FrameStart"},
    {1, "FrameEndInterrupt"},
    {2, "FrameIntOnRowColInfo", false},
    {3, "IrqCorrupted"},
    {4, "CorexErrorInt"},
    {6, "PreFrameEndInterrupt", false},
    {7, "LicInputFrameEnd", false},
    {8, "LicOutputFrameEnd", false},
    {9, "AfidentDataInLast", false},
    {10, "CoutfifoDataOutEndInt", false},
    {11, "CoutfifoFrameOutEndInt", false},
    {12, "RcbOutputLast", false},
    {13, "MpdIrOutputLast", false},
    {14, "YextOutputLast", false},
    {15, "BpcIrOutputLast", false},
    {16, "ReorderIrOutputLast", false},
    {17, "Gamma0OutputLast", false},
    {18, "Gamma1IrOutputLast", false},
    {19, "AlcIrOutputLastZ3aayFrameOutEndInt", false},
    {20, "CorexEndInt0", false},
    {21, "CorexEndInt1", false},
    {22, "CoutfifoZ3aabDataOutEndInt", false},
    {23, "CoutfifoZ3aabFrameOutEndInt", false},
    {24, "CoutfifoZ3aayDataOutEndInt", false},
    {25, "CoutfifoZ3aayFrameOutEndInt", false},
};

// Source 1 takes up 3 cores * 0x20 = 0x60 codes, so source 2 starts right behind it.
constexpr uint32_t kSource2Base = 0x60;
constexpr uint32_t kFirstErrorBit = 14;
constexpr EventBit kSource2[] = {
    {1, "CoutfifoFrameOutStartInt", false},
    {5, "VotfLostFlushImg"},
    {6, "VotfLostFlushAf"},
    {7, "C2serSlowRing"},
    {8, "PdafStatInt", false},
    {9, "HbwcErr"},
    {10, "VotfLostconImg"},
    {11, "VotfLostconAf"},
    {12, "CoutfifoZ3aaBayerFrameOutStartInt", false},
    {13, "CoutfifoZ3aaYframeOutStartInt", false},
    {14, "CoutfifoSizeError"},
    {15, "CoutfifoLineError"},
    {16, "CoutfifoColError"},
    {17, "CoutfifoOverflowError"},
    {18, "CinfifoTotalSizeErrorInt"},
    {19, "CinfifoLinesErrorInt"},
    {20, "CinfifoColumnsErrorInt"},
    {21, "CinfifoStreamOverflowSig"},
    {24, "CoutfifoZ3aabSizeError"},
    {25, "CoutfifoZ3aabLineError"},
    {26, "CoutfifoZ3aabColError"},
    {27, "CoutfifoZ3aabOverflowError"},
    {28, "CoutfifoZ3aaySizeError"},
    {29, "CoutfifoZ3aayLineError"},
    {30, "CoutfifoZ3aayColError"},
    {31, "CoutfifoZ3aayOverflowError"},
};

}  // namespace

const DriverEventTable& GetRuzPdpEventIds() {
  // Built once, at the first call; being a reference, this static runs no destructor at exit.
  static const DriverEventTable& table = NewDriverEventTable({
      {"Pdp.IntSrc1.Context{}", 0, pdp::kEventStride, pdp::kNumCores, kSource1},
      {"Pdp.IntSrc2.Context{}", kSource2Base, pdp::kEventStride, pdp::kNumCores, kSource2},
  });
  return table;
}

// Core 1, bit 14 of source 2 has the code 0x60 + 0x20 + 14 = 142, and 142 % 32 gives 14 again
// because the base is a multiple of the stride. Codes of source 1 stay below 0x60 and never count.
bool pdp::IsErrorInterrupt(const EventId& id) {
  return id.code >= kSource2Base && id.code % kEventStride >= kFirstErrorBit;
}

}  // namespace rezaz
