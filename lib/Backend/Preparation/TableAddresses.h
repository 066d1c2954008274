//===- TableAddresses.h - Which table an address leads to -----------------===//
//
// Constant tables have no addresses on the GPU: they lie in registers or in a constant
// buffer. So each access must be traced back to its table and to an element there.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_TABLEADDRESSES_H
#define ZGPU_BACKEND_PREPARATION_TABLEADDRESSES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Instructions.h"
#include <map>

namespace zgpu {

/// Answers for the addresses of one function. New instructions are welcome, erased ones aren't.
class TableAddresses {
public:
  using Objects = llvm::SmallSetVector<llvm::Value *, 4>;

  /// The object that V points into, or the PHI or select that chooses between several.
  llvm::Value *getBase(llvm::Value *V);

  /// All objects that V can point into: globals, stack slots, arguments, results of loads ...
  const Objects &getObjects(llvm::Value *V);

  /// The only global that V can point into; null when there is none.
  llvm::GlobalVariable *getGlobal(llvm::Value *V) {
    const Objects &All = getObjects(V);
    return All.size() == 1 ? llvm::dyn_cast<llvm::GlobalVariable>(All[0]) : nullptr;
  }

  /// Where V points in Object, in units of Bytes, as an i32; 0 where it points into another object.
  /// New instructions stand behind those that compute the address.
  llvm::Value *getIndex(llvm::Value *V, llvm::Value *Object, unsigned Bytes,
                        const llvm::DataLayout &DL);

private:
  llvm::Value *getDistance(llvm::Value *V, unsigned Bytes, const llvm::DataLayout &DL);
  llvm::Value *chooseIndex(llvm::Instruction &Choice, llvm::Value *Object, unsigned Bytes,
                           const llvm::DataLayout &DL);

  llvm::DenseMap<llvm::Value *, llvm::Value *> Bases;
  llvm::DenseMap<llvm::Value *, std::unique_ptr<Objects>> ObjectsOfBase;
  /// By address and unit: the distance from the address's base.
  llvm::DenseMap<std::pair<llvm::Value *, unsigned>, llvm::Value *> Distances;
  /// By PHI or select, object and unit.
  std::map<std::tuple<llvm::Value *, llvm::Value *, unsigned>, llvm::Value *> ChosenIndexes;
};

/// The values between which a PHI or a select chooses; empty for any other value.
llvm::SmallVector<llvm::Value *, 4> getChoices(llvm::Value *V);

} // namespace zgpu

#endif
