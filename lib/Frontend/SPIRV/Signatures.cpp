//===- Signatures.cpp - Instructions and variables of known kinds -----------===//
//
// What instructions give and take, and what built-in variables are, a word for each. The width of
// numbers is 32 bits:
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
// One row for an instruction. The kinds in Operands are parted by single spaces, because
// checkSignature() splits there, and stand in the order of the operand words.
struct Signature {
  uint32_t Opcode;
  // This also tells where the operands begin: with a result, the words start with its type and its
  // id, without one they start with the first operand.
  StringLiteral Result; ///< empty without one
  StringLiteral Operands;
};
} // namespace

// An instruction without a row isn't checked at all, and operands behind a row's last kind aren't
// looked at. A new row therefore only has to reach as far as its handler relies on the types.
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
    {OpBitCastArrayTESSALY, "array", "array"},
    {OpCompositeConstructCoopMatTESSALY, "matrix", "array"},
    {OpCompositeExtractCoopMatTESSALY, "array", "matrix"},
    {OpExtractSubArrayTESSALY, "array", "array *"},

    {OpReadClockKHR, "long", "i"},
};

// Words with a meaning of their own are tested first. Whatever is left must be a shape of numbers,
// which is spelled out from the type and compared as text.
bool SPVCodegen::isOfKind(uint32_t typeId, StringRef kind) const {
  const SPVTypeRecord &Type = getType(typeId);
  // For both sorts of pointer data2 is the id of the type pointed to. The type must be a pointer
  // before that id is looked up.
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
  // A range over the order of SPVTypeKind: the scalars from Int on and vectors pass. The width
  // isn't looked at, unlike with the shapes below.
  if (kind == "numbers")
    return PointsTo(
        [](SPVTypeKind Kind) { return Kind >= SPVTypeKind::Int && Kind <= SPVTypeKind::Vector; });
  if (kind == "scene")
    return Type.kind == SPVTypeKind::AccelerationStructure;
  if (kind == "texture")
    return Type.kind == SPVTypeKind::SampledImage || Type.kind == SPVTypeKind::Image;
  if (kind == "matrix")
    return Type.kind == SPVTypeKind::CooperativeMatrix;
  if (kind == "array") {
    // data1 is the element's type and data2 the length. A length of zero is refused, and so are
    // elements that are vectors or arrays themselves.
    if (Type.kind != SPVTypeKind::Array || !Type.data2)
      return false;
    const SPVTypeKind Element = getType(Type.data1).kind;
    return Element == SPVTypeKind::Int || Element == SPVTypeKind::Float;
  }
  // A 64-bit integer may come whole or as a vector of two 32-bit halves. The second form goes
  // through the comparison of shapes at the end.
  if (kind == "long")
    return (Type.kind == SPVTypeKind::Int && Type.data1 == 64) || isOfKind(typeId, "2i");
  // A triangle's three vertices, each a vector of three floats.
  if (kind == "corners")
    return Type.kind == SPVTypeKind::Array && Type.data2 == 3 && isOfKind(Type.data1, "3f");

  // Only types from Bool to Matrix have rows, columns and a scalar type. Structs, pointers and the
  // like have to leave before these are asked for.
  if (Type.kind < SPVTypeKind::Bool || Type.kind > SPVTypeKind::Matrix)
    return false;
  const auto [Rows, Columns] = getShape(typeId);
  // A count of one is left out, and columns come before rows. A float gives "f", a vector of three
  // floats has one column and gives "3f", and four columns of three give "43f".
  const std::string Shape = (Columns > 1 ? utostr(Columns) : "") + (Rows > 1 ? utostr(Rows) : "");
  const SPVTypeRecord &Scalar = getScalarType(Type);
  // Numbers of another width get no letter, so a vector of three 16-bit floats becomes "3" and
  // matches no kind in the tables. Signed and unsigned integers are both "i", since only the width
  // is compared.
  const char *Letter = Scalar.kind == SPVTypeKind::Bool  ? "b"
                       : Scalar.data1 != 32              ? ""
                       : Scalar.kind == SPVTypeKind::Int ? "i"
                                                         : "f";
  return kind == Shape + Letter;
}

// Walks through the row's kinds and the operand words side by side, one word for each kind. A
// mismatch fails a check instead of returning a result, so a handler that calls this first can
// rely on the types.
void SPVCodegen::checkSignature(SPVWords operands, uint32_t opcode) const {
  const Signature *Row =
      find_if(Signatures, [&](const Signature &S) { return S.Opcode == opcode; });
  if (Row == std::end(Signatures))
    return;
  // Both the result's type and its id are dropped, so that the loop starts at the first real
  // operand.
  if (!Row->Result.empty()) {
    assert(isOfKind(operands[0], Row->Result) && "the instruction gives another kind of value");
    operands = operands.drop_front(2);
  }
  // Take "numbers i ?i" of a cooperative matrix load. With two operands left after the result, the
  // third round finds none and returns at the question mark. With three, the last one must be an
  // integer too.
  for (StringRef Kinds = Row->Operands; !Kinds.empty(); operands = operands.drop_front()) {
    StringRef Kind;
    std::tie(Kind, Kinds) = Kinds.split(' ');
    // The mark is stripped in any case, so an operand that is there is compared with plain "i". A
    // missing operand without the mark isn't excused here and fails when operands[0] is read.
    if (Kind.consume_front("?") && operands.empty())
      return;
    // "*" has to be tested before the operand's type is looked up, because such an operand may
    // have none: OpCooperativeMatrixLengthKHR takes the id of a type, not of a value.
    assert((Kind == "*" || isOfKind(getTypeIdOf(operands[0]), Kind)) &&
           "the instruction is for another kind of operand");
  }
}

//===----------------------------------------------------------------------===//
// Built-in variables
//===----------------------------------------------------------------------===//

namespace {
// One row for a built-in variable. An empty list of stages means that no stage may use it in that
// direction: BuiltInFragDepth can be written by fragment shaders but read by none.
struct BuiltInSignature {
  uint32_t BuiltIn;
  StringLiteral Kind;          ///< [] for an array
  StringLiteral Reads, Writes; ///< the letters of the stages that may do so
};
} // namespace

// The letters of the Reads and Writes columns. All ray stages share 'r', compute shaders and
// kernels share 'k'. The string is indexed by the execution model, 0 for vertex to 6 for kernels,
// so larger values must be sorted out before it. Those that aren't known give '?', which stands in
// no row, and so any built-in variable of the table fails the check.
static char getStageLetter(uint32_t ExecutionModel) {
  return isRayStage(ExecutionModel)       ? 'r'
         : ExecutionModel == ModelTaskEXT ? 't'
         : ExecutionModel == ModelMeshEXT ? 'm'
         : ExecutionModel > ModelKernel   ? '?'
                                          : "vcegfkk"[ExecutionModel];
}

/// All but those that only kernels have.
static constexpr BuiltInSignature BuiltInSignatures[] = {
    {BuiltInPosition, "4f", "ceg", "vcegm"},
    {BuiltInPointSize, "f", "ceg", "vcegm"},
    {BuiltInClipDistance, "f[]", "cegf", "vcegm"},
    {BuiltInCullDistance, "f[]", "cegf", "vcegm"},
    {BuiltInVertexId, "i", "v", ""},
    {BuiltInInstanceId, "i", "vr", ""},
    {BuiltInPrimitiveId, "i", "cegfr", "gm"},
    {BuiltInInvocationId, "i", "cg", ""},
    {BuiltInLayer, "i", "f", "vcegm"},
    {BuiltInViewportIndex, "i", "f", "vcegm"},
    {BuiltInTessLevelOuter, "f[]", "e", "c"},
    {BuiltInTessLevelInner, "f[]", "e", "c"},
    {BuiltInTessCoord, "3f", "e", ""},
    {BuiltInPatchVertices, "i", "ce", ""},
    {BuiltInFragCoord, "4f", "f", ""},
    {BuiltInPointCoord, "2f", "f", ""},
    {BuiltInFrontFacing, "b", "f", ""},
    {BuiltInSampleId, "i", "f", ""},
    {BuiltInSamplePosition, "2f", "f", ""},
    {BuiltInSampleMask, "i[]", "f", "f"},
    {BuiltInFragDepth, "f", "", "f"},
    {BuiltInHelperInvocation, "b", "f", ""},
    {BuiltInNumWorkgroups, "3i", "ktm", ""},
    {BuiltInWorkgroupSize, "3i", "", ""}, // a constant
    {BuiltInWorkgroupId, "3i", "ktm", ""},
    {BuiltInLocalInvocationId, "3i", "ktm", ""},
    {BuiltInGlobalInvocationId, "3i", "ktm", ""},
    {BuiltInLocalInvocationIndex, "i", "ktm", ""},
    {BuiltInSubgroupSize, "i", "vcegfktmr", ""},
    {BuiltInNumSubgroups, "i", "ktm", ""},
    {BuiltInSubgroupId, "i", "ktm", ""},
    {BuiltInSubgroupLocalInvocationId, "i", "vcegfktmr", ""},
    {BuiltInVertexIndex, "i", "v", ""},
    {BuiltInInstanceIndex, "i", "v", ""},
    {BuiltInSubgroupEqMask, "4i", "vcegfktmr", ""},
    {BuiltInSubgroupGeMask, "4i", "vcegfktmr", ""},
    {BuiltInSubgroupGtMask, "4i", "vcegfktmr", ""},
    {BuiltInSubgroupLeMask, "4i", "vcegfktmr", ""},
    {BuiltInSubgroupLtMask, "4i", "vcegfktmr", ""},
    {BuiltInBaseVertex, "i", "v", ""},
    {BuiltInBaseInstance, "i", "v", ""},
    {BuiltInDrawIndex, "i", "vtm", ""},
    {BuiltInPrimitiveShadingRateKHR, "i", "", "vegm"},
    {BuiltInDeviceIndex, "i", "vcegfktmr", ""},
    {BuiltInViewIndex, "i", "vcegftm", ""},
    {BuiltInShadingRateKHR, "i", "f", ""},
    {BuiltInFragStencilRefEXT, "i", "", "f"},
    {BuiltInFullyCoveredEXT, "b", "f", ""},
    {BuiltInBaryCoordKHR, "3f", "f", ""},
    {BuiltInBaryCoordNoPerspKHR, "3f", "f", ""},
    {BuiltInFragSizeEXT, "2i", "f", ""},
    {BuiltInFragInvocationCountEXT, "i", "f", ""},
    {BuiltInPrimitivePointIndicesEXT, "i", "", "m"},
    {BuiltInPrimitiveLineIndicesEXT, "2i", "", "m"},
    {BuiltInPrimitiveTriangleIndicesEXT, "3i", "", "m"},
    {BuiltInCullPrimitiveEXT, "b", "", "m"},
    {BuiltInLaunchIdKHR, "3i", "r", ""},
    {BuiltInLaunchSizeKHR, "3i", "r", ""},
    {BuiltInWorldRayOriginKHR, "3f", "r", ""},
    {BuiltInWorldRayDirectionKHR, "3f", "r", ""},
    {BuiltInObjectRayOriginKHR, "3f", "r", ""},
    {BuiltInObjectRayDirectionKHR, "3f", "r", ""},
    {BuiltInRayTminKHR, "f", "r", ""},
    {BuiltInRayTmaxKHR, "f", "r", ""},
    {BuiltInInstanceCustomIndexKHR, "i", "r", ""},
    {BuiltInObjectToWorldKHR, "43f", "r", ""},
    {BuiltInWorldToObjectKHR, "43f", "r", ""},
    {BuiltInHitKindKHR, "i", "r", ""},
    {BuiltInHitTriangleVertexPositionsKHR, "3f[]", "r", ""},
    {BuiltInIncomingRayFlagsKHR, "i", "r", ""},
    {BuiltInRayGeometryIndexKHR, "i", "r", ""},
    {BuiltInCullMaskKHR, "i", "r", ""},
    {BuiltInTileOffsetTESSALY, "2i", "vcegfktmr", ""},
    {BuiltInTileDimensionTESSALY, "3i", "vcegfktmr", ""},
    {BuiltInTileApronSizeTESSALY, "2i", "vcegfktmr", ""},
};

// Checks one variable or one member of a block against its row: first whether the stage may use it
// in this direction, then whether its type fits. Mismatches fail a check, while a built-in without
// a row or a name is reported as a limit.
bool SPVCodegen::checkBuiltIn(uint32_t builtIn, uint32_t typeId, uint32_t storageClass,
                              bool isMember) {
  const BuiltInSignature *Row =
      find_if(BuiltInSignatures, [&](const BuiltInSignature &S) { return S.BuiltIn == builtIn; });
  // NoId stands for no built-in at all and passes. A number that has a name passes without a look
  // at its type or stage.
  if (Row == std::end(BuiltInSignatures)) // those of kernels are passed over
    return builtIn == NoId || getBuiltInName(builtIn) ||
           reportLimit("Built-in variable " + Twine(builtIn) + " not supported");
  const char Stage = getStageLetter(mExecutionModel);
  const bool IsOutput = storageClass == StorageClassOutput;
  // The storage class picks the list: BuiltInPosition as an output is fine in a vertex shader, but
  // as an input it fails there, because its Reads are only "ceg". Storage classes other than these
  // two fail at once.
  assert((IsOutput || storageClass == StorageClassInput) &&
         (IsOutput ? Row->Writes : Row->Reads).contains(Stage) &&
         "a built-in variable that the stage doesn't have");

  // Each vertex or primitive may have its own. Inputs are those that vertex shaders write.
  const bool IsArrayed = IsOutput ? StringRef("cm").contains(Stage)
                                  : StringRef("ceg").contains(Stage) && Row->Writes.contains('v');
  // In a block the array is around the block, so a member has no extra dimension. A geometry
  // shader reads BuiltInPosition for each vertex, but BuiltInPrimitiveId only once, as no 'v'
  // stands in its Writes.
  const bool MayBeArrayed = !isMember && IsArrayed;
  unsigned Dimensions = 0;
  // Peels off the arrays and counts them. typeId ends up as the innermost element, which is what
  // isOfKind() has to see below.
  for (; getType(typeId).kind == SPVTypeKind::Array; typeId = getType(typeId).data1)
    ++Dimensions;
  StringRef Kind = Row->Kind;
  // Cuts the brackets off the kind and gives 1 if there were any, else 0: "f[]" becomes "f" with
  // one dimension of its own.
  const unsigned Own = Kind.consume_back("[]");
  // The extra dimension is allowed, not demanded. BuiltInClipDistance as a geometry shader's input
  // may be float[3][4], two dimensions with one of its own. In a fragment shader only one is
  // accepted. A mesh shader's BuiltInPrimitiveTriangleIndicesEXT has none of its own, so its array
  // over the primitives is the extra one.
  assert((Dimensions == Own || (MayBeArrayed && Dimensions == Own + 1)) && isOfKind(typeId, Kind) &&
         "a built-in variable has another type");
  return true;
}

} // namespace zcc
