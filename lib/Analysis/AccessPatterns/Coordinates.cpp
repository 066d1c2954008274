//===- Coordinates.cpp - Where does an access read or write? --------------===//

#include "Analysis/AccessPatterns/Coordinates.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Traces.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Components of a coordinate
//===----------------------------------------------------------------------===//

/// Component I of a coordinate vector; null when it can't be seen.
static Value *getCoordinateComponent(Value *V, unsigned I) {
  // The walk starts at the last insert and goes back, so the first match is the value that holds:
  // with b inserted at 1 on top of a inserted at 0, asking for 0 passes b and returns a.
  while (auto *Insert = dyn_cast<InsertElementInst>(V)) {
    auto *Index = dyn_cast<ConstantInt>(Insert->getOperand(2));
    // An insert at a variable index may be the one that sets component I, so looking further back
    // could return a value that was overwritten.
    if (!Index)
      return nullptr;
    if (Index->equalsInt(I))
      return Insert->getOperand(1);
    V = Insert->getOperand(0);
  }
  if (auto *Vector = dyn_cast<Constant>(V)) {
    Constant *Element = Vector->getAggregateElement(I);
    return Element && !isa<UndefValue>(Element) ? Element : nullptr;
  }
  switch (getIntrinsicID(V)) {
  case Intrinsic::zgpu_fcreate_map2:
  case Intrinsic::zgpu_fcreate_map3:
  case Intrinsic::zgpu_fcreate_map4:
  case Intrinsic::zgpu_icreate_map2:
  case Intrinsic::zgpu_icreate_map3:
    return I < cast<CallBase>(V)->arg_size() ? cast<CallBase>(V)->getArgOperand(I) : nullptr;
  default:
    return nullptr;
  }
}

// A coordinate that is no vector becomes the only component, X. A vector gives one entry for each
// element up to the third, null included, so that the position in Components stays the dimension:
// four elements give three entries, and an unseen Y still leaves Z at index 2.
static CoordinateInst makeImageAccess(CallBase &Call, unsigned CoordinateArg) {
  constexpr unsigned MostComponents = 3; // others choose a level or a sample
  Value *Coordinate = Call.getArgOperand(CoordinateArg);
  auto *Type = dyn_cast<FixedVectorType>(Coordinate->getType());
  if (!Type)
    return {&Call, {Coordinate}};
  CoordinateInst Access = {&Call, {}};
  for (unsigned I = 0; I != std::min(Type->getNumElements(), MostComponents); ++I)
    Access.Components.push_back(getCoordinateComponent(Coordinate, I));
  return Access;
}

/// The innermost dimension comes last in the address and first in the coordinate.
static CoordinateInst makeAddress(GetElementPtrInst &Address) {
  auto Indices = make_range(Address.idx_begin(), Address.idx_end());
  // The first index of `&array[0][i]` only follows the pointer.
  auto *First = dyn_cast<ConstantInt>(*Indices.begin());
  // Used below as the number of indices to drop, 0 or 1. The indices 0, y, x into an array type
  // become x, y. With a plain element type a single index 0 is the coordinate itself and has to
  // stay.
  const bool Skips = Address.getSourceElementType()->isArrayTy() && First && First->isZero();
  CoordinateInst Access = {&Address, {}};
  for (Value *Index : reverse(drop_begin(Indices, Skips)))
    Access.Components.push_back(Index);
  return Access;
}

/// Does it grow by the same step in each round of its loop?
bool CoordinateAnalysis::countsRounds(PHINode &PHI) const {
  if (!PHI.getType()->isIntegerTy() && !PHI.getType()->isPointerTy())
    return false;
  // The type is checked first because getSCEV must not be called for types that scalar evolution
  // can't handle. SE is set by runOnFunction, so the pass has to run before this is asked.
  return SE->isSCEVable(PHI.getType()) && isa<SCEVAddRecExpr>(SE->getSCEV(&PHI));
}

// Samples get None here, since collectSamples builds theirs from another argument. Asking about a
// PHI needs SE, and so a pass that has run.
Optional<CoordinateInst> CoordinateAnalysis::createCoordinateInst(Value *V) const {
  if (auto *Address = dyn_cast<GetElementPtrInst>(V))
    return makeAddress(*Address);
  if (isa<LoadInst, StoreInst>(V)) {
    auto *Access = cast<Instruction>(V);
    // A load or store has no index of its own, so its place is element 0 of the pointer it uses.
    return CoordinateInst{Access, {ConstantInt::get(Type::getInt32Ty(Access->getContext()), 0)}};
  }
  if (auto *PHI = dyn_cast<PHINode>(V)) {
    if (countsRounds(*PHI))
      return CoordinateInst{PHI, {PHI}};
    // Two unknown components instead of None, so that the PHI is still recorded as an access whose
    // place isn't known.
    return CoordinateInst{PHI, {nullptr, nullptr}};
  }
  switch (getIntrinsicID(V)) {
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_image_store:
  case Intrinsic::zgpu_opencl_image_load:
    return makeImageAccess(*cast<CallBase>(V), /*CoordinateArg=*/1);
  default:
    return None;
  }
}

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

/// Follows the pointer from the argument to the first thing on each way that tells where it goes.
void CoordinateAnalysis::collectAccesses(Argument &Buffer) {
  // Several addresses can lead to the same PHI; the set records it once and keeps the order in
  // which accesses were found. Visited holds what was already followed, so a value reached on two
  // ways is pushed once and a cycle ends.
  SetVector<Instruction *> Found;
  SmallPtrSet<Value *, 16> Visited = {&Buffer};
  SmallVector<Value *, 16> Stack = {&Buffer};
  const auto FindInAddress = [&](GetElementPtrInst &Address) {
    // The indices of a struct address choose fields, so they say nothing as coordinates. Such an
    // address is neither recorded nor followed further.
    if (Address.getSourceElementType()->isStructTy())
      return;
    // A pointer that a loop moves on is described by the loop.
    Instruction *Best = &Address;
    for (User *U : Address.users())
      if (auto *PHI = dyn_cast<PHINode>(U); PHI && countsRounds(*PHI))
        Best = PHI;
    Found.insert(Best);
  };
  while (!Stack.empty())
    for (Use &U : Stack.pop_back_val()->uses()) {
      // An argument or an instruction can only be used by instructions, never by constants, so the
      // cast holds for whatever is on the stack.
      auto *User = cast<Instruction>(U.getUser());
      auto *Address = dyn_cast<GetElementPtrInst>(User);
      auto *PHI = dyn_cast<PHINode>(User);
      if (Address && U.getOperandNo() == Address->getPointerOperandIndex()) {
        FindInAddress(*Address);
      } else if (isa<LoadInst, StoreInst>(User)) {
        // Only as an address; what is loaded or stored is no part of the buffer.
        if (U.get() == getLoadStorePointerOperand(User) && U->stripPointerCasts() == &Buffer)
          Found.insert(User);
      } else if (PHI && PHI->getNumIncomingValues() > 1) {
        // Where several pointers meet the way ends, whether or not the PHI counts rounds;
        // createCoordinateInst tells the two cases apart later.
        Found.insert(PHI);
      } else if (createCoordinateInst(User) && isa<CallBase>(User)) {
        Found.insert(User);
      } else if (!Address && !User->mayReadOrWriteMemory() && Visited.insert(User).second) {
        // Casts, selects and PHIs with a single incoming value only hand the pointer on, so their
        // users are looked at next.
        Stack.push_back(User);
      }
    }
  // The result is dereferenced unchecked, which holds because Found takes only addresses, loads,
  // stores, PHIs and calls that createCoordinateInst has accepted. A new kind of access needs a
  // case there too.
  for (Instruction *I : Found)
    InstsByBase[&Buffer].push_back(*createCoordinateInst(I));
}

/// textureOffset keeps the coordinate and says how many texels to go from there.
static std::array<int64_t, 2> getTexelOffset(const CallBase &Sample) {
  constexpr uint64_t HasOffset = 1 << 9;
  constexpr unsigned OffsetArg = 6;
  auto *Attributes = dyn_cast<ConstantInt>(Sample.getArgOperand(0));
  std::array<int64_t, 2> Offset = {};
  // The offset counts only when argument 0 is a constant with bit 9 set, as in 512. Each component
  // is read with its sign, so -1 stays -1 and doesn't become 4294967295; one that isn't a constant
  // integer leaves 0.
  if (Attributes && Attributes->getZExtValue() & HasOffset)
    for (unsigned I = 0; I != Offset.size(); ++I)
      if (auto *Texels = dyn_cast_or_null<ConstantInt>(
              getCoordinateComponent(Sample.getArgOperand(OffsetArg), I)))
        Offset[I] = Texels->getSExtValue();
  return Offset;
}

void CoordinateAnalysis::collectSamples(Function &F) {
  constexpr unsigned ResourceArg = 3, CoordinateArg = 5;
  for (Instruction &I : instructions(F)) {
    const unsigned ID = getIntrinsicID(&I);
    if (ID != Intrinsic::zgpu_fsample && ID != Intrinsic::zgpu_isample)
      continue;
    auto &Call = cast<CallBase>(I);
    CoordinateInst Access = makeImageAccess(Call, CoordinateArg);
    // Samples with zgpu_isample keep the offset 0, 0.
    if (ID == Intrinsic::zgpu_fsample)
      Access.TexelOffset = getTexelOffset(Call);
    // Has to come before the access is moved into the map, which leaves its components empty.
    if (raw_ostream *OS = getTraces())
      Access.print(*OS);
    InstsByBase[Call.getArgOperand(ResourceArg)].push_back(std::move(Access));
  }
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

void CoordinateAnalysis::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.setPreservesAll();
  // Transitive, because createCoordinateInst can be called after runOnFunction and still uses SE;
  // scalar evolution has to live as long as this result.
  AU.addRequiredTransitive<ScalarEvolutionWrapperPass>();
}

bool CoordinateAnalysis::runOnFunction(Function &F) {
  SE = &getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  // One pass object serves many functions, and the keys point to values of the previous one.
  InstsByBase.clear();
  constexpr unsigned KernelLanguage = 11; // others have the list
  const Module &M = *F.getParent();
  if (getShaderKind(&M) == KernelLanguage || M.getNamedMetadata(ModuleName::OpenclKernels))
    for (Argument &A : F.args())
      if (A.getType()->isPointerTy() &&
          A.getType()->getPointerAddressSpace() == AddressSpace::Global)
        collectAccesses(A);
  // Done for kernels as well, after their pointer arguments.
  collectSamples(F);
  return false;
}

void CoordinateInst::print(raw_ostream &OS) const {
  OS << *Inst << '\n';
  for (const Value *Component : Components)
    if (Component)
      OS << "\t " << *Component << '\n';
    else
      OS << "\t  NULL \n";
}

// The map keeps the order of insertion, so the output doesn't depend on where values lie in
// memory.
void CoordinateAnalysis::print(raw_ostream &OS, const Module *) const {
  for (const auto &[Base, Accesses] : InstsByBase)
    for (const CoordinateInst &Access : Accesses)
      Access.print(OS);
}

char CoordinateAnalysis::ID = 0;
static PassEntry<CoordinateAnalysis> Entry("coordinate-analysis",
                                           "Analyze the CoordinateInst in loops",
                                           /*CFGOnly=*/false, /*IsAnalysis=*/true);

} // namespace zgpu
