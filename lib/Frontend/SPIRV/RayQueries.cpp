//===- RayQueries.cpp - Instructions of ray queries ------------------------===//
//
// A query is a variable. Each instruction calls a function for it, most of which ask for
// a value. Hits come in two: 0 is the candidate, 1 the one that counts so far.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/RayQueries.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

namespace {

// A row for an instruction that merely asks for a value. emitRayQuestion finds it by number and so
// needs no case of its own for most of them.
struct RayQuestion {
  uint32_t Opcode;
  // Goes as text to callRayQueryFunction or getRayQueryTransformMatrix, so the compiler can't
  // notice a misspelled one.
  const char *Function;
  bool AsksHit; ///< and not the ray
};

} // namespace

// Searched from the front, so the order is free, and an instruction without a row is reported as
// unsupported. AsksHit must follow the operands in SPIR-V: the question about an opaque AABB is
// false, though its name speaks of an intersection, because it always means the candidate and has
// no operand to choose a hit.
static constexpr RayQuestion Questions[] = {
    {OpRayQueryGetIntersectionTypeKHR, "get_intersection_type", true},
    {OpRayQueryGetIntersectionTKHR, "get_intersection_t", true},
    {OpRayQueryGetIntersectionInstanceCustomIndexKHR, "get_intersection_instance_custom_index",
     true},
    {OpRayQueryGetIntersectionInstanceIdKHR, "get_intersection_instance_index", true},
    {OpRayQueryGetIntersectionInstanceShaderBindingTableRecordOffsetKHR,
     "get_intersection_instance_shader_binding_table_record_offset", true},
    {OpRayQueryGetIntersectionGeometryIndexKHR, "get_intersection_geometry_index", true},
    {OpRayQueryGetIntersectionPrimitiveIndexKHR, "get_intersection_primitive_index", true},
    {OpRayQueryGetIntersectionBarycentricsKHR, "get_intersection_barycentrics", true},
    {OpRayQueryGetIntersectionFrontFaceKHR, "get_intersection_front_face", true},
    {OpRayQueryGetIntersectionObjectRayDirectionKHR, "get_intersection_object_ray_direction", true},
    {OpRayQueryGetIntersectionObjectRayOriginKHR, "get_intersection_object_ray_origin", true},
    {OpRayQueryGetIntersectionTriangleVertexPositionsKHR,
     "get_intersection_triangle_vertex_positions", true},
    {OpRayQueryGetIntersectionObjectToWorldKHR, "get_intersection_object_to_world", true},
    {OpRayQueryGetIntersectionWorldToObjectKHR, "get_intersection_world_to_object", true},
    {OpRayQueryGetRayTMinKHR, "get_ray_tmin", false},
    {OpRayQueryGetRayFlagsKHR, "get_ray_flags", false},
    {OpRayQueryGetIntersectionCandidateAABBOpaqueKHR, "get_intersection_candidate_AABB_opaque",
     false},
    {OpRayQueryGetWorldRayDirectionKHR, "get_world_ray_direction", false},
    {OpRayQueryGetWorldRayOriginKHR, "get_world_ray_origin", false},
};

// Instructions of ray queries and of ray pipelines share a category and so arrive here together;
// the latter go on to visitRayPipelineInst. The default isn't an error yet, as it leads to the
// table of questions.
bool SPVCodegen::visitRayTracingInst(SPVWords operands, uint32_t opcode) {
  // Comes first because the cases below read operands by their place without counting them.
  checkSignature(operands, opcode);
  switch (opcode) {
  case OpRayQueryInitializeKHR:
    return emitRayQueryInitialize(operands);
  case OpRayQueryConfirmIntersectionKHR:
    callRayQueryFunction(mCGHelper, "confirm_intersection", getIdOperand(operands[0]), nullptr);
    return true;
  case OpRayQueryTerminateKHR:
    generateRayQueryTerminate(mCGHelper, getIdOperand(operands[0]));
    return true;
  case OpRayQueryGenerateIntersectionKHR:
    callRayQueryFunction(mCGHelper, "generate_intersection", getIdOperand(operands[0]),
                         getIdOperand(operands[1]));
    return true;
  case OpRayQueryProceedKHR: {
    // Takes type and result off the front, so that operands[0] is the query afterwards, as in the
    // cases without a result.
    const SPVResult R = readResultHeader(operands);
    Value *V = generateRayQueryProceed(mCGHelper, getIdOperand(operands[0]));
    return setValue(R.id, mCGHelper.createOperand(LLVMOperand(V), R.flags));
  }
  case OpConvertUToAccelerationStructureKHR: {
    const SPVResult R = readResultHeader(operands);
    // A mark for the whole module. A second conversion finds the entry that the first has made.
    getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasPhyasharpread);
    return setValue(R.id, convertToAccelerationStructure(mCGHelper, getIdOperand(operands[0])));
  }
  case OpTraceRayKHR:
  case OpExecuteCallableKHR:
  case OpIgnoreIntersectionKHR:
  case OpTerminateRayKHR:
  case OpReportIntersectionKHR:
    return visitRayPipelineInst(operands, opcode);
  default:
    return emitRayQuestion(operands, opcode);
  }
}

// There is no result, so the operands start with the query itself. With the structure, flags,
// mask, origin, nearest distance, direction and farthest distance they are eight, and they are
// handed on in that order.
bool SPVCodegen::emitRayQueryInitialize(SPVWords operands) {
  SmallVector<Operand *, 8> Operands;
  for (uint32_t Id : operands)
    Operands.push_back(getIdOperand(Id));
  generateRayQueryInitialize(mCGHelper, Operands);
  noteCurrentBlock();
  return true;
}

bool SPVCodegen::emitRayQuestion(SPVWords operands, uint32_t opcode) {
  const RayQuestion *Question =
      find_if(Questions, [&](const RayQuestion &Q) { return Q.Opcode == opcode; });
  if (Question == std::end(Questions))
    return reportUnsupportedInstruction(opcode);

  const SPVResult R = readResultHeader(operands);
  Operand *Query = getIdOperand(operands[0]);
  // Null tells the called function that the question is about the ray, so there is no choice
  // between candidate and committed hit.
  Operand *Hit = Question->AsksHit ? getIdOperand(operands[1]) : nullptr;
  // With this option, answers in object space are off by a delta that must be taken out again.
  // That concerns both matrices, the corners of a triangle and the ray's origin in object space. A
  // direction stays the same under a shift, so it isn't corrected.
  const bool IsShifted = mCGHelper.getCompileData().EnableBlasObjShift;
  switch (opcode) {
  case OpRayQueryGetIntersectionObjectToWorldKHR:
  case OpRayQueryGetIntersectionWorldToObjectKHR: {
    // The adjustments below change this operand in place, which is why their results aren't
    // assigned.
    Operand *Matrix = getRayQueryTransformMatrix(mCGHelper, Question->Function, Query, Hit);
    if (IsShifted && opcode == OpRayQueryGetIntersectionObjectToWorldKHR)
      adjustObjectToWorldByRootDelta(mCGHelper, Matrix, Query, Hit);
    else if (IsShifted)
      adjustWorldToObjectByRootDelta(mCGHelper, Matrix, Query, Hit);
    return setValue(R.id, Matrix);
  }
  case OpRayQueryGetIntersectionTriangleVertexPositionsKHR: {
    // The function returns a pointer to the first of three corners that lie one behind the other.
    // They are loaded singly, since the delta applies to a corner and not to the array.
    Value *Corners = callRayQueryFunction(mCGHelper, Question->Function, Query, Hit);
    llvm::Type *CornerTy = Corners->getType()->getPointerElementType();
    Value *Positions[3];
    for (unsigned I = 0; I != 3; ++I)
      Positions[I] = mCGHelper.createLoad(mCGHelper.insertInstruction(
          GetElementPtrInst::Create(CornerTy, Corners, ConstantInt::get(mCGHelper.mInt32Ty, I))));
    // Starts undefined, and the loop fills all three places.
    Value *All = UndefValue::get(ArrayType::get(CornerTy, 3));
    for (unsigned I = 0; I != 3; ++I)
      All = mCGHelper.createInsertValue(
          All,
          IsShifted ? subtractRootAABBDelta(mCGHelper, Positions[I], Query, Hit) : Positions[I], I);
    return setValue(R.id, createValueOperand(All, R));
  }
  default:
    break;
  }

  Value *V = callRayQueryFunction(mCGHelper, Question->Function, Query, Hit);
  if (IsShifted && opcode == OpRayQueryGetIntersectionObjectRayOriginKHR)
    V = subtractRootAABBDelta(mCGHelper, V, Query, Hit);
  // An operand holds its components one by one, and setValue counts them: the two barycentrics
  // must arrive as two values, not as one vector.
  LLVMOperand Record = mCGHelper.scatterVector(V);
  // A relaxed result is flagged as 16 bits wide, so the values have to be converted to match, a
  // float to a half for example. Truth values, such as that of the front face, have no precision
  // and stay as they are.
  if (R.isRelaxed() && !V->getType()->isIntegerTy(1))
    convertOperandPrecision(mCGHelper, Record, true, V->getType()->isIntOrIntVectorTy());
  return setValue(R.id, mCGHelper.createOperand(Record, R.flags));
}

} // namespace zcc
