//===- LoweringState.cpp - What the lowerings of one stage share ------------===//

#include "Program/NamedPointers/LoweringState.h"
#include "Analysis/KnownBits.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/NamedPointer.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using zgpu::ChipFlag;
using zgpu::ZGPUNamedPointer;
using zgpu::ZGPUSymbolInfo;
namespace ModuleName = zgpu::ModuleName;
namespace ShaderType = zgpu::ShaderType;

namespace zcc {

// Emits just the arithmetic that is needed: with First 5 and Stride 2, block %i gives %i * 2 + 5,
// while First 0 and Stride 1 hand back Block itself. Block must be a 32-bit integer, because it is
// combined with 32-bit constants.
Value *getDescriptorOfBlock(IRBuilder<> &Builder, uint32_t First, Value *Block, uint32_t Stride) {
  if (!Block)
    return Builder.getInt32(First);
  if (Stride != 1)
    Block = Builder.CreateMul(Block, Builder.getInt32(Stride));
  return First ? Builder.CreateAdd(Block, Builder.getInt32(First)) : Block;
}

/// How the updater counts the stage of a module.
static uint32_t getUpdaterStage(const Module &M) {
  switch (zgpu::getShaderLangFirstElement(&M)) {
  case ShaderType::Vertex:
    return Stage::Vertex;
  case ShaderType::Fragment:
    return Stage::Fragment;
  case ShaderType::Geometry:
    return Stage::Geometry;
  case ShaderType::TessellationControl:
    return Stage::TessControl;
  case ShaderType::TessellationEvaluation:
    return Stage::TessEval;
  case ShaderType::Task:
    return Stage::Task;
  case ShaderType::Mesh:
    return Stage::Mesh;
  default:
    // Compute shaders and every type without a case end up here, so this result can't tell them
    // apart.
    return Stage::Compute;
  }
}

static void collectGlobals(const Module &M, StringRef List,
                           SmallPtrSetImpl<const GlobalVariable *> &Globals) {
  // A module without the list adds nothing. Records whose first operand is missing or isn't a
  // variable are skipped.
  if (const NamedMDNode *Nodes = M.getNamedMetadata(List))
    for (const MDNode *Node : Nodes->operands())
      if (auto *Global = dyn_cast_or_null<GlobalVariable>(zgpu::getConstantOperand(Node, 0)))
        Globals.insert(Global);
}

bool hasByteBuffers(const NamedPointerOptions &Options) {
  return Options.NativeByteBuffers &&
         zgpu::getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_NATIVE_BYTE_BUFFERS);
}

// For the bindless flags the mere presence of the named list counts, not its contents. M, Options
// and Locations are kept as references and must outlive this object.
LoweringState::LoweringState(Module &M, CompileData *Data, const NamedPointerOptions &Options,
                             CBLocInfo &Locations)
    : M(M), DL(M.getDataLayout()), Options(Options), Locations(Locations),
      Bases(M.getNamedMetadata(ModuleName::NamedAddrspaceBases)),
      HasBindlessCB(M.getNamedMetadata(ModuleName::BindlessCb)),
      HasBindlessUAV(M.getNamedMetadata(ModuleName::BindlessUav)),
      HasByteBuffers(hasByteBuffers(Options)) {
  // The variable hides the name Stage, yet Stage::TessControl still finds the constant, since a
  // name before :: is looked up only among namespaces and types.
  uint32_t Stage = getUpdaterStage(M);
  IsTCS = Stage == Stage::TessControl;
  IsTES = Stage == Stage::TessEval;
  IsGS = Stage == Stage::Geometry;
  unsigned Type = zgpu::getShaderLangFirstElement(&M);
  // Asks for the shader type instead of Stage, in which unknown types count as compute too.
  IsComputeLike =
      Type == ShaderType::Compute || Type == ShaderType::Task || Type == ShaderType::Mesh;
  Updater.initialize(&M, Data, Stage, Options.Stage, Options.IsVulkan);
  UAVDescSize = Updater.mUAVDescSize;
  // Without this record UBODescSize keeps its default of 64.
  if (const NamedMDNode *Sizes = M.getNamedMetadata(ModuleName::BindlessDescriptorSize);
      Sizes && Sizes->getNumOperands()) {
    uint32_t mUBODescSize = zgpu::getIntOperand(Sizes->getOperand(0), 2).value_or(0);
    assert(mUBODescSize && "uboDescSize is zero!");
    UBODescSize = mUBODescSize;
  }

  // Of several records of one variable the last one counts.
  for (StringRef Name : {ModuleName::SymbolsConst, ModuleName::SymbolsInput,
                         ModuleName::SymbolsOutput, ModuleName::SymbolsBuffer})
    if (const NamedMDNode *List = M.getNamedMetadata(Name))
      for (const MDNode *Node : List->operands()) {
        ZGPUSymbolInfo Info;
        ZGPUSymbolInfo::readFromMDNode(Node, Info);
        // std::move is a mere cast, so Info.Var is still intact when it serves as the key. Records
        // without a variable are left out.
        if (Info.Var)
          Infos[Info.Var] = std::move(Info);
      }
  // SymbolsShared isn't among the lists read above, so a variable that is named only there has no
  // record in getSymbolInfo.
  collectGlobals(M, ModuleName::SymbolsBuffer, Buffers);
  collectGlobals(M, ModuleName::SymbolsShared, SharedVariables);
}

void LoweringState::setFunction(Function &F) {
  // A complete block ends in a terminator, which is neither an alloca nor a phi, so the search
  // finds something and its result can be dereferenced.
  EntryPoint = &*find_if(F.getEntryBlock(), [](const Instruction &I) {
    return !isa<AllocaInst>(I) && !isa<PHINode>(I);
  });
}

// The variable follows from the pointer's type, not from a walk over its operands. Address
// arithmetic, phis and selects in between therefore don't matter as long as they keep the address
// space.
GlobalVariable *LoweringState::getBase(const Value *Pointer) const {
  return ZGPUNamedPointer::IsNamedPointer(Pointer)
             ? ZGPUNamedPointer::getAddrSpaceBase(Pointer->getType(), Bases)
             : nullptr;
}

const ZGPUSymbolInfo *LoweringState::getSymbolInfo(GlobalVariable *Global) const {
  auto It = Infos.find(Global);
  // The pointer leads into the map. It stays valid because Infos is filled only in the
  // constructor; a later insertion could move the records.
  return It == Infos.end() ? nullptr : &It->second;
}

const zgpu::CBLocation *LoweringState::getCBLocation(GlobalVariable *Global) const {
  auto It = Locations.mCBLocationMap.find(Global);
  return It == Locations.mCBLocationMap.end() ? nullptr : &It->second;
}

/// Does the sum stay below End, whatever the indices are?
static bool isBelow(const zgpu::AddressTerms &Place, uint64_t End, const DataLayout &DL) {
  // A negative offset becomes a huge unsigned one, -4 for instance 4294967292, and so fails the
  // comparison with any small End.
  uint64_t Largest = uint32_t(Place.Offset);
  for (auto [V, Scale] : Place.Terms) {
    const ConstantRange Range = zgpu::getIndexRange(V, DL);
    // An index that may be negative has no useful bound as an unsigned number, so nothing is
    // proven.
    if (Range.getSignedMin().isNegative())
      return false;
    // Saturates, because a sum that wrapped around could look small. An index of 0 to 15 with
    // Scale 16 and Offset 8 gives 15 * 16 + 8 = 248.
    Largest = SaturatingMultiplyAdd(Range.getUnsignedMax().getLimitedValue(), Scale, Largest);
  }
  return Largest < End;
}

void LoweringState::keepInside(zgpu::AddressTerms &Place, uint64_t Bytes, Type *T,
                               IRBuilder<> &Builder) const {
  // The last aligned offset at which a whole T still fits: 256 bytes and a T of 16 bytes with that
  // alignment give 240. If T is larger than the variable, the difference stops at 0 instead of
  // wrapping.
  const uint64_t Last = alignDown(Bytes - std::min<uint64_t>(Bytes, DL.getTypeStoreSize(T)),
                                  DL.getABITypeAlignment(T));
  if (!Options.IsUntrusted || isBelow(Place, Last + 1, DL))
    return;
  // The sum is limited as a whole, since limits on the single terms wouldn't bound it. Place then
  // consists of this one term in bytes, without a constant offset.
  Value *Offset = zgpu::emitAddressOffset(Builder, Place);
  Place = {};
  Place.Terms.push_back({zgpu::limitToLength(Builder, Offset, Last + 1), 1});
}

void LoweringState::eraseReplaced() {
  // What has computed their addresses is dead with them.
  SmallVector<WeakTrackingVH, 32> Operands;
  // Must come before the references are dropped, which clears the operands. The handles turn null
  // when their instruction is deleted.
  for (Instruction *I : Replaced)
    for (Value *Operand : I->operands())
      if (isa<Instruction>(Operand))
        Operands.push_back(Operand);
  // They may use one another in any order.
  for (Instruction *I : Replaced)
    I->dropAllReferences();
  // Possible in any order only because no replaced instruction uses another one any more; erasing
  // an instruction that still has uses is an error.
  for (Instruction *I : Replaced)
    I->eraseFromParent();
  Replaced.clear();
  // Operands that were replaced instructions themselves are gone by now and have left null
  // handles.
  erase_if(Operands, [](const WeakTrackingVH &Operand) { return !Operand; });
  // The permissive form leaves alone what still has other uses, where the plain one demands that
  // each instruction in the list is dead.
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Operands);
}

} // namespace zcc
