//===- MeshShaders.cpp - Payload, outputs and counts of mesh shaders --------===//
//
// A task shader hands a payload to the mesh shaders that it starts. The driver gives
// both a buffer for it. Shaders see a global, and all its uses move to the buffer at the
// end. Vertices and primitives are written by calls that name their number.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/MeshShaders.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/Marks.h"
#include "Frontend/Builder/OperandValues.h"
#include "Optimizer/Support/ConstantExpressions.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/SetVector.h"

using namespace llvm;

namespace zcc {

/// A value of the hardware, read once at the start of the current function.
Value *getSemanticValue(CodeGenHelper &Builder, uint32_t Semantic) {
  // The function is part of the key because an instruction can't be used in another function. V
  // refers into the map, so nothing may be added to the map before V is set.
  Value *&V = Builder.mSemanticValues[{Builder.mCurrentFunction, Semantic}];
  if (!V) {
    Function *Read = zgpu::Intrinsic::getDeclaration(
        Builder.getModule(), zgpu::Intrinsic::zgpu_iget_system_semantic, Builder.mInt32Ty);
    auto *Call = CallInst::Create(Read, ConstantInt::get(Builder.mInt32Ty, Semantic));
    Call->setDoesNotThrow();
    // The entry block dominates the others, so the value can be used again wherever the next
    // request comes from.
    V = Builder.insertInEntryBlock(Call);
  }
  return V;
}

void storeNumWorkGroupsFromSemantics(CodeGenHelper &Builder, Value *Destination, bool IsTask) {
  // Three numbers in a row are read, one for each dimension: 223 to 225 for a task shader, 236 to
  // 238 otherwise.
  const uint32_t First = IsTask ? 223 : 236;
  // The entry block must have its terminator by now, as the reads and the store go in front of it.
  Instruction *Before = Builder.mCurrentFunction->getEntryBlock().getTerminator();
  Value *Counts = UndefValue::get(Builder.mInt32x3Ty);
  for (unsigned D = 0; D < 3; ++D)
    Counts = Builder.insertElementAt(
        Counts,
        Builder.callIntrinsic(zgpu::Intrinsic::zgpu_iget_system_semantic, Builder.mInt32Ty,
                              ConstantInt::get(Builder.mInt32Ty, First + D), Before),
        D, Before);
  Builder.createStore(Counts, Destination, Before);
}

/// The number of the work group, for code in front of the start-up code that would set it.
Value *loadWorkGroupId(CodeGenHelper &Builder) {
  auto *GV = cast<GlobalVariable>(
      Builder.getModule()->getOrInsertGlobal("gl_WorkGroupID", Builder.mInt32x3Ty));
  // A global that was just inserted is a mere declaration. The initializer makes it a definition.
  if (!GV->hasInitializer())
    GV->setInitializer(Constant::getNullValue(GV->getValueType()));
  // This is a reference, so the fill below clears the ids in mCSData itself and not in a copy.
  Value *(&Ids)[3] = Builder.mCSData->GroupIds;
  generateComputeBuiltin(Builder, EvqWorkGroupID, GV, nullptr, false);
  // They may stand in a function that `main` calls last.
  std::fill(std::begin(Ids), std::end(Ids), nullptr);
  return Builder.createLoad(GV);
}

// Branches around Action, so that it runs in the invocation with local index 0, and with several
// views in view 0 alone. Action must not be in a block yet. Afterwards the footer is the insertion
// point and has no terminator; when it is recorded, finalizeMeshShader gives it one if it still
// lacks it.
void emitInFirstInvocation(CodeGenHelper &Builder, StringRef Name, Instruction *Action,
                           bool Multiview, bool RecordFooter) {
  BasicBlock *Body = Builder.createBasicBlock(Name + "_body"),
             *Footer = Builder.createBasicBlock(Name + "_footer");
  auto IsZero = [&](uint32_t Semantic) {
    return Builder.createCmp(CmpInst::ICMP_EQ, Builder.mConstI32Zero,
                             getSemanticValue(Builder, Semantic));
  };
  Value *Condition = IsZero(zgpu::Semantic::LocalInvocationIndex);
  if (Multiview && Builder.getCompileData().NumViews >= 2)
    Condition = Builder.createBinaryOp(Instruction::And, Condition, IsZero(zgpu::Semantic::ViewId));
  BasicBlock *From = Builder.getCurrentBlock();
  Builder.createCondBranch(From, Body, Footer, Condition);
  // The mark is put on the branch itself, so the branch has to be created first.
  setPreserveCfg(Builder, From->getTerminator());

  Builder.setInsertBlock(Body);
  Builder.insertInstruction(Action);
  Builder.createBranch(Footer);
  setPreserveCfg(Builder, Body->getTerminator());
  Builder.setInsertBlock(Footer);
  if (RecordFooter)
    Builder.mMeshExitBlocks.push_back(Footer);
}

//===----------------------------------------------------------------------===//
// Outputs
//===----------------------------------------------------------------------===//

void emitMeshPrimitiveIndices(CodeGenHelper &Builder, Operand *Indices, Operand *PrimitiveIndex) {
  static constexpr unsigned NumIndices[] = {0, 2, 3, 1}; // nothing, lines, triangles, points
  LLVMOperand Record = Builder.getOperandValue(Indices);
  // The intrinsic takes the number of the primitive, three vertex indices, the chunk and a zero.
  Value *Arguments[6] = {Builder.getOperandValue(PrimitiveIndex).mValues[0]};
  const unsigned Count = NumIndices[Builder.mMSMetaInfo.topology];
  // Indices that the topology doesn't have are passed as zero and not read from the record. A line
  // uses two, so its third one is zero.
  for (unsigned I = 0; I < 3; ++I)
    Arguments[1 + I] = I < Count ? Record.mValues[I] : Builder.mConstI32Zero;
  Arguments[4] = getSemanticValue(Builder, zgpu::Semantic::MeshChunkId);
  Arguments[5] = Builder.mConstI32Zero;
  Builder.callIntrinsic(zgpu::Intrinsic::zgpu_mesh_emit_indices, {}, Arguments);
}

void setMeshPrimitiveSpecialAttribute(CodeGenHelper &Builder, Operand *V, Operand *PrimitiveIndex,
                                      uint32_t Semantic) {
  LLVMOperand Record = Builder.getOperandValue(V);
  assert(Record.mSize == 1 && "rti/vpi/vrs/vis should all be scalars");
  Value *Attribute = Record.mValues[0];
  // Zero extension makes true 1; sign extension would make it -1.
  if (Attribute->getType()->isIntegerTy(1))
    Attribute = Builder.createCast(Instruction::ZExt, Attribute, Builder.mInt32Ty);
  if (Semantic == zgpu::Semantic::ShadingRate)
    Attribute = convertShadingRateOutput(Builder, Attribute);
  Value *Index = Builder.getOperandValue(PrimitiveIndex).mValues[0];
  // The intrinsic is overloaded by the types of the attribute and the index, so the attribute is
  // passed without a cast to a common type.
  Builder.callIntrinsic(
      zgpu::Intrinsic::zgpu_set_mesh_special_attr, {Attribute->getType(), Index->getType()},
      {ConstantInt::get(Builder.mInt32Ty, Semantic), Attribute, Index,
       getSemanticValue(Builder, zgpu::Semantic::MeshChunkId), Builder.mConstI32Zero});
}

static uint64_t countMeshElements(const Type *Ty) {
  // Vectors and scalars count as one: [2 x [3 x <4 x float>]] has 6 elements.
  uint64_t Count = 1;
  for (; Ty->isArrayTy(); Ty = Ty->getArrayElementType())
    Count *= Ty->getArrayNumElements();
  return Count;
}

/// Which element an address chooses in a variable. They are counted as they lie in memory; a matrix
/// has one for each column.
static Value *getMeshElementOffset(CodeGenHelper &Builder, Value *Address) {
  Value *Offset = Builder.mConstI32Zero;
  // The walk goes from the last address step back to the variable. Each step adds its share, so
  // the direction doesn't change the sum. It ends at the first value that isn't an address
  // computation, such as a cast.
  for (auto *Step = dyn_cast<GEPOperator>(Address); Step;
       Step = dyn_cast<GEPOperator>(Step->getPointerOperand())) {
    Type *Ty = Step->getSourceElementType();
    // The first index of a step moves by whole objects and isn't counted. In [3 x [4 x <4 x
    // float>]], the indices 2 and 1 give 2 * 4 + 1 = 9.
    for (Value *Index : drop_begin(Step->indices())) {
      assert(!Ty->isStructTy() && "Not expecting aggregate type at this point");
      // An index into a vector chooses a component, which isn't part of the element number.
      if (!Ty->isArrayTy())
        break;
      Ty = Ty->getArrayElementType();
      if (auto *Known = dyn_cast<Constant>(Index); Known && Known->isZeroValue())
        continue;
      // Indices may have other widths, but the sum is made with 32 bits.
      Index = Builder.createImplicitCast(Index, Builder.mInt32Ty, true, true);
      if (uint64_t Count = countMeshElements(Ty); Count != 1)
        Index = Builder.createBinaryOp(Instruction::Mul, Index,
                                       ConstantInt::get(Builder.mInt32Ty, Count));
      // The first index that counts replaces the zero, which saves an addition.
      Offset = Offset == Builder.mConstI32Zero
                   ? Index
                   : Builder.createBinaryOp(Instruction::Add, Offset, Index);
    }
  }
  return Offset;
}

/// Intrinsics take addresses of scalars and vectors only.
static Value *castToElement(CodeGenHelper &Builder, Value *Address) {
  Type *Ty = Address->getType()->getPointerElementType();
  if (!Ty->isArrayTy())
    return Address;
  // Nested arrays are peeled down to the vector or scalar inside, and the address space is kept.
  while (Ty->isArrayTy())
    Ty = Ty->getArrayElementType();
  return Builder.createCast(Instruction::BitCast, Address,
                            Ty->getPointerTo(Address->getType()->getPointerAddressSpace()));
}

void storeMeshOutputAttribute(CodeGenHelper &Builder, Operand *Destination, Operand *V,
                              Operand *Index, bool IsPerVertex) {
  LLVMOperand Record = Builder.getOperandValue(V);
  Value *Address = Destination->getAddress();
  Value *Vector = Address, *Component = nullptr; // one that a variable index chooses
  // If the address doesn't choose a component with a variable index, Vector remains the address
  // and Component remains null.
  splitVectorElementAddress(Builder, Address, Vector, Component);
  Address = Vector;
  // This must come before the cast below. The walk follows address steps only, so it would stop at
  // the cast at once and return zero.
  Value *Element = getMeshElementOffset(Builder, Address);
  Address = castToElement(Builder, Address);
  Value *Number = Builder.getOperandValue(Index).mValues[0];
  const unsigned Columns = V->isMatrix() ? Record.mColSize : 1;
  // Values that aren't matrices are treated as a single column. A size of zero counts as one
  // component.
  const unsigned Rows = V->isMatrix() ? Record.mRowSize : std::max(Record.mSize, 1);
  for (unsigned I = 0; I < Columns * Rows; ++I) {
    // The fragment shader may read a relaxed number with 32 bits.
    if (Record.mValues[I]->getType()->isIntegerTy(16) && !V->isUint())
      Record.mValues[I] =
          Builder.createCast(Instruction::SExt, Record.mValues[I], Builder.mInt32Ty);
    const unsigned Row = I % Rows;
    // The swizzle redirects components: a store to .zx sends value 0 to component 2 and value 1 to
    // component 0. NoComponent stands for the row's own number, and columns of a matrix are
    // written whole.
    const uint32_t Selector = V->isMatrix() ? NoComponent : Destination->mSwizzle[Row];
    // Columns after the first are elements that follow. With three rows, value 4 belongs to column
    // 1 and row 1.
    Value *Column = I < Rows ? Element
                             : Builder.createBinaryOp(Instruction::Add, Element,
                                                      ConstantInt::get(Builder.mInt32Ty, I / Rows));
    // One call is made for each component. A component chosen by a variable index has priority
    // over the swizzle.
    Builder.callIntrinsic(
        zgpu::Intrinsic::zgpu_set_mesh_attr,
        {Address->getType(), Record.mValues[I]->getType(), Number->getType()},
        {Address, Record.mValues[I], Number, Column,
         Component ? Component
                   : ConstantInt::get(Builder.mInt32Ty, Selector == NoComponent ? Row : Selector),
         getSemanticValue(Builder, zgpu::Semantic::MeshChunkId),
         ConstantInt::get(Builder.mInt32Ty, IsPerVertex), Builder.mConstI32Zero});
  }
}

//===----------------------------------------------------------------------===//
// Payload
//===----------------------------------------------------------------------===//

GlobalVariable *createMeshPayloadGlobal(CodeGenHelper &Builder, PointerType *Ty) {
  Type *PayloadTy = Ty->getPointerElementType();
  // The global holds the place of the buffer until finalizeMeshShader moves its uses there and
  // erases it. The number in the name is the count before this one is added, so the first is
  // MeshPayLoad0.
  Builder.mMeshPayloads.push_back(new GlobalVariable(
      *Builder.getModule(), PayloadTy, false, GlobalValue::PrivateLinkage,
      Constant::getNullValue(PayloadTy), "MeshPayLoad" + Twine(Builder.mMeshPayloads.size()),
      nullptr, GlobalValue::NotThreadLocal, zgpu::AddressSpace::Global));
  return Builder.mMeshPayloads.back();
}

/// Marks loads of what the task shader wrote: it is the same for all invocations.
static void markPayloadLoads(Value *Address) {
  SmallVector<Value *, 16> Worklist = {Address};
  MDNode *Mark = nullptr;
  while (!Worklist.empty())
    for (User *U : Worklist.pop_back_val()->users()) {
      // Constant expressions are followed as well as instructions. Phis and selects aren't, so the
      // walk can't run in circles.
      if (isa<GEPOperator>(U) || isa<BitCastOperator>(U) || isa<AddrSpaceCastInst>(U)) {
        Worklist.push_back(U);
      } else if (auto *Load = dyn_cast<LoadInst>(U)) {
        // The node is made for the first load and shared by the others.
        if (!Mark)
          Mark = MDNode::get(U->getContext(), ConstantAsMetadata::get(ConstantInt::get(
                                                  Type::getInt32Ty(U->getContext()), 0)));
        Load->setMetadata(zgpu::ModuleName::ReadOnlyGlobalUniformLoad, Mark);
      }
    }
}

static void lowerMeshPayload(CodeGenHelper &Builder, GlobalVariable *Payload, bool IsMesh) {
  // The walk starts at the global, so it has to be done while the uses still belong to it. A task
  // shader writes the payload itself, so its loads get no mark.
  if (IsMesh)
    markPayloadLoads(Payload);
  // A constant can't refer to the result of a call, so constant expressions become instructions
  // first. The assertion in the loop relies on this.
  zgpu::materializeConstantUsers(*Payload);
  const DataLayout &DL = Builder.getModule()->getDataLayout();
  Constant *Size = ConstantInt::get(Builder.mInt32Ty, DL.getTypeAllocSize(Payload->getValueType()));
  // The buffer is fetched once for each function that uses the payload.
  DenseMap<Function *, Value *> Buffers;
  // Setting a use takes it out of the list that is being walked, so the iterator must have moved
  // on before.
  for (Use &U : make_early_inc_range(Payload->uses())) {
    auto *I = dyn_cast<Instruction>(U.getUser());
    assert(I && "this should be instruction");
    // getSemanticValue looks up and inserts its read by the current function, so this has to be
    // set before the call below.
    Builder.mCurrentFunction = I->getFunction();
    Value *&Buffer = Buffers[Builder.mCurrentFunction];
    if (!Buffer) {
      Type *BytePtrTy = Builder.mInt8Ty->getPointerTo(zgpu::AddressSpace::Global);
      Value *Invocation = IsMesh ? nullptr : getSemanticValue(Builder, zgpu::Semantic::MeshChunkId);
      Instruction *Before = Builder.mCurrentFunction->getEntryBlock().getFirstNonPHIOrDbg();
      // The call for a task shader takes the chunk as an argument and must stand behind its read.
      // In a mesh shader it goes to the start of the entry block. Either way it comes early enough
      // for the uses in later blocks.
      if (Invocation)
        Before = cast<Instruction>(Invocation)->getNextNode();
      CallInst *Call = IsMesh
                           ? Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_ms_mesh_payload_buffer,
                                                   BytePtrTy, Size, Before)
                           : Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_as_mesh_payload_buffer,
                                                   BytePtrTy, {Size, Invocation}, Before);
      // The call just yields an address, so equal calls can be merged and it doesn't hold up loads
      // and stores around it.
      Call->setDoesNotAccessMemory();
      // The buffer gets the pointer type of the global, so the users need no change.
      Buffer = Builder.createCast(Instruction::BitCast, Call, Payload->getType(), 0, "", Before);
    }
    U.set(Buffer);
  }
  // A global can be erased once it has no uses left. The pointer in mMeshPayloads dangles from
  // here until finalizeMeshShader clears the list.
  Payload->eraseFromParent();
}

/// Starting the mesh shaders ends the invocation. When a function does that, its callers return,
/// too.
static void returnFromCallers(CodeGenHelper &Builder) {
  const Function *Main = Builder.mMainEntryBB->getParent();
  // The set keeps the order of insertion and drops duplicates, so it also serves as the worklist
  // below.
  SmallSetVector<Function *, 4> Functions;
  for (BasicBlock *Footer : Builder.mMeshExitBlocks)
    if (Footer->getParent() != Main)
      Functions.insert(Footer->getParent());
  // If the mesh shaders are started from main alone, there are no callers to deal with and no flag
  // is needed.
  if (Functions.empty())
    return;

  auto *HasEnded =
      new GlobalVariable(*Builder.getModule(), Builder.mInt1Ty, false, GlobalValue::PrivateLinkage,
                         ConstantInt::getFalse(Builder.getContext()), "hasEnded");
  // The flag is set in front of the terminator, so the footers must have theirs by now.
  for (BasicBlock *Footer : Builder.mMeshExitBlocks)
    if (Footer->getParent() != Main)
      Builder.createStore(ConstantInt::getTrue(Builder.getContext()), HasEnded,
                          Footer->getTerminator());
  // The size is read again in each round because callers are added on the way. Main is left out,
  // since the flag needs no test beyond it. Functions that call each other end up in the set once.
  for (unsigned I = 0; I != Functions.size(); ++I)
    for (User *U : Functions[I]->users()) {
      // These functions may be used by calls only; the cast fails on an address that is stored or
      // passed on.
      auto *Call = cast<CallInst>(U);
      Function *Caller = Call->getFunction();
      if (Caller != Main)
        Functions.insert(Caller);
      BasicBlock *Exit = &*find_if(
          *Caller, [](const BasicBlock &Block) { return isa<ReturnInst>(Block.getTerminator()); });
      // A call isn't a terminator, so an instruction follows it. That one and the rest of the
      // block move to After.
      BasicBlock *Before = Call->getParent(), *After = Before->splitBasicBlock(Call->getNextNode());
      // The split leaves a plain branch to After. A conditional one replaces it, and the flag is
      // loaded behind the call, so that it shows what the callee has stored.
      Instruction *End = Before->getTerminator();
      BranchInst::Create(Exit, After, Builder.createLoad(HasEnded, "", End), End);
      End->eraseFromParent();
    }
}

// The order matters: returnFromCallers stores in front of the terminators of the footers and looks
// at those of other blocks, so the missing ones are added first. The payloads follow once the
// control flow is settled.
void finalizeMeshShader(CodeGenHelper &Builder, bool IsMesh) {
  // A footer that was left open branches to the last block of its function.
  for (BasicBlock *Footer : Builder.mMeshExitBlocks)
    if (!Footer->getTerminator())
      BranchInst::Create(&Footer->getParent()->back(), Footer);
  returnFromCallers(Builder);
  for (GlobalVariable *Payload : Builder.mMeshPayloads)
    lowerMeshPayload(Builder, Payload, IsMesh);
  // The globals are gone, so the list must not keep pointers to them.
  Builder.mMeshPayloads.clear();
}

} // namespace zcc
