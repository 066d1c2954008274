//===- LowerMeshIntrinsics.cpp - Task and mesh shaders meet their buffers -===//
//
// Front ends call intrinsics for what only these shaders have: the payload, the vertices
// and primitives that they make, the number of a work group. All of it becomes accesses to
// the driver's buffers and constants.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Program/Mesh/MeshOutputs.h"
#include "Program/Mesh/Passes.h"
#include "Request/CompileData.h"
#include "Request/StructuredOptions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/GlobalStatus.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

// Rewrites the calls by which shaders reach payloads, group numbers, the draw index, mesh outputs
// and attributes of primitives into accesses to driver buffers, constants and registers. Each run
// makes a Lowering, which first walks the whole module, collects the calls and tells Outputs about
// counts and special attributes. Then Outputs is initialized, except in a fragment shader, and the
// calls are lowered in the order in which they were found. What a shader reads comes mostly
// through Stage, what it writes goes through Outputs, and both rest on the same updater. A mesh
// shader loses its leftover register outputs at the end.
class LowerMeshIntrinsics : public ModulePass {
public:
  static char ID;
  explicit LowerMeshIntrinsics(ModuleUpdaterHelper &Updater) : ModulePass(ID), Updater(Updater) {}
  StringRef getPassName() const override { return "Lower Mesh Intrinsics Pass for ZGPU"; }
  bool runOnModule(Module &M) override;

private:
  ModuleUpdaterHelper &Updater;
};

/// The lowering of one module.
class Lowering {
public:
  explicit Lowering(ModuleUpdaterHelper &Updater) : Stage(Updater), Outputs(Stage) {}
  void run();

private:
  Value *getReplacement(CallInst &Call);
  Value *getSystemValue(uint32_t Semantic);
  Value *getPayload(CallInst &Call, bool IsTask);
  Value *loadPrimitiveAttribute(CallInst &Call);
  Value *getPrimitiveId();
  Value *getDrawIndex(CallInst &Call);

  // Has to stay in front of Outputs: members are constructed in the order of their declaration,
  // and Outputs is constructed from Stage.
  MeshStage Stage;
  MeshOutputs Outputs;
  // Null until the first load of a primitive's attribute asks for it; then shared by all later
  // ones.
  Value *PrimitiveId = nullptr;
};

char LowerMeshIntrinsics::ID;

} // namespace

// The lowering works on the module behind the updater, so M has to be that one. It reports a
// change even if no call was found.
bool LowerMeshIntrinsics::runOnModule(Module &M) {
  Lowering(Updater).run();
  return true;
}

/// Calls have written the outputs to buffers. As in other stages the shader ends with writing them
/// to registers, too, which nobody takes; the variables behind these hold nothing else.
static void removeRegisterOutputs(Module &M) {
  for (Function &F : M)
    for (Instruction &I : make_early_inc_range(instructions(F)))
      switch (getIntrinsicID(&I)) {
      case Intrinsic::zgpu_global_fset_reg:
      case Intrinsic::zgpu_global_iset_reg:
      case Intrinsic::zgpu_global_scalar_fset_reg:
      case Intrinsic::zgpu_global_scalar_iset_reg:
        // Taken before the write is erased, since the value can only be cleaned up once this use
        // is gone. It stays if something else still uses it.
        Value *Written = cast<CallInst>(I).getArgOperand(1);
        I.eraseFromParent();
        RecursivelyDeleteTriviallyDeadInstructions(Written);
      }
  // This comes after the register writes are gone, because the loads that fed them would make each
  // variable count as read.
  SmallPtrSet<const Value *, 8> Unread;
  for (const GlobalVariable &G : M.globals()) {
    GlobalStatus Status;
    // A true result from analyzeGlobal means that some use of the address can't be followed. Such
    // a variable may be read in a way not seen here, so its stores stay.
    if (!G.getAddressSpace() && !GlobalStatus::analyzeGlobal(&G, Status) && !Status.IsLoaded)
      Unread.insert(&G);
  }
  for (Function &F : M)
    for (Instruction &I : make_early_inc_range(instructions(F)))
      if (auto *Store = dyn_cast<StoreInst>(&I);
          Store && Unread.contains(getUnderlyingObject(Store->getPointerOperand(), 0)))
        Store->eraseFromParent();
}

void Lowering::run() {
  // The calls are collected before anything changes, because lowering inserts and erases
  // instructions, which would disturb the walk. It also lets Outputs hear of all counts and
  // special attributes before initialize.
  SmallVector<CallInst *, 32> Calls;
  for (Function &F : Stage.M)
    for (Instruction &I : instructions(F))
      switch (getIntrinsicID(&I)) {
      case Intrinsic::zgpu_set_mesh_special_attr:
        Outputs.noteSpecialAttribute(cast<CallInst>(I));
        Calls.push_back(cast<CallInst>(&I));
        break;
      case Intrinsic::zgpu_set_mesh_primitives_vertices_counts:
      case Intrinsic::zgpu_store_ms_payload_counters:
        Outputs.noteCounts(cast<CallInst>(I));
        [[fallthrough]];
      case Intrinsic::zgpu_iget_system_semantic:
      case Intrinsic::zgpu_get_as_mesh_payload_buffer:
      case Intrinsic::zgpu_get_mesh_draw_index:
      case Intrinsic::zgpu_get_mesh_global_group_id:
      case Intrinsic::zgpu_get_ms_mesh_payload_buffer:
      case Intrinsic::zgpu_load_prim_attr:
      case Intrinsic::zgpu_mesh_emit_indices:
      case Intrinsic::zgpu_set_mesh_attr:
        Calls.push_back(cast<CallInst>(&I));
      }
  // A fragment shader gets here for the attributes of primitives that it loads; it has no mesh
  // outputs to set up.
  if (Stage.stage != Stage::Fragment)
    Outputs.initialize();
  // Rest is a view into Calls, which keeps the pointers of erased calls. Each round therefore has
  // to step past what it erases and must not look back.
  for (ArrayRef<CallInst *> Rest = Calls; !Rest.empty();) {
    CallInst *Call = Rest.front();
    if (getIntrinsicID(Call) == Intrinsic::zgpu_set_mesh_attr) {
      // One store can cover several neighbouring calls. If the count is 3, the first three calls
      // are stored together and erased, and the loop goes on with the fourth. A count of 0 would
      // never end the loop.
      const size_t Count = Outputs.countComponents(Rest);
      Outputs.storeAttribute(Rest.take_front(Count));
      for (CallInst *Component : Rest.take_front(Count))
        Component->eraseFromParent();
      Rest = Rest.drop_front(Count);
      continue;
    }
    Rest = Rest.drop_front();
    Value *New = getReplacement(*Call);
    if (New)
      Call->replaceAllUsesWith(New);
    // Only now, since the replacement code is inserted in front of the call and reads its
    // operands.
    Call->eraseFromParent();
  }
  if (Stage.stage == Stage::Mesh)
    removeRegisterOutputs(Stage.M);
}

/// The value in place of a call; null for those that write something.
Value *Lowering::getReplacement(CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_iget_system_semantic:
    // The cast demands a constant: the semantic has to be known at compile time.
    return getSystemValue(cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue());
  case Intrinsic::zgpu_get_mesh_global_group_id:
    return Stage.getGlobalGroupId(cast<ConstantInt>(Call.getArgOperand(1))->getZExtValue());
  case Intrinsic::zgpu_get_as_mesh_payload_buffer:
    return getPayload(Call, true);
  case Intrinsic::zgpu_get_ms_mesh_payload_buffer:
    return getPayload(Call, false);
  case Intrinsic::zgpu_get_mesh_draw_index:
    return getDrawIndex(Call);
  case Intrinsic::zgpu_load_prim_attr:
    return loadPrimitiveAttribute(Call);
  case Intrinsic::zgpu_mesh_emit_indices:
    Outputs.storeIndices(Call);
    return nullptr;
  case Intrinsic::zgpu_set_mesh_primitives_vertices_counts:
    Outputs.storeCounts(Call);
    return nullptr;
  case Intrinsic::zgpu_set_mesh_special_attr:
    Outputs.storeSpecialAttribute(Call);
    return nullptr;
  case Intrinsic::zgpu_store_ms_payload_counters:
    Outputs.storePayloadCounters(Call);
    return nullptr;
  }
  llvm_unreachable("not collected");
}

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

Value *Lowering::getSystemValue(uint32_t Semantic) {
  switch (Semantic) {
  case Semantic::LocalInvocationIndex:
    return Stage.getLocalLinearId();
  case Semantic::ViewId:
    // A read that is still here gets view 0. When MeshMultiViewExpansion expands a shader, it puts
    // the view of its loop in place of these reads.
    return ConstantInt::get(Type::getInt32Ty(Stage.M.getContext()), 0);
  case Semantic::MeshChunkId:
    return Stage.getChunkLinearWorkgroupId();
  case Semantic::NumTaskGroups:
  case Semantic::NumTaskGroups + 1:
  case Semantic::NumTaskGroups + 2:
    // The three semantics of a count are consecutive, so the difference is the dimension:
    // NumTaskGroups + 2 asks for dimension 2. Task and mesh groups share the same source.
    return Stage.getGroupCount(Semantic - Semantic::NumTaskGroups);
  case Semantic::NumMeshGroups:
  case Semantic::NumMeshGroups + 1:
  case Semantic::NumMeshGroups + 2:
    return Stage.getGroupCount(Semantic - Semantic::NumMeshGroups);
  }
  llvm_unreachable("other semantics are not used yet");
}

/// A mesh shader finds the payload of the task that has started it.
Value *Lowering::getPayload(CallInst &Call, bool IsTask) {
  IRBuilder<> Builder(&Call);
  // Operand 0 is the distance between two payloads: group 3 with a distance of 256 starts at
  // offset 768. Task and mesh shader have to agree on it, or the mesh shader reads at the wrong
  // place.
  Value *Group = IsTask ? Call.getArgOperand(1) : Stage.getConstant(MeshConstant::ASChunkGroupID);
  return Stage.getPointer(
      Builder, IsTask ? MeshConstant::ASPayloadBufBase : MeshConstant::MSPayloadBufBase,
      Builder.CreateMul(Group, Call.getArgOperand(0)), Call.getType()->getPointerElementType());
}

/// The number of the primitive that a fragment belongs to: a varying that the hardware writes.
Value *Lowering::getPrimitiveId() {
  // A second call must not add another variable and symbol record for the same input.
  if (PrimitiveId)
    return PrimitiveId;
  auto *Place = mdconst::dyn_extract_or_null<ConstantInt>(
      Stage.M.getModuleFlag(ModuleName::MeshprimidVpcIndex));
  assert(Place && "the linker hasn't placed the primitive's number");
  uint32_t K = Place->getZExtValue();
  Type *Int32 = Type::getInt32Ty(Stage.M.getContext());
  // The variable is never given a value. It stands for the input in the symbol record and in the
  // register operand made from it.
  auto *Global = new GlobalVariable(Stage.M, Int32, false, GlobalValue::ExternalLinkage,
                                    UndefValue::get(Int32), ModuleName::MeshPrimitiveID);
  Stage.Updater.addSymbolRecord(Global, LGT_INTERPOLATED_VARYING, 1,
                                LocationField::makeFlatInput(K),
                                makeIntegerIdWord(Semantic::MeshPrimitiveId));
  // The code goes to the start of the entry function rather than to the call that asked first, so
  // that the cached value is available to later calls in other branches, too.
  Instruction *Start = Stage.getEntryInsertPoint();
  IRBuilder<> Builder(Start);
  Value *Register = Stage.Updater.createAddressOperand(Global, 1, Start, 0, true).mValues[0];
  Value *Bits = Stage.Updater.emitIntrinsicCall(
      Intrinsic::zgpu_interpolate, {Register->getType()},
      {Builder.getInt32(0), Register, Builder.getInt32(K), Builder.getInt32(2),
       UndefValue::get(FixedVectorType::get(Builder.getFloatTy(), 2))},
      "", Start);
  // The interpolated result carries the bits of an integer, so they are reinterpreted; a numeric
  // conversion would change the number.
  return PrimitiveId = Builder.CreateBitCast(Bits, Int32);
}

Value *Lowering::loadPrimitiveAttribute(CallInst &Call) {
  constexpr uint32_t LocationBytes = 16, ComponentBytes = 4;
  auto *Stride = mdconst::dyn_extract_or_null<ConstantInt>(
      Stage.M.getModuleFlag(ModuleName::MfsPrimattrstride));
  assert(Stride && "the linker hasn't placed the attributes of primitives");
  Value *Primitive = getPrimitiveId();
  IRBuilder<> Builder(&Call);
  // The offset is primitive * stride + operand 1 + operand 2 * 16 + operand 3 * 4, in bytes.
  // Primitive 2 with a stride of 48, operand 1 of 16, location 1 and component 3 gives 96 + 16 +
  // 16 + 12 = 140.
  Value *Offset = Builder.CreateMul(Primitive, Builder.getInt32(Stride->getZExtValue()));
  Offset = Builder.CreateAdd(Offset, Call.getArgOperand(1));
  Offset = Builder.CreateAdd(
      Offset, Builder.CreateMul(Call.getArgOperand(2), Builder.getInt32(LocationBytes)));
  Offset = Builder.CreateAdd(
      Offset, Builder.CreateMul(Call.getArgOperand(3), Builder.getInt32(ComponentBytes)));
  // Mesh shaders store halves as floats.
  Type *Stored = Call.getType()->isHalfTy() ? Builder.getFloatTy() : Call.getType();
  Value *Pointer = Stage.getPointer(Builder, MeshConstant::MSPrimitiveAttrBufBase, Offset, Stored);
  // Only a half is really converted here. For other types, integers included, source and target
  // type are the same and CreateFPCast hands the loaded value back as it is.
  return Builder.CreateFPCast(Builder.CreateAlignedLoad(Stored, Pointer, Align(ComponentBytes)),
                              Call.getType());
}

/// The driver keeps it in a register.
Value *Lowering::getDrawIndex(CallInst &Call) {
  constexpr uint32_t DrawIndexBuffer = 64;
  std::optional<HardwareBufferRecord> Buffer =
      findHardwareBuffer(*Stage.Updater.getCompileData(), DrawIndexBuffer);
  assert(Buffer && Buffer->bufferLocation == BufferLocation::InRegisters &&
         "Failed to convert drawId in MS into shared constant");
  // Offset and size count registers of four bytes, hence the limit in bytes divided by 4. The sum
  // is made in 64 bits so that it can't wrap around and pass the check.
  assert(uint64_t(Buffer->bufferOffset) + Buffer->bufferSize <=
             getChipValue(ChipValue::ZV_MAX_HW_SHARED_CONSTANTS_SIZE_IN_BYTES) / 4 &&
         "Exceeds SC limit");
  IRBuilder<> Builder(&Call);
  Type *Registers = FixedVectorType::get(Builder.getInt32Ty(), Buffer->bufferSize);
  // Reads the whole buffer as one vector, as long as the record says; the draw index is its first
  // element.
  Value *All = Stage.Updater.emitIntrinsicCall(
      Intrinsic::zgpu_iget_sc_reg, {Registers, Call.getArgOperand(0)->getType()},
      {Call.getArgOperand(0), Builder.getInt32(Buffer->bufferOffset),
       Builder.getInt32(Buffer->bufferSize)},
      "", &Call);
  return Builder.CreateExtractElement(All, Builder.getInt32(0));
}

ModulePass *createLowerMeshIntrinsicsPass(ModuleUpdaterHelper &Updater) {
  return new LowerMeshIntrinsics(Updater);
}

} // namespace zcc
