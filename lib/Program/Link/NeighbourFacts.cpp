//===- NeighbourFacts.cpp - Facts that only the neighbour knows -----------===//
//
// Tessellation and geometry stages set up hardware by facts of the stage before or
// behind them: sizes of vertices and patches, the order of triangles. Here they are
// written from one module into the other.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/StageRecords.h"
#include "Program/Link/Linker.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

template <typename T> T readRecord(const GlobalVariable &Global) {
  T Record = {};
  if (Global.hasInitializer())
    readMetaRecord(Global.getInitializer(), Record);
  return Record;
}

/// Each of two stages gets the other one's record beside its own.
void copyRecord(const GlobalVariable &From, Module &To) {
  auto *Copy = new GlobalVariable(To, From.getValueType(), true, GlobalValue::ExternalLinkage,
                                  const_cast<Constant *>(From.getInitializer()), From.getName());
  Copy->setAlignment(Align(16));
}

} // namespace

void Linker::exchangeTessellationMetaInfo(uint32_t I, uint32_t PatchBytes, uint32_t VertexSize) {
  Module &Control = *stages[I].module, &Evaluation = *stages[I + 1].module;
  GlobalVariable *tesDSGV = Evaluation.getNamedGlobal(ModuleName::DSMetaInfo);
  assert(Control.getNamedGlobal(ModuleName::HSMetaInfo) && (tesDSGV != NULL));
  assert(tesDSGV->hasInitializer() && "Expecting TES metadata to be initialized");
  stages[I].updater.writeHullShaderMetaInfo(VertexSize, PatchBytes, true);
  copyRecord(*Control.getNamedGlobal(ModuleName::HSMetaInfo), Evaluation);
  copyRecord(*tesDSGV, Control);
  // Levels that nobody reads only go to the tessellator.
  if (uint32_t ReadBytes = 0;
      readNamedMDInteger(Evaluation, ModuleName::GlslTesReadTessfactorSize, ReadBytes))
    addNamedInt(Control, ModuleName::GlslTesReadTessfactorSize, ReadBytes);
}

void Linker::passGeometryInputVertexCount(uint32_t I) {
  GlobalVariable *metaGSGV = stages[I + 1].module->getNamedGlobal(ModuleName::GSMetaInfo);
  assert(metaGSGV && "metaGV is null");
  addNamedInt(*stages[I].module, ModuleName::TcsgsVertexCount,
              readRecord<GeometryStageRecord>(*metaGSGV).inputVertices);
}

void Linker::recordPreviousVertexSize(uint32_t I, uint32_t VertexSize, uint32_t BuiltInSize) {
  Module &M = *stages[I].module;
  addNamedInt(M, ModuleName::PreviousVertexSize, VertexSize);
  // A stage that names no built-ins has them in its vertices all the same.
  const NamedMDNode *Semantics = M.getNamedMetadata(ModuleName::InputGlPervertexSemantic);
  if (Semantics && !Semantics->getNumOperands())
    replaceNamedMDInteger(M, ModuleName::InputGlPervertexSize, BuiltInSize);
}

/// What one of the two tessellation stages says counts for both.
void Linker::completeDomainMetaInfo(uint32_t I) {
  enum { NoOrientation = 2, Points = 1, FirstTriangles = 3, EqualSpacing = 1 };
  GlobalVariable *tesDSGV = stages[I].module->getNamedGlobal(ModuleName::DSMetaInfo);
  assert(tesDSGV != NULL);
  if (!I || stages[I - 1].kind != Stage::TessControl)
    return;
  GlobalVariable *tcsHSGV = stages[I - 1].module->getNamedGlobal(ModuleName::HSMetaInfo);
  assert(tcsHSGV != NULL);
  auto Domain = readRecord<DomainStageRecord>(*tesDSGV);
  auto Hull = readRecord<HullStageRecord>(*tcsHSGV);
  if (!Hull.outputPoints && Domain.inputPoints) {
    Hull.outputPoints = Domain.inputPoints;
    tcsHSGV->setInitializer(ConstantDataArray::get(tcsHSGV->getContext(), getMetaWords(Hull)));
  }
  if (separateStages) // the driver joins the rest
    return;

  auto Complete = [](uint32_t &Word, uint32_t From, uint32_t Open) {
    if (Word == Open)
      Word = From;
  };
  Complete(Domain.domain, Hull.domain, 0);
  Complete(Domain.outputPrimitive, Hull.outputPrimitive, 0);
  if (Hull.outputPrimitive == Points) // a mode of its own, beside the shape of the patch
    Domain.outputPrimitive = Points;
  Complete(Domain.partitioning, Hull.partitioning, 0);
  Complete(Domain.orientation, Hull.orientation, NoOrientation);
  if (!Domain.partitioning) {
    assert(!isVulkan && "Tessellation Partition Information not found.");
    Domain.partitioning = EqualSpacing;
  }
  if (Domain.outputPrimitive == DomainStageRecord::UnknownTriangles)
    Domain.outputPrimitive = FirstTriangles + (Domain.orientation ? 1 : 0);
  tesDSGV->setInitializer(ConstantDataArray::get(tesDSGV->getContext(), getMetaWords(Domain)));
}

} // namespace zcc
