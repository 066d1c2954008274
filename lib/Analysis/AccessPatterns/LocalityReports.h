//===- LocalityReports.h - What engineers read about accesses -------------===//

#ifndef ZGPU_ANALYSIS_ACCESSPATTERNS_LOCALITYREPORTS_H
#define ZGPU_ANALYSIS_ACCESSPATTERNS_LOCALITYREPORTS_H

#include "Analysis/AccessPatterns/MemoryAccessPatternAnalysis.h"

namespace zgpu {

// Tables, a buffer or an access a line, with commas between the columns. The groups are those of
// one block.
std::string getDistanceReport(llvm::ArrayRef<AccessGroup> Groups, const AccessDistances &Distances);
std::string getShapeReport(llvm::ArrayRef<AccessGroup> Groups);
std::string getLocalityHints(llvm::ArrayRef<AccessGroup> Groups, const AccessDistances &Distances);

/// The same for people: a sentence for each group, and what would be better below it.
void describeAccesses(llvm::raw_ostream &OS, llvm::ArrayRef<AccessGroup> Groups,
                      const AccessDistances &Distances);

/// Reads of texels from left to right, when only the first one isn't in its place: it lies behind
/// the others. Else empty.
std::vector<const MemAccess *> findOptimalSampleSequence(llvm::ArrayRef<MemAccess> Group,
                                                         const AccessDistances &Distances);

} // namespace zgpu

#endif
