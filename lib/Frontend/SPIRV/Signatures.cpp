//===- Signatures.cpp - Instructions whose operands are of known kinds ------===//
//
// What they give and take, a word for each. The width of numbers is 32 bits:
//
//   b i f      a truth value, an integer, a float
//   3f  43f    a vector of three floats; a matrix of four such columns
//   texture    and other words, for what they say; images, queries and numbers lie behind pointers
//   *          anything: the handler looks at it
//   ?i         an integer that may be missing
//
//===----------------------------------------------------------------------===//

#include "Frontend/SPIRV/SPVCodegen.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zcc {

namespace {
struct Signature {
  uint32_t Opcode;
  StringLiteral Result; ///< empty without one
  StringLiteral Operands;
};
} // namespace

static constexpr Signature Signatures[] = {
    {OpRayQueryInitializeKHR, "", "query scene i i 3f f 3f f"},
    {OpRayQueryTerminateKHR, "", "query"},
    {OpRayQueryGenerateIntersectionKHR, "", "query f"},
    {OpRayQueryConfirmIntersectionKHR, "", "query"},
    {OpRayQueryProceedKHR, "b", "query"},
    {OpRayQueryGetIntersectionTypeKHR, "i", "query i"},
    {OpRayQueryGetIntersectionTKHR, "f", "query i"},
    {OpRayQueryGetIntersectionInstanceCustomIndexKHR, "i", "query i"},
    {OpRayQueryGetIntersectionInstanceIdKHR, "i", "query i"},
    {OpRayQueryGetIntersectionInstanceShaderBindingTableRecordOffsetKHR, "i", "query i"},
    {OpRayQueryGetIntersectionGeometryIndexKHR, "i", "query i"},
    {OpRayQueryGetIntersectionPrimitiveIndexKHR, "i", "query i"},
    {OpRayQueryGetIntersectionBarycentricsKHR, "2f", "query i"},
    {OpRayQueryGetIntersectionFrontFaceKHR, "b", "query i"},
    {OpRayQueryGetIntersectionObjectRayDirectionKHR, "3f", "query i"},
    {OpRayQueryGetIntersectionObjectRayOriginKHR, "3f", "query i"},
    {OpRayQueryGetIntersectionTriangleVertexPositionsKHR, "corners", "query i"},
    {OpRayQueryGetIntersectionObjectToWorldKHR, "43f", "query i"},
    {OpRayQueryGetIntersectionWorldToObjectKHR, "43f", "query i"},
    {OpRayQueryGetRayTMinKHR, "f", "query"},
    {OpRayQueryGetRayFlagsKHR, "i", "query"},
    {OpRayQueryGetIntersectionCandidateAABBOpaqueKHR, "b", "query"},
    {OpRayQueryGetWorldRayDirectionKHR, "3f", "query"},
    {OpRayQueryGetWorldRayOriginKHR, "3f", "query"},

    {OpTraceRayKHR, "", "scene i i i i i 3f f 3f f *"},
    {OpExecuteCallableKHR, "", "i *"},
    {OpReportIntersectionKHR, "b", "f i"},
    {OpConvertUToAccelerationStructureKHR, "scene", "*"},

    {OpEmitMeshTasksEXT, "", "i i i"},
    {OpSetMeshOutputsEXT, "", "i i"},

    {OpImageTexelPointer, "*", "image * i"},
    {OpImageSampleWeightedTESSALY, "4f", "texture 2f texture"},
    {OpImageBoxFilterTESSALY, "4f", "texture 2f 2f"},
    {OpImageBlockMatchSADTESSALY, "4f", "texture 2i texture 2i 2i"},
    {OpImageBlockMatchSSDTESSALY, "4f", "texture 2i texture 2i 2i"},
    {OpImageBlockMatchWindowSADTESSALY, "4f", "texture 2i texture 2i 2i"},
    {OpImageBlockMatchWindowSSDTESSALY, "4f", "texture 2i texture 2i 2i"},
    {OpImageBlockMatchGatherSADTESSALY, "4f", "texture 2i texture 2i 2i"},
    {OpImageBlockMatchGatherSSDTESSALY, "4f", "texture 2i texture 2i 2i"},

    {OpCooperativeMatrixLoadKHR, "matrix", "numbers i ?i"},
    {OpCooperativeMatrixStoreKHR, "", "numbers matrix i ?i"},
    {OpCooperativeMatrixMulAddKHR, "matrix", "matrix matrix matrix"},
    {OpCooperativeMatrixLengthKHR, "i", "*"},
};

bool SPVCodegen::isOfKind(uint32_t typeId, StringRef kind) const {
  const SPVTypeRecord &Type = getType(typeId);
  auto PointsTo = [&](auto IsRight) {
    return (Type.kind == SPVTypeKind::Pointer || Type.kind == SPVTypeKind::PhysicalPointer) &&
           IsRight(getType(Type.data2).kind);
  };
  if (kind == "*")
    return true;
  if (kind == "query")
    return PointsTo([](SPVTypeKind Kind) { return Kind == SPVTypeKind::RayQuery; });
  if (kind == "image")
    return PointsTo([](SPVTypeKind Kind) { return Kind == SPVTypeKind::Image; });
  if (kind == "numbers")
    return PointsTo(
        [](SPVTypeKind Kind) { return Kind >= SPVTypeKind::Int && Kind <= SPVTypeKind::Vector; });
  if (kind == "scene")
    return Type.kind == SPVTypeKind::AccelerationStructure;
  if (kind == "texture")
    return Type.kind == SPVTypeKind::SampledImage || Type.kind == SPVTypeKind::Image;
  if (kind == "matrix")
    return Type.kind == SPVTypeKind::CooperativeMatrix;
  if (kind == "corners")
    return Type.kind == SPVTypeKind::Array && Type.data2 == 3 && isOfKind(Type.data1, "3f");

  if (Type.kind < SPVTypeKind::Bool || Type.kind > SPVTypeKind::Matrix)
    return false;
  const auto [Rows, Columns] = getShape(typeId);
  const std::string Shape = (Columns > 1 ? utostr(Columns) : "") + (Rows > 1 ? utostr(Rows) : "");
  const SPVTypeRecord &Scalar = getScalarType(Type);
  const char *Letter = Scalar.kind == SPVTypeKind::Bool  ? "b"
                       : Scalar.data1 != 32              ? ""
                       : Scalar.kind == SPVTypeKind::Int ? "i"
                                                         : "f";
  return kind == Shape + Letter;
}

void SPVCodegen::checkSignature(SPVWords operands, uint32_t opcode) const {
  const Signature *Row =
      find_if(Signatures, [&](const Signature &S) { return S.Opcode == opcode; });
  if (Row == std::end(Signatures))
    return;
  if (!Row->Result.empty()) {
    assert(isOfKind(operands[0], Row->Result) && "the instruction gives another kind of value");
    operands = operands.drop_front(2);
  }
  for (StringRef Kinds = Row->Operands; !Kinds.empty(); operands = operands.drop_front()) {
    StringRef Kind;
    std::tie(Kind, Kinds) = Kinds.split(' ');
    if (Kind.consume_front("?") && operands.empty())
      return;
    assert((Kind == "*" || isOfKind(getTypeIdOf(operands[0]), Kind)) &&
           "the instruction is for another kind of operand");
  }
}

} // namespace zcc
