//===- RayFrame.h - What a waiting shader keeps on its ray's stack ---------===//
//
//   payloads, arrays, values | state in which the shader goes on | where the frame begins
//
// The frame of a ray-generation shader is the first one. It has the ray's place in the launch in
// front.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_RAYPIPELINE_STATES_RAYFRAME_H
#define ZCC_RAYPIPELINE_STATES_RAYFRAME_H

#include "llvm/IR/Value.h"
#include <vector>

namespace zcc {

class RayFrame {
public:
  /// Only a frame that is listed can be printed.
  RayFrame(bool IsFirst, bool IsListed);

  /// Gives the place's offset in the frame.
  uint32_t allocate(uint64_t Bytes, const llvm::Value &For);
  void setWaits() { Waits = true; }
  /// 0 when the shader needs no frame.
  uint32_t getSize() const;

  /// Lists all places.
  void print(llvm::raw_ostream &OS, llvm::StringRef Shader) const;

private:
  struct Place {
    const char *Kind;
    uint32_t Offset, Size;
    std::string Name;
  };
  std::vector<Place> Places;
  uint32_t FirstByte, End;
  bool IsListed, Waits = false;
};

} // namespace zcc

#endif
