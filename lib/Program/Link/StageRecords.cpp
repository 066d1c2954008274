//===- StageRecords.cpp - Facts that only the neighbour knows -------------===//
//
// Tessellation and geometry stages set up hardware by facts of the stage before or
// behind them: sizes of vertices and patches, the order of triangles. Here they are
// written from one module into the other.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Program/Link/Linker.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

/// Words of `__tessaly_DSMetaInfo`.
namespace DomainWord {
enum { Domain = 1, OutputPrimitive = 2, Partitioning = 3, Orientation = 4, Count = 7 };
}
/// Words of `__tessaly_HSMetaInfo` in which a control shader declares the same.
namespace HullWord {
enum { OutputPrimitive = 6, Domain = 7, Partitioning = 8, Orientation = 11, Count = 14 };
}

template <size_t Count> std::array<uint32_t, Count> readRecord(const GlobalVariable &Global) {
  std::array<uint32_t, Count> Record = {};
  if (Global.hasInitializer())
    readMetaWords(Global.getInitializer(), Record);
  return Record;
}

void addNumber(Module &M, StringRef List, uint32_t Number) {
  Constant *Value = ConstantInt::get(Type::getInt32Ty(M.getContext()), Number);
  M.getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(M.getContext(), ConstantAsMetadata::get(Value)));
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
}

void Linker::passGeometryInputVertexCount(uint32_t I) {
  constexpr unsigned InputVertices = 1;
  GlobalVariable *metaGSGV = stages[I + 1].module->getNamedGlobal(ModuleName::GSMetaInfo);
  assert(metaGSGV && "metaGV is null");
  addNumber(*stages[I].module, ModuleName::TcsgsVertexCount,
            readRecord<11>(*metaGSGV)[InputVertices]);
}

void Linker::recordPreviousVertexSize(uint32_t I, uint32_t VertexSize, uint32_t BuiltInSize) {
  Module &M = *stages[I].module;
  addNumber(M, ModuleName::PreviousVertexSize, VertexSize);
  // A stage that names no built-ins has them in its vertices all the same.
  const NamedMDNode *Semantics = M.getNamedMetadata(ModuleName::InputGlPervertexSemantic);
  if (Semantics && !Semantics->getNumOperands())
    replaceNamedMDInteger(M, ModuleName::InputGlPervertexSize, BuiltInSize);
}

void Linker::completeDomainMetaInfo(uint32_t I) {
  enum { OpenTriangles = 5, NoOrientation = 2, FirstTriangles = 3, EqualSpacing = 1 };
  GlobalVariable *tesDSGV = stages[I].module->getNamedGlobal(ModuleName::DSMetaInfo);
  assert(tesDSGV != NULL);
  if (separateStages || !I || stages[I - 1].kind != Stage::TessControl)
    return;
  GlobalVariable *tcsHSGV = stages[I - 1].module->getNamedGlobal(ModuleName::HSMetaInfo);
  assert(tcsHSGV != NULL);
  auto Domain = readRecord<DomainWord::Count>(*tesDSGV);
  auto Hull = readRecord<HullWord::Count>(*tcsHSGV);

  auto Complete = [&](unsigned Word, unsigned From, uint32_t Open) {
    if (Domain[Word] == Open)
      Domain[Word] = Hull[From];
  };
  Complete(DomainWord::Domain, HullWord::Domain, 0);
  Complete(DomainWord::OutputPrimitive, HullWord::OutputPrimitive, 0);
  Complete(DomainWord::Partitioning, HullWord::Partitioning, 0);
  Complete(DomainWord::Orientation, HullWord::Orientation, NoOrientation);
  if (!Domain[DomainWord::Partitioning]) {
    assert(!isVulkan && "Tessellation Partition Information not found.");
    Domain[DomainWord::Partitioning] = EqualSpacing;
  }
  if (Domain[DomainWord::OutputPrimitive] == OpenTriangles)
    Domain[DomainWord::OutputPrimitive] =
        FirstTriangles + (Domain[DomainWord::Orientation] ? 1 : 0);
  tesDSGV->setInitializer(ConstantDataArray::get(tesDSGV->getContext(), Domain));
}

} // namespace zcc
