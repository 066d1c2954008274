//===- ObjectWriter.cpp - From a compiled module to its shader object -----===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "Foundation/Crc32.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "Foundation/TargetTriple.h"
#include "ShaderObject/InstructionWord.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> YieldSaveRunsOn("enable-jacana-yield-tamsin-hack", cl::Hidden, cl::init(false),
                                     cl::desc("The yield save handler doesn't end the program"));

namespace zgpu {

static constexpr StringLiteral YieldSave = ModuleName::InternalYieldSave;
static constexpr StringLiteral YieldRestore = ModuleName::InternalYieldRestore;
/// Only gives later passes registers to look at. The object doesn't have its code.
static constexpr StringLiteral PreallocRegisters = ModuleName::PreallocRegisterFunc;

//===----------------------------------------------------------------------===//
// What kind of object
//===----------------------------------------------------------------------===//

static ObjectShaderType getObjectShaderType(const Module &M) {
  unsigned Type = getShaderLangFirstElement(&M), Language = getShaderKind(&M);
  if (isKernelModule(Type, Language))
    return ObjectShaderType::Compute;
  switch (Type) {
  case ShaderType::Vertex:
    return ObjectShaderType::Vertex;
  case ShaderType::Fragment:
    return ObjectShaderType::Fragment;
  case ShaderType::Geometry:
    return ObjectShaderType::Geometry;
  case ShaderType::TessellationControl:
    return ObjectShaderType::Hull;
  case ShaderType::TessellationEvaluation:
    return ObjectShaderType::Domain;
  case ShaderType::RayTracing:
    return ObjectShaderType::Stage12;
  case 4: // both tessellation stages of other front ends
    if (Language == 12)
      return ObjectShaderType::Hull;
    if (Language == 13)
      return ObjectShaderType::Domain;
  }
  return hasComputeRegisters(&M) ? ObjectShaderType::Compute : ObjectShaderType::Other;
}

static EncodedShader getEncodedShader(const Module &M) {
  unsigned Language = getShaderKind(&M);
  EncodedShader Shader = {uint32_t(getObjectShaderType(M)), 0, false};
  if (isKernelModule(&M)) {
    Shader.Mode = KernelMode;
  } else if (isOwnGraphicsModule(Language)) {
    Shader.Mode = 6;
    Shader.HasMetaInfo = true;
  } else if (isForeignModule(Language)) {
    Shader.Mode = 4;
    Shader.HasMetaInfo = true;
  } else if (Language < 4) {
    Shader.Mode = Language == 1 ? 1 : 3;
  }
  return Shader;
}

ZGPUMachineObjWriter::ZGPUMachineObjWriter(const ZGPUTargetMachine &TM, Module &M,
                                           const ObjectRequest &Request)
    : TM(TM), M(M), Request(Request), Shader(getEncodedShader(M)),
      HasExtendedMetaInfo(Shader.Mode == 4), Encoder(TM, Shader) {
  Encoder.RecordsPositions = Request.WithSourcePositions;
}

//===----------------------------------------------------------------------===//
// Order of the work
//===----------------------------------------------------------------------===//

std::string ZGPUMachineObjWriter::write() {
  if (!collectFunctions())
    return "";
  readSubstateList();
  insertWorkaroundNops();
  decidePrivateLayout();
  chooseFrameRegister();
  if (isKernelModule())
    evaluateStackSizes();
  for (MachineFunction *MF : Functions)
    Encoder.buildLabelMap(*MF);
  if (YieldSaveRunsOn)
    stripYieldSaveEnd();

  writeHeader();
  writeEntryName();
  writeConstantsAndSymbols();
  writeStageRecords();
  writeUsageSections();
  startInitialTextures();
  if (isKernelModule())
    writeKernelRecords();

  invalidateInstructionCache();
  encodeFunctions();

  writeShaderInfo();
  finishPixelStage();
  if (isKernelModule())
    finishKernelRecords();
  writeProfileSections();
  writeSourceInterleave();
  writeStatistics();
  writeCode();
  return finish();
}

bool ZGPUMachineObjWriter::collectFunctions() {
  auto Add = [&](const Function &F) {
    MachineFunction *MF = TM.getMachineFunction(F);
    if (MF)
      Functions.push_back(MF);
    return MF;
  };
  if (any_of(M, [&](const Function &F) {
        return !F.isDeclaration() && isKernel(F) &&
               TM.Functions.getFunctionAttribute(&F, FuncHasYield);
      })) {
    const Function *Fn_YieldSaveHandler = M.getFunction(YieldSave);
    const Function *Fn_YieldRestoreHandler = M.getFunction(YieldRestore);
    assert(Fn_YieldSaveHandler && Fn_YieldRestoreHandler && "No yield handler");
    if (!Add(*Fn_YieldSaveHandler) || !Add(*Fn_YieldRestoreHandler))
      return false;
  }
  for (const Function &F : M)
    if (!F.isDeclaration() && F.getName() != YieldSave && F.getName() != YieldRestore &&
        F.getName() != PreallocRegisters && !Add(F))
      return false;
  for (const MachineFunction *MF : Functions)
    if (isKernel(MF->getFunction()) &&
        TM.Functions.getFunctionAttribute(&MF->getFunction(), FuncHasYield)) {
      assert(!MF->back().empty() && MF->back().back().getOpcode() == ZGPU::END &&
             "The last instruction must be END");
      YieldStackBytes = std::max<uint32_t>(YieldStackBytes, MF->getFrameInfo().getStackSize());
    }
  return true;
}

/// After the save handler the hardware goes on with the restore handler behind it.
void ZGPUMachineObjWriter::stripYieldSaveEnd() {
  for (MachineFunction *MF : Functions)
    for (MachineBasicBlock &MBB : *MF)
      for (MachineInstr &MI : make_early_inc_range(MBB))
        if (MF->getName() == YieldSave && MI.getOpcode() == ZGPU::END) {
          BuildMI(MBB, MI, MI.getDebugLoc(), MF->getSubtarget().getInstrInfo()->get(ZGPU::NOP))
              .addImm(0)
              .addImm(Mod::ComponentX);
          MI.eraseFromParent();
        }
}

/// Functions that the driver can start in other states have a record each.
void ZGPUMachineObjWriter::readSubstateList() {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SubstateList);
  if (!List)
    return;
  SubstateRecords.resize(List->getNumOperands());
  for (unsigned I = 0; I < SubstateRecords.size(); ++I) {
    auto *F = dyn_cast_or_null<Function>(getConstantOperand(List->getOperand(I), 0));
    assert(F != NULL);
    Encoder.Substates[F] = &SubstateRecords[I];
  }
}

/// A module of kernels of which one uses the device queue keeps private memory by fiber.
void ZGPUMachineObjWriter::decidePrivateLayout() {
  if (Shader.HasMetaInfo && !HasExtendedMetaInfo)
    return;
  for (const Function &F : M) {
    if (F.isDeclaration())
      continue;
    if (!isKernel(F) && F.getName() != PreallocRegisters)
      return;
    if (!TM.Functions.getFunctionAttribute(&F, FuncUsesDeviceQueue))
      continue;
    for (const Function &Other : M)
      TM.Functions.setFunctionAttribute(&Other, FuncPrivateLayout, PrivatePerFiber);
    return;
  }
}

void ZGPUMachineObjWriter::chooseFrameRegister() {
  auto Choose = [&](Register Reg) {
    if (Reg)
      Encoder.FrameRegister = std::max(Encoder.FrameRegister, ZGPURegisterInfo::getHWEncoding(Reg));
  };
  Choose(TM.Functions.CallReturnReg);
  for (const Function &F : M)
    Choose(TM.Functions.getFunctionAttribute(&F, FuncStackRegister));
}

static void resetStackSizes(const ZGPUTargetMachine &TM, ArrayRef<MachineFunction *> Functions) {
  for (MachineFunction *MF : Functions)
    MF->getInfo<ZGPUMachineFunctionInfo>()->set_stack_size(Unset);
  TM.Facts.set_stack_size(-1);
}

void ZGPUMachineObjWriter::evaluateStackSizes() {
  enum : int { InWork = -1 };
  std::map<const Function *, int> Sizes;
  auto Evaluate = [&](auto &Self, const Function &F) -> int {
    MachineFunction *MF = TM.getMachineFunction(F);
    if (!MF)
      return 0;
    auto [Known, IsNew] = Sizes.try_emplace(&F, InWork);
    if (!IsNew) {
      if (Known->second == InWork)
        jumpToRecoveryPoint(("A function calls itself: " + F.getName()).str().c_str());
      return Known->second;
    }
    int Callees = 0;
    for (const Instruction &I : instructions(F))
      if (auto *Call = dyn_cast<CallBase>(&I))
        if (const Function *Callee = Call->getCalledFunction())
          Callees = std::max(Callees, Self(Self, *Callee));
    int Size = MF->getFrameInfo().getStackSize() + Callees;
    MF->getInfo<ZGPUMachineFunctionInfo>()->set_stack_size(Size);
    return Sizes[&F] = Size;
  };
  resetStackSizes(TM, Functions);
  int Largest = 0;
  for (const Function &F : M)
    Largest = std::max(Largest, Evaluate(Evaluate, F));
  TM.Facts.set_stack_size(Largest);
}

//===----------------------------------------------------------------------===//
// Code
//===----------------------------------------------------------------------===//

static void includeRegisters(RegisterUse &All, const RegisterUse &One) {
  All.MaxVec4 = std::max(All.MaxVec4, One.MaxVec4);
  All.Components = std::max(All.Components, One.Components);
}

static void includeRegisters(RegisterFootprint &All, const RegisterFootprint &One) {
  for (auto File : {&RegisterFootprint::Full, &RegisterFootprint::Half,
                    &RegisterFootprint::PrivateFull, &RegisterFootprint::PrivateHalf,
                    &RegisterFootprint::VectorFull, &RegisterFootprint::VectorHalf})
    includeRegisters(All.*File, One.*File);
  All.UniformVec4 = std::max(All.UniformVec4, One.UniformVec4);
}

void ZGPUMachineObjWriter::encodeFunctions() {
  CodeFacts &Facts = Encoder.Facts;
  const RegisterFootprint OfSymbols = Facts.Registers;
  RegisterFootprint All = OfSymbols;
  for (MachineFunction *MF : Functions) {
    const Function &F = MF->getFunction();
    Facts.Registers = OfSymbols;
    const uint32_t FullALU = Facts.FullALU, HalfALU = Facts.HalfALU;
    const size_t NumWaveSizeMoves = Facts.WaveSizeMoves.size();
    Encoder.encodeFunction(*MF);
    encodeInitialInstructions();
    if (isKernel(F)) {
      countSymbol("_CL_local_id");
      if (TM.Facts.NeedsLocalLinearId)
        countSymbol("_CL_local_linear_id");
    } else if (Facts.WaveSizeMoves.size() > NumWaveSizeMoves) {
      WaveSizeReaders.push_back(&F);
    }
    if (isKernelModule())
      updateKernelWaves(F, Facts.Registers.Full.MaxVec4 + 1, Facts.Registers.Half.MaxVec4 + 1,
                        {Facts.FullALU - FullALU, Facts.HalfALU - HalfALU});
    includeRegisters(All, Facts.Registers);
  }
  Facts.Registers = All;
  assert(Encoder.Words.size() == Encoder.getNumLabelledWords() && "Labels are at other words");
}

void ZGPUMachineObjWriter::setWaveSize(uint32_t FirstWord, uint32_t EndWord, unsigned Fibers) {
  for (uint32_t Word : Encoder.Facts.WaveSizeMoves)
    if (Word >= FirstWord && Word < EndWord)
      isa::mov::Src.set(Encoder.Words[Word], Fibers);
}

void ZGPUMachineObjWriter::writeCode() {
  Object.setCode(Encoder.Words);
  updateKernelChecksums(Object);
  for (const std::array<uint32_t, 5> &Branch : Encoder.Facts.ConditionalBranches)
    addRecord(SECT_BRANCHES, Branch);
  for (const SubstateRecord &Record : SubstateRecords)
    addRecord(SECT_SUBSTATES, Record);
  if (!Shader.HasMetaInfo)
    return;
  uint32_t NumWords =
      isKind(ObjectShaderType::Stage12) ? Encoder.Words.size() : Encoder.Facts.FirstEnd;
  auto &Stage = getRecord<StageSummary>(SECT_STAGE_META_INFO);
  Stage.codeBytes = NumWords * sizeof(uint64_t);
  if (!Encoder.Words.empty())
    Stage.codeChecksum = getShaderCodeChecksum(Object.sections[SECT_SHADER_CODE].bytes);
}

void ZGPUMachineObjWriter::writeStatistics() {
  auto &Counts = getRecord<std::array<uint32_t, NumInstructionCounts>>(SECT_STATISTICS);
  for (unsigned I = 0; I < NumInstructionCounts; ++I)
    Counts[I] += Encoder.Facts.Counts[I];
  // An optimiser that has counted samples has left its sums.
  if (hasMetadata(ModuleName::TexSamInLoop))
    return;
  const CodeFacts &Facts = Encoder.Facts;
  Counts[TextureSamples] = Facts.Samples.size();
  Counts[TextureSamplesInLoops] = count_if(Facts.Samples, [&](uint32_t Word) {
    const auto Loop = partition_point(Facts.Loops, [=](const auto &L) { return L.second < Word; });
    return Loop != Facts.Loops.end() && Loop->first <= Word;
  });
}

/// Which line each word comes from.
void ZGPUMachineObjWriter::writeSourceInterleave() {
  const CodeFacts &Facts = Encoder.Facts;
  if (Facts.SourcePaths.empty())
    return;
  std::vector<uint8_t> Bytes;
  auto Append = [&Bytes](const auto &Record) {
    auto *Begin = reinterpret_cast<const uint8_t *>(&Record);
    Bytes.insert(Bytes.end(), Begin, Begin + sizeof(Record));
  };
  Append(uint32_t(Facts.SourcePaths.size()));
  Append(uint32_t(Facts.SourceMap.size()));
  for (const auto &[Word, Position] : Facts.SourceMap)
    Append(ZGPUSrcCodeMapEntry{Word, Position.Path, Position.HasScope, Position.Line & 0xFFFFFF,
                               Position.Column & 0xFF});
  for (uint32_t I = 0; I < Facts.SourcePaths.size(); ++I) {
    ZGPUSrcCodeFilePath Entry = {I, {}};
    StringRef Path = StringRef(Facts.SourcePaths[I]).take_front(sizeof(Entry.path) - 1);
    copy(Path, Entry.path);
    Append(Entry);
  }
  uint32_t Size = Bytes.size();
  setRaw(SECT_SRC_CODE_INTERLEAVE, 1, Size, std::move(Bytes));
}

//===----------------------------------------------------------------------===//
// Header
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::writeHeader() {
  ShaderObjectHeader &Header = Object.header;
  Header.version = ObjectFormatVersion;
  Header.magic = ObjectMagic;
  Header.shaderType = Shader.Kind;
  Header.mode = Shader.Mode;
  Header.architecture = getArchitecture(getTargetFeatures());
  Header.sectionTableOffset = SectionTableOffset;
  Header.sectionCount = NumSections;
  Header.variant = isKernelModule() ? 0x60001 : 1;
  Header.chipId = getTargetFeatures().getChipId();

  TargetTriple Triple(TM.getTargetTriple().str());
  Header.flags = (TM.is64Bit() ? ObjectIs64Bit : 0) |
                 (Triple.is64Bit() ? ObjectHasSecondTriple : ObjectHasFirstTriple);
  if (hasMetadata(ModuleName::UavSizesInElements) || isKernelModule())
    Header.flags |= ObjectUavSizesInElements;
  if (hasMetadata(ModuleName::DummyGs))
    Header.flags |= ObjectHasDummyGeometryStage;
  if (hasMetadata(ModuleName::CbScs))
    Header.flags |= ObjectHasConstantBufferStates;
}

void ZGPUMachineObjWriter::writeEntryName() {
  setRaw(SECT_ENTRY_NAME, 1, 0, {'m', 'a', 'i', 'n', 0, 0, 0, 0});
  if (!Request.ModuleName.empty())
    setRaw(SECT_MODULE_NAME, 0, Request.ModuleName.size(),
           {Request.ModuleName.bytes_begin(), Request.ModuleName.bytes_end()});
}

void ZGPUMachineObjWriter::setRaw(SectionType Type, uint32_t Count, uint32_t EntrySize,
                                  std::vector<uint8_t> Bytes) {
  Object.sections[Type] = {Type, EntrySize, Count, std::move(Bytes)};
}

std::string ZGPUMachineObjWriter::finish() {
  std::string Bytes;
  raw_string_ostream OS(Bytes);
  bool IsWritten = writeShaderObject(OS, Object);
  assert(IsWritten && "The shader object is larger than 4 GiB");
  return Bytes;
}

//===----------------------------------------------------------------------===//
// Questions
//===----------------------------------------------------------------------===//

uint32_t ZGPUMachineObjWriter::getLabelAddress(StringRef Name) const {
  auto Label = Encoder.getLabels().find(Name.str());
  assert(Label != Encoder.getLabels().end() && "No function defined");
  return Label->second;
}

uint32_t ZGPUMachineObjWriter::getSymbolHWReg(StringRef Name) const {
  const GlobalVariable *G = M.getGlobalVariable(Name, /*AllowInternal=*/true);
  ZGPUSymbolRegInfo Symbol;
  if (!G || !TM.Symbols.getSymbolRegByValue(G, Symbol) || !Symbol.hwReg ||
      Symbol.hwReg == ZGPUSymbolRegInfo::NoRegister)
    return NoHWRegister;
  return ZGPURegisterInfo::getHWEncoding(ZGPU::fromStableReg(Symbol.hwReg));
}

/// The driver delivers the value even when no instruction reads it.
void ZGPUMachineObjWriter::countSymbol(StringRef Name) {
  ZGPUSymbolRegInfo Symbol;
  if (getSymbolHWReg(Name) == NoHWRegister)
    return;
  TM.Symbols.getSymbolRegByValue(M.getGlobalVariable(Name, /*AllowInternal=*/true), Symbol);
  const Register Reg = ZGPU::fromStableReg(Symbol.hwReg);
  Encoder.countRegister(ZGPURegisterInfo::getHWEncoding(Reg),
                        ZGPURegisterInfo::getPhysRegClass(Reg));
}

Function *ZGPUMachineObjWriter::getComputeEntry() const {
  for (Function &F : M)
    if (!F.isDeclaration() && (isKernel(F) || F.getName() == ModuleName::Main))
      return &F;
  return nullptr;
}

} // namespace zgpu
