//===- RayPipeline.cpp - Shaders that trace rays and answer them -----------===//
//
// Payloads and callable data lie in the ray's stack, where the next shader finds them. `main` asks
// for their memory once; other functions get its place from a global:
//
//     %at = call i32 @allocInRayStackp1v4f(i32 30, i32 16, <4 x float> addrspace(1)* null)
//     store i32 %at, i32* @"$RT_7.payload.plcd.offset"
//
// What another shader has handed over, the shader's record and hit attributes are the pipeline's to
// find, too. Frontend/Rays has the calls.
//
//===----------------------------------------------------------------------===//

#include "Foundation/RayStages.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/Rays/StageCalls.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Symbols/SPIRVSymbolType.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

static uint32_t getRayCategory(uint32_t StorageClass) {
  switch (StorageClass) {
  case StorageClassRayPayloadKHR:
    return zgpu::LGT_RAY_PAYLOAD;
  case StorageClassIncomingRayPayloadKHR:
    return zgpu::LGT_INCOMING_RAY_PAYLOAD;
  case StorageClassHitAttributeKHR:
    return zgpu::LGT_HIT_ATTRIBUTE;
  case StorageClassCallableDataKHR:
    return zgpu::LGT_CALLABLE_DATA;
  case StorageClassIncomingCallableDataKHR:
    return zgpu::LGT_INCOMING_CALLABLE_DATA;
  // Takes in whatever isn't listed above, so a caller must keep storage classes that have nothing
  // to do with rays away from here: such a variable would pass for a shader record.
  default:
    return zgpu::LGT_SHADER_RECORD_BUFFER;
  }
}

// Hit attributes and the shader's record get a symbol at once. Payloads and callable data are
// merely noted in mRayVariables, because their addresses need code, and bindRayVariables makes
// that code when a function has a block for it. False means that a limit was reported.
bool SPVCodegen::declareRayTracingVariable(const SPVResult &R, uint32_t storageClass) {
  // The id keeps variables apart that share a name or have none: id 7 without a name gives $RT_7.
  const char *GivenName = mNames.lookup(R.id);
  const std::string Name =
      "$RT_" + std::to_string(R.id) + (GivenName ? "." + std::string(GivenName) : "");
  const uint32_t Category = getRayCategory(storageClass), PointeeId = R.type->data2;
  if (Category == zgpu::LGT_HIT_ATTRIBUTE) {
    // Measured before the symbol is made, so a refused variable leaves no symbol behind. A size of
    // exactly MostHitAttributeBytes still passes.
    const uint64_t Bytes = getHitAttributeBytes(getModule()->getDataLayout(),
                                                getLLVMTypeForTypeId(mCGHelper, PointeeId, false));
    if (Bytes > MostHitAttributeBytes)
      return reportLimit("hit attributes have " + Twine(Bytes) + " bytes, and " +
                         Twine(MostHitAttributeBytes) + " is the most that a ray keeps");
  }
  if (Category == zgpu::LGT_HIT_ATTRIBUTE || Category == zgpu::LGT_SHADER_RECORD_BUFFER) {
    createRayTracingSymbol(R, Category, Name);
    return true;
  }

  // Stays null for incoming data, whose memory another shader has set aside. bindRayVariables and
  // getRayDataOffset tell the two sorts apart by this pointer.
  GlobalVariable *Offset = nullptr;
  if (Category == zgpu::LGT_RAY_PAYLOAD || Category == zgpu::LGT_CALLABLE_DATA) {
    // The module owns the global, and mRayVariables just points to it. It is needed because an
    // offset computed in main is a value of that function and can't be used in another one.
    Offset =
        new GlobalVariable(*getModule(), mCGHelper.mInt32Ty, false, GlobalValue::InternalLinkage,
                           mCGHelper.mConstI32Zero, Name + ".plcd.offset");
    Offset->setAlignment(Align(4));
  }
  mRayVariables.push_back({R.id, PointeeId, Category, Offset});
  return true;
}

// Has to run anew for each function: the offset loaded here is an instruction of the current
// function, and setValue replaces the operands that the function before has left. The stores in
// main must be executed before another function loads an offset, so they belong ahead of main's
// calls.
void SPVCodegen::bindRayVariables(bool inMain) {
  for (const RayVariable &Variable : mRayVariables) {
    llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, Variable.PointeeId, false);
    IRBuilder<> Builder(mCGHelper.getCurrentBlock());
    Value *Address, *Place;
    if (!Variable.Offset) {
      Address = createRayPipelinePointer(Builder, Ty, Variable.Category, getRayStage());
    } else if (inMain) {
      Address = createRayStackAlloc(Builder, Ty, Variable.Category, Place);
      Builder.CreateStore(Place, Variable.Offset);
    } else {
      Place = Builder.CreateLoad(mCGHelper.mInt32Ty, Variable.Offset);
      Address = createRayStackPointer(Builder, Ty, Place);
    }
    // The type's flags are kept but for the Numeric ones, as getResultFlags does it. Unlike there,
    // the variable's own precision isn't looked at.
    uint32_t Flags = 0;
    mTypeManager.getTypeFlags(Variable.PointeeId, Flags);
    setValue(Variable.Id,
             createPointerOperand(Address, Variable.PointeeId, Flags & ~TypeFlag::Numeric));
  }
}

/// Hit attributes and the shader's record are reached by name until the pipeline is known.
void SPVCodegen::createRayTracingSymbol(const SPVResult &R, uint32_t category, StringRef name) {
  const DecorationInfo *Decoration = findDecoration(R.id);
  const uint32_t PointeeId = R.type->data2;
  constexpr unsigned RayVariableQualifier = 174;
  const SymbolType Type = makeSymbolTypeFromTypeId(mTypeManager, PointeeId, RayVariableQualifier,
                                                   getPrecisionOfDecoration(Decoration));
  // Takes a number from the count of storage blocks, which passOver moves on too. The two must
  // agree, or later blocks get other numbers.
  Symbol *Sym = mSymbolManager.createSymbol(Type, mSymbolManager.mStorageBlockCount++);
  Sym->name = name.str();
  // The symbol is its own block and so begins at offset 0 of it.
  Sym->m_containingUBO = Sym;
  Sym->offsetInBytes = 0;
  Sym->numLocations = 1;
  Sym->flags |= SymbolFlag::useUAVSlot;
  Sym->category = category;
  Sym->type.blockLayout = BlockLayout::Shared;
  // Without decorations, set and binding stay as createSymbol has left them.
  if (Decoration) {
    Sym->bindingSet = Decoration->getDescriptorSet();
    Sym->binding = Decoration->Binding;
  }
  const LLVMOperand Storage =
      declarePlainGlobal(mCGHelper, name, Sym, getLLVMTypeForTypeId(mCGHelper, PointeeId, false));
  Sym->operand = mCGHelper.createOperand(Storage, 0, Sym);
  setMatrixShape(Sym->operand, getType(PointeeId));
  // findIdOperand looks here before it looks into mValues, so the id now leads to this symbol, and
  // asking for it marks the symbol as used.
  mSymbols[R.id] = Sym;
}

uint32_t SPVCodegen::getRayStage() const {
  return zgpu::getRayStageOfShaderType(mCGHelper.getShaderType());
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

/// Misplaced instructions are an error of the shader's author.
bool SPVCodegen::checkRayTracingStage(uint32_t opcode) {
  const uint32_t Stage = getRayStage();
  const bool IsReport = opcode == OpIgnoreIntersectionKHR || opcode == OpTerminateRayKHR;
  const char *Place = nullptr;
  // The two instructions that answer a hit are sorted out first, since their rule is the reverse
  // of the others': they need the very stage in which tracing and calling are refused. Place stays
  // null for what is allowed, for example OpExecuteCallableKHR in a callable shader.
  if (IsReport)
    Place = Stage == zgpu::RayStage::AnyHit ? nullptr : " is allowed only in an Any Hit";
  else if (Stage == zgpu::RayStage::AnyHit)
    Place = " is not permitted in an Any Hit";
  else if (Stage == zgpu::RayStage::Intersection)
    Place = " is not permitted in an Intersection";
  else if (Stage == zgpu::RayStage::Callable && opcode == OpTraceRayKHR)
    Place = " is not permitted in a Callable";
  else if (Stage == zgpu::RayStage::None)
    Place = " is not permitted outside of a ray-tracing";
  return !Place || reportLimit("Instruction " + Twine(getOpcodeName(opcode)) + Place + " shader.");
}

/// Where a payload or callable data lies in the ray's stack.
Value *SPVCodegen::getRayDataOffset(uint32_t id, bool isPayload) {
  // The id must have passed through declareRayTracingVariable as a payload or callable data. Hit
  // attributes and shader records aren't in this list.
  const auto Variable = find_if(mRayVariables, [&](const RayVariable &V) { return V.Id == id; });
  assert(Variable != mRayVariables.end() && "Incompatible storage class");
  const uint32_t Category = Variable->Category;
  assert(isPayload ==
             (Category == zgpu::LGT_RAY_PAYLOAD || Category == zgpu::LGT_INCOMING_RAY_PAYLOAD) &&
         "Incompatible storage class");
  (void)Category;
  // Incoming data has no offset that this shader knows, so the constant OwnRayData goes to the
  // call in its place.
  if (!Variable->Offset)
    return ConstantInt::getSigned(mCGHelper.mInt32Ty, OwnRayData);
  // Read from the global, not from main's allocation, since the instruction may stand in another
  // function.
  return mCGHelper.createLoad(Variable->Offset);
}

/// A number as the calls take it: 32 bits, whatever its precision.
Value *SPVCodegen::getRayArgument(uint32_t id) {
  Operand *O = getIdOperand(id);
  Value *V = mCGHelper.getOperandAsValue(O);
  // Vectors keep their length and change their elements: three 16-bit floats become three 32-bit
  // ones.
  llvm::Type *Ty = V->getType()->getScalarType()->isFloatingPointTy() ? mCGHelper.mFloat32Ty
                                                                      : mCGHelper.mInt32Ty;
  if (auto *Vector = dyn_cast<FixedVectorType>(V->getType()))
    Ty = FixedVectorType::get(Ty, Vector->getNumElements());
  // LLVM's integers have no sign, so the operand must tell: the 16 bits 0xFFFF widen to -1 when
  // signed and to 65535 when unsigned.
  return V->getType() == Ty ? V : castTo(V, Ty, !O->isUint());
}

bool SPVCodegen::emitTraceRay(SPVWords operands) {
  assert(!mSymbols.count(operands[0]) && "a structure is loaded before it is traced in");
  Value *Handle = mCGHelper.getOperandAsValue(getIdOperand(operands[0]));
  // Places match those of the operands, so 0, the structure, stays empty here. 1 to 5 are
  // integers, and 6 to 9 are the ray's origin, nearest distance, direction and farthest distance.
  Value *Arguments[10] = {};
  for (unsigned I = 1; I != 10; ++I)
    Arguments[I] = getRayArgument(operands[I]);
  Value *Payload = getRayDataOffset(operands[10], true);

  IRBuilder<> Builder(mCGHelper.getCurrentBlock());
  Value *Structure = callRayFunction(Builder, "getAccelStructPtr", mCGHelper.mInt32x2Ty, Handle);
  createTraceRay(Builder,
                 {Structure, Arguments[1], Arguments[2], Arguments[3], Arguments[4], Arguments[5],
                  Arguments[6], Arguments[7], Arguments[8], Arguments[9], Payload},
                 mCGHelper.getCompileData());
  mCGHelper.mShaderFlags |= ShaderFlag::HasCall;
  // The shaders that the trace starts may write the payload and other memory, so values remembered
  // from before the call can't be used after it.
  mCGHelper.invalidateValueCaches();
  return true;
}

bool SPVCodegen::visitRayPipelineInst(SPVWords operands, uint32_t opcode) {
  // Must come before checkRayTracingStage, which would refuse this instruction in an intersection
  // shader, the one stage where it belongs.
  if (opcode == OpReportIntersectionKHR) {
    const SPVResult R = readResultHeader(operands);
    assert(getRayStage() == zgpu::RayStage::Intersection &&
           "a hit is reported outside of an intersection shader");
    Value *Distance = getRayArgument(operands[0]), *Kind = getRayArgument(operands[1]);
    IRBuilder<> Builder(mCGHelper.getCurrentBlock());
    Value *Accepted = createReportHit(Builder, Distance, Kind);
    mCGHelper.invalidateValueCaches();
    return setValue(R.id, mCGHelper.createOperand(LLVMOperand(Accepted), R.flags));
  }
  if (!checkRayTracingStage(opcode))
    return false;
  if (opcode == OpTraceRayKHR)
    return emitTraceRay(operands);
  if (opcode == OpExecuteCallableKHR) {
    Value *Index = getRayArgument(operands[0]), *Data = getRayDataOffset(operands[1], false);
    IRBuilder<> Builder(mCGHelper.getCurrentBlock());
    createCallIndirect(Builder, Index, Data);
    mCGHelper.invalidateValueCaches();
    return true;
  }
  // Two instructions are left here, and checkRayTracingStage has made sure that the stage is an
  // any-hit shader.
  IRBuilder<> Builder(mCGHelper.getCurrentBlock());
  if (opcode == OpIgnoreIntersectionKHR)
    createIgnoreHit(Builder);
  else
    createAcceptHitAndEndSearch(Builder);
  // Both instructions end their block in SPIR-V, so the block needs a terminator here, and control
  // leaves by the exit block.
  mCGHelper.createBranch(mCGHelper.mCurrentExitBB);
  return true;
}

} // namespace zcc
