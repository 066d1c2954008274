//===- StageMatching.cpp - Do the stages of a GLSL program fit? -----------===//

#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/StageRecords.h"
#include "Program/GLES/RidgeLinker.h"
#include "Request/CompilerContext.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/Module.h"
#include <map>

using namespace llvm;

namespace zcc {

uint32_t RidgeLinker::checkInterfaceNames() {
  if (!checkUniformBlocks())
    return LinkResult::Failure;
  auto CheckPairs = [&](auto Check) {
    StringRef Culprit;
    for (uint32_t I = 0; I != mNumInShaders; ++I)
      for (uint32_t J = 0; J != mNumInShaders; ++J)
        if (I != J && !Check(stages[I].symbols, stages[J].symbols, &Culprit)) {
          reportLinkError(LinkStatus::TypeMismatch, "uniform", Culprit);
          return false;
        }
    return true;
  };
  if (!CheckPairs(checkCrossKindNames)) {
    addError("Error: Name checking across different symbol types failed.\n");
    return LinkResult::Failure;
  }
  if (!CheckPairs(checkUnscopedMemberNames)) {
    addError("Error: Unscoped name checking failed.\n");
    return LinkResult::Failure;
  }
  if (!checkStageLimits())
    return LinkResult::Failure;
  if (separateStages)
    return LinkResult::Success;

  for (uint32_t I = 0; I + 1 < mNumInShaders; ++I) {
    bool Fits = matchStageInterface(I, SymbolKind::Input, SymbolKind::Output);
    if (stages[I].kind == Stage::TessControl)
      Fits = Fits && matchStageInterface(I, SymbolKind::PatchInput, SymbolKind::PatchOutput) &&
             matchStageInterface(I, SymbolKind::SubElementInput, SymbolKind::SubElementOutput);
    if (!Fits) {
      addError("Error: Input Output Mismatch.\n");
      return LinkResult::Failure;
    }
    if (stages[I].kind == Stage::TessEval && stages[I + 1].kind == Stage::Geometry &&
        !checkTessellatedForm(I))
      return LinkResult::Failure;
  }
  return LinkResult::Success;
}

//===----------------------------------------------------------------------===//
// Limits, and forms of primitives
//===----------------------------------------------------------------------===//

template <typename T> static T readStageRecord(const Module &M, StringRef Name) {
  T Record = {};
  if (const GlobalVariable *Global = M.getNamedGlobal(Name); Global && Global->hasInitializer())
    zgpu::readMetaRecord(Global->getInitializer(), Record);
  return Record;
}

/// Structures and blocks count by their members, which have records of their own.
static uint64_t countComponents(ArrayRef<GL_SYMBOL> Outputs, uint64_t Marks) {
  uint64_t Count = 0;
  for (const GL_SYMBOL &Output : Outputs) {
    if (!Output.hasAny(Marks) || DriverType::getGroup(Output.dataType) == DriverType::Group::Struct)
      continue;
    uint64_t Components = getSymbolRecordComponentCount(Output) *
                          std::max(getMatrixColumnsOfTypeCode(Output.dataType), 1u);
    for (uint32_t Length : ArrayRef(Output.arrayDimensions, Output.numDimensions))
      Components = SaturatingMultiply<uint64_t>(Components, Length);
    Count = SaturatingAdd(Count, Components);
  }
  return Count;
}

/// What a stage hands over must fit into the memory between the stages.
bool RidgeLinker::checkStageLimits() {
  auto Check = [&](const char *Whose, uint64_t Count, ShaderLimit Name) {
    const uint32_t Limit = context.getLimit(Name); // 0 when the driver gives none
    if (Limit && Count > Limit)
      addError("Error: the " + Twine(Whose) + " has " + Twine(Count) + " components, " +
               Twine(Limit) + " are possible\n");
    return !Limit || Count <= Limit;
  };
  constexpr uint64_t Live = RecordFlag::Active | RecordFlag::Used;
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    const StageSymbolTable &Symbols = stages[I].symbols;
    if (stages[I].kind == Stage::TessControl &&
        !Check("patch",
               countComponents(Symbols[SymbolKind::PatchOutput], Live) +
                   countComponents(Symbols[SymbolKind::SubElementOutput], RecordFlag::PerPatch),
               ShaderLimit::MAX_TESS_PATCH_COMPOENTS))
      return false;
    if (stages[I].kind != Stage::Geometry)
      continue;
    const uint64_t OfVertex = countComponents(Symbols[SymbolKind::Output], Live) +
                              countComponents(Symbols[SymbolKind::BuiltInOutput], Live);
    const auto Record =
        readStageRecord<zgpu::GeometryStageRecord>(*stages[I].module, zgpu::ModuleName::GSMetaInfo);
    if (!Check("geometry shader's output", OfVertex * Record.maxOutputVertices,
               ShaderLimit::MAX_GEOMETRY_TOTAL_OUTPUT_COMPOENTS))
      return false;
  }
  return true;
}

/// A geometry shader takes the primitives that tessellation makes, and these have no neighbours.
bool RidgeLinker::checkTessellatedForm(uint32_t I) {
  static constexpr const char *Forms[] = {"", "points", "lines", "triangles"};
  const uint32_t Made = std::min(
      readStageRecord<zgpu::DomainStageRecord>(*stages[I].module, zgpu::ModuleName::DSMetaInfo)
          .outputPrimitive,
      3u);
  const uint32_t Taken = readStageRecord<zgpu::GeometryStageRecord>(*stages[I + 1].module,
                                                                    zgpu::ModuleName::GSMetaInfo)
                             .inputVertices;
  if (!Made || Made == Taken)
    return true;
  addError("Error: tessellation makes " + Twine(Forms[Made]) +
           ", and the geometry shader takes others\n");
  return false;
}

//===----------------------------------------------------------------------===//
// Varyings
//===----------------------------------------------------------------------===//

namespace {
/// The inputs or outputs of a stage. Members of a block or structure stand together.
struct InterfaceNames {
  std::map<StringRef, SmallVector<const GL_SYMBOL *, 4>> Groups;
  std::map<StringRef, const GL_SYMBOL *> Plain;

  InterfaceNames(ArrayRef<GL_SYMBOL> Symbols, bool IsPatch) {
    for (const GL_SYMBOL &Symbol : Symbols) {
      const bool IsMember = Symbol.has(RecordFlag::IOBlock);
      if (!IsMember && !Symbol.has(RecordFlag::InsideStruct)) {
        Plain[Symbol.getName()] = &Symbol;
        continue;
      }
      // Between tessellation shaders members are compared as elements of their own.
      if (IsPatch && (!IsMember || Symbol.has(RecordFlag::InstanceIOBlock)))
        continue;
      StringRef Name = IsMember ? Symbol.getBlockName() : Symbol.getName();
      Groups[Name.split('.').first].push_back(&Symbol);
    }
  }
};
} // namespace

/// A shader has records of those members of a patch's block that it names.
static void keepCommonMembers(SmallVectorImpl<const GL_SYMBOL *> &A,
                              SmallVectorImpl<const GL_SYMBOL *> &B) {
  auto KeepThoseOf = [](ArrayRef<const GL_SYMBOL *> Other, auto &List) {
    llvm::erase_if(List, [&](const GL_SYMBOL *Member) {
      return llvm::none_of(Other, [&](const GL_SYMBOL *Known) {
        return Known->blockMemberIndex == Member->blockMemberIndex;
      });
    });
  };
  KeepThoseOf(A, B);
  KeepThoseOf(B, A);
}

bool RidgeLinker::matchStageInterface(uint32_t I, uint32_t InputKind, uint32_t OutputKind) {
  const LinkedStage &Producer = stages[I], &Consumer = stages[I + 1];
  const bool IsPatch = Consumer.kind == Stage::TessEval && InputKind != SymbolKind::SubElementInput;
  InterfaceNames Inputs(Consumer.symbols[InputKind], IsPatch);
  InterfaceNames Outputs(Producer.symbols[OutputKind], IsPatch);

  InterfaceRules Rules;
  Rules.Level = languageVersionClass;
  Rules.BlockPrecision = languageVersionClass == 2;
  Rules.Interpolation = true;
  auto Accept = [&](LinkStatus Status, StringRef Name) {
    if (Status != LinkStatus::Success)
      reportLinkError(Status, "output", Name);
    return Status == LinkStatus::Success;
  };

  for (auto &[Name, Members] : Inputs.Groups) {
    auto Found = Outputs.Groups.find(Name);
    if (Found == Outputs.Groups.end())
      continue;
    auto &Written = Found->second;
    llvm::stable_sort(Members, compareByMemberIndex);
    llvm::stable_sort(Written, compareByMemberIndex);
    if (IsPatch)
      keepCommonMembers(Members, Written);
    if (Members.size() != Written.size())
      return Accept(LinkStatus::TypeMismatch, Name);
    for (size_t M = 0; M != Members.size(); ++M) {
      const GL_SYMBOL &Output = *Written[M], &Input = *Members[M];
      const bool IsMember = Output.has(RecordFlag::IOBlock);
      if (IsMember ? Output.getBlockName() != Input.getBlockName()
                   : Output.getName() != Input.getName())
        return Accept(LinkStatus::NameMismatch, Output.getName());
      if (!Accept(compareInterfaceSymbols(WrittenSymbol(Output), ReadSymbol(Input), OutputKind,
                                          Producer.kind, Consumer.kind, Rules),
                  Output.getName()))
        return false;
      if (Output.getStructName() != Input.getStructName())
        return Accept(LinkStatus::TypeMismatch, Output.getName());
    }
  }
  for (auto [Name, Input] : Inputs.Plain) {
    auto Output = Outputs.Plain.find(Name);
    if (Output != Outputs.Plain.end() &&
        !Accept(compareInterfaceSymbols(WrittenSymbol(*Output->second), ReadSymbol(*Input),
                                        OutputKind, Producer.kind, Consumer.kind, Rules),
                Name))
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Uniforms and blocks
//===----------------------------------------------------------------------===//

bool RidgeLinker::checkBlockPair(uint32_t Kind, uint32_t MemberKind, uint32_t First,
                                 const GL_SYMBOL &A, uint32_t Second, const GL_SYMBOL &B) {
  const bool ComparesPrecision = languageVersionClass != 0;
  LinkStatus Status =
      compareBlockMember(A, B, languageVersionClass, ComparesPrecision, true, false);
  const bool HasMembers =
      (Kind == SymbolKind::Uniform || Kind == SymbolKind::UniformBlock ||
       Kind == SymbolKind::BufferBlock) &&
      (A.dataType == DriverType::GL_UNIFORM_BUFFER || A.dataType == DriverType::GL_BUFFER_BLOCK ||
       A.dataType == DriverType::GL_STRUCT);
  if (Status == LinkStatus::Success && HasMembers)
    Status = compareBlockMembers(A, B, stages[First].symbols[MemberKind],
                                 stages[Second].symbols[MemberKind], languageVersionClass,
                                 ComparesPrecision);
  if (Status == LinkStatus::Success)
    return true;
  reportLinkError(Status, getSymbolCategoryName(Kind), A.getName());
  return failLink();
}

bool RidgeLinker::checkUniformBlocks() {
  unusedBlockArrays.resize(mNumInShaders);
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    for (uint32_t Kind : {SymbolKind::UniformBlockArray, SymbolKind::BufferBlockArray})
      for (const GL_SYMBOL &Array : stages[I].symbols[Kind])
        if (!Array.has(RecordFlag::Used))
          unusedBlockArrays[I].insert(Array.getName().split('[').first);

  constexpr struct {
    uint32_t Kind, MemberKind;
  } Kinds[] = {{SymbolKind::Uniform, SymbolKind::UniformSubElement},
               {SymbolKind::UniformBlock, SymbolKind::UniformSubElement},
               {SymbolKind::UniformBlockArray, SymbolKind::UniformSubElement},
               {SymbolKind::BufferBlock, SymbolKind::BufferSubElement},
               {SymbolKind::BufferBlockArray, SymbolKind::BufferSubElement}};
  for (auto &Pair : Kinds) {
    const uint32_t Kind = Pair.Kind, MemberKind = Pair.MemberKind;
    const bool IsBlock = Kind == SymbolKind::UniformBlock;
    for (const SharedResource &Resource : collectResources(Kind, [&](const GL_SYMBOL &Symbol) {
           assert((Kind != SymbolKind::Uniform || Symbol.has(RecordFlag::RootUniform)) &&
                  "mUniforms list can only have default root uniform");
           return !IsBlock || !isReservedUboSlot(Symbol.uboSlot);
         })) {
      const auto &Declarations = Resource.Declarations;
      for (size_t A = 0; A != Declarations.size(); ++A) {
        const GL_SYMBOL &Symbol = *Declarations[A].Symbol;
        if (IsBlock && !isOnlyListed(Declarations[A]) &&
            Symbol.uboSlot >= context.getLimit(ShaderLimit::MAX_UNIFORM_BLOCKS)) {
          reportLinkError(LinkStatus::ExceedsMaximum, getSymbolCategoryName(Kind),
                          Symbol.getName());
          addError("Error: Exceed the maximum allowed UBO. Linking failed.");
          return false;
        }
        for (size_t B = A + 1; B != Declarations.size(); ++B)
          if (!checkBlockPair(Kind, MemberKind, Declarations[A].Entry, Symbol,
                              Declarations[B].Entry, *Declarations[B].Symbol))
            return false;
      }
    }
  }
  return true;
}

} // namespace zcc
