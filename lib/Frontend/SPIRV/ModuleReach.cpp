//===- ModuleReach.cpp - What an entry point reaches -----------------------===//

#include "Frontend/SPIRV/ModuleReach.h"
#include "Frontend/SPIRV/DecorationInfo.h"
#include "Frontend/SPIRV/SPVVisitor.h"
#include "llvm/ADT/StringRef.h"

using namespace llvm;

namespace zcc {

/// The id that an instruction outside of functions defines or describes, NoId for the others.
static uint32_t getSubject(const SPVOpcodeInfo &Info, SPVWords Operands) {
  switch (Info.category) {
  case SPVOpcodeCategory::Annotation:
  case SPVOpcodeCategory::TypeDeclaration:
    return Operands[0];
  case SPVOpcodeCategory::Debug:
    return Info.opcode == OpName || Info.opcode == OpMemberName ? Operands[0] : NoId;
  case SPVOpcodeCategory::ConstantCreation:
  case SPVOpcodeCategory::Memory:
    return Operands[1];
  case SPVOpcodeCategory::Miscellaneous:
    return Info.opcode == OpUndef ? Operands[1] : NoId;
  default:
    return NoId;
  }
}

/// Finds out what stands where, and follows the ids from the entry point.
class SPVModuleReach::Reader {
public:
  Reader(SPVModuleReach &Reach, const SPVVisitor &Visitor, uint32_t Stage)
      : Reach(Reach), Visitor(Visitor), Words(Reach.Words), Stage(Stage) {}

  void read();
  void follow();

private:
  void visit(const SPVOpcodeInfo &Info, SPVWords Operands, uint32_t WordIndex);
  void visitEntryPoint(SPVWords Operands);
  void visitDecoration(SPVWords Operands);
  void add(uint32_t Id);
  void addFunction(uint32_t WordIndex);
  void addInterface();

  SPVWords getOperands(uint32_t WordIndex) const {
    return Words.slice(WordIndex + 1, (Words[WordIndex] >> 16) - 1);
  }

  SPVModuleReach &Reach;
  const SPVVisitor &Visitor;
  const SPVWords Words;
  uint32_t Stage;

  bool IsInFunction = false, HasMatched = false;
  SPVWords EntryPoint;
  SmallVector<SPVWords, 4> ModesWithIds, Groups;
  SmallVector<uint32_t, 2> WorkgroupSizes;
  SmallVector<uint32_t, 8> Functions;
  SmallVector<uint32_t, 64> Pending;
};

void SPVModuleReach::Reader::read() {
  for (uint32_t Index = 5; Index < Words.size();) {
    const uint32_t WordCount = Words[Index] >> 16;
    if (WordCount == 0 || WordCount > Words.size() - Index)
      return; // the decoder reports it
    if (const SPVOpcodeInfo *Info = findOpcodeInfo(Words[Index] & 0xFFFF))
      visit(*Info, getOperands(Index), Index);
    Index += WordCount;
  }
}

void SPVModuleReach::Reader::visit(const SPVOpcodeInfo &Info, SPVWords Operands,
                                   uint32_t WordIndex) {
  switch (Info.opcode) {
  case OpFunction:
    IsInFunction = true;
    Functions.push_back(Operands[1]);
    Reach.Definitions[Operands[1]] = WordIndex;
    return;
  case OpFunctionEnd:
    IsInFunction = false;
    return;
  case OpEntryPoint:
    return visitEntryPoint(Operands);
  case OpExecutionModeId:
    ModesWithIds.push_back(Operands);
    return;
  case OpDecorate:
    return visitDecoration(Operands);
  case OpGroupDecorate:
  case OpGroupMemberDecorate:
    Groups.push_back(Operands);
    return;
  }
  const bool IsDefinition = Info.category != SPVOpcodeCategory::Annotation &&
                            Info.category != SPVOpcodeCategory::Debug &&
                            Info.opcode != OpTypeForwardPointer;
  if (!IsInFunction && IsDefinition)
    if (const uint32_t Id = getSubject(Info, Operands); Id != NoId)
      Reach.Definitions[Id] = WordIndex;
}

void SPVModuleReach::Reader::visitEntryPoint(SPVWords Operands) {
  if (HasMatched)
    return;
  EntryPoint = Operands;
  HasMatched = mapExecutionModelToStage(Operands[0]) == Stage &&
               StringRef(readText(Operands.drop_front(2))) == Visitor.mEntryPointName;
}

/// The size of the work groups is a constant that no function needs to name.
void SPVModuleReach::Reader::visitDecoration(SPVWords Operands) {
  if (Operands[1] == DecorationBufferBlock)
    Reach.BufferBlocks.insert(Operands[0]);
  if (Operands.size() > 2 && Operands[1] == DecorationBuiltIn &&
      Operands[2] == BuiltInWorkgroupSize)
    WorkgroupSizes.push_back(Operands[0]);
}

void SPVModuleReach::Reader::add(uint32_t Id) {
  if (Id >= Reach.Ids.size() || Reach.Ids.test(Id))
    return;
  Reach.Ids.set(Id);
  Pending.push_back(Id);
}

void SPVModuleReach::Reader::addFunction(uint32_t WordIndex) {
  for (uint32_t Index = WordIndex; Index < Words.size();) {
    const uint32_t Opcode = Words[Index] & 0xFFFF, WordCount = Words[Index] >> 16;
    if (WordCount == 0 || WordCount > Words.size() - Index || Opcode == OpFunctionEnd)
      return;
    if (const SPVOpcodeInfo *Info = findOpcodeInfo(Opcode))
      visitIds(*Info, getOperands(Index), [&](uint32_t Id) { add(Id); });
    Index += WordCount;
  }
}

/// From version 1.4 on an entry point lists all variables. Those that aren't of the interface count
/// when a function names them, and so do outputs of a pixel: one that nobody writes would give
/// it a depth or coverage of 0. Between other stages the places are those of all that is declared.
void SPVModuleReach::Reader::addInterface() {
  const size_t NameWords = StringRef(readText(EntryPoint.drop_front(2))).size() / 4 + 1;
  constexpr size_t WithInitializer = 5;
  auto IsPart = [&](SPVWords Variable) {
    return Variable[3] == StorageClassInput ||
           (Variable[3] == StorageClassOutput &&
            (EntryPoint[0] != ModelFragment || Variable.size() >= WithInitializer));
  };
  for (uint32_t Id : EntryPoint.drop_front(2 + NameWords)) {
    const SPVWords Variable = Reach.getDefinition(Id);
    if (Variable.size() > 3 && (Variable[0] & 0xFFFF) == OpVariable && IsPart(Variable))
      add(Id);
  }
}

void SPVModuleReach::Reader::follow() {
  if (EntryPoint.empty())
    return;
  const uint32_t Model = Reach.ExecutionModel = EntryPoint[0];
  add(EntryPoint[1]);
  addInterface();
  for (SPVWords Mode : ModesWithIds)
    if (Mode[0] == EntryPoint[1])
      for_each(Mode.drop_front(2), [&](uint32_t Id) { add(Id); });
  if (Model == ModelGLCompute || Model == ModelTaskEXT || Model == ModelMeshEXT)
    for_each(WorkgroupSizes, [&](uint32_t Id) { add(Id); });

  while (!Pending.empty()) {
    auto Found = Reach.Definitions.find(Pending.pop_back_val());
    if (Found == Reach.Definitions.end())
      continue;
    const SPVOpcodeInfo *Info = findOpcodeInfo(Words[Found->second] & 0xFFFF);
    if (Info->opcode == OpFunction)
      addFunction(Found->second);
    else
      visitIds(*Info, getOperands(Found->second), [&](uint32_t Id) { add(Id); });
  }
  Reach.IsWholeModule = all_of(Functions, [&](uint32_t Id) { return Reach.contains(Id); });
  // What is said of a group is said of its members.
  for (SPVWords Group : Groups)
    if (any_of(Group.drop_front(), [&](uint32_t Id) { return Reach.contains(Id); }))
      add(Group[0]);
}

void SPVModuleReach::run(const SPVVisitor &visitor, uint32_t stage) {
  Ids.resize(visitor.mIdBound);
  Words = visitor.mSpirvWords;
  Reader R(*this, visitor, stage);
  R.read();
  R.follow();
}

bool SPVModuleReach::contains(const SPVOpcodeInfo &Info, SPVWords Operands) const {
  if (Info.opcode == OpGroupDecorate || Info.opcode == OpGroupMemberDecorate)
    return contains(Operands[0]);
  const uint32_t Id = getSubject(Info, Operands);
  return Id == NoId || contains(Id);
}

/// The whole instruction, empty for an id that isn't defined outside of functions.
SPVWords SPVModuleReach::getDefinition(uint32_t Id) const {
  auto Found = Definitions.find(Id);
  return Found == Definitions.end() ? SPVWords()
                                    : Words.slice(Found->second, Words[Found->second] >> 16);
}

SPVSlots SPVModuleReach::getSlots(SPVWords Variable) const {
  // The result stands in front of what these types are made of.
  auto GetOpcode = [](SPVWords Type) { return Type.empty() ? uint32_t(OpNop) : Type[0] & 0xFFFF; };
  const SPVWords Pointer = getDefinition(Variable[0]);
  SPVWords Type = GetOpcode(Pointer) == OpTypePointer ? getDefinition(Pointer[3]) : SPVWords();
  uint32_t Count = 1;
  while (GetOpcode(Type) == OpTypeArray) {
    const SPVWords Length = getDefinition(Type[3]);
    Count *= Length.size() > 3 ? Length[3] : 1;
    const SPVWords Element = getDefinition(Type[2]);
    if (Element.data() >= Type.data())
      return {}; // an array of itself, in a module that is wrong
    Type = Element;
  }
  switch (Variable[2]) {
  case StorageClassStorageBuffer:
    return {SPVSlots::StorageBlock};
  case StorageClassUniform:
    return {!Type.empty() && BufferBlocks.count(Type[1]) ? SPVSlots::StorageBlock
                                                         : SPVSlots::UniformBlock};
  case StorageClassUniformConstant:
    if (GetOpcode(Type) == OpTypeSampledImage || GetOpcode(Type) == OpTypeSampler)
      return {SPVSlots::Texture, Count};
    if (GetOpcode(Type) == OpTypeImage && Type[3] == DimSubpassData)
      return {SPVSlots::Texture, Count};
    if (GetOpcode(Type) == OpTypeImage && Type[7] == 1)
      return {SPVSlots::SeparateTexture, Count};
    return {};
  default:
    return {};
  }
}

} // namespace zcc
