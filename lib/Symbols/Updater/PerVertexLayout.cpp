//===- PerVertexLayout.cpp - How the built-ins of a vertex lie in memory --===//
//
// Tessellation and geometry shaders read the vertices of a primitive from memory. The
// members of gl_PerVertex come first, in the order of the block, then the shader's own
// varyings at 16 bytes a location. The module says where each member lies:
//
//   !zgpu.output.gl.pervertex.semantic = !{152, 130}     ; position, point size
//   !zgpu.output.gl.pervertex.offset   = !{0, 16}
//   !zgpu.output.gl.pervertex.size     = !{32, 32}
//
// Behind the sizes of an input stand the bytes that the stage before writes for each member.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/StageRecords.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

/// What a program of its own may expect of another one's vertices, in bytes.
constexpr uint32_t BUILT_IN_VERTEX_SIZE_SSO = 64;

struct LayoutLists {
  StringRef Offset, Semantic, Size;
  explicit LayoutLists(bool IsOutput)
      : Offset(IsOutput ? ModuleName::OutputGlPervertexOffset : ModuleName::InputGlPervertexOffset),
        Semantic(IsOutput ? ModuleName::OutputGlPervertexSemantic
                          : ModuleName::InputGlPervertexSemantic),
        Size(IsOutput ? ModuleName::OutputGlPervertexSize : ModuleName::InputGlPervertexSize) {}
};

void setNumbers(Module &M, StringRef List, ArrayRef<uint32_t> Numbers) {
  NamedMDNode *Nodes = M.getOrInsertNamedMetadata(List);
  Nodes->clearOperands();
  for (uint32_t Number : Numbers)
    Nodes->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(ConstantInt::get(
                                                      Type::getInt32Ty(M.getContext()), Number))));
}

std::optional<uint32_t> findOffset(const Module &M, uint32_t Semantic, bool IsOutput) {
  const LayoutLists Lists(IsOutput);
  const NamedMDNode *Semantics = M.getNamedMetadata(Lists.Semantic);
  const NamedMDNode *Offsets = M.getNamedMetadata(Lists.Offset);
  for (unsigned I = 0; Semantics && Offsets && I != Semantics->getNumOperands(); ++I)
    if (getIntOperand(Semantics->getOperand(I), 0) == Semantic && I < Offsets->getNumOperands())
      return getIntOperand(Offsets->getOperand(I), 0).value_or(0);
  return std::nullopt;
}

/// Where separate programs expect a member of the block: each may have declared others.
uint32_t getFixedOffset(const GL_SYMBOL &Member) {
  constexpr uint32_t PointSizeOffset = 16, DistancesOffset = 32, DistanceBytes = 4;
  switch (Member.symbolID) {
  case BuiltInIndex::PointSize:
    return PointSizeOffset;
  case BuiltInIndex::ClipDistance:
    return DistancesOffset;
  case BuiltInIndex::CullDistance: { // up to the end; the first dimension can count vertices
    const uint32_t Count = Member.arrayDimensions && Member.numDimensions
                               ? Member.arrayDimensions[Member.numDimensions - 1]
                               : Member.arraySize;
    return BUILT_IN_VERTEX_SIZE_SSO - DistanceBytes * Count;
  }
  default:
    return 0;
  }
}

} // namespace

uint32_t getPerVertexSemantic(const GL_SYMBOL &Symbol) {
  if (Symbol.symbolID == BuiltInIndex::Position)
    return 152;
  if (!Symbol.has(RecordFlag::IOBlock))
    return 0;
  switch (Symbol.symbolID) {
  case BuiltInIndex::ClipDistance:
    return 150;
  case BuiltInIndex::CullDistance:
    return 151;
  case BuiltInIndex::PointSize:
    return 130;
  default:
    return 0;
  }
}

void ModuleUpdaterHelper::writePerVertexLayout(const StageSymbolTable &Symbols, uint32_t Kind,
                                               bool HasFixedSize) {
  const bool IsOutput = Kind == SymbolKind::BuiltInOutput;
  const LayoutLists Lists(IsOutput);
  SmallVector<const GL_SYMBOL *, 4> Members;
  for (const GL_SYMBOL &Symbol : Symbols[Kind])
    if (getPerVertexSemantic(Symbol))
      Members.push_back(&Symbol);
  llvm::stable_sort(Members, [](const GL_SYMBOL *A, const GL_SYMBOL *B) {
    return A->blockMemberIndex < B->blockMemberIndex;
  });

  // Vulkan's interface has the members for all vertices, one after the other.
  const bool IsPacked = IsVulkan && !(IsOutput && StageNumber == Stage::Geometry);
  // OpenGL ES keeps those of a vertex together, in an array of vertices.
  const bool IsInArray =
      !IsVulkan &&
      (StageNumber == Stage::TessControl ||
       (!IsOutput && (StageNumber == Stage::TessEval || StageNumber == Stage::Geometry)));
  uint32_t flattenfactor = 1;
  SmallVector<Type *, 4> Types;
  SmallVector<uint32_t, 4> Semantics;
  for (const GL_SYMBOL *Member : Members) {
    ArrayRef<uint32_t> Dimensions(Member->arrayDimensions,
                                  Member->arrayDimensions ? Member->numDimensions : 0);
    const bool CountsVertices = Dimensions.size() > (isClipOrCullDistance(*Member) ? 1 : 0);
    if (IsPacked && CountsVertices) {
      assert((flattenfactor == 1 || flattenfactor == Dimensions.front()) &&
             "flattenfactor == sym->getArrayDimensions()[0]");
      flattenfactor = std::max(Dimensions.front(), 1u);
    }
    if (IsInArray && CountsVertices)
      Dimensions = Dimensions.drop_front();
    Types.push_back(getLLVMTypeForSymbolType(getContext(), Member->dataType, Dimensions));
    Semantics.push_back(getPerVertexSemantic(*Member));
  }

  const DataLayout &Layout = getTargetData();
  auto *Block = StructType::get(getContext(), Types, IsPacked);
  if (IsInArray) // which is gone when nobody needs what the shader reads of it
    if (const GlobalVariable *Array = mLLVMModule->getNamedGlobal(IsOutput ? "gl_out" : "gl_in")) {
      auto *TyOfGlPerVertex = dyn_cast<StructType>(Array->getValueType()->getArrayElementType());
      assert(TyOfGlPerVertex && "TyOfGlPerVertex");
      Block = TyOfGlPerVertex;
    }

  SmallVector<uint32_t, 4> Offsets;
  uint32_t Size = 0;
  if (!Members.empty()) {
    const StructLayout *Places = Layout.getStructLayout(Block);
    for (unsigned I = 0; I != std::min<size_t>(Members.size(), Block->getNumElements()); ++I)
      Offsets.push_back(Places->getElementOffset(I) / flattenfactor);
    Size = alignTo(Places->getSizeInBytes(), Layout.getABITypeAlign(Block)) / flattenfactor;
  }
  if (HasFixedSize) {
    Size = BUILT_IN_VERTEX_SIZE_SSO;
    for (unsigned I = 0; I != Offsets.size(); ++I)
      Offsets[I] = getFixedOffset(*Members[I]);
  }
  if (Size > BUILT_IN_VERTEX_SIZE_SSO) // only distances take so much
    refuseManyDistances();
  setNumbers(*mLLVMModule, Lists.Offset, Offsets);
  setNumbers(*mLLVMModule, Lists.Semantic, Semantics);
  setNumbers(*mLLVMModule, Lists.Size, {HasFixedSize ? BUILT_IN_VERTEX_SIZE_SSO : Size, Size});
}

uint32_t ModuleUpdaterHelper::getPerVertexSize(bool IsOutput, unsigned Entry) const {
  const NamedMDNode *List = mLLVMModule->getNamedMetadata(LayoutLists(IsOutput).Size);
  if (!List || Entry >= List->getNumOperands())
    return 0;
  uint32_t Size = getIntOperand(List->getOperand(Entry), 0).value_or(0);
  assert(Size <= BUILT_IN_VERTEX_SIZE_SSO && "ret <= BUILT_IN_VERTEX_SIZE_SSO");
  return Size;
}

uint32_t ModuleUpdaterHelper::getPerVertexOffset(uint32_t Semantic, bool IsOutput) const {
  if (std::optional<uint32_t> Offset = findOffset(*mLLVMModule, Semantic, IsOutput))
    return *Offset;
  llvm_unreachable("invalid per-vertex offset");
}

void ModuleUpdaterHelper::adoptPerVertexLayout(const ModuleUpdaterHelper &Producer) {
  const LayoutLists Lists(/*IsOutput=*/false);
  const NamedMDNode *Semantics = mLLVMModule->getNamedMetadata(Lists.Semantic);
  if (!Semantics)
    return;
  const NamedMDNode *Written =
      Producer.mLLVMModule->getNamedMetadata(LayoutLists(/*IsOutput=*/true).Offset);
  // A member that nobody writes has any value, so it can lie anywhere.
  SmallVector<uint32_t, 4> Offsets;
  SmallVector<uint32_t, 6> Sizes{Producer.getPerVertexSize(true),
                                 Producer.getPerVertexSize(true, 1)};
  for (const MDNode *Semantic : Semantics->operands()) {
    const uint32_t Offset =
        findOffset(*Producer.mLLVMModule, getIntOperand(Semantic, 0).value_or(0), /*IsOutput=*/true)
            .value_or(0);
    uint32_t End = Producer.getPerVertexSize(true, 1);
    for (unsigned I = 0; Written && I != Written->getNumOperands(); ++I)
      if (const uint32_t Next = getIntOperand(Written->getOperand(I), 0).value_or(0); Next > Offset)
        End = std::min(End, Next);
    Offsets.push_back(Offset);
    Sizes.push_back(End - std::min(End, Offset));
  }
  setNumbers(*mLLVMModule, Lists.Offset, Offsets);
  setNumbers(*mLLVMModule, Lists.Size, Sizes);
}

//===----------------------------------------------------------------------===//
// Hull shaders
//===----------------------------------------------------------------------===//

void ModuleUpdaterHelper::writeHullShaderMetaInfo(uint32_t VertexSize, uint32_t PatchBytes,
                                                  bool HasEvaluation) {
  constexpr uint32_t TessFactorBytes = 24, Alignment = 64;
  GlobalVariable *tcsHSGV = mLLVMModule->getNamedGlobal(ModuleName::HSMetaInfo);
  assert(tcsHSGV && "tcsHSGV is NULL!");
  HullStageRecord Hull = {};
  if (tcsHSGV->hasInitializer())
    readMetaRecord(tcsHSGV->getInitializer(), Hull);
  Hull.pointBytes = Hull.outputPoints * VertexSize;
  Hull.patchBytes = PatchBytes;
  if (HasEvaluation)
    Hull.tessFactorBytes = TessFactorBytes;
  if (getTargetFeatures().getWorkarounds().PadHullData())
    Hull.patchBytes +=
        -(Hull.pointBytes + Hull.patchBytes + Hull.tessFactorBytes) & (Alignment - 1);
  tcsHSGV->setInitializer(ConstantDataArray::get(getContext(), getMetaWords(Hull)));
}

} // namespace zcc
