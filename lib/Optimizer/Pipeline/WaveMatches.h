//===- WaveMatches.h - Lanes with equal vectors, found at once ------------===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_WAVEMATCHES_H
#define ZGPU_OPTIMIZER_PIPELINE_WAVEMATCHES_H

namespace llvm {
class Function;
}

namespace zgpu {

/// Looks for lanes that agree in several values, one match for each, and makes one of them:
///
///   wavematch(x)[i] & wavematch({y, z})[i]  =>  wavematch({x, y, z})[i]
bool joinWaveMatches(llvm::Function &F);

} // namespace zgpu

#endif
