//===- StageConstants.cpp - Values that the driver must give a stage ------===//
//
// Once the stages are linked it is known what a stage can't compute by itself: where
// patches lie in memory, how many vertices a primitive has. The driver gives these
// numbers at each draw, as named constants.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/TargetTriple.h"
#include "Program/Link/Linker.h"
#include "Request/CompilerContext.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

/// What the stage's inputs ask for.
struct InputDemands {
  bool ViewIndex = false, PatchVertices = false;

  explicit InputDemands(const Module &M) {
    constexpr uint32_t PatchVerticesQualifier = 42;
    const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsInput);
    if (!List)
      return;
    for (const MDNode *Node : List->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (!Info.Var)
        continue;
      ViewIndex |= Info.getId() == Semantic::ViewId;
      PatchVertices |=
          (Info.LocationWord >> LocationField::Qualifier & 0x1FF) == PatchVerticesQualifier;
    }
  }
};

/// Shared variables and the compiler's own memory, as much as the lowering will lay out.
bool fitsLocalMemory(const Module &M) {
  constexpr uint32_t MatrixMemory = 4096;
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsShared);
  uint64_t Alignment = 4, Size = 0;
  SmallVector<uint64_t, 16> Sizes{getNamedInt(M, ModuleName::LocalScratchMemUsed).value_or(0)};
  if (M.getNamedMetadata(ModuleName::HasCoopMat))
    Sizes.push_back(MatrixMemory);
  if (List)
    for (const MDNode *Node : List->operands())
      if (auto *G = getListedVariable(Node)) {
        Type *T = G->getValueType();
        Sizes.push_back(M.getDataLayout().getTypeAllocSize(T));
        Alignment = std::max(Alignment, M.getDataLayout().getABITypeAlign(T).value());
      }
  for (uint64_t Bytes : Sizes)
    Size += alignTo(Bytes, Alignment);
  return Size <= getChipValue(ChipValue::ZV_SHARED_MEM_BYTES);
}

} // namespace

void Linker::addStageNamedConstants(uint32_t I) {
  LinkedStage &Entry = stages[I];
  Module &M = *Entry.module;
  bool Is64Bit = TargetTriple(M.getTargetTriple()).is64Bit();
  auto Add = [&](uint32_t Number, uint32_t Type = DriverType::GL_UNSIGNED_INT) {
    Entry.updater.getOrCreateNamedConstantGlobal(Number, Entry.symbols, Type);
  };
  auto AddPointer = [&](uint32_t Number32, uint32_t Number64) {
    Is64Bit ? Add(Number64, DriverType::GL_UNSIGNED_INT64) : Add(Number32);
  };
  auto AddPatchPointer = [&](uint32_t Number32) {
    constexpr uint32_t From32To64 =
        NamedConstant::PatchGlobalBasePtr64 - NamedConstant::PatchGlobalBasePtr32;
    AddPointer(Number32, Number32 + From32To64);
  };

  InputDemands Demands(M);
  if (Demands.ViewIndex && !isVulkan)
    Add(NamedConstant::GLViewID);
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHADER_PROFILING) &&
      mCompileData.stages[Entry.stage].ShaderProfileFlags)
    Add(NamedConstant::ShaderProfileBufferBasePtr64, DriverType::GL_UNSIGNED_INT64);

  // Without the stage before, only the driver knows what that one has written.
  const bool IsAlone = separateStages || !I;
  switch (Entry.kind) {
  case Stage::TessControl:
    AddPatchPointer(NamedConstant::PatchGlobalBasePtr32);
    AddPatchPointer(NamedConstant::TessFactorGlobalBasePtr32);
    if (separateStages || getNextKind(I) != Stage::TessEval)
      for (uint32_t Number :
           {NamedConstant::TessPatchTessFactorSize, NamedConstant::TessPatchTessOuterSize,
            NamedConstant::TessPatchDisableVPrim})
        Add(Number);
    if (!M.getNamedMetadata(ModuleName::TcsInputControlpoints)) {
      Add(NamedConstant::VertexCount);
      if (Demands.PatchVertices)
        Add(NamedConstant::GLPatchVerticesIn);
      Add(NamedConstant::LWMPrimSize);
    } else if (!M.getNamedMetadata(ModuleName::PreviousVertexSize)) {
      Add(NamedConstant::LWMPrimSize);
    }
    return;
  case Stage::TessEval:
    AddPatchPointer(NamedConstant::PatchGlobalBasePtr32);
    if (!IsAlone)
      return;
    for (uint32_t Number : {NamedConstant::TessControlPointCount,
                            NamedConstant::TessControlPointSize, NamedConstant::TessPatchConstSize})
      Add(Number);
    if (M.getNamedGlobal("gl_PatchVerticesIn"))
      Add(NamedConstant::GLPatchVerticesIn);
    return;
  case Stage::Geometry:
    if (IsAlone)
      Add(NamedConstant::LWMPrimSize);
    return;
  case Stage::Compute:
  case Stage::Task:
  case Stage::Mesh:
    if (fitsLocalMemory(M))
      return;
    AddPointer(NamedConstant::SharedMemGlobalBasePtr32, NamedConstant::SharedMemGlobalBasePtr64);
    Add(NamedConstant::GLComputeNumWorkGroups, DriverType::GL_UNSIGNED_INT_VEC3);
    return;
  case Stage::Fragment:
    if (const NamedMDNode *PerVertex = M.getNamedMetadata(ModuleName::SymbolsPervertexKHR))
      if (PerVertex->getNumOperands() && !primitiveTypeCode &&
          (!I || stages[I - 1].kind == Stage::Vertex))
        Add(NamedConstant::PrimitiveTopologyType);
    return;
  }
}

void Linker::addPositionOutput(StageSymbolTable &Symbols, bool Force, bool KeepExisting) {
  constexpr uint32_t Kind = SymbolKind::BuiltInOutput;
  bool HasBuiltIns = Symbols.count[Kind];
  if (isVulkan && (HasBuiltIns || Symbols.count[SymbolKind::Output])) {
    if (!Force || KeepExisting || HasBuiltIns)
      return;
  } else if (any_of(Symbols[Kind], [](const GL_SYMBOL &Symbol) {
               return Symbol.symbolID == BuiltInIndex::Position;
             })) {
    return;
  }
  assert(Symbols.count[Kind] < Symbols.capacity[Kind] && "no room for gl_Position");
  GL_SYMBOL &Position = Symbols.records[Kind][Symbols.count[Kind]++];
  initBuiltInRecord(Position, false);
  Position.name = duplicateString("gl_Position");
  Position.ioBlockName = duplicateString("gl_PerVertex.gl_Position");
  Position.location = GL_SYMBOL::NoLocation;
  Position.flags |= RecordFlag::Used | RecordFlag::Active | RecordFlag::FixedFunction;
}

} // namespace zcc
