//===- BinningMapping.cpp - One stream of commands for both passes --------===//
//
// A driver can program the vertex stage once for the binning pass and the pass that draws.
// Then both shaders must find everything in the same registers:
//
//   drawing     position r0, normal r1, matrix c4  ->  r2, r3
//   binning     position r0,            matrix c4  ->  r2
//
// The shader that draws is compiled first. Its binning variant learns from the object
// which registers that are.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Records/ShaderRegisters.h"
#include "Program/Link/Linker.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/StageRecords.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

void addNumbers(NamedMDNode &List, ArrayRef<uint32_t> Numbers) {
  LLVMContext &Context = List.getParent()->getContext();
  SmallVector<Metadata *, 4> Operands;
  for (uint32_t N : Numbers)
    Operands.push_back(ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), N)));
  List.addOperand(MDNode::get(Context, Operands));
}

bool isSamePlace(const ZGPUObjSymbol &Record, const ZGPUSymbolInfo &Info) {
  constexpr uint64_t LocationBits = 0x3FFFF;
  return (Record.location & LocationBits) == Info.getLocation() / 4 &&
         (Record.location >> 58 & 3) == Info.getLocation() % 4;
}

/// Writes where the variables of a module are in the registers of an object.
class RegisterMapping {
public:
  RegisterMapping(Module &M, MetadataContext &Object)
      : M(M), Object(Object), Mapping(*M.getOrInsertNamedMetadata(ModuleName::GvMapping)) {}

  /// Built-in variables are looked for in all Sections, others in the first one.
  uint32_t add(StringRef List, ArrayRef<uint32_t> Sections, ArrayRef<uint32_t> BuiltIns);

private:
  Module &M;
  MetadataContext &Object;
  NamedMDNode &Mapping;
};

uint32_t RegisterMapping::add(StringRef List, ArrayRef<uint32_t> Sections,
                              ArrayRef<uint32_t> BuiltIns) {
  std::vector<ZGPUObjSymbol> Records;
  size_t NumOfFirst = 0;
  for (uint32_t Type : Sections) {
    ObjectSection Section;
    if (uint32_t Result = Object.getSection(Type, Section); MetadataResult::failed(Result))
      return Result;
    for (uint32_t I = 0; I != Section.size(); ++I)
      Records.push_back(Section.get<ZGPUObjSymbol>(I));
    if (Type == Sections.front())
      NumOfFirst = Records.size();
  }

  const NamedMDNode *Symbols = M.getNamedMetadata(List);
  if (!Symbols)
    return 0;
  for (const MDNode *Node : Symbols->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    const bool IsBuiltIn = Info.getId();
    const bool IsOther = List == ModuleName::SymbolsInput && Info.Category != LGT_ATTRIBUTE &&
                         Info.Category != LGT_BUILTIN_INPUT;
    if (!Info.Var || Info.isPlaced() || IsOther ||
        (IsBuiltIn && !is_contained(BuiltIns, Info.getId())))
      continue;
    ArrayRef<ZGPUObjSymbol> Candidates(Records);
    if (!IsBuiltIn)
      Candidates = Candidates.take_front(NumOfFirst);
    const auto *Found = find_if(Candidates, [&](const ZGPUObjSymbol &Record) {
      return IsBuiltIn ? Record.type == Info.getId() : !Record.type && isSamePlace(Record, Info);
    });
    constexpr uint32_t Unused = 4;
    if (Found == Candidates.end() || Found->swizzle[0] == Unused)
      continue;
    Type *I32 = Type::getInt32Ty(M.getContext());
    Mapping.addOperand(
        MDNode::get(M.getContext(), {ValueAsMetadata::get(Info.Var),
                                     ConstantAsMetadata::get(ConstantInt::get(
                                         I32, Found->firstRegister * 4 + Found->swizzle[0]))}));
  }
  return 0;
}

/// The constant buffers that the driver copies into registers, and which buffers are used at all.
uint32_t addConstantBuffers(Module &M, MetadataContext &Object) {
  NamedMDNode *Buffers = M.getOrInsertNamedMetadata(ModuleName::CbScs);
  ObjectSection Section;
  if (uint32_t Result = Object.getSection(SECT_CONST_BUF_DESCRIPTORS, Section);
      MetadataResult::failed(Result))
    return Result;
  for (uint32_t I = 0; I != Section.size(); ++I) {
    const metadata::PAVONA_CBCACHE_ENTRY Entry =
        makeCacheEntry(Section.get<ConstBufferDescriptor>(I));
    addNumbers(*Buffers, {Entry.targetVecReg * 4, Entry.sourceSlot, Entry.sourceVec4Offset,
                          Entry.numVec4Regs});
  }

  if (uint32_t Result = Object.getSection(SECT_CONST_BUF_USAGE, Section);
      MetadataResult::failed(Result))
    return Result;
  std::array<uint32_t, 2> Usage = {};
  if (Section.size() == 1)
    Usage = Section.get<std::array<uint32_t, 2>>();
  addNumbers(*Buffers, Usage);
  return 0;
}

} // namespace

uint32_t mapBinningRegisters(Module &Binning, const Module &Rendering, StringRef Object) {
  MetadataContext Context(Object);
  RegisterMapping Mapping(Binning, Context);
  if (Mapping.add(ModuleName::SymbolsInput, {SECT_INPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS},
                  {Semantic::VertexId, Semantic::InstanceId, Semantic::DomainLocation,
                   Semantic::VertexCount, Semantic::ViewId, Semantic::DrawId, Semantic::BaseVertex,
                   Semantic::BaseInstance}) ||
      Mapping.add(ModuleName::SymbolsOutput, {SECT_OUTPUT_SYMBOLS},
                  {Semantic::PointSize, Semantic::Position}) ||
      addConstantBuffers(Binning, Context))
    return LinkResult::Failure;

  // Literals of the drawing shader are in the registers, too. Constants are the same in both
  // modules, which share a context.
  for (StringRef Name : {ModuleName::DcbScs, ModuleName::ConstantDcbData})
    if (const NamedMDNode *Source = Rendering.getNamedMetadata(Name)) {
      NamedMDNode *List = Binning.getOrInsertNamedMetadata(Name);
      for (unsigned I = 0; I != Source->getNumOperands(); ++I)
        List->addOperand(Source->getOperand(I));
    }
  return LinkResult::Success;
}

} // namespace zcc
