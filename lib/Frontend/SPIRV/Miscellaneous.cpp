//===- Miscellaneous.cpp - Undefined values, helpers, mesh tasks ------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Kill.h"
#include "Frontend/Builder/MeshShaders.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Symbols/SPIRVSymbolType.h"

using namespace llvm;

namespace zcc {

bool SPVCodegen::visitMiscellaneous(SPVWords operands, uint32_t opcode) {
  checkSignature(operands, opcode);
  switch (opcode) {
  // An assumption only helps optimization, so dropping it changes no result.
  case OpNop:
  case OpAssumeTrueKHR:
    return true;
  case OpUndef:
    return emitUndef(operands);
  case OpDemoteToHelperInvocationEXT:
    generateDemote(mCGHelper, getHelperInvocationGlobal(mCGHelper));
    return true;
  // A demotion can turn an invocation into a helper midway, so the state is loaded at each query
  // and not kept from the start.
  case OpIsHelperInvocationEXT: {
    const SPVResult R = readResultHeader(operands);
    return setValue(R.id,
                    mCGHelper.createOperand(LLVMOperand(loadHelperInvocation(mCGHelper)), R.flags));
  }
  case OpExpectKHR: {
    const SPVResult R = readResultHeader(operands);
    assert(isSameInMemory(getTypeIdOf(operands[0]), R.typeId) &&
           isSameInMemory(getTypeIdOf(operands[1]), R.typeId) &&
           "a value of another type is expected");
    // The result is the value itself; what is expected is a mere hint. The intrinsic takes
    // scalars, so a vector of three components becomes three calls.
    LLVMOperand Record = mCGHelper.getOperandValue(getIdOperand(operands[0]));
    const LLVMOperand Expected = mCGHelper.getOperandValue(getIdOperand(operands[1]));
    for (int I = 0; I != Record.mSize; ++I) {
      Value *&V = Record.mValues[I];
      // The intrinsic wants both arguments in one type. The two operands may be held in different
      // widths, so the expected one is cast to that of the value.
      V = mCGHelper.callIntrinsic(Intrinsic::expect, V->getType(),
                                  {V, castTo(Expected.mValues[I], V->getType(), true)});
    }
    Record.mMap = nullptr;
    return setValue(R.id, mCGHelper.createOperand(Record, R.flags));
  }
  case OpEmitMeshTasksEXT:
    emitMeshTasks(operands);
    return true;
  case OpSetMeshOutputsEXT:
    setMeshOutputs(operands);
    return true;
  default:
    return reportUnsupportedInstruction(opcode);
  }
}

//===----------------------------------------------------------------------===//
// Undefined values
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitUndef(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  assert(R.type->kind != SPVTypeKind::Void && "a value of no type");
  // The id is noted before the kinds part, so resources are in the set too.
  mNullConstants.insert(R.id); // any value will do
  // Images and samplers are reached through symbols, and an undefined LLVM value has none. A
  // global variable stands in for them, and the id in its name keeps two of them apart: an
  // undefined image with the id 12 is "$DummyImageV12". Combined image samplers are named like
  // images.
  if (R.type->kind == SPVTypeKind::Image || R.type->kind == SPVTypeKind::Sampler ||
      R.type->kind == SPVTypeKind::SampledImage) {
    // Accesses to a resource that nobody binds go away with the link.
    Symbol *Sym = mSymbolManager.createSymbol(
        makeSymbolTypeFromTypeId(mTypeManager, R.typeId, EvqTemporary, EvpqHigh, EvpqHigh), 0);
    Sym->category = 8;
    Sym->name = (R.type->kind == SPVTypeKind::Sampler ? "$DummySamplerV" : "$DummyImageV") +
                std::to_string(R.id);
    llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, false);
    const LLVMOperand Record = declareVariable(mCGHelper, Sym->name, Ty, Sym, Ty);
    Sym->operand = mCGHelper.createOperand(Record, R.flags, Sym);
    // The global is looked up by its name, so this has to follow declareVariable. The metadata
    // lists it for later steps, which can tell it from the shader's real resources by that.
    getModule()
        ->getOrInsertNamedMetadata(zgpu::ModuleName::DummyGlobals)
        ->addOperand(MDNode::get(getModule()->getContext(),
                                 ValueAsMetadata::get(getModule()->getNamedValue(Sym->name))));
    // The result is entered as a symbol and not by setValue, so that later instructions find it as
    // they find a declared resource.
    mSymbols[R.id] = Sym;
    return true;
  }
  // Unlike the resources above, plain values follow the relaxed precision of the shader, so that
  // their type agrees with that of other values.
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, mRelaxedPrecision);
  Operand *O = createValueOperand(UndefValue::get(Ty), R);
  O->set(OperandFlag::Constant);
  return setValue(R.id, O);
}

//===----------------------------------------------------------------------===//
// Mesh tasks
//===----------------------------------------------------------------------===//

/// One invocation starts the mesh shaders for the whole work group.
void SPVCodegen::emitMeshTasks(SPVWords operands) {
  assert(mExecutionModel == ModelTaskEXT && "only task shaders start mesh shaders");
  SmallVector<Value *, 8> Arguments;
  // The order is that of the intrinsic's parameters: three counts, the chunk, then the three
  // numbers of the work group, seven in all.
  for (unsigned I = 0; I != 3; ++I)
    Arguments.push_back(getIndexValue(operands[I])); // relaxed counts have 16 bits
  Arguments.push_back(getSemanticValue(mCGHelper, zgpu::Semantic::MeshChunkId));
  Value *Group = loadWorkGroupId(mCGHelper);
  for (unsigned I = 0; I != 3; ++I)
    Arguments.push_back(mCGHelper.createExtractElement(Group, I));

  Function *Store = zgpu::Intrinsic::getDeclaration(
      getModule(), zgpu::Intrinsic::zgpu_store_ms_payload_counters, {});
  // The call is created outside of any block, and emitInFirstInvocation puts it in place. Its
  // arguments are computed before that, in the code that all invocations run.
  emitInFirstInvocation(mCGHelper, "mesh_emit_task", CallInst::Create(Store, Arguments),
                        /*Multiview=*/false, true);
  // The builder may stand in another block after the conditional call, so the current one is noted
  // before the branch ends it.
  noteCurrentBlock();
  // The instruction ends the invocation, and with it its block.
  mCGHelper.createBranch(mCGHelper.mCurrentExitBB);
}

void SPVCodegen::setMeshOutputs(SPVWords operands) {
  // The intrinsic is declared for the types of both counts, so they needn't be widened or brought
  // to a common type first.
  Value *Vertices = mCGHelper.getOperandAsValue(getIdOperand(operands[0]));
  Value *Primitives = mCGHelper.getOperandAsValue(getIdOperand(operands[1]));
  Function *Set = zgpu::Intrinsic::getDeclaration(
      getModule(), zgpu::Intrinsic::zgpu_set_mesh_primitives_vertices_counts,
      {Vertices->getType(), Primitives->getType()});
  // As with mesh tasks, the call is made by one invocation for the group. Here the invocations go
  // on afterwards, so no branch to the exit follows. The flag for multiview is set in mesh shaders
  // alone.
  emitInFirstInvocation(
      mCGHelper, "mesh_set_output",
      CallInst::Create(
          Set, {Vertices, Primitives, getSemanticValue(mCGHelper, zgpu::Semantic::MeshChunkId)}),
      mExecutionModel == ModelMeshEXT, false);
  noteCurrentBlock();
}

//===----------------------------------------------------------------------===//
// Image processing, clocks
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitReservedInst(SPVWords operands, uint32_t opcode) {
  checkSignature(operands, opcode);
  // This takes the type and the id of the result off the operands. From here on operands[0] is the
  // first one that the instruction works on.
  const SPVResult R = readResultHeader(operands);
  if (opcode == OpReadClockKHR) {
    // The scope selects the clock while code is generated, so it must be a constant. SPIR-V's 1 is
    // the device and 3 the subgroup; they are passed on as 1 and 4.
    const uint64_t Scope = getConstantValue(operands[0]);
    assert((Scope == 1 || Scope == 3) && "unsupported clock scope");
    return setValue(R.id,
                    readShaderClock(mCGHelper, getLLVMTypeForTypeId(mCGHelper, R.typeId, false),
                                    Scope == 1 ? 1 : 4));
  }
  // Weighted sampling and the box filter share this code. They differ in the slots they fill: the
  // first uses three in a row, while the filter puts its last operand into the fifth and leaves
  // the third and fourth null.
  constexpr unsigned SampleOrFilter = 570;
  auto Get = [&](unsigned I) { return getIdOperand(operands[I]); };
  unsigned Code = 0;
  switch (opcode) {
  case OpImageSampleWeightedTESSALY:
    return setValue(R.id, generateImageProcessing(mCGHelper, {Get(0), Get(1), Get(2)},
                                                  SampleOrFilter, R.isRelaxed()));
  case OpImageBoxFilterTESSALY:
    return setValue(R.id,
                    generateImageProcessing(mCGHelper, {Get(0), Get(1), nullptr, nullptr, Get(2)},
                                            SampleOrFilter, R.isRelaxed()));
  // The block matches all have five operands in the same order, so the cases only choose a code
  // and the call after the switch serves them all. An opcode that isn't listed is reported before
  // any call is generated.
  case OpImageBlockMatchSADTESSALY:
    Code = EOpBlockMatchSAD;
    break;
  case OpImageBlockMatchSSDTESSALY:
    Code = EOpBlockMatchSSD;
    break;
  case OpImageBlockMatchWindowSADTESSALY:
    Code = EOpMacroSAD;
    break;
  case OpImageBlockMatchWindowSSDTESSALY:
    Code = EOpMacroSSD;
    break;
  case OpImageBlockMatchGatherSADTESSALY:
    Code = EOpPack4SAD;
    break;
  case OpImageBlockMatchGatherSSDTESSALY:
    Code = EOpPack4SSD;
    break;
  default:
    return reportUnsupportedInstruction(opcode);
  }
  return setValue(R.id, generateImageProcessing(mCGHelper, {Get(0), Get(1), Get(2), Get(3), Get(4)},
                                                Code, R.isRelaxed()));
}

} // namespace zcc
