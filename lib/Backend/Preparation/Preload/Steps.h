//===- Steps.h - The steps of the preload, in their order -----------------===//

#ifndef ZGPU_BACKEND_PREPARATION_PRELOAD_STEPS_H
#define ZGPU_BACKEND_PREPARATION_PRELOAD_STEPS_H

namespace zgpu {

class PerDrawOffsets;
struct PreloadState;

/// A binning shader reads what the drawing shader has in registers; see SharedConstants.cpp.
void readDrawConstants(PreloadState &State);
/// Finds accesses to resources that may not be bound; see BoundResources.cpp.
void checkBoundResources(PreloadState &State);
/// Copies constants that stages share to where the shader reads them; see SharedConstants.cpp.
void loadSharedConstants(PreloadState &State);
/// Global memory that nobody writes; see ReadOnlyMemory.cpp.
void loadReadOnlyMemory(PreloadState &State);
/// Loads that go into uniform registers; see UniformLoads.cpp.
void markUniformLoads(PreloadState &State);
/// Moves what is the same for all fibers into a preamble; see Preamble.cpp. Returns whether there
/// is one.
bool buildPreamble(PreloadState &State, const PerDrawOffsets &PerDraw);

} // namespace zgpu

#endif
