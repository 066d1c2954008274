//===- LoopInfo.cpp - The loops of a shader's code ------------------------===//

#include "Metadata/Statistics/LoopInfo.h"
#include "ShaderObject/InstructionWord.h"
#include "llvm/ADT/STLExtras.h"
#include <tuple>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

uint32_t getFlowOpcode(uint64_t Word) { return Word >> 55 & 15; }

/// The number that a comparison has as its second source; 0 for all other words.
uint32_t getComparedNumber(uint64_t Word) {
  uint32_t Opcode = isa::alu2::Opcode.get(Word);
  bool IsComparison = Opcode == 20 || Opcode == 21 || Opcode == 33 || Opcode == 34;
  bool IsPositiveNumber = (Word >> 26 & 15) == 8; // an integer below 1024
  return IsComparison && IsPositiveNumber ? Word >> 16 & 0x3FF : 0;
}

} // namespace

LoopInfo::LoopInfo(ArrayRef<uint64_t> Words) {
  for (size_t I = Words.size(); I--;) {
    uint64_t Word = Words[I];
    int64_t Target = int64_t(I) + int32_t(Word);
    bool IsBranch = isa::getCategory(Word) == isa::Category::Flow &&
                    (getFlowOpcode(Word) == 1 || getFlowOpcode(Word) == 2);
    if (IsBranch && int32_t(Word) < 0 && Target >= 0)
      Loops.push_back({uint32_t(Target), uint32_t(I), 1});
  }
  sort(Loops, [](const Loop &A, const Loop &B) {
    return std::tie(A.Start, A.End) < std::tie(B.Start, B.End);
  });
  if (!areNested())
    return;
  // The innermost loop around a comparison is the last one that has begun and not ended.
  std::vector<size_t> Around;
  size_t NextLoop = 0;
  for (size_t I = 0; I != Words.size(); ++I) {
    while (!Around.empty() && Loops[Around.back()].End < I)
      Around.pop_back();
    for (; NextLoop != Loops.size() && Loops[NextLoop].Start == I; ++NextLoop)
      Around.push_back(NextLoop);
    if (Around.empty() || isa::getCategory(Words[I]) != isa::Category::Alu2)
      continue;
    if (uint32_t Number = getComparedNumber(Words[I]))
      Loops[Around.back()].TripCount = Number;
  }
}

/// Each two contain one another, or have nothing in common.
bool LoopInfo::areNested() const {
  std::vector<uint32_t> Ends;
  for (size_t I = 0; I != Loops.size(); ++I) {
    while (!Ends.empty() && Ends.back() < Loops[I].Start)
      Ends.pop_back();
    bool SharesStart = I && Loops[I - 1].Start == Loops[I].Start;
    if (SharesStart || (!Ends.empty() && Ends.back() <= Loops[I].End))
      return false;
    Ends.push_back(Loops[I].End);
  }
  return true;
}

void LoopInfo::enter(uint32_t Word) {
  while (!Open.empty() && Open.back().End < Word)
    Open.pop_back();
  for (; Next != Loops.size() && Loops[Next].Start <= Word; ++Next)
    if (Loops[Next].End >= Word)
      Open.push_back({Loops[Next].End, getWeight() * Loops[Next].TripCount});
}

} // namespace zcc
