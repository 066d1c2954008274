//===- Classifier.h - What each instruction word counts as ----------------===//

#ifndef ZCC_METADATA_STATISTICS_CLASSIFIER_H
#define ZCC_METADATA_STATISTICS_CLASSIFIER_H

#include "Metadata/Statistics/LoopInfo.h"
#include "Metadata/Statistics/ShaderStatistics.h"

namespace zcc {

/// The counters of one kind of instruction, one for each scope. Null where there is none.
struct CounterFamily {
  using Counter = uint32_t ShaderStatistics::*;
  Counter Plain = nullptr, Repeated = nullptr;
  Counter Weighted = nullptr, RepeatedWeighted = nullptr;
  Counter Preamble = nullptr, PreambleRepeated = nullptr;
};

/// Adds the words of a shader to its statistics, from the first to the last.
class StatisticsClassifier {
public:
  StatisticsClassifier(ShaderStatistics &S, uint32_t Architecture, llvm::ArrayRef<uint64_t> Words)
      : S(S), Architecture(Architecture), Words(Words), Loops(Words) {}

  /// A vertex shader ends where it leaves its outputs; what follows belongs to the next stage.
  void run(bool IsVertexShader);

private:
  void classify(uint64_t Word);
  uint32_t classifyFlow(uint64_t Word);
  uint32_t classifyMove(uint64_t Word);
  uint32_t classifyArithmetic(uint64_t Word);
  uint32_t classifyElementary(uint64_t Word);
  uint32_t classifyTexture(uint64_t Word);
  void countTextureOperation(uint32_t Opcode, uint64_t Word);
  void countSampleForms(uint32_t Opcode, uint64_t Word, bool IsDynamic);
  uint32_t classifyMemory(uint64_t Word);
  void classifySync(uint64_t Word);
  void classifyWaits(uint64_t Word);
  void countBankConflict(uint64_t Word, uint32_t Repeat, bool IsHalf);
  void countBindless(uint32_t Mode);

  /// Weight: the instruction's repeats.
  void count(const CounterFamily &Family, uint32_t Weight = 1);
  /// The same in loops, when the word is in one.
  void countInLoop(const CounterFamily &Family, uint32_t Weight);
  /// A counter without repeats gets the weight itself.
  void addTo(const CounterFamily &Family, uint32_t Amount);
  bool isSince(uint32_t First) const;

  ShaderStatistics &S;
  uint32_t Architecture;
  llvm::ArrayRef<uint64_t> Words;
  LoopInfo Loops;
  bool InPreamble = false;
  bool InLockRegion = false;
  uint32_t LockStart = 0, LockStartRepeated = 0;
};

} // namespace zcc

#endif
