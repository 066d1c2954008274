//===- ExportStage.cpp - A stage's results go out -------------------------===//
//
// A single compile ends with a container: the optimised module with the table of its
// variables, or the source. In a link each stage leaves its object in its slot.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassTimers.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Metadata/Containers/ShaderContainer.h"
#include "Metadata/Dump/ObjectDump.h"
#include "Metadata/MetadataContext.h"
#include "Program/Stages/Compiler.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/SymbolExport.h"
#include "Request/CompilerContext.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

/// Slot 0 has a table while a shader is exported. The link that waits for the shader may have put
/// its own there.
class ExportTable {
public:
  explicit ExportTable(CompileSlot &Slot) : Slot(Slot), IsOwn(!Slot.symbols) {
    if (IsOwn)
      Slot.symbols = &Table;
  }
  ~ExportTable() {
    if (IsOwn)
      Slot.symbols = nullptr;
    freeStageSymbolTables(Table);
  }
  ExportTable(const ExportTable &) = delete;
  ExportTable &operator=(const ExportTable &) = delete;

private:
  CompileSlot &Slot;
  bool IsOwn;
  StageSymbolTable Table = {};
};

} // namespace

uint32_t Compiler::exportIR(bool FromSource, bool Quiet) {
  TimeRegion Timing(getPassTimer("BCSerialize - exportIRShaderMetaData"));
  ExportTable Table(mCompileData.slots[0]);
  const bool IsDumped = mCompileData.ShaderDumpFlags & DumpFlag::Modules;
  if (!FromSource && !Quiet && IsDumped) {
    context.dumpString("============ OPT BC ============ ");
    dumpModuleText(*module, context);
  }

  mCompileData.irShader.type = shaderType;
  mCompileData.irShader.version = shaderData.shaderVersion;
  if (mCompileData.EntryPointName)
    mCompileData.irShader.entryPoint = mCompileData.EntryPointName;
  uint32_t Result;
  if (FromSource) {
    Result = writeSourceBinary(sourceText, entryPointName, mCompileData, *metadata);
  } else {
    StageSymbolTable &Symbols = *mCompileData.slots[0].symbols;
    exportSymbolTables(Symbols, collectStageObjects());
    if (IsDumped)
      dumpStageSymbols(Symbols, mCompileData);
    if (shaderType <= Stage::Geometry)
      mCompileData.irShader.signature = computeOutputSignature(Symbols, mCompileData.isVulkan());
    if (mCompileData.keepsModule && mCompileData.ClientID != RequestKind::ZGLCCreateLib) {
      mCompileData.linkModule = std::move(module);
      return 0;
    }
    Result = writeIrShaderBinary(shaderType, module, mCompileData, *metadata);
  }
  return Result || mCompileData.keepsModule ? Result : context.exportResults(*metadata);
}

uint32_t Compiler::exportStageResult(StageSymbolTable *Tables, uint32_t SlotNumber) {
  TimeRegion Timing(getPassTimer("Export HW Shader Metadata"));
  if (SlotNumber >= NumSlots)
    return 1;
  CompileSlot &Slot = mCompileData.slots[SlotNumber];
  if (Tables)
    Slot.symbols = Tables;
  Slot.shaderVersion = shaderData.shaderVersion;
  auto Copy = std::make_unique<char[]>(object.size());
  llvm::copy(object, Copy.get());
  Slot.setObject(std::move(Copy), object.size());

  ProgramInfo &Program = mCompileData.program;
  Program.castUniformsToFloat = shaderData.castUniformsToFloat;
  Program.numViews = std::max(Program.numViews, shaderData.numViews);
  if (SlotNumber == stageSlot(Stage::Fragment))
    Program.isAdvancedBlendingEnabled = shaderData.isAdvancedBlendingEnabled;
  return 0;
}

} // namespace zcc
