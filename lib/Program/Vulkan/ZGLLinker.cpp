//===- ZGLLinker.cpp - Links a Vulkan pipeline ----------------------------===//

#include "Program/Vulkan/ZGLLinker.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassTimers.h"
#include "Metadata/Containers/Container.h"
#include "Metadata/Containers/ShaderContainer.h"
#include "Program/Passes/Passes.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/RequestDumps.h"
#include "Program/Vulkan/ZGLCompiler.h"
#include "Request/CompilerContext.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/LinkSteps.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Support/Endian.h"
#include <cstring>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

// Turns the parts of a Vulkan pipeline into LLVM modules and supplies the Vulkan steps of the
// general Linker. constructModules() loads a part's IR or compiles its source through
// compileStage(), which lends the one mCompileData to each stage in turn. Stages are built in
// order, because each compile is given the symbols of the stage before it. Later steps work on the
// modules and symbols kept in stages: they pass on interface layouts, record captured outputs and
// note in the module's meta info which uniform blocks it reads.
std::unique_ptr<Compiler> ZGLLinker::createCompiler(uint32_t ShaderType, uint32_t Stage) {
  return std::make_unique<ZGLCompiler>(ShaderType, Stage, mCompileData);
}

//===----------------------------------------------------------------------===//
// Modules
//===----------------------------------------------------------------------===//

/// None for another kind of container, or for a damaged one. Who loads a module checks it.
static std::optional<Container> openSource(StringRef Bytes) {
  // A part shorter than four bytes leaves this zero. The copy also spares the bytes from having to
  // be aligned.
  uint32_t Magic = 0;
  if (Bytes.size() >= sizeof(Magic))
    std::memcpy(&Magic, Bytes.data(), sizeof(Magic));
  return Magic == ContainerMagic::Source ? Container::read(Bytes) : std::nullopt;
}

// Entries of stages are numbered in link order, while parts is indexed by the pipeline stage. The
// first stage that can't be built ends the link.
uint32_t ZGLLinker::constructModules() {
  TimeRegion Timing(getPassTimer("Linker - Module Construct"));
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    LinkedStage &Entry = stages[I];
    StringRef Part = parts[Entry.stage];
    std::unique_ptr<Module> M;
    if (Part.empty()) {
      addError("Error: a shader to be linked is missing\n");
      return LinkResult::Failure;
    }
    // The parts of a library request are plain SPIR-V, so they are compiled without a look for a
    // container.
    if (mCompileData.ClientID == RequestKind::ZGLCCreateLib) {
      if (!compileLibraryPart(I))
        return LinkResult::Failure;
      // Here the container itself is the result. The stage stays without a module, which is why
      // the dump below asks for one first.
      if (mCompileData.RetainLTO)
        continue;
      // Reads parts again, because compileLibraryPart() has replaced the entry and Part still
      // refers to the SPIR-V. No symbol table is passed, since the compile already had
      // Entry.symbols as its own.
      if (loadIrShaderBinary(parts[Entry.stage], mCompileData, M, nullptr, Entry.kind))
        return LinkResult::Failure;
    } else if (std::optional<Container> Opened = openSource(Part)) {
      M = compileSource(I, *Opened);
    } else if (loadIrShaderBinary(Part, mCompileData, M, &Entry.symbols, Entry.kind)) {
      return LinkResult::Failure;
    }
    if (!M || !addModule(I, std::move(M)))
      return LinkResult::Failure;
  }
  if (mNumInShaders && stages[0].module)
    dumpStageModules("Pre Linking");
  return 0;
}

/// The request stands for this one stage while it is compiled.
uint32_t ZGLLinker::compileStage(uint32_t I, const CSizedBuf &Source, bool IsSpirv) {
  LinkedStage &Entry = stages[I];
  mCompileData.GLSLShader = &Source;
  mCompileData.GLShaderType = Entry.kind;
  mCompileData.GLShaderStage = Entry.stage;
  mCompileData.slots[0].symbols = &Entry.symbols;
  StageSymbolTable None = {};
  // The first stage gets an empty table instead of null. It lives in this call, so the slot is
  // cleared before the return.
  mCompileData.slots[PreviousStageSlot].symbols = I ? &stages[I - 1].symbols : &None;
  mCompileData.keepsModule = true;
  // The stages of other links have been shown by their compile.
  if (mCompileData.ClientID == RequestKind::ZGLCCreateLib &&
      mCompileData.ShaderDumpFlags & DumpFlag::Source) {
    const DumpBuffer Buffer(context);
    dumpShaderSource(context, /*IsSpirv=*/true);
  }
  uint32_t Result = context.compileSourceToModule(IsSpirv);
  // Source and None don't outlive the link of this stage, so the request gives up its pointers
  // whether or not the compile succeeded. The module stays in linkModule for compileSource() to
  // take.
  mCompileData.GLSLShader = nullptr;
  mCompileData.slots[0].symbols = nullptr;
  mCompileData.slots[PreviousStageSlot].symbols = nullptr;
  mCompileData.keepsModule = false;
  return Result;
}

std::unique_ptr<Module> ZGLLinker::compileSource(uint32_t I, const Container &Source) {
  std::optional<StringRef> Text, EntryPoint;
  // The container needs both the source and the name of its entry point. If a section type comes
  // twice, the last one counts.
  for (const ContainerSection &Section : Source.sections) {
    if (Section.type == SO_SECTION_SOURCE)
      Text = Source.getData(Section);
    else if (Section.type == SO_SECTION_STRING)
      EntryPoint = Source.getText(Section.offset);
  }
  if (!Text || !EntryPoint)
    return nullptr;
  mCompileData.EntryPointName = EntryPoint->data();
  const bool IsSpirv = Source.header.shaderVersion == 0; // which is a language's
  // Source text is copied so that it ends in a null character. SPIR-V is passed in place, and in
  // both cases the size leaves out a terminator.
  const std::string Glsl = IsSpirv ? "" : Text->str();
  const CSizedBuf Buffer = {IsSpirv ? Text->data() : Glsl.c_str(), Text->size()};
  uint32_t Result = compileStage(I, Buffer, IsSpirv);
  // Taken out even after a failed compile, so that the request doesn't hold it when the next stage
  // starts.
  std::unique_ptr<Module> M = std::move(mCompileData.linkModule);
  return Result ? nullptr : std::move(M);
}

bool ZGLLinker::compileLibraryPart(uint32_t I) {
  // A reference, so that the assignment below changes the entry in parts.
  StringRef &Part = parts[stages[I].stage];
  if (compileStage(I, {Part.data(), Part.size()}))
    return false;
  const OutputRecord &Result = mCompileData.irShader.container;
  // The bytes now belong to libraryParts, and the request's record is cleared below so that it no
  // longer refers to them. When the vector grows, only the pointers move, so the views in parts
  // stay valid.
  libraryParts.emplace_back(static_cast<char *>(Result.address));
  Part = {libraryParts.back().get(), size_t(Result.size)};
  mCompileData.irShader.container = {};
  return true;
}

/// A Vulkan driver knows its resources by the layout.
void ZGLLinker::exportStageMetadata(uint32_t I) {
  // Collects the kinds of symbols to drop. Inputs and outputs stay when the request turns their
  // removal off, and uniform blocks stay on chips with shared constants.
  uint32_t Kinds =
      kindBit(SymbolKind::Sampler) | kindBit(SymbolKind::Image) | kindBit(SymbolKind::BufferBlock);
  if (!mCompileData.DisableInputOutputSymbolsRemoval)
    Kinds |= kindBit(SymbolKind::Input) | kindBit(SymbolKind::Output);
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHARED_CONSTANTS))
    Kinds |= kindBit(SymbolKind::UniformBlock);
  freeStageSymbolTables(stages[I].symbols, Kinds);
}

//===----------------------------------------------------------------------===//
// Interfaces
//===----------------------------------------------------------------------===//

/// Each stage can declare other members, in another order.
uint32_t ZGLLinker::linkStageInterface(uint32_t I) {
  stages[I + 1].updater.adoptPerVertexLayout(stages[I].updater);
  return LinkResult::Success;
}

//===----------------------------------------------------------------------===//
// Transform feedback
//===----------------------------------------------------------------------===//

/// The numbers of a constant array, or none when the node has no such operand.
static SmallVector<uint32_t, 4> getArrayOperand(const MDNode &Node, unsigned I) {
  SmallVector<uint32_t, 4> Numbers;
  if (I >= Node.getNumOperands() || !Node.getOperand(I))
    return Numbers;
  auto *Array = mdconst::dyn_extract<Constant>(Node.getOperand(I));
  assert(Array && Array->getType()->isArrayTy() && "TF Metadata is not set correctly!");
  Numbers.resize(Array->getType()->getArrayNumElements());
  readMetaWords(Array, Numbers);
  return Numbers;
}

// Records where each captured output goes. Operands 1 to 4 of a node are the first buffer, the
// offset, the stride and the stream; blocks and struct members also have array dimensions in
// operand 5 and their strides in operand 6. An array gets an entry for each element, and every
// failure names the variable in the log.
uint32_t ZGLLinker::linkTransformFeedback(uint32_t I) {
  const NamedMDNode *pTFMetadata =
      stages[I].module->getNamedMetadata(ModuleName::TransformFeedback);
  assert(pTFMetadata);
  // Looked up by name. Should a built-in output share the name of an ordinary one, the ordinary
  // one is kept, as it is entered first.
  StringMap<GL_SYMBOL *> Outputs;
  for (uint32_t Kind : {SymbolKind::Output, SymbolKind::BuiltInOutput})
    for (GL_SYMBOL &Output : stages[I].symbols[Kind])
      if (Output.has(RecordFlag::Captured))
        Outputs.try_emplace(Output.getName(), &Output);

  auto Fail = [&](StringRef Name, const Twine &Why) {
    addError("Error: transform feedback can't capture " + Name + ", " + Why + "\n");
    return uint32_t(LinkResult::Failure);
  };
  uint32_t UsedBuffers = 0, NumLocations = 0;
  for (const MDNode *Node : pTFMetadata->operands()) {
    auto *Global = getListedVariable(Node);
    if (!Global)
      continue; // all that was written to it is undefined
    uint32_t Numbers[4];
    for (unsigned N = 0; N != 4; ++N)
      Numbers[N] = getIntOperand(Node, N + 1).value_or(0);
    auto [FirstBuffer, Offset, Stride, Stream] = Numbers;
    GL_SYMBOL *Output = Outputs.lookup(Global->getName());
    if (!Output)
      return Fail(Global->getName(), "which the last vertex stage doesn't write");

    SmallVector<uint32_t, 4> Dimensions, Strides;
    if (Output->hasAny(RecordFlag::IOBlock | RecordFlag::InsideStruct)) {
      Dimensions = getArrayOperand(*Node, 5);
      Strides = getArrayOperand(*Node, 6);
      assert(Dimensions.size() == Strides.size() && "unsigned(numArrayDims) == numArrayStrides");
    }
    // The product is formed in 64 bits and checked before it is stored, so large dimensions can't
    // wrap around to a small count.
    constexpr uint64_t MostElements = 1024; // of any output
    uint32_t Elements = 1;
    for (uint32_t Dimension : Dimensions) {
      if (uint64_t(Elements) * Dimension > MostElements)
        return Fail(Global->getName(), "which has too many elements");
      Elements *= Dimension;
    }
    // Blocks of an array go to a buffer each.
    uint32_t Blocks = 1;
    // Takes the outermost dimension away, as it chooses the buffer and not the offset. For two
    // blocks with a member of three elements, Elements is 6 and Blocks is 2. Each buffer then gets
    // three elements, and element 4 is the second one in FirstBuffer + 1.
    if (Output->has(RecordFlag::IOBlockArray) && !Dimensions.empty()) {
      Blocks = Dimensions.front();
      Dimensions.erase(Dimensions.begin());
      Strides.erase(Strides.begin());
    }
    // FirstBuffer is known to be below the limit when it is subtracted, so the difference can't
    // wrap. This also keeps the shift by Buffer below in range.
    if (!Blocks || FirstBuffer >= MaxCaptureBuffers || Blocks > MaxCaptureBuffers - FirstBuffer)
      return Fail(Global->getName(), "which goes to a buffer that isn't there");

    uint32_t Words = 0;
    // The size of one element in 32-bit words: a vector of three floats has 3, one of three
    // doubles 6. It stays 0 when the type isn't known.
    if (const Type *T = stages[I].updater.getTypeInMemory(Output->getName()))
      Words = getVectorLength(T) * divideCeil(T->getScalarSizeInBits(), 32);
    bool IsWhole = Elements < 2;
    uint32_t PerElement = IsWhole ? Output->numLocations : Output->numLocations / Elements;
    for (uint32_t E = 0; E != std::max(Elements, 1u); ++E) {
      uint32_t PerBlock = std::max(Elements, 1u) / Blocks;
      uint32_t Buffer = FirstBuffer + E / PerBlock, Rest = E % PerBlock, Place = Offset;
      // Splits the element's number into indices, innermost dimension first. With dimensions 2 and
      // 3 and strides 48 and 16, element 4 has index 1 in both, which adds 16 and then 48 to the
      // offset.
      for (size_t D = Dimensions.size(); D-- > 0;) {
        Place += Rest % Dimensions[D] * Strides[D];
        Rest /= Dimensions[D];
      }
      std::string Key =
          IsWhole ? Global->getName().str() : makeArrayElementName(Global->getName(), E);
      TransformFeedbackEntry Entry{Output,   Buffer, Place, IsWhole ? WholeVariable : E,
                                   Elements, Words};
      // The key is the variable's name, or the name of one element, so capturing the same one
      // twice is an error.
      if (!transformFeedbackRecord.try_emplace(Key, Entry).second)
        return Fail(Global->getName(), "which is captured already");
      if (mCompileData.ShaderDumpFlags & DumpFlag::Captures)
        mCompileData.context->print("Adding transform feedback entry: " + Key + " -> buf" +
                                    Twine(Buffer) + "[" + Twine(Place) + "] (array size " +
                                    Twine(Elements) + ") (location count " +
                                    Twine(Output->numLocations) + ")");
      tfBuffers.Strides[Buffer] = Stride;
      tfBuffers.Streams[Buffer] = Stream;
      UsedBuffers |= 1u << Buffer;
      NumLocations += PerElement;
    }
  }
  tfBuffers.ComponentCount = NumLocations;
  // Counts the buffers in use, not the highest number: buffers 0 and 2 give the mask 5 and the
  // count 2.
  tfBuffers.BufferCount = countPopulation(UsedBuffers);
  return 0;
}

//===----------------------------------------------------------------------===//
// Uniform blocks that the stage reads
//===----------------------------------------------------------------------===//

uint32_t ZGLLinker::getUniformBlockMask(const Module &M) const {
  // A block that takes several slots sets a bit for each. Slot 3 with two slots gives 0x18; slot
  // 30 with four is cut to two bits, so nothing is shifted beyond the mask.
  constexpr uint32_t NumSlots = 32;
  uint32_t Mask = 0;
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    // M can be the stage's main module or its binning variant; both use the symbols of the same
    // stage.
    if (stages[I].module != &M && stages[I].binningUpdater.getModule() != &M)
      continue;
    const DescriptorBindings Bindings(mCompileData.lists.bindGroupElements, stages[I].kind);
    for (const GL_SYMBOL &Block : stages[I].symbols[SymbolKind::UniformBlock]) {
      if (Block.uboSlot >= NumSlots)
        continue; // a descriptor
      const uint32_t Count = Bindings.countSlots(Block, Block.uboSlot);
      Mask |= maskTrailingOnes<uint32_t>(std::min(Count, NumSlots - Block.uboSlot))
              << Block.uboSlot;
    }
  }
  return Mask;
}

// Adds the uniform blocks that the code reads to the bits already in the meta info. A constant
// slot marks its own bit. A slot computed at run time could be any block of the stage, so it marks
// them all.
void ZGLLinker::collectResourceUsage(Module &M, bool IsBinning) {
  constexpr uint32_t IsBindless = 1;
  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  bool ChoosesBlocks = false;
  for (const Function &F : M)
    for (const Instruction &I : instructions(F)) {
      unsigned ID = getIntrinsicID(&I);
      if (ID != Intrinsic::zgpu_ldc && ID != Intrinsic::zgpu_scalar_ldc)
        continue;
      // Flags that aren't constant count as not bindless, so such a read is still recorded.
      auto *Flags = dyn_cast<ConstantInt>(I.getOperand(0));
      if (Flags && Flags->getZExtValue() & IsBindless)
        continue;
      if (auto *Slot = dyn_cast<ConstantInt>(I.getOperand(2)))
        Info.uniformBlocks |= 1u << (Slot->getZExtValue() % 32);
      else
        ChoosesBlocks = true;
    }
  // Done once after the scan, since the mask depends on the stage and not on the single read.
  if (ChoosesBlocks)
    Info.uniformBlocks |= getUniformBlockMask(M);
  writeDXMetaInfoGlobal(*metaGV, Info);
}

Pass *ZGLLinker::createPatcher(uint32_t I) {
  return createZGLPatcherPass(stages[I].updater, stages[I].symbols);
}

} // namespace zcc
