//===- ZGPULiteralLoweringLoads.cpp - Literals and how they are read ------===//
//
// A literal is a constant global with a record among the module's constants. The
// record tells the driver, or the code of the preamble, where the value goes. Equal
// literals of a module are one global, and a function reads each of them once, at its
// top.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPULiteralLowering.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/VectorLength.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Literals
//===----------------------------------------------------------------------===//

/// The record of the literal K; null when there is no room for it.
MDNode *ZGPULiteralLowering::getLiteral(Constant &K) {
  // m_routeToPreamble must already be set for this operand. When it is on, a known literal still
  // gets a fresh global, and AddToMap is false so that the map keeps the first one.
  GlobalVariable *Known = m_literalGlobals.lookup(&K);
  if (Known && !m_routeToPreamble)
    return m_literalSymbols.lookup(Known);
  // Null means that literals may not be created now or that a limit has been reached. lowerOperand
  // then leaves the number where it is and gives up the instruction.
  GlobalVariable *G = m_mayCreateLiterals ? createLiteralGlobal(K, /*AddToMap=*/!Known) : nullptr;
  if (!G)
    return nullptr;
  return addLiteralSymbol(*G);
}

// The slot worked out here serves the limits and the name only; the register is allocated later,
// in addLiteralSymbol. Counters and map change only after the last limit check, so a null result
// leaves them as they were.
GlobalVariable *ZGPULiteralLowering::createLiteralGlobal(Constant &K, bool AddToMap) {
  // Three elements count as four: a vector of three floats asks for 4 slots here and is aligned to
  // 16 bytes below.
  const unsigned Elements = getVectorLength(K.getType()), N = Elements == 3 ? 4 : Elements;
  unsigned Slot = m_slotCursor->next;
  if (isPreloadLimitReached(Slot + N))
    return nullptr;
  // In a CL module addLiteralSymbol allocates nothing, so the counters tell how much the earlier
  // literals take. Two halves share a slot: after 4 floats, 2 integers and 4 halves, the next
  // literal is 4 + 2 + 2 = 8 slots behind the cursor.
  if (isCLModule)
    Slot += m_fullCount + m_intCount + m_halfCount / 2;
  if (Slot + N > Constant_Promotion_Limit)
    return nullptr;

  Type *Scalar = K.getType()->getScalarType();
  // The counters grow by elements, not by globals. If the first float literal is a vector of four,
  // it is number 0 and the next one is number 4.
  auto [BaseName, Count] = Scalar->isHalfTy()     ? std::pair("halfLiteral", &m_halfCount)
                           : Scalar->isFloatTy()  ? std::pair("fullLiteral", &m_fullCount)
                           : Scalar->isDoubleTy() ? std::pair("doubleLiteral", &m_doubleCount)
                                                  : std::pair("intLiteral", &m_intCount);
  const char *Prefix = writesLiteralsInPreamble() ? "preamble_" : "";
  // The constant flag promises LLVM that the memory isn't written at run time, so it is off for
  // literals that the preamble writes.
  auto *G = new GlobalVariable(*m_module, K.getType(), !writesLiteralsInPreamble(),
                               GlobalValue::InternalLinkage, &K,
                               Prefix + Twine(BaseName) + Twine(*Count) + "_c" + Twine(Slot),
                               nullptr, GlobalValue::NotThreadLocal, AddressSpace::Constant);
  G->setAlignment(Align(PowerOf2Ceil(4 * N)));
  *Count += N;
  if (AddToMap)
    m_literalGlobals[&K] = G;
  return G;
}

// Checks no limit itself and relies on createLiteralGlobal for that.
MDNode *ZGPULiteralLowering::addLiteralSymbol(GlobalVariable &G) {
  // Codes of the data types, in the numbering of each list.
  enum : uint32_t { Half = 3, Full = 4, PreambleInt = 4, PreambleFloat = 8 };
  Type *Ty = G.getValueType();
  const unsigned N = getVectorLength(Ty);
  const bool IsHalf = Ty->getScalarSizeInBits() <= 16, InPreamble = writesLiteralsInPreamble();

  ZGPUSymbolInfo Symbol;
  Symbol.Var = &G;
  Symbol.ElementCount = N;
  if (!isCLModule) {
    // Two narrow elements share a slot, and their location counts half slots. Three halves take
    // divideCeil(3, 2) = 2 slots, and with Slot 5 their location is 10.
    const unsigned Slot = m_slotCursor->allocate(IsHalf ? divideCeil(N, 2) : N, 1, 1);
    Symbol.LocationWord = LocationField::IsPlaced | (IsHalf ? 2 * Slot : Slot);
    // Reads the cursor again, so it has to stay behind the allocation.
    m_targetMachine->Constants.recordConstRegUse(ZGPU::FirstStableFull + m_slotCursor->next - 1);
  }
  // The code 4 stands for integers in the preamble's list and for full registers in the other, so
  // IdWord makes sense only together with the list.
  if (InPreamble) {
    assert(m_module && "Null arguments in addPreambleSymbolMetadata !");
    Symbol.Category = LGT_PREAMBLE_CONST;
    Symbol.IdWord = Ty->isIntOrIntVectorTy() ? PreambleInt : PreambleFloat;
  } else {
    Symbol.IdWord = IsHalf ? Half : Full;
  }
  MDNode *Node = ZGPUSymbolInfo::writeToMDNode(m_module->getContext(), Symbol);
  m_module
      ->getOrInsertNamedMetadata(InPreamble ? ModuleName::PreambleConst : ModuleName::SymbolsConst)
      ->addOperand(Node);
  // getLiteral finds the record here when an equal constant comes up again.
  return m_literalSymbols[&G] = Node;
}

//===----------------------------------------------------------------------===//
// Reads
//===----------------------------------------------------------------------===//

CallInst *ZGPULiteralLowering::makeLoad(MDNode &Symbol, Type *Ty, Value *X, unsigned Count) {
  auto *G = getListedVariable(&Symbol);
  assert(G && "literal lowering internal crash!");
  const unsigned ID =
      Ty->isIntOrIntVectorTy() ? Intrinsic::zgpu_global_iget_reg : Intrinsic::zgpu_global_fget_reg;
  // The call is in no block yet; the caller has to insert it.
  CallInst *Load =
      CallInst::Create(Intrinsic::getDeclaration(m_module, ID, {Ty, G->getType()}),
                       {G, X, ConstantInt::get(m_i32Ty, Count)}, "reg_" + G->getName());
  Load->setDoesNotThrow();
  return Load;
}

// The key is the block, not Place: a second request in the same block gets the call made for the
// first, wherever that one stands.
CallInst *ZGPULiteralLowering::createLiteralLoad(MDNode &Symbol, Type *Ty, Instruction *Place) {
  BasicBlock *BB = Place ? Place->getParent() : &m_function->getEntryBlock();
  // This is a reference into the map. makeLoad doesn't touch Loads, so the reference still holds
  // when the new call is stored through it.
  CallInst *&Load = Loads[{BB, mdconst::extract<GlobalVariable>(Symbol.getOperand(0))}];
  if (Load)
    return Load;
  Load = makeLoad(Symbol, Ty, ConstantInt::get(m_i32Ty, 0), getVectorLength(Ty));
  if (Place)
    Load->insertBefore(Place);
  else
    appendToEntryLoads(*Load);
  return Load;
}

/// Keeps the reads at the top of the function in the order in which they were made.
void ZGPULiteralLowering::appendToEntryLoads(CallInst &Load) {
  if (m_lastEntryLoad) {
    Load.insertAfter(m_lastEntryLoad);
  } else {
    // The first literal read goes behind the register reads that already open the block.
    Instruction *First = &m_function->getEntryBlock().front();
    while (Intrinsic::isRegisterRead(getIntrinsicID(First)))
      First = First->getNextNode();
    Load.insertBefore(First);
  }
  m_lastEntryLoad = &Load;
}

CallInst *ZGPULiteralLowering::createIndexedLiteralLoad(MDNode &Symbol, Type *Ty, Value *X,
                                                        Instruction &I) {
  IRBuilder<> B(&I);
  int64_t Base = 0;
  // The instruction that reads adds a small number by itself, to an index of 32 bits.
  Value *Variable;
  const APInt *Offset;
  // For i + 3 the variable is i and the base 3. Narrower sums may wrap before they are extended:
  // 200 + 100 in 8 bits is 44, but would become 300 if the 100 were added after the extension.
  if (X->getType()->isIntegerTy(32) && match(X, m_Add(m_Value(Variable), m_APInt(Offset))) &&
      Offset->getSExtValue() >= getMinConstOffset() &&
      Offset->getSExtValue() <= getMaxConstOffset()) {
    X = Variable;
    Base = Offset->getSExtValue();
  }
  // LLVM treats the index of an extractelement as unsigned, hence the extension with zeros.
  X = B.CreateZExtOrTrunc(X, m_i32Ty);
  CallInst *Index =
      B.CreateCall(Intrinsic::getDeclaration(m_module, Intrinsic::zgpu_get_offset),
                   {X, ConstantInt::getSigned(m_i32Ty, Base)}, X->getName() + Twine(Base));
  Index->setDoesNotThrow();
  CallInst *Load = makeLoad(Symbol, Ty, Index, 1);
  Load->insertBefore(&I);
  return Load;
}

Value *ZGPULiteralLowering::narrow(CallInst &Load, Type *Ty) {
  if (Load.getType() == Ty)
    return &Load;
  // The cast stands right behind the read, so it is available wherever the read is, and later
  // users can share it. The read must therefore be in a block before this is called.
  Value *&Narrow = NarrowLoads[{&Load, Ty}];
  if (!Narrow)
    Narrow = CastInst::Create(Ty->isIntOrIntVectorTy() ? Instruction::Trunc : Instruction::FPTrunc,
                              &Load, Ty, Load.getName() + "_trunc", Load.getNextNode());
  return Narrow;
}

} // namespace zgpu
