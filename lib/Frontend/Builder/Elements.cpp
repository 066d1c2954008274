//===- Elements.cpp - Loads, stores and parts of values ---------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/OperandValues.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Loads and stores
//===----------------------------------------------------------------------===//

static void trackVec2x32Alignment(CodeGenHelper &Builder, Type *ElementTy, uint64_t Alignment,
                                  unsigned Space) {
  auto *Vector = dyn_cast<FixedVectorType>(ElementTy);
  // Only accesses to two components of 32 bits in a named address space matter here. An alignment
  // of zero says nothing, so it neither proposes nor blocks a variable.
  if (!Alignment || !Vector || Vector->getNumElements() != 2 ||
      Vector->getScalarSizeInBits() != 32 || !zgpu::isNamedAddressSpace(Space))
    return;
  const NamedMDNode *Bases = Builder.mIREmitter.getNamedAddrSpaceList();
  unsigned Number = zgpu::getNamedAddressSpaceNumber(Space);
  // The number of the address space is also the variable's place in the list. A space beyond its
  // end has no variable to keep a record for.
  if (Number >= Bases->getNumOperands())
    return;
  auto *GV = zgpu::getListedVariable(Bases->getOperand(Number));
  if (!GV || GV->getAddressSpace() != Space)
    return;
  // One access with too small an alignment settles it for the variable. With alignments 16, 4, 8
  // in turn, the first makes it a candidate, the second blocks it, and the third takes the other
  // branch because of the block.
  if (Alignment % 8 == 0 && !Builder.mVec2x32Blocked.lookup(GV)) {
    Builder.mVec2x32Candidates[GV] = true;
  } else {
    Builder.mVec2x32Candidates[GV] = false;
    Builder.mVec2x32Blocked[GV] = true;
  }
}

/// Gives a load or store the alignment that its address is marked with.
static void propagateAlignment(CodeGenHelper &Builder, Instruction *I) {
  // Only an address cast from an integer can carry the mark. For others the alignment that the
  // instruction was created with stays.
  Value *Address = getLoadStorePointerOperand(I);
  auto *Cast = dyn_cast_or_null<IntToPtrInst>(Address);
  const MDNode *Mark = Cast ? Cast->getMetadata("alignment") : nullptr;
  if (!Mark)
    return;
  auto *Bytes = mdconst::dyn_extract_or_null<ConstantInt>(Mark->getOperand(0));
  assert(Bytes && "Metadata cannot be Null");
  uint64_t Alignment = Bytes->getZExtValue();
  // This runs before the check for a power of two, so an alignment of 24 still counts as a
  // multiple of 8 there, though the instruction does not receive it.
  if (Builder.getCompileData().EnableVec2RawAccessAsTyped)
    trackVec2x32Alignment(Builder, Address->getType()->getPointerElementType(), Alignment,
                          Address->getType()->getPointerAddressSpace());
  // Align accepts powers of two only. Zero or 12 leaves the instruction as it is.
  if (!isPowerOf2_64(Alignment))
    return;
  if (auto *Load = dyn_cast<LoadInst>(I))
    Load->setAlignment(Align(Alignment));
  else
    cast<StoreInst>(I)->setAlignment(Align(Alignment));
}

LoadInst *CodeGenHelper::createLoad(Value *Pointer, const Twine &Name, Instruction *Before) {
  LoadInst *Load = mIREmitter.createLoad(Pointer, Name, Before);
  propagateAlignment(*this, Load);
  return Load;
}

// The store starts with the alignment that the emitter derives from pointer and type. A mark on
// the address replaces it afterwards, so propagateAlignment has to come last.
StoreInst *CodeGenHelper::createStore(Value *V, Value *Pointer, Instruction *Before) {
  auto *Store = new StoreInst(V, Pointer, false, mIREmitter.getAccessAlign(Pointer, V->getType()));
  insertAt(Store, Before);
  propagateAlignment(*this, Store);
  return Store;
}

// Allowed is the opposite of what the name of the function says: true lifts the block, false sets
// it. The candidate entry stays as it was until the next access is tracked. A name without a
// global is ignored.
void setVec2x32PromotionBlocked(CodeGenHelper &Builder, StringRef GlobalName, bool Allowed) {
  if (GlobalVariable *GV = Builder.getModule()->getGlobalVariable(GlobalName))
    Builder.mVec2x32Blocked[GV] = !Allowed;
}

//===----------------------------------------------------------------------===//
// Elements
//===----------------------------------------------------------------------===//

Value *CodeGenHelper::createExtractElement(Value *Vector, unsigned Index, Instruction *Before) {
  return createExtractElementAt(Vector, ConstantInt::get(mInt32Ty, Index), Before);
}

Value *CodeGenHelper::createExtractElementAt(Value *Vector, Value *Index, Instruction *Before) {
  // An element of a constant is one too, and serves all functions.
  if (auto *C = dyn_cast<Constant>(Vector); C && isa<ConstantInt>(Index))
    if (Constant *Element = C->getAggregateElement(cast<Constant>(Index)))
      return Element;
  // A constant vector gets here too if the index lies outside of it, such as 5 in a vector of
  // four: getAggregateElement returns null then.
  return insertAt(ExtractElementInst::Create(Vector, Index), Before);
}

Value *CodeGenHelper::createInsertElement(Value *Vector, Value *Element, Value *Index,
                                          Instruction *Before) {
  // All three must be constant. A vector that is filled step by step thus stays a constant up to
  // the first component that is not, and only from there on costs instructions.
  if (isa<Constant>(Vector) && isa<Constant>(Element) && isa<ConstantInt>(Index))
    return ConstantExpr::getInsertElement(cast<Constant>(Vector), cast<Constant>(Element),
                                          cast<Constant>(Index));
  return insertAt(InsertElementInst::Create(Vector, Element, Index), Before);
}

Value *CodeGenHelper::insertElementAt(Value *Vector, Value *Element, unsigned Index,
                                      Instruction *Before) {
  return createInsertElement(Vector, Element, ConstantInt::get(mInt32Ty, Index), Before);
}

/// Is it an element that a variable of the shader certainly has?
static bool isKnownElement(const Value *Pointer, const Type *Ty, const Value *Index) {
  // Being in bounds is handed down: the pointer is the variable itself or an address already
  // marked so. The index must be a constant. In an array of four, 3 passes and 4 does not; -1
  // fails as well, because the comparison is unsigned. Elements of vectors are not covered.
  auto *Element = dyn_cast<GetElementPtrInst>(Pointer);
  if (!isa<AllocaInst>(Pointer) && !(Element && Element->isInBounds()))
    return false;
  auto *Number = dyn_cast<ConstantInt>(Index);
  return Number && (Ty->isStructTy() ||
                    (Ty->isArrayTy() && Number->getValue().ult(Ty->getArrayNumElements())));
}

/// Do so many arrays and structures lie in one another as no shader of an app has?
static bool isDeep(Type *Ty) {
  constexpr unsigned DeepType = 16;
  // Only the first member is followed at each level, so deep nesting behind a later member goes
  // unnoticed. An empty structure ends the walk, as it has no type to go on with.
  for (unsigned Depth = 0; Depth != DeepType; ++Depth) {
    if (!Ty->isAggregateType() || !Ty->getNumContainedTypes())
      return false;
    Ty = Ty->getContainedType(0);
  }
  return true;
}

// Returns the address of the element, not its value. The leading zero index steps through the
// pointer itself, the second one selects the element.
Value *CodeGenHelper::createExtractElementDynamic(Value *Pointer, Value *Index,
                                                  Instruction *Before) {
  Type *Ty = Pointer->getType()->getPointerElementType();
  SmallVector<Value *, 4> Indices = {mConstI32Zero, Index};
  // LLVM joins such steps one by one, and each time looks at all types that lie inside.
  if (auto *Outer = dyn_cast<GetElementPtrInst>(Pointer);
      Outer && isDeep(Outer->getSourceElementType())) {
    // The new step is appended to those of the outer address instead of being stacked on it: {0,
    // 2} and Index become {0, 2, Index}, based on the outer pointer and its source type.
    Indices.assign(Outer->idx_begin(), Outer->idx_end());
    Indices.push_back(Index);
    Pointer = Outer->getPointerOperand();
    Ty = Outer->getSourceElementType();
  }
  // With three or more indices an address is left unmarked, since isKnownElement judges a single
  // step only.
  auto *Element = GetElementPtrInst::Create(Ty, Pointer, Indices);
  // Otherwise LLVM's combiner finds it out, and looks at all of a variable's uses each time.
  Element->setIsInBounds(Indices.size() == 2 && isKnownElement(Pointer, Ty, Index));
  return insertAt(Element, Before);
}

// Yields an address, like createExtractElementDynamic. For the component of a vector value there
// is createExtractElement.
Value *CodeGenHelper::extractElementAt(Value *Pointer, unsigned Index, Instruction *Before) {
  return createExtractElementDynamic(Pointer, ConstantInt::get(mInt32Ty, Index), Before);
}

Value *CodeGenHelper::createExtractValue(Value *Aggregate, ArrayRef<unsigned> Indices,
                                         const Twine &Name, Instruction *Before) {
  if (auto *C = dyn_cast<Constant>(Aggregate))
    return ConstantExpr::getExtractValue(C, Indices);
  return insertAt(ExtractValueInst::Create(Aggregate, Indices, Name), Before);
}

Value *CodeGenHelper::createInsertValue(Value *Aggregate, Value *V, ArrayRef<unsigned> Indices,
                                        Instruction *Before) {
  if (isa<Constant>(Aggregate) && isa<Constant>(V))
    return ConstantExpr::getInsertValue(cast<Constant>(Aggregate), cast<Constant>(V), Indices);
  return insertAt(InsertValueInst::Create(Aggregate, V, Indices), Before);
}

// A scalar becomes a record with one component. Of a vector longer than MaxComponents only the
// first ones are taken apart, but mMap keeps the whole value, so that gatherVector can return it
// without building it anew.
LLVMOperand CodeGenHelper::scatterVector(Value *V, Instruction *Before) {
  auto *Ty = dyn_cast<FixedVectorType>(V->getType());
  if (!Ty)
    return LLVMOperand(V);
  LLVMOperand Result;
  for (unsigned I = 0; I < std::min(Ty->getNumElements(), MaxComponents); ++I)
    Result.set(I, createExtractElement(V, I, Before));
  Result.mMap = V;
  return Result;
}

// Without Indices the components keep their order; otherwise Indices must hold at least Count
// entries. {2, 0} with a Count of 2 gives a vector of components 2 and 0.
Value *CodeGenHelper::gatherVector(const LLVMOperand &Record, unsigned Count,
                                   ArrayRef<unsigned> Indices, Instruction *Before) {
  // The stored vector serves only if its length is Count. Two components of a vector of four have
  // to be gathered one by one.
  if (Indices.empty() && Record.mMap) {
    auto *Ty = dyn_cast<FixedVectorType>(Record.mMap->getType());
    if (Ty && Ty->getNumElements() == Count)
      return Record.mMap;
  }
  auto Component = [&](unsigned I) { return Record.mValues[Indices.empty() ? I : Indices[I]]; };
  if (Count == 1)
    return Component(0);
  // The first chosen component gives the element type, so it must be present and the others must
  // share its type.
  Value *Vector = UndefValue::get(FixedVectorType::get(Component(0)->getType(), Count));
  for (unsigned I = 0; I < Count; ++I)
    Vector = insertElementAt(Vector, Component(I), I, Before);
  return Vector;
}

void createComponentMap(CodeGenHelper &Builder, LLVMOperand &Record, Instruction *Before) {
  if (Record.mSize <= 1)
    return;
  using namespace zgpu::Intrinsic;
  assert(Record.mSize <= 4 && "a map of components has two to four");
  // The type comes from the last component, which therefore must be set. Earlier ones may be
  // missing and go in as undefined values.
  Type *Ty = Record.mValues[Record.mSize - 1]->getType();
  const unsigned IDs[2][3] = {{zgpu_fcreate_map2, zgpu_fcreate_map3, zgpu_fcreate_map4},
                              {zgpu_icreate_map2, zgpu_icreate_map3, zgpu_icreate_map4}};
  SmallVector<Value *, 4> Args;
  for (int I = 0; I < Record.mSize; ++I)
    Args.push_back(Record.mValues[I] ? Record.mValues[I] : UndefValue::get(Ty));
  // The table is indexed by kind and by size less two: three floats take row 0, column 1, which is
  // zgpu_fcreate_map3.
  Record.mMap = Builder.callIntrinsic(IDs[Ty->isIntegerTy()][Record.mSize - 2],
                                      {FixedVectorType::get(Ty, Record.mSize), Ty}, Args, Before);
}

/// Long arrays stay as they are.
static uint64_t countCleared(Type *Ty) {
  constexpr uint64_t LongestCleared = 64;
  // Each member of a structure is judged by itself. With a vector of 4 numbers and an array of
  // 100, the array adds nothing and the result is 4. An array of exactly 64 still counts in full.
  if (!Ty->isStructTy()) {
    uint64_t Count = countNumbers(Ty);
    return Ty->isArrayTy() && Count > LongestCleared ? 0 : Count;
  }
  uint64_t Count = 0;
  for (Type *Member : Ty->subtypes())
    Count += countCleared(Member);
  return Count;
}

void zeroInitialize(CodeGenHelper &Builder, Type *Ty, Value *Pointer, Instruction *Before) {
  assert(Pointer->getType()->isPointerTy() && "invalid pointer to initialize");
  assert(Pointer->getType()->getPointerElementType() == Ty && "invalid pointer type");
  // Without a given place the stores go into the entry block, which no branch can reach again, so
  // clearing is not repeated in a loop. The current block is restored afterwards, as the caller
  // goes on building there.
  if (!Before && Builder.mCurrentFunction &&
      Builder.getCurrentBlock() != &Builder.mCurrentFunction->getEntryBlock()) {
    BasicBlock *Current = Builder.getCurrentBlock();
    Builder.mIREmitter.setCurrentBlock(&Builder.mCurrentFunction->getEntryBlock());
    zeroInitialize(Builder, Ty, Pointer);
    Builder.mIREmitter.setCurrentBlock(Current);
    return;
  }
  uint64_t Members = Ty->isStructTy()  ? Ty->getStructNumElements()
                     : Ty->isArrayTy() ? Ty->getArrayNumElements()
                                       : 0;
  // Scalars and vectors are cleared with a single store. Only arrays and structures are walked
  // member by member.
  if (!Ty->isAggregateType()) {
    Builder.createStore(Constant::getNullValue(Ty), Pointer, Before);
    return;
  }
  // Beyond this limit nothing is cleared, not even short members: 20 arrays of 60 numbers make
  // 1200 and are all left alone. Below it, the recursion asks again for each member, and so skips
  // just the long arrays.
  constexpr uint64_t MostCleared = 1024;
  const uint64_t Cleared = countCleared(Ty);
  if (!Cleared || Cleared > MostCleared)
    return; // clearing it would take longer than most of what is done with it
  for (uint64_t I = 0; I < Members; ++I)
    zeroInitialize(Builder, GetElementPtrInst::getTypeAtIndex(Ty, I),
                   Builder.extractElementAt(Pointer, I, Before), Before);
}

// Null is a real address here. Finalization writes the contents of a global through offset zero of
// its address space.
Constant *getNullPointerInAddressSpace(const GlobalVariable *GV, unsigned Space) {
  return ConstantPointerNull::get(PointerType::get(GV->getValueType(), Space));
}

// Divides the address of a vector's component into the address of the vector and the index of the
// component. Vector and Index are written only when the result is true.
bool splitVectorElementAddress(CodeGenHelper &Builder, Value *Address, Value *&Vector,
                               Value *&Index) {
  auto *Element = dyn_cast<GEPOperator>(Address);
  if (!Element || Element->getNumIndices() < 2 ||
      zgpu::isNamedAddressSpace(Element->getPointerAddressSpace()) ||
      isGlobalPointerType(Element->getResultElementType()))
    return false;
  SmallVector<Value *, 4> Indices(Element->idx_begin(), Element->idx_end());
  Value *Last = Indices.pop_back_val();
  // The type reached without the last index must be a vector. For {0, 2, 1} into an array of
  // vectors, {0, 2} leads to the vector and 1 is the component.
  Type *Container = GetElementPtrInst::getIndexedType(Element->getSourceElementType(),
                                                      ArrayRef<Value *>(Indices));
  if (!Container || !Container->isVectorTy())
    return false;
  Index = Last;
  Vector = Element->getPointerOperand();
  auto *First = dyn_cast<ConstantInt>(Indices.front());
  // For {0, 3} only a zero remains, which does not move the pointer, so the base serves as it is.
  // Any other rest needs an address instruction of its own.
  if (Indices.size() > 1 || !First || !First->isZero())
    Vector = Builder.insertInstruction(
        GetElementPtrInst::Create(Element->getSourceElementType(), Vector, Indices));
  return true;
}

bool splitComponentAddress(CodeGenHelper &Builder, Value *Address, Value *&Vector,
                           Value *&Component) {
  if (!splitVectorElementAddress(Builder, Address, Vector, Component))
    return false;
  auto *Ty = cast<FixedVectorType>(Vector->getType()->getPointerElementType());
  // The index may be known only at run time, so it is passed through limitIndex with the length of
  // the vector.
  Component = limitIndex(Builder, Component, Ty->getNumElements());
  return true;
}

/// One value for one or more components, made by a map intrinsic of their number.
Value *packComponents(CodeGenHelper &Builder, ArrayRef<Value *> Components) {
  // Components must not be empty, since its first entry gives the type. A single one is returned
  // without a call.
  if (Components.size() == 1)
    return Components.front();
  Type *Ty = Components.front()->getType();
  bool IsInteger = Ty->isIntegerTy();
  unsigned ID;
  switch (Components.size()) {
  case 2:
    ID = IsInteger ? zgpu::Intrinsic::zgpu_icreate_map2 : zgpu::Intrinsic::zgpu_fcreate_map2;
    break;
  case 3:
    ID = IsInteger ? zgpu::Intrinsic::zgpu_icreate_map3 : zgpu::Intrinsic::zgpu_fcreate_map3;
    break;
  case 4:
    ID = IsInteger ? zgpu::Intrinsic::zgpu_icreate_map4 : zgpu::Intrinsic::zgpu_fcreate_map4;
    break;
  case 5:
    ID = IsInteger ? zgpu::Intrinsic::zgpu_icreate_map5 : zgpu::Intrinsic::zgpu_fcreate_map5;
    break;
  case 8:
    ID = zgpu::Intrinsic::zgpu_fcreate_map8;
    break;
  // Sizes 6, 7 and 9 have no case here, so callers must not pass them.
  default:
    assert(Components.size() == 10 && "vec8/10 is expected");
    ID = zgpu::Intrinsic::zgpu_fcreate_map10;
  }
  return Builder.callIntrinsic(ID, {FixedVectorType::get(Ty, Components.size()), Ty}, Components);
}

} // namespace zcc
