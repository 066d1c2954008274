//===- ZGPUMachineEncoder.cpp - Machine instructions into instruction words ==//
//
// Walks the functions, hands each instruction to the encoder of its class, and
// notes where in the source it comes from.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/Messages.h"
#include "Foundation/Recovery.h"
#include "ShaderObject/InstructionWord.h"
#include "ShaderObject/ObjectFormat.h"
#include "llvm/IR/DebugInfoMetadata.h"
#include "llvm/Support/Path.h"

using namespace llvm;

namespace zgpu {

// Turns machine instructions into 64-bit words and gathers facts about the code on the way.
// encodeFunction sets up the state of a function, encodeBlock that of a block, and
// encodeInstruction picks the encoder for the class and adds the bits that classes share. A word
// is appended only after its facts are noted, so until then getWordIndex is the index of the word
// being made. An instruction that cannot be encoded ends in a message and a jump to the recovery
// point, which gets the same text.
void reportEncodeFatalError(const char *Message, const char *File, unsigned Line) {
  std::string Text;
  raw_string_ostream(Text) << "ENCODE FATAL ERROR (" << sys::path::filename(File) << ':' << Line
                           << ": " << Message;
  messages() << Text << '\n';
  jumpToRecoveryPoint(Text.c_str());
}

//===----------------------------------------------------------------------===//
// One instruction
//===----------------------------------------------------------------------===//

/// The question for the size of a wave becomes a move of the number. How many registers there are,
/// and with them the size, is known when all code is there.
void ZGPUMachineEncoder::encodeWaveSizePseudo(MachineInstr &MI) {
  const RegClass *RC = ZGPUInstrInfo::getRegClassOfReg(MI, MI.getOperand(0).getReg());
  // The instruction is rewritten in place, so encodeInstruction, which reads the class only after
  // this call, treats it as the new opcode demands.
  MI.setDesc(
      TM.getInstrInfo()->get(ZGPUInstrInfo::getMoveOpcodeForRegClass(RC, MoveForm::Immediate)));
  // The number written here is provisional; the next line notes which word holds it.
  MI.getOperand(1).ChangeToImmediate(getWaveSize(Wavesize_Single));
  Facts.WaveSizeMoves.push_back(getWordIndex());
}

bool ZGPUMachineEncoder::encodeInstruction(MachineInstr &MI, uint64_t &Word) {
  if (MI.getOpcode() == ZGPU::PSEUDO_SUBGROUP_WAVESIZE)
    encodeWaveSizePseudo(MI);

  const auto Class = ZGPUInstrInfo::getInstrClass(MI);
  switch (Class) {
  case ZGPU::ZIC_FLOW:
    ++Facts.Counts[FlowInstructions];
    Word = encodeFlow(MI);
    break;
  case ZGPU::ZIC_MOV:
    Word = encodeMove(MI);
    break;
  case ZGPU::ZIC_ALU2:
    Word = encodeALU2(MI);
    break;
  case ZGPU::ZIC_ALU3:
    Word = encodeALU3(MI);
    break;
  case ZGPU::ZIC_EFU:
    Word = encodeEFU(MI);
    break;
  case ZGPU::ZIC_TEX:
    ++Facts.Textures;
    // The bool adds 1 for a texture instruction outside the preamble and the special blocks, and 0
    // for one inside.
    Facts.TexturesOutside += isOutside();
    if (TEXInstrInfo::isSampleInst(MI) ||
        isFamily(MI, ZGPU::Family::FSAMDP2, ZGPU::Family::FSAMLDP2))
      Facts.Samples.push_back(getWordIndex());
    Word = encodeTexInstr(MI);
    break;
  case ZGPU::ZIC_LDST:
    ++Facts.Counts[LoadsAndStores];
    Facts.LoadsAndStoresOutside += isOutside();
    Word = encodeLdStInstr(MI);
    break;
  case ZGPU::ZIC_SYNC:
    Word = encodeSyncInstr(MI);
    break;
  case ZGPU::ZIC_FAKE:
    // The pseudo encoder fills the whole word itself: the modifier bits below are not added to it.
    return encodePseudoInstr(MI, Word);
  case ZGPU::ZIC_VECTOR:
    return false;
  }

  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  // The bool makes a 1 of whichever bit the modifier mask has, as the field takes a single bit.
  Word |= isa::Sy.put(bool(Mods & Mod::LongSync)) | isa::Jp.put(bool(Mods & Mod::Jump));
  // For textures, loads and stores the Ss field stays as their own encoders left it.
  if (Class != ZGPU::ZIC_TEX && Class != ZGPU::ZIC_LDST)
    Word |= isa::Ss.put(bool(Mods & Mod::ShortSync));
  return true;
}

//===----------------------------------------------------------------------===//
// Functions and their blocks
//===----------------------------------------------------------------------===//

/// On some chips nothing that needs an alias may stand between a write of a0 and its last reader,
/// or between the marks of predication.
void ZGPUMachineEncoder::checkAliases(const MachineFunction &MF) const {
  // Each of the two rules is checked only where the chip's workarounds ask for it, and the one for
  // predication only while the option for enhanced predication is off.
  const Workarounds Faults = getTargetFeatures().getWorkarounds();
  const bool ChecksLocks = Faults.PostSchedA0Workaround();
  const bool ChecksPredication =
      Faults.EnhancedPredicationAllowed() && !TM.getCompileOptions().EnableEnhancedPrediction;
  if (!ChecksLocks && !ChecksPredication)
    return;
  // Predication may reach over several blocks in layout order, so this flag outlives the block.
  // The lock below starts anew in each.
  bool IsPredicated = false;
  for (const MachineBasicBlock &MBB : MF) {
    bool IsLocked = false;
    for (const MachineInstr &MI : MBB) {
      // The flags are updated before the alias test, so an instruction that ends a region is no
      // longer inside it. One that writes a0 locks even if it also carries flag 20.
      if (ZGPUInstrInfo::isMoveToAddrReg(MI))
        IsLocked = true;
      else if (ZGPUInstrInfo::hasModFlag20(ZGPUInstrInfo::getInstrModifiers(MI)))
        IsLocked = false;
      if (MI.getOpcode() == ZGPU::PREDT || MI.getOpcode() == ZGPU::PREDF)
        IsPredicated = true;
      else if (MI.getOpcode() == ZGPU::PREDE)
        IsPredicated = false;
      if (!ZGPUInstrInfo::isAliasInstruction(MI))
        continue;
      assert(!(ChecksLocks && IsLocked) && "Alias cannot be in lock region");
      assert(!(ChecksPredication && IsPredicated) &&
             "Cannot apply prediction in the BB with alias");
    }
  }
}

void ZGPUMachineEncoder::encodeFunction(MachineFunction &MF) {
  checkAliases(MF);
  // Without a preamble this is false. Otherwise the function's own setting wins, and the compile
  // option decides only where the function has none.
  HasEarlyPreamble =
      getPreamble(MF) && MF.getInfo<ZGPUMachineFunctionInfo>()->HasEarlyPreamble.getValueOr(
                             TM.getCompileOptions().EnableEarlyPreamble);
  auto Substate = Substates.find(&MF.getFunction());
  if (Substate != Substates.end()) {
    SubstateRecord &Record = *Substate->second;
    // Noted before the first word is added, because finishSubstate takes the length as the
    // difference from here.
    Record.firstWord = getWordIndex();
    if (HasEarlyPreamble)
      Record.flags |= SubstateHasEarlyPreamble;
  }

  PostDomTree.reset();
  // Only fragment shaders get a tree; for other kinds the pointer stays null. It describes the
  // blocks of this function and is dropped after the last of them.
  if (Shader.Kind == uint32_t(ObjectShaderType::Fragment)) {
    PostDomTree = std::make_unique<PostDominators>();
    PostDomTree->recalculate(MF);
  }
  // Cleared so that this function gets its own entry even when the one before ended at the same
  // source position. Open profile regions must not leak in either.
  LastPosition = DebugLoc();
  ProfileRegions.clear();
  for (MachineBasicBlock &MBB : MF)
    encodeBlock(MBB);
  PostDomTree.reset();

  if (Substate != Substates.end())
    finishSubstate(MF, *Substate->second);
}

void ZGPUMachineEncoder::encodeBlock(MachineBasicBlock &MBB) {
  // In these two modes the flag starts afresh with every block; in others it is left as it was.
  if (Shader.Mode == 4 || Shader.Mode == 6)
    HasBaryEI = false;
  // Both flags must be set before the first instruction is encoded, since isOutside reads them for
  // the counts.
  InPreamble = isInPreamble(MBB);
  InSpecialBlock =
      MBB.getParent()->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.count(&MBB);
  if (!InPreamble)
    Facts.Instructions += MBB.size();

  for (MachineInstr &MI : MBB) {
    // These have a word only when they wait for something.
    if (MI.getOpcode() == ZGPU::PROFILEREGIONEND)
      ProfileRegions.clear();
    if (MI.getOpcode() == ZGPU::PROFILEREGIONSTART)
      for (unsigned I = 0; I + 1 < MI.getNumOperands(); I += 2)
        ProfileRegions[MI.getOperand(I).getImm()] = MI.getOperand(I + 1).getImm();

    uint64_t Word = 0;
    const bool IsEncoded = encodeInstruction(MI, Word);
    // This stands before the test for a word, so an instruction without one can still ask for
    // helper pixels.
    if (TEXInstrInfo::usesDerivatives(MI) && !InPreamble)
      Facts.NeedsHelperPixels = true;
    if (!IsEncoded)
      continue;
    // The scalar ALU, which runs an early preamble, has an unsigned address register.
    if (InPreamble && HasEarlyPreamble &&
        getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_IMG_BINDLESS) &&
        (ZGPUInstrInfo::isMoveToA1(MI) || ZGPUInstrInfo::isMoveToAddrReg(MI)))
      Word |= isa::mov::SrcRepeat.put(1);
    if (!ProfileRegions.empty() && ZGPUInstrInfo::isTexEFUOrLoadStore(MI))
      Facts.ProfiledInstructions.push_back(
          {getWordIndex(), MI.getDebugLoc() ? MI.getDebugLoc().getLine() : 0, ProfileRegions});
    // The position must be recorded before the word is appended, or it would belong to the next
    // word.
    recordPosition(MI);
    Words.push_back(Word);
  }
}

void ZGPUMachineEncoder::finishSubstate(const MachineFunction &MF, SubstateRecord &Record) const {
  constexpr uint32_t BeforeFirstConstant = 0x1FFFFFFF;
  const Function &F = MF.getFunction();
  const uint32_t Level = TM.Functions.getFunctionAttribute(&F, MaxRCLevel);
  Record.numWords = getWordIndex() - Record.firstWord;
  Record.localBytes = TM.Functions.getLocalMemSize(MF.getName());
  // The highest register number is turned into a count: 0x1FFFFFFF gives 0 and 0x20000003 gives 4.
  Record.constRegs = TM.Constants.getMaxConstRegUsed() - BeforeFirstConstant;
  Record.fullRegisters = Facts.Registers.Full.Components;
  Record.halfRegisters = Facts.Registers.Half.Components;
  // All bits set means that no level is known, and 64 is taken. Other levels are rounded up to an
  // even number: 3 becomes 4, and 4 stays 4. Without the first test, adding 1 would wrap to 0.
  Record.constantLevels = Level == ~0u ? 64 : (Level + 1) & ~1u;
  if (TM.Functions.getFunctionAttribute(&F, FuncPrivateLayout) == PrivatePerFiber)
    Record.flags |= SubstatePrivateMemoryIsPerFiber;
}

//===----------------------------------------------------------------------===//
// Source positions
//===----------------------------------------------------------------------===//

uint32_t ZGPUMachineEncoder::getSourcePath(const DILocation &Location) {
  StringRef File = Location.getFilename();
  SmallString<128> Path = File;
  // Only a relative name gets the directory in front. With the directory /src, foo.bc becomes
  // /src/foo.cl; an absolute name is kept, whatever its ending.
  if (!File.startswith("/")) {
    Path = Location.getDirectory();
    // Bitcode is made from a kernel source of the same name.
    if (File.endswith(".bc"))
      sys::path::append(Path, sys::path::stem(File) + ".cl");
    else
      sys::path::append(Path, File);
  }
  auto &Paths = Facts.SourcePaths;
  const auto Found = find(Paths, Path.str());
  // The index is taken before the path is added, since growing the vector may invalidate Found.
  // For a new path it equals the old size, which is the place the path then gets: 3 when there are
  // three already.
  const uint32_t Index = Found - Paths.begin();
  if (Found == Paths.end())
    Paths.push_back(Path.str().str());
  return Index;
}

void ZGPUMachineEncoder::recordPosition(const MachineInstr &MI) {
  // Only changes of position are stored, so a word without an entry shares the position of the
  // closest entry before it.
  if (!RecordsPositions || MI.getDebugLoc() == LastPosition)
    return;
  LastPosition = MI.getDebugLoc();
  SourcePosition Position;
  // Without a location the default position is stored, which keeps the previous line from
  // extending over this instruction.
  if (const DILocation *Location = LastPosition.get())
    Position = {getSourcePath(*Location), true, Location->getLine(), Location->getColumn()};
  Facts.SourceMap[getWordIndex()] = Position;
}

} // namespace zgpu
