//===- ZGPULiteralLoweringStackTables.cpp - Tables that need an address ---===//
//
// A graphics shader reads its tables of constants by their indexes and has no addresses of
// them. When it does something else with an address, such as to store or to compare it, the
// table is copied to the stack first:
//
//   store &Table[%i], %kept           =>   %copy = alloca ...    ; filled at the start
//   load (load %kept)                      store &%copy[%i], %kept
//                                          load (load %kept)
//
// Pointers keep their address space; what is read through them comes from the stack.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/TableAddresses.h"
#include "Backend/Preparation/ZGPULiteralLowering.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/ReplaceConstant.h"

using namespace llvm;

namespace zgpu {

/// Does someone use more of G than its elements?
static bool needsAddress(GlobalVariable &G, TableAddresses &Addresses) {
  SmallSetVector<Value *, 16> Values;
  Values.insert(&G);
  for (unsigned I = 0; I != Values.size(); ++I)
    for (User *U : Values[I]->users()) {
      if (isa<GEPOperator, BitCastOperator, PHINode, SelectInst>(U)) {
        Values.insert(U);
      } else if (auto *Load = dyn_cast<LoadInst>(U)) {
        if (!Load->getMetadata(ModuleName::PromoteToBuffer) &&
            (Load->getType()->isPtrOrPtrVectorTy() || Addresses.getGlobal(Values[I]) != &G))
          return true;
      } else if (isa<ConstantAggregate>(U) || // another table holds it
                 (isa<Instruction>(U) && !Intrinsic::isGpuIntrinsic(getIntrinsicID(U)))) {
        return true;
      }
    }
  return false;
}

/// Makes instructions of the constant expressions in which I uses G.
static void breakExpressions(Instruction &I, const GlobalVariable &G) {
  auto Uses = [&](const Value *V) {
    SmallVector<const Value *, 8> Worklist = {V};
    while (!Worklist.empty()) {
      const Value *Part = Worklist.pop_back_val();
      if (Part == &G)
        return true;
      if (auto *Expression = dyn_cast<ConstantExpr>(Part))
        Worklist.append(Expression->op_begin(), Expression->op_end());
    }
    return false;
  };
  for (unsigned N = 0; N != I.getNumOperands(); ++N)
    if (auto *Expression = dyn_cast<ConstantExpr>(I.getOperand(N)); Expression && Uses(Expression))
      convertConstantExprsToInstructions(&I, Expression);
}

/// Stores all scalars of C at Address.
static void storeConstant(IRBuilder<> &B, Constant &C, Value *Address) {
  Type *T = C.getType();
  if (isa<UndefValue>(C))
    return;
  if (!T->isAggregateType()) {
    B.CreateStore(&C, Address);
    return;
  }
  const unsigned Count = T->isArrayTy() ? T->getArrayNumElements() : T->getStructNumElements();
  for (unsigned I = 0; I != Count; ++I)
    storeConstant(B, *C.getAggregateElement(I), B.CreateConstInBoundsGEP2_32(T, Address, 0, I));
}

/// Also the instructions that breakExpressions makes.
static SmallVector<Instruction *, 64> getInstructions(Function &F) {
  SmallVector<Instruction *, 64> Result;
  for (Instruction &I : instructions(F))
    Result.push_back(&I);
  return Result;
}

void ZGPULiteralLowering::copyAddressedTables(Function &F) {
  TableAddresses Addresses;
  SmallVector<GlobalVariable *, 4> Tables;
  for (GlobalVariable &G : m_module->globals())
    if (!G.use_empty() && isTable(G) && needsAddress(G, Addresses))
      Tables.push_back(&G);
  if (Tables.empty())
    return;
  auto BreakAll = [&] {
    for (const GlobalVariable *G : Tables)
      for (Instruction *I : getInstructions(F))
        breakExpressions(*I, *G);
  };
  BreakAll();
  // In front of all that was an expression, and the addresses first: a table may hold them.
  IRBuilder<> B(&getFirstInstruction());
  SmallVector<std::pair<AllocaInst *, Value *>, 4> Copies;
  for (const GlobalVariable *G : Tables) {
    auto *Copy =
        new AllocaInst(G->getValueType(), m_module->getDataLayout().getAllocaAddrSpace(), nullptr,
                       G->getAlign().valueOrOne(), "", &F.getEntryBlock().front());
    Value *Address = Copy;
    if (Copy->getType() != G->getType())
      Address = B.CreateIntToPtr(B.CreatePtrToInt(Copy, m_i32Ty), G->getType());
    Copies.push_back({Copy, Address});
  }
  for (auto [G, Copy] : zip(Tables, Copies))
    if (G->hasInitializer())
      storeConstant(B, *G->getInitializer(), Copy.first);
  BreakAll();
  for (auto [G, Copy] : zip(Tables, Copies)) {
    G->replaceUsesWithIf(Copy.second, [&](Use &U) {
      auto *I = dyn_cast<Instruction>(U.getUser());
      return I && I->getFunction() == &F && !Intrinsic::isGpuIntrinsic(getIntrinsicID(I));
    });
  }

  // Only tables had addresses in this space.
  TableAddresses Left;
  for (Instruction *I : getInstructions(F)) {
    auto *Load = dyn_cast<LoadInst>(I);
    if (!Load || Load->getPointerAddressSpace() != AddressSpace::Constant ||
        Load->getMetadata(ModuleName::PromoteToBuffer) || Left.getGlobal(Load->getPointerOperand()))
      continue;
    IRBuilder<> B(Load);
    Load->setOperand(0, B.CreateIntToPtr(B.CreatePtrToInt(Load->getPointerOperand(), m_i32Ty),
                                         Load->getType()->getPointerTo()));
  }
}

} // namespace zgpu
