//===- RayQueries.cpp - Searches of a scene, and the scenes themselves ------===//
//
// A ray query is a record in the shader's own memory, and all that happens to it are
// calls of linked functions. A scene is a handle of three words:
//
//   descriptor set, place in the set, 0      bound by the driver
//   lower half, upper half, 1                an address that the shader knows
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/RayQueries.h"
#include "Foundation/Chips.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Rays/RTCodeGenHelper.h"
#include "Optimizer/Support/ConstantExpressions.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// The functions that are linked into shaders with rays, ready to build at the end of the current
/// block.
static RTCodeGenHelper &getRays(CodeGenHelper &Builder) {
  // The helper is made on first use and then kept. The options are copied just this once, so a
  // later change to them, as in disableTTURayQuery, isn't undone by the next call.
  if (!Builder.mRTHelper) {
    Builder.mRTHelper =
        std::make_unique<RTCodeGenHelper>(*Builder.getModule(), Builder.getCompileData());
    Builder.mRTHelper->UseRestartTraceVariant =
        Builder.getCompileData().UseRayQueryProceedWithRestartTrace;
    Builder.mRTHelper->UseTTUVariant = Builder.getCompileData().EnableTTU;
    Builder.mRTHelper->UseIndirectASharp = Builder.getCompileData().UseIndirectASharp;
  }
  // The current block may have changed since the last call, so the insert point is set anew each
  // time. A block that is already closed gets new code in front of its terminator, since nothing
  // may follow that.
  BasicBlock *Block = Builder.getCurrentBlock();
  if (Instruction *End = Block->getTerminator())
    Builder.mRTHelper->setInsertPoint(End);
  else
    Builder.mRTHelper->setInsertPoint(Block);
  return *Builder.mRTHelper;
}

void finishRays(CodeGenHelper &Builder) {
  // Looks at the field itself, as getRays would create a helper. Null means that no ray function
  // was asked for, so there is nothing to link.
  if (Builder.mRTHelper)
    Builder.mRTHelper->linkImportedFunctions();
}

Type *getRayQueryTy(CodeGenHelper &Builder) {
  // The type comes from the helper and is kept in the builder, so a change of variant has to clear
  // the field, as disableTTURayQuery does.
  if (!Builder.mRayQueryTy)
    Builder.mRayQueryTy = getRays(Builder).getRayQueryType();
  assert(Builder.mRayQueryTy && "OpTypeRayQueryProceedKHR is not supported");
  return Builder.mRayQueryTy;
}

void disableTTURayQuery(CodeGenHelper &Builder) {
  RTCodeGenHelper &Rays = getRays(Builder);
  // Without the variant, or on a chip without the feature, there is nothing to switch off and the
  // type stays as it is.
  if (!Rays.UseTTUVariant || !zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_RAY_TRAVERSAL))
    return;
  Rays.UseTTUVariant = false;
  // Clears the kept type and asks for it again if there was one. Without the clearing,
  // getRayQueryTy would just return the type of the old variant.
  if (std::exchange(Builder.mRayQueryTy, nullptr))
    getRayQueryTy(Builder);
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

void generateRayQueryInitialize(CodeGenHelper &Builder, ArrayRef<Operand *> Operands) {
  assert(Operands.size() == 8 && "Index < Length && \"Invalid index!\"");
  const LLVMOperand Structure = Builder.getOperandValue(Operands[1]);
  assert(Structure.mSize == 3 && "a ray query needs an acceleration structure");
  Function *Initialize = getRays(Builder).getRayQueryInitialize();
  FunctionType *Ty = Initialize->getFunctionType();
  // Brings an operand to the type of a parameter. Both sides count as unsigned, so 16-bit flags of
  // 0x8000 become 0x00008000 and not 0xFFFF8000.
  auto Get = [&](unsigned I, unsigned Parameter) {
    Value *V = Builder.getOperandAsValue(Operands[I]);
    Type *Wanted = Ty->getParamType(Parameter);
    return V->getType() == Wanted
               ? V
               : Builder.createCast(CastInst::getCastOpcode(V, false, Wanted, false), V, Wanted);
  };
  // Operands 2 to 7 are also parameters 2 to 7: the query is parameter 0, and the root of the
  // scene takes the place of operand 1. The values are built here, while the builder is still in
  // the block that resolveAccelStruct starts from.
  Value *Flags = Get(2, 2), *Mask = Get(3, 3), *Origin = Get(4, 4), *Nearest = Get(5, 5);
  Value *Direction = Get(6, 6), *Farthest = Get(7, 7);

  RTCodeGenHelper::ResolvedStructure Scene;
  // Resolving the handle can need several blocks, and the code goes on in the returned one. The
  // builder must move there before getRays is called again, because that takes its insert point
  // from the current block.
  BasicBlock *Next = getRays(Builder).resolveAccelStruct(
      Scene, Structure.mValues[0], Structure.mValues[1], Structure.mValues[2]);
  Builder.setInsertBlock(Next);
  getRays(Builder).createCall(Initialize, {Operands[0]->getAddress(), Scene.root, Flags, Mask,
                                           Origin, Nearest, Direction, Farthest, Scene.word0,
                                           Scene.word1, Scene.structure, Scene.isAddress});
  Builder.mShaderFlags |= ShaderFlag::HasCall;
  // The function gets the address of the query and writes to it, so values that were cached before
  // the call may be out of date.
  Builder.invalidateValueCaches();
}

Value *callRayQueryFunction(CodeGenHelper &Builder, StringRef Name, Operand *Query,
                            Operand *Extra) {
  // Extra is the one argument that a function can have besides the query, such as the hit in
  // getRayQueryTransformMatrix. Without it, Argument stays null.
  Value *Argument = Extra ? Builder.getOperandAsValue(Extra) : nullptr;
  Value *Result = getRays(Builder).createRayQueryCall(Name, Query->getAddress(), Argument);
  Builder.mShaderFlags |= ShaderFlag::HasCall;
  Builder.invalidateValueCaches();
  return Result;
}

Value *generateRayQueryProceed(CodeGenHelper &Builder, Operand *Query) {
  Value *Result = getRays(Builder).createRayQueryProceed(Query->getAddress());
  Builder.mShaderFlags |= ShaderFlag::HasCall;
  // Proceeding changes the record of the query. What was read from it before, such as an earlier
  // candidate, must not be used again for a read behind this call.
  Builder.invalidateValueCaches();
  return Result;
}

void generateRayQueryTerminate(CodeGenHelper &Builder, Operand *Query) {
  // There is no result, but the record changes as it does in generateRayQueryProceed, so the flag
  // and the caches are treated the same way.
  getRays(Builder).createRayQueryTerminate(Query->getAddress());
  Builder.mShaderFlags |= ShaderFlag::HasCall;
  Builder.invalidateValueCaches();
}

//===----------------------------------------------------------------------===//
// Transforms
//===----------------------------------------------------------------------===//

static constexpr unsigned TransformColumns = 4, TransformRows = 3;

/// The function leaves three rows of four.
Operand *getRayQueryTransformMatrix(CodeGenHelper &Builder, StringRef Name, Operand *Query,
                                    Operand *Hit) {
  Value *Rows = callRayQueryFunction(Builder, Name, Query, Hit);
  // Indexed by column, then row. The fourth row of each column stays null, as the matrix has only
  // three.
  Value *Elements[4][4] = {};
  for (unsigned Row = 0; Row != TransformRows; ++Row) {
    Type *Ty = Rows->getType()->getPointerElementType();
    // Rows points to the first row, so the index steps over whole vectors: index 2 is the third
    // row, not the third number.
    Value *Vector = Builder.createLoad(Builder.insertInstruction(
        GetElementPtrInst::Create(Ty, Rows, ConstantInt::get(Builder.mInt32Ty, Row))));
    // This turns rows into columns. Component 3 of row 1, the translation along y, goes to
    // Elements[3][1].
    for (unsigned Column = 0; Column != TransformColumns; ++Column)
      Elements[Column][Row] = Builder.createExtractElement(Vector, Column);
  }
  return createMatrixOperand(Builder, Elements, TransformColumns, TransformRows, E_WIDTH_SINGLE);
}

Value *subtractRootAABBDelta(CodeGenHelper &Builder, Value *Position, Operand *Query,
                             Operand *Hit) {
  // The shift is taken off each component: with a delta of (10, 0, 0), the position (12, 5, 1)
  // becomes (2, 5, 1).
  Value *Delta = callRayQueryFunction(Builder, "get_delta_root_aabb", Query, Hit);
  return Builder.createBinaryOp(Instruction::FSub, Position, Delta);
}

static void checkTransform(const Operand *Matrix) {
  // Both functions below compute places in mValues as Column * 3 + Row. In a matrix of another
  // shape these would be other elements, or none.
  assert(Matrix->isMatrix() && "transformMat->isMatrix() && \"expect a matrix\"");
  const LLVMOperand &Record = *Matrix->getLLVMOperand();
  assert(Record.mColSize == int(TransformColumns) && Record.mRowSize == int(TransformRows) &&
         "expect a 3x4 matrix");
  (void)Record;
}

void adjustObjectToWorldByRootDelta(CodeGenHelper &Builder, Operand *Matrix, Operand *Query,
                                    Operand *Hit) {
  checkTransform(Matrix);
  // A shifted position is p + Delta, and the matrix must now take p itself. M * (p + Delta) + T is
  // M * p + (M * Delta + T), so only the translation changes, by Delta turned and scaled with the
  // other three columns.
  Value *Delta = callRayQueryFunction(Builder, "get_delta_root_aabb", Query, Hit);
  LLVMOperand &Record = *Matrix->getLLVMOperand();
  for (unsigned Row = 0; Row != TransformRows; ++Row) {
    // The translation is the last column, elements 9 to 11. It is a reference, so the sum goes
    // straight into the matrix.
    Value *&Moved = Record.mValues[3 * TransformRows + Row];
    // Adds one product per column, from column 2 down to 0. Row 0 reads elements 6, 3 and 0, which
    // are never written here. With a scale of 2, a delta of (10, 0, 0) and a translation of 5, it
    // ends at 2 * 10 + 5 = 25.
    for (unsigned Column = TransformRows; Column-- != 0;)
      Moved = Builder.callIntrinsic(Intrinsic::zgpu_mad, Builder.mFloat32Ty,
                                    {Record.mValues[Column * TransformRows + Row],
                                     Builder.createExtractElement(Delta, Column), Moved});
  }
}

void adjustWorldToObjectByRootDelta(CodeGenHelper &Builder, Operand *Matrix, Operand *Query,
                                    Operand *Hit) {
  checkTransform(Matrix);
  // Here the result of the matrix is the shifted position, so Delta comes off at the end and needs
  // no product with the other columns. A translation of 5 with a delta of 10 becomes -5.
  Value *Delta = callRayQueryFunction(Builder, "get_delta_root_aabb", Query, Hit);
  LLVMOperand &Record = *Matrix->getLLVMOperand();
  for (unsigned Row = 0; Row != TransformRows; ++Row) {
    Value *&Moved = Record.mValues[3 * TransformRows + Row];
    Moved =
        Builder.createBinaryOp(Instruction::FSub, Moved, Builder.createExtractElement(Delta, Row));
  }
}

//===----------------------------------------------------------------------===//
// Scenes
//===----------------------------------------------------------------------===//

Operand *convertToAccelerationStructure(CodeGenHelper &Builder, Operand *Address) {
  LLVMOperand Source = Builder.getOperandValue(Address);
  // An address comes as one 64-bit integer or as two words. The cast makes the first form into the
  // second, lower half first: 0x0000000100000002 gives 2, then 1.
  if (Source.mSize == 1 && Source.mValues[0]->getType() == Builder.mInt64Ty) {
    Type *Words = FixedVectorType::get(Builder.mInt32Ty, 2);
    Source =
        Builder.scatterVector(Builder.createCast(Instruction::BitCast, Source.mValues[0], Words));
  }
  assert(Source.mSize == 2 && "Wrong vector type for physical AS ptr");
  // The 1 marks the handle as an address. It is split into its three words again, since
  // generateRayQueryInitialize expects an operand of size 3.
  Value *Handle = Builder.callIntrinsic(
      Intrinsic::zgpu_icreate_map3, {Builder.mAccelStructTy, Builder.mInt32Ty},
      {Source.mValues[0], Source.mValues[1], Builder.mConstI32One});
  return Builder.createOperand(Builder.scatterVector(Handle),
                               TypeFlag::Integer | TypeFlag::Unsigned);
}

/// The handle of an element, given by its address in an array of words at 0.
static Value *createHandle(CodeGenHelper &Builder, const Symbol &Sym, GlobalVariable *Variable,
                           Value *Element, Instruction *Before) {
  constexpr uint32_t PlaceInSet = 2;
  Type *Int32 = Builder.mInt32Ty;
  // The name of an intrinsic can't tell arrays of vectors apart, and no stored module may have
  // them.
  Constant *Scenes = ConstantExpr::getBitCast(
      Variable, Builder.mAccelStructTy->getPointerTo(Variable->getAddressSpace()));
  Value *Place = Builder.getModuleUpdater().createBindlessSamplerElementPointer(
      Scenes, Element, SymbolKind::Unknown, PlaceInSet, Before);
  // The set is a constant from the symbol and just the place is computed. For set 2 the handle is
  // 2, Place, 0, where the 0 tells it from an address.
  return Builder.callIntrinsic(
      Intrinsic::zgpu_icreate_map3, {Builder.mAccelStructTy, Int32},
      {ConstantInt::get(Int32, Sym.bindingSet), Place, Builder.mConstI32Zero}, Before);
}

/// Calls that get all of an array, or an array that is an element of it.
static void findReaders(Value &Array, SmallSetVector<CallInst *, 8> &Readers) {
  for (User *U : Array.users())
    if (auto *Call = dyn_cast<CallInst>(U))
      Readers.insert(Call); // once, also when it gets the array twice
    else if (auto *Gep = dyn_cast<GetElementPtrInst>(U);
             Gep && Gep->getResultElementType()->isArrayTy())
      findReaders(*Gep, Readers);
}

/// Functions that get a whole array take the places of their calls right now: the set of a handle
/// must be known, which it isn't when it is read from a copy of the array at a computed index.
static void takeInReaders(GlobalVariable &Array) {
  // Counts over all rounds of the loop, so the limit holds for everything that is taken in for
  // this array and not for each call alone.
  uint64_t Size = 0;
  SmallSetVector<CallInst *, 8> Readers;
  // A body that was taken in may pass the array on to further functions. Those calls are new
  // readers, so the search is repeated until it finds none.
  while (findReaders(Array, Readers), !Readers.empty()) {
    for (CallInst *Call : Readers) {
      // The size is added before the call is replaced, so the limit is checked before the module
      // grows.
      if ((Size += zgpu::getGeneratedSize(*Call->getCalledFunction())) >
          zgpu::MostGeneratedInstructions)
        zgpu::refuseInlinedFunctions();
      InlineFunctionInfo Info;
      [[maybe_unused]] const InlineResult Result = InlineFunction(*Call, Info);
      assert(Result.isSuccess() &&
             "a function that reads acceleration structures can't be inlined");
    }
    // Inlining has erased these calls, so the set holds dangling pointers and must be empty before
    // the next search.
    Readers.clear();
    // findReaders follows instructions and passes over constant expressions, so this has to come
    // before it searches again.
    zgpu::materializeConstantUsers(Array); // a known index makes them
  }
}

void lowerAccelerationStructureArrays(CodeGenHelper &Builder, ArrayRef<Symbol *> Symbols) {
  // A single structure gets its handle stored into its variable at the start of the shader, and
  // its loads stay. For an array nothing is stored: each load of an element is replaced by a
  // handle that is made at the access.
  for (const Symbol *Sym : Symbols) {
    GlobalVariable *Variable = Builder.getModule()->getNamedGlobal(Sym->name);
    if (!Variable || !Sym->has(SymbolFlag::isUsed))
      continue;
    if (!Variable->getValueType()->isArrayTy()) {
      // A null address stands for element 0, the only one there is.
      Value *First = ConstantPointerNull::get(Builder.mInt32Ty->getPointerTo());
      Builder.createStore(createHandle(Builder, *Sym, Variable, First, Builder.mEntryInsertPoint),
                          Variable, Builder.mEntryInsertPoint);
      continue;
    }
    // Must come before the accesses are collected, because the bodies that are taken in bring
    // accesses of their own.
    takeInReaders(*Variable);
    // Collected first, since createHandle makes new users of the variable, which would disturb a
    // walk over its users.
    SmallVector<GetElementPtrInst *, 8> Accesses;
    for (User *U : Variable->users())
      RTCodeGenHelper::collectAccelStructGeps(U, Accesses);
    for (GetElementPtrInst *Access : Accesses) {
      Value *Element = RTCodeGenHelper::createAccelStructIndexGep(Access);
      // Right behind the access, the handle comes before everything that uses the access.
      Instruction *Next = Access->getNextNode();
      Value *Handle = createHandle(Builder, *Sym, Variable, Element, Next);
      // A function may have taken the address. It reads the handle in a variable of its caller's,
      // so that the set is known when the function has taken the place of the call.
      auto IsLoad = [](const Use &U) { return isa<LoadInst>(U.getUser()); };
      if (!all_of(Access->uses(), IsLoad)) {
        // At the front of the entry block the variable is allocated once per call of the function,
        // even when the access is in a loop. It has the access's address space, because a
        // replacement must have the same pointer type.
        Instruction *First = &Access->getFunction()->getEntryBlock().front();
        auto *Copy = new AllocaInst(Handle->getType(), Access->getAddressSpace(), "", First);
        Builder.createStore(Handle, Copy, Next);
        Access->replaceUsesWithIf(Copy, [&](const Use &U) { return !IsLoad(U); });
      }
      // Only loads are left as users by now, which the cast relies on. Each is erased during the
      // walk, so the iterator has to move on first.
      for (User *U : make_early_inc_range(Access->users())) {
        U->replaceAllUsesWith(Handle);
        cast<LoadInst>(U)->eraseFromParent();
      }
    }
  }
}

} // namespace zcc
