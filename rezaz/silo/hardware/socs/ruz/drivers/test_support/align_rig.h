// What the tests of the align block, its controller and the merging of frames share: pyramids of a texture that moves,
// and the maps that the block writes.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/controllers/ztnr_align/ztnr_align_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"

namespace rezaz {

// Outlives its maps, and the drivers that hold them.
class AlignRig : public BackEndRig {
 public:
  static constexpr Size kSize{640, 480};

  struct Batch {
    ZtnrAlignControllerInput input;
    ZtnrAlignControllerOutput output;
  };

  Allocator& memory() const { return *memory_; }

  // Pending, and all of its bytes kUntouched.
  std::shared_ptr<Buffer> NewBuffer(uint64_t size) const;

  // Of one exposure. The texture has moved by so many pixels, which are multiples of 4.
  GaussianPyramidSet NewPyramid(Point moved, Size size = kSize, int first_level = 2, int last_level = 5) const;

  // With all that the align controller needs. In each frame the texture has moved so far since the one before it.
  Batch NewBatch(Point motion = {}, size_t frames = 1, Size size = kSize) const;

 private:
  const std::unique_ptr<QmisClient> memory_ = OpenClient("top");
};

Status WaitForMap(const FencedObject& map);  // how it ended; Unknown when it has not within kTestTimeout

// These wait. The motion is that of each block; a matching error is a failure of the test.
std::vector<Point> MotionOf(const AlignmentMap& map);
int FirstNoise(Buffer& map);

}  // namespace rezaz
