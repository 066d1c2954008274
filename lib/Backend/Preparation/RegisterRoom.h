//===- RegisterRoom.h - Would a function have room with halves? -----------===//
//
// Estimates, before selection, how many registers a function needs in the order that it has, and
// which values of medium precision could wait in half registers instead. Each value lives from its
// instruction to its last reader in the text, or to the end of a loop that reads it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_REGISTERROOM_H
#define ZGPU_BACKEND_PREPARATION_REGISTERROOM_H

#include "Backend/Preparation/MediumValues.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// Readers of a value that stand together in a block, so that one conversion serves them all.
struct ReaderGroup {
  unsigned First, Last; ///< places
  llvm::SmallVector<llvm::Use *, 4> Readers;
};

/// A value that could wait in a half register.
struct MediumValue {
  llvm::Instruction *I;
  unsigned Begin, End;                   ///< where it lives
  unsigned NearEnd;                      ///< up to here others read it as it is
  llvm::SmallVector<ReaderGroup, 2> Far; ///< those who would read it converted
  unsigned Cost = 0;                     ///< how often something would be converted
  bool Waits = false;                    ///< it was chosen
};

class RegisterRoom {
public:
  explicit RegisterRoom(llvm::Function &F);

  /// What the function needs, with the values that were chosen.
  unsigned getQuads() const { return Most.getQuads(); }
  /// Chooses as little as brings the function down to so many quads, or all that helps. What waits
  /// where the function is fullest goes first, and of that what is read least often. Returns
  /// whether it was enough.
  bool choose(unsigned MostQuads);
  /// Takes back all choices.
  void forget();
  llvm::ArrayRef<MediumValue> getValues() const { return Values; }
  /// Instructions that the choices add, and those that the function has, as often as they run.
  uint64_t getCost() const { return Cost; }
  uint64_t getWork() const { return Work; }

private:
  struct RegisterCount {
    int Full = 0, Half = 0;
    /// Halves have a file of their own, with room for eight in each quad.
    unsigned getQuads() const { return llvm::divideCeil(Full, 4) + llvm::divideCeil(Half, 8); }
  };

  unsigned getReadingPlace(const llvm::Use &U) const;
  unsigned findEnd(const llvm::Instruction &I) const;
  void addValue(llvm::Instruction &I);
  void groupReaders(MediumValue &V) const;
  bool waitsAt(const MediumValue &V, unsigned Place) const;
  void setWaiting(MediumValue &V, bool Waits);
  void live(unsigned Begin, unsigned End, int Full, int Half);
  void measure();

  const llvm::DominatorTree Tree;
  const llvm::LoopInfo Loops;
  llvm::DenseMap<const llvm::Instruction *, unsigned> Places;
  llvm::DenseMap<const llvm::Loop *, unsigned> LoopEnds;
  const Precisions Known;
  std::vector<MediumValue> Values;
  llvm::DenseMap<const llvm::CallInst *, llvm::SmallVector<unsigned, 4>> Components;
  std::vector<RegisterCount> Changes; ///< from one place to the next
  RegisterCount Most;
  unsigned Fullest = 0; ///< place
  uint64_t Work = 0, Cost = 0;
};

} // namespace zgpu

#endif
