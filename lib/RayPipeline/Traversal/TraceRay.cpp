//===- TraceRay.cpp - The search through a scene, made for one pipeline ----===//
//
// The library's `TraceRayImpl` serves every pipeline. It asks what this one has, and the answers
// are constants: what nobody needs goes away.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayStages.h"
#include "Foundation/Recovery.h"
#include "Frontend/Rays/RayLibrary.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Pipeline/Passes.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/Traversal/Traversal.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Transforms/IPO.h"
#include "llvm/Transforms/IPO/AlwaysInliner.h"
#include "llvm/Transforms/Scalar.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// The functions are read into M's context, as modules can be linked only within one context.
// Bitcode that can't be read ends at the recovery point, so callers needn't test for null.
std::unique_ptr<Module> readModuleFor(const Module &M, ArrayRef<uint8_t> Bitcode) {
  std::string Problem;
  std::unique_ptr<Module> Read = readRayLibrary(M.getContext(), Bitcode, Problem);
  if (!Read)
    jumpToRecoveryPoint(("functions for rays can't be read: " + Problem).c_str());
  // The linker warns about modules whose layouts or targets differ, so both are taken from M.
  Read->setDataLayout(M.getDataLayout());
  Read->setTargetTriple(M.getTargetTriple());
  return Read;
}

/// Calls of Name go to Variant.
static void redirectCalls(Module &M, StringRef Name, StringRef Variant) {
  // If the module has both functions, the uses move over to Variant. If it has only Name, as a
  // mere declaration would be, renaming is enough and the linker then finds Variant's body.
  Function *F = M.getFunction(Name);
  if (!F)
    return;
  if (Function *Other = M.getFunction(Variant))
    F->replaceAllUsesWith(Other);
  else
    F->setName(Variant);
}

void linkTraceRay(RayPipeline &Pipeline, Module &M, TraversalKind Kind) {
  CompileData &Data = Pipeline.Data;
  std::unique_ptr<Module> Library = readModuleFor(M, getRayLibrary(Data));
  // Without a traversal of its own the pipeline's shaders may come from others, too.
  const bool KnowsAll = !Data.DisablePipelineSpecialization &&
                        (Data.EnablePerPipelineTraversal || !Pipeline.usesStateFunctions);
  // When not all shaders are known, both answers must be yes, because a shader from elsewhere may
  // still need that part of the search. This also rules out the traversal unit below.
  const bool HasProcedural = !KnowsAll || Pipeline.hasStage(RayStage::Intersection);
  const bool HasNonOpaque = !KnowsAll || Pipeline.hasStage(RayStage::AnyHit);
  // A search that no shader interrupts can use the traversal unit.
  constexpr StringLiteral ByUnit = "TraceRayImpl__TTU_NoResume";
  // Both modules are redirected before they are linked, since functions of the library may call
  // TraceRayImpl themselves.
  if (Data.EnableTTU && !HasProcedural && !HasNonOpaque && Library->getFunction(ByUnit) &&
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_RAY_TRAVERSAL))
    for (Module *Caller : {&M, Library.get()})
      redirectCalls(*Caller, "TraceRayImpl", ByUnit);
  // What the pipeline answers stays a question.
  for (StringRef Name :
       {"pipelineHasProceduralGeometry", "pipelineHasNonProceduralGeometry",
        "pipelineHasNonOpaqueGeometry", "isInlinedSubstate", "processInlinedMiss",
        "processInlinedClosestHitOpaqueTri", "getHitGrpShaderId", "getMissShaderId", "dummyRayId",
        "useIndirectASharp", "noteSpecialization"})
    if (Function *F = Library->getFunction(Name); F && !F->isDeclaration())
      F->deleteBody();
  // Only functions that M refers to come along, directly or through others that do. Those without
  // a body arrive as declarations, whose calls are answered below or by later steps.
  if (Linker::linkModules(M, std::move(Library), Linker::LinkOnlyNeeded))
    jumpToRecoveryPoint("the functions for rays can't be linked");

  // The calls to answer stand in the linked functions, so this must follow the linking. The
  // constant takes the type of the call, whether that is one bit or a whole number.
  auto Answer = [&](StringRef Question, uint32_t V) {
    replaceCalls(M, Question, [&](CallInst &Call, IRBuilder<> &) -> Value * {
      return ConstantInt::get(Call.getType(), V);
    });
  };
  Answer("pipelineHasProceduralGeometry", HasProcedural);
  Answer("pipelineHasNonProceduralGeometry", true);
  Answer("pipelineHasNonOpaqueGeometry", HasNonOpaque);
  // Kinds are counted from TraverseAll, which itself gives 0.
  for (StringRef Question : {"getSpecializationIndex", "noteSpecialization"})
    Answer(Question, Kind - TraverseAll);
  Answer("useIndirectASharp", Data.UseIndirectASharp);
  resolveCompilerOptionCalls(M, Data);
}

void inlineAllInto(Module &M, ArrayRef<Function *> Kept) {
  for (Function &F : M)
    if (!F.isDeclaration() && !is_contained(Kept, &F)) {
      // Internal functions can be deleted once they have been inlined everywhere. LLVM doesn't
      // accept `alwaysinline` beside `noinline`, and `optnone` demands `noinline`, so both must go
      // before the new attribute comes.
      F.setLinkage(GlobalValue::InternalLinkage);
      F.removeFnAttr(Attribute::NoInline);
      F.removeFnAttr(Attribute::OptimizeNone);
      F.addFnAttr(Attribute::AlwaysInline);
    }
  // The order counts: global variables are dealt with when the inlined code is in its final place
  // and the old functions are gone. SROA then splits the variables that have become local.
  GpuPassManager PM;
  PM.add(createAlwaysInlinerLegacyPass());
  PM.add(createGlobalDCEPass());
  PM.add(createReplaceGlobalLoadStorePass());
  PM.add(createSROAPass());
  runPasses(PM, M);
}

// NoteRecord may be empty. Otherwise it gets the call's first operand and can add code in front of
// the load.
void lowerShaderIds(Module &M, function_ref<void(IRBuilder<> &, Value *)> NoteRecord) {
  auto Load = [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    if (NoteRecord)
      NoteRecord(Builder, Call.getArgOperand(0));
    Value *Address = Call.getArgOperand(1);
    if (Call.arg_size() > 2) { // of a group's three shaders
      constexpr uint32_t IdBytes = 4;
      // The third shader of a group, index 2, has its number 2 * 4 = 8 bytes behind the address.
      // The product has 32 bits and is widened to the address's type without a sign.
      Value *Offset = Builder.CreateMul(Call.getArgOperand(2), Builder.getInt32(IdBytes));
      Address = Builder.CreateAdd(Address, Builder.CreateZExt(Offset, Address->getType()));
    }
    Type *Int32 = Builder.getInt32Ty();
    LoadInst *Id = Builder.CreateAlignedLoad(
        Int32, Builder.CreateIntToPtr(Address, Int32->getPointerTo(AddressSpace::Global)), Align(4),
        "shader.id.from.stable");
    Id->setMetadata(ModuleName::ReadOnlyGlobalUniformLoad,
                    MDNode::get(M.getContext(), ConstantAsMetadata::get(Builder.getInt32(0))));
    return Id;
  };
  // Both questions share one lowering: the number of arguments decides whether an index is added,
  // not the name.
  replaceCalls(M, "getHitGrpShaderId", Load);
  replaceCalls(M, "getMissShaderId", Load);
}

} // namespace zcc
