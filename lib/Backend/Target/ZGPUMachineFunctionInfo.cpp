#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MIRParser/MIParser.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"

using namespace llvm;

namespace zgpu {

/// Words that a vertex takes in the buffer between two stages: what the shader's record says, 0
/// when there is none.
static unsigned getOutputVertexSize(const Module &M) {
  const GlobalVariable *Record = M.getNamedGlobal(ModuleName::DXMetaInfo);
  if (!Record || !Record->hasInitializer())
    return 0;
  auto *Word = dyn_cast_or_null<ConstantInt>(Record->getInitializer()->getAggregateElement(1));
  return Word ? Word->getZExtValue() : 0;
}

/// The same for the stage in front; 1 when it left no note.
static unsigned getPreviousVertexSize(const Module &M) {
  const NamedMDNode *Note = M.getNamedMetadata(ModuleName::PreviousVertexSize);
  if (!Note || !Note->getNumOperands() || !Note->getOperand(0)->getNumOperands())
    return 1;
  auto *Size = mdconst::dyn_extract_or_null<ConstantInt>(Note->getOperand(0)->getOperand(0));
  return Size ? Size->getZExtValue() : 1;
}

/// The most waves that may run the function at once: what the chip can hold, and for stages that
/// pass vertices on, what fits into the buffer between them.
static unsigned computeMaxWaves(const MachineFunction &MF) {
  constexpr unsigned BufferSize = 256;
  const unsigned ChipWaves = getChipValue(ChipValue::MaxWaves);
  const Module &M = *MF.getFunction().getParent();
  const unsigned Kind = getShaderKind(&M);
  // Where any stage may follow, most vertices go to none that needs the buffer.
  const NamedMDNode *Glue = M.getNamedMetadata(ModuleName::Gluecode);
  unsigned VertexSize = 0;
  switch (getShaderLangFirstElement(&M)) {
  case ShaderType::Vertex:
  case ShaderType::TessellationEvaluation:
    if ((isOwnGraphicsModule(Kind) || isForeignModule(Kind)) && Glue && !Glue->getNumOperands())
      VertexSize = getOutputVertexSize(M);
    break;
  case ShaderType::Geometry:
  case ShaderType::TessellationControl:
    VertexSize = getPreviousVertexSize(M);
    break;
  }
  return VertexSize ? std::min(ChipWaves, BufferSize / VertexSize) : ChipWaves;
}

ZGPUMachineFunctionInfo::ZGPUMachineFunctionInfo(MachineFunction &MF)
    : MF(MF), MaxWaves(computeMaxWaves(MF)) {
  constexpr unsigned ManyRegs = 512; // few functions have more
  VRegs.reserve(ManyRegs);
}

unsigned getZGPUFunctionMode(MachineFunction &MF) {
  return MF.getInfo<ZGPUMachineFunctionInfo>()->FunctionMode;
}

//===----------------------------------------------------------------------===//
// Hints
//===----------------------------------------------------------------------===//

namespace ZGPURI {

VRegRecord &getVRegRecord(MachineFunction &MF, Register VReg) {
  assert(Register::isVirtualRegister(VReg) && "Not a virtual register");
  auto &VRegs = MF.getInfo<ZGPUMachineFunctionInfo>()->VRegs;
  VRegs.grow(VReg);
  return VRegs[VReg];
}

void setRegAllocationHint(MachineFunction &MF, Register VReg, unsigned Type, uint32_t Word,
                          bool Force) {
  VRegRecord &Record = getVRegRecord(MF, VReg);
  if (!Force && Type && Word)
    assert(!Record.Alias && "More than one hint is unexpected in set hint.");
  Record.HintType = Type;
  Record.HintWord = Word;
  Record.Alias = Register();
}

void addRegAllocationHint(MachineFunction &MF, Register VReg, Register Alias) {
  getVRegRecord(MF, VReg).Alias = Alias;
}

void copyRegAllocationHint(MachineFunction &MF, Register From, Register To) {
  const VRegRecord Source = getVRegRecord(MF, From); // a copy: the next line may move the records
  VRegRecord &Target = getVRegRecord(MF, To);
  const uint8_t Uniformity = Target.Uniformity;
  Target = Source;
  Target.Uniformity = Uniformity;
}

bool copyRegAllocationHintIfCompatible(MachineFunction &MF, Register From, Register To) {
  unsigned FromType = getRegAllocationHint(MF, From).first;
  if (isMustVecHint(FromType))
    return false;
  unsigned ToType = getRegAllocationHint(MF, To).first;
  if (FromType != RegNone && (ToType == RegNone || ToType == RegMayVec))
    copyRegAllocationHint(MF, From, To);
  return true;
}

void clearRegAllocationHintRange(MachineFunction &MF, Register First, unsigned Count) {
  for (unsigned I = 0; I != Count; ++I)
    setRegAllocationHint(MF, First + I, RegNone, 0);
}

void setVectorRegHints(MachineFunction &MF, Register First, unsigned Type, unsigned Count,
                       unsigned StartComponent) {
  if (!Count)
    return;
  unsigned Current = getRegAllocationHint(MF, First).first;
  if (Current >= RegConst && Current <= RegIpMustVec)
    return;
  for (unsigned I = 0; I != Count; ++I)
    setRegAllocationHint(MF, First + I, Type, VecRegHint::get(I, Count, StartComponent));
}

void setVRegUniformity(MachineFunction &MF, Register VReg, unsigned Uniformity) {
  getVRegRecord(MF, VReg).Uniformity = Uniformity;
}

unsigned getVRegUniformity(const MachineFunction &MF, Register VReg) {
  const VRegRecord *Record = findVRegRecord(MF, VReg);
  return Record ? Record->Uniformity : 0;
}

} // namespace ZGPURI

//===----------------------------------------------------------------------===//
// .mir files
//===----------------------------------------------------------------------===//

static std::string printVReg(Register VReg) {
  return ("%" + Twine(Register::virtReg2Index(VReg))).str();
}

ZGPUMachineFunctionInfoYAML::ZGPUMachineFunctionInfoYAML(const ZGPUMachineFunctionInfo &Info)
    : EntryFrameBytes(Info.EntryFrameBytes), HasBarrierSaves(Info.HasBarrierSaves),
      FunctionMode(Info.FunctionMode) {
  if (Info.MaxWaves != computeMaxWaves(Info.MF))
    MaxWaves = Info.MaxWaves;
  unsigned Count = std::min<unsigned>(Info.VRegs.size(), Info.MF.getRegInfo().getNumVirtRegs());
  for (unsigned I = 0; I != Count; ++I) {
    Register VReg = Register::index2VirtReg(I);
    const VRegRecord &Record = Info.VRegs[VReg];
    if (!Record.HintType && !Record.Uniformity && !Record.HintWord && !Record.Alias)
      continue;
    VRegRecordYAML Entry;
    Entry.Reg = printVReg(VReg);
    Entry.Type = Record.HintType;
    Entry.Uniformity = Record.Uniformity;
    const uint32_t Word = Record.HintWord;
    Entry.Words.push_back(
        Register::isVirtualRegister(Word)
            ? printVReg(Word)
            : "0x" + utohexstr(Word, /*LowerCase=*/false, /*Width=*/Word > 0xFFFF ? 8 : 4));
    if (Record.Alias)
      Entry.Words.push_back(printVReg(Record.Alias));
    Hints.push_back(std::move(Entry));
  }
}

bool ZGPUMachineFunctionInfoYAML::read(PerFunctionMIParsingState &PFS, SMDiagnostic &Error,
                                       SMRange &SourceRange) const {
  auto *Info = PFS.MF.getInfo<ZGPUMachineFunctionInfo>();
  Info->EntryFrameBytes = EntryFrameBytes;
  Info->MaxWaves = MaxWaves.getValueOr(Info->MaxWaves);
  Info->HasBarrierSaves = HasBarrierSaves;
  Info->FunctionMode = FunctionMode;

  auto ParseVReg = [&](const yaml::StringValue &Text, Register &VReg) {
    VRegInfo *Found;
    SourceRange = Text.SourceRange;
    if (parseVirtualRegisterReference(PFS, Found, Text.Value, Error))
      return true;
    VReg = Found->VReg;
    return false;
  };
  for (const VRegRecordYAML &Entry : Hints) {
    Register VReg;
    if (ParseVReg(Entry.Reg, VReg))
      return true;
    VRegRecord Record;
    Record.HintType = Entry.Type;
    Record.Uniformity = Entry.Uniformity;
    auto Fail = [&](const yaml::StringValue &Text, const Twine &Message) {
      SourceRange = Text.SourceRange;
      Error = SMDiagnostic(PFS.MF.getName(), SourceMgr::DK_Error, Message.str());
      return true;
    };
    if (Entry.Words.size() > 2)
      return Fail(Entry.Words[2], "a hint has a word and an alias");
    if (!Entry.Words.empty()) {
      const yaml::StringValue &Text = Entry.Words[0];
      Register Word;
      if (StringRef(Text.Value).startswith("%")) {
        if (ParseVReg(Text, Word))
          return true;
        Record.HintWord = Word;
      } else if (StringRef(Text.Value).getAsInteger(0, Record.HintWord)) {
        return Fail(Text, "expected a number or a virtual register, not '" + Text.Value + "'");
      }
    }
    if (Entry.Words.size() == 2 && ParseVReg(Entry.Words[1], Record.Alias))
      return true;
    ZGPURI::getVRegRecord(PFS.MF, VReg) = Record;
  }
  return false;
}

} // namespace zgpu

LLVM_YAML_IS_SEQUENCE_VECTOR(zgpu::VRegRecordYAML)

template <> struct llvm::yaml::MappingTraits<zgpu::VRegRecordYAML> {
  static const bool flow = true;
  static void mapping(IO &YamlIO, zgpu::VRegRecordYAML &Entry) {
    YamlIO.mapRequired("reg", Entry.Reg);
    YamlIO.mapOptional("type", Entry.Type, 0u);
    YamlIO.mapOptional("words", Entry.Words);
    YamlIO.mapOptional("uniformity", Entry.Uniformity, 0u);
  }
};

void zgpu::ZGPUMachineFunctionInfoYAML::mappingImpl(yaml::IO &YamlIO) {
  YamlIO.mapOptional("entryFrameBytes", EntryFrameBytes, 0u);
  YamlIO.mapOptional("maxWaves", MaxWaves);
  YamlIO.mapOptional("hasBarrierSaves", HasBarrierSaves, false);
  YamlIO.mapOptional("functionMode", FunctionMode, 0u);
  YamlIO.mapOptional("hints", Hints);
}
