//===- MeshRun.h - Task and mesh shaders, and what their fragments get ----===//
//
// Mesh shaders leave vertices and primitives in buffers of the driver. From there the hardware
// takes what fragments read: by lists that the driver gets with the program.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TOOLS_EXECUTOR_MESHRUN_H
#define ZGPU_TOOLS_EXECUTOR_MESHRUN_H

#include "ShaderTest.h"
#include "llvm/ADT/STLExtras.h"

namespace zgpu::execution {

/// What the hardware makes of the primitives that can be seen, view by view.
struct MeshPrimitives {
  size_t Count = 0;
  /// The fragment shader's inputs, for each of the four pixels that a primitive covers.
  std::map<uint32_t, std::vector<std::array<TestValue, 4>>> Places;
  /// Built-in outputs: gl_Position of each corner, gl_Layer and gl_ViewportIndex.
  std::map<std::string, TestValues> BuiltIns;
  TestValues FragmentConstants; ///< for the first registers
};

/// Runs so many work-groups in a row. Registers are the constants that the driver sets itself.
using GroupRunner =
    llvm::function_ref<void(uint32_t Stage, uint32_t NumGroups, const TestValues &Registers)>;

/// Runs the task and the mesh shader of a program. Their buffers appear in Memory.
MeshPrimitives runMeshes(const ProgramView &Program, const unsigned (&Groups)[3],
                         StageMemory &Memory, GroupRunner Run, std::vector<std::string> &Problems);

} // namespace zgpu::execution

#endif
