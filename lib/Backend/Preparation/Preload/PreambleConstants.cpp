//===- PreambleConstants.cpp - Values on their way to the shader ----------===//
//
// A value that the preamble has computed waits for the shader in constant registers of 32 bits:
//
//   half          float         i64         <2 x i32>
//   i1, i8, i16   i32           others      as they are
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/Preamble.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/VectorLength.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace zgpu {

/// The driver's number for the type of a variable.
static uint32_t getTypeWord(const Type *T) {
  constexpr unsigned LargestVector = 4;
  // The index is the component count. Entry 0 repeats entry 1, and counts of 3 and 4 share a
  // number.
  static constexpr uint32_t Integers[] = {4, 4, 22, 24, 24}, Floats[] = {8, 8, 35, 36, 36};
  const unsigned Count = getVectorLength(T);
  // A vector with more than four components gets entry 1, the number of a single component: <8 x
  // i32> gives 4, just as i32 does.
  return (T->isIntOrIntVectorTy() ? Integers : Floats)[Count <= LargestVector ? Count : 1];
}

// Takes Count components from the module's cursor, makes a variable for them and lists it in the
// module's metadata. The place is fixed here, so the order of calls decides which components a
// variable gets.
GlobalVariable *createPreambleConstant(PreloadState &State, Type *T, StringRef BaseName) {
  const unsigned Count = getVectorLength(T);
  const unsigned First = State.Cursor.allocate(Count, 1, 1);
  std::string Name = (BaseName + "_c" + Twine(First)).str();
  // A vector's name also carries its last component: two components from 8 on, with the base name
  // "preamble", give "preamble_c8_c9".
  if (Count > 1)
    Name += ("_c" + Twine(First + Count - 1)).str();
  // The variable can't be marked constant, because storeInConstants writes to it; an optimizer
  // could otherwise replace reads with the null initializer.
  auto *G = new GlobalVariable(State.M, T, /*isConstant=*/false, GlobalValue::InternalLinkage,
                               Constant::getNullValue(T), Name, nullptr,
                               GlobalValue::NotThreadLocal, AddressSpace::Constant);

  ZGPUSymbolInfo Symbol;
  Symbol.Var = G;
  Symbol.Category = LGT_PREAMBLE_CONST;
  Symbol.ElementCount = Count;
  // Modules that aren't kernels record the first component together with the bit that says it is
  // placed; a kernel module records 0.
  Symbol.LocationWord = State.IsKernelModule ? 0 : First | LocationField::IsPlaced;
  Symbol.IdWord = getTypeWord(T);
  Symbol.Word5 = ~0u;
  State.M.getOrInsertNamedMetadata(ModuleName::PreambleConst)
      ->addOperand(ZGPUSymbolInfo::writeToMDNode(State.M.getContext(), Symbol));
  return G;
}

// Reads Count components of G, from Component on, by a call in front of Place. Element is the type
// of one component, not of the result.
CallInst *createConstantRead(PreloadState &State, GlobalVariable &G, Type *Element,
                             Value &Component, unsigned Count, Instruction &Place) {
  assert(G.getAddressSpace() == AddressSpace::Constant && "expect constant address space");
  auto *Vector = dyn_cast<FixedVectorType>(G.getValueType());
  // A single component is normally a scalar, but a variable of type <1 x T> is read as <1 x T>, so
  // that the result keeps its type.
  const bool IsVector = Count > 1 || (Vector && Vector->getNumElements() == 1);
  Type *T = IsVector ? FixedVectorType::get(Element, Count) : Element;
  const unsigned ID =
      T->isIntOrIntVectorTy() ? Intrinsic::zgpu_global_iget_reg : Intrinsic::zgpu_global_fget_reg;
  CallInst *Read = CallInst::Create(Intrinsic::getDeclaration(&State.M, ID, {T, G.getType()}),
                                    {&G, &Component, State.getInt(Count)}, G.getName(), &Place);
  Read->setDoesNotThrow();
  State.setPerShaderUniform(*Read);
  return Read;
}

/// What holds a value of type T in registers of 32 bits.
static Type *getRegisterType(Type *T) {
  constexpr unsigned RegisterBits = 32;
  LLVMContext &Context = T->getContext();
  const unsigned Bits = T->getScalarSizeInBits();
  if (Bits == RegisterBits)
    return T;
  // Wide elements are split over the whole vector: <2 x i64> has 2 * 64 / 32 = 4 components and
  // becomes <4 x i32>. A double becomes <2 x i32>.
  if (Bits > RegisterBits)
    return FixedVectorType::get(Type::getInt32Ty(Context),
                                getVectorLength(T) * Bits / RegisterBits);
  // Narrow elements are widened one by one, not packed: <3 x half> becomes <3 x float> and takes
  // three components.
  Type *Element = T->isFPOrFPVectorTy() ? Type::getFloatTy(Context) : Type::getInt32Ty(Context);
  auto *Vector = dyn_cast<FixedVectorType>(T);
  return Vector ? FixedVectorType::get(Element, Vector->getNumElements()) : Element;
}

// The store goes right behind V, so V can't be the terminator of its block. The caller needs V's
// type again for readFromConstants, as the variable has just the register type.
GlobalVariable *storeInConstants(PreloadState &State, Instruction &V) {
  IRBuilder<> Builder(V.getNextNode());
  Type *T = V.getType(), *RegisterT = getRegisterType(T);
  // Equal sizes mean that the bits fit as they are, as with i64 in <2 x i32>. The others grow
  // without loss: an i1 that is true is stored as 1.
  Value *Stored = T->getPrimitiveSizeInBits() == RegisterT->getPrimitiveSizeInBits()
                      ? Builder.CreateBitCast(&V, RegisterT)
                  : T->isFPOrFPVectorTy() ? Builder.CreateFPExt(&V, RegisterT)
                                          : Builder.CreateZExt(&V, RegisterT);
  GlobalVariable *G = createPreambleConstant(State, RegisterT, "preamble");
  Builder.CreateStore(Stored, G);
  return G;
}

// Undoes storeInConstants, so T must be the type of the value stored there. The conversions mirror
// those of the store: a bitcast for equal sizes, otherwise a truncation of what was extended.
Value *readFromConstants(PreloadState &State, GlobalVariable &G, Type *T, Instruction &Place) {
  Type *RegisterT = G.getValueType();
  CallInst *Read = createConstantRead(State, G, RegisterT->getScalarType(), *State.getInt(0),
                                      getVectorLength(RegisterT), Place);
  // The mark goes on the read, which yields an i32, and not on the truncation that makes an i1 of
  // it.
  if (T->isIntegerTy(1))
    State.mark(*Read, ModuleName::I1Preamble);
  IRBuilder<> Builder(&Place);
  return T->getPrimitiveSizeInBits() == RegisterT->getPrimitiveSizeInBits()
             ? Builder.CreateBitCast(Read, T)
         : T->isFPOrFPVectorTy() ? Builder.CreateFPTrunc(Read, T)
                                 : Builder.CreateTrunc(Read, T);
}

} // namespace zgpu
