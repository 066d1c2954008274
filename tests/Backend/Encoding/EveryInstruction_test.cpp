// Sends every instruction of the table through the encoder and the disassembler, for each
// generation of chips: the word must name the same registers and have all modifiers that the
// instruction may have. Each hardware operand of an instruction gets a row of registers of its own.

#include "../MachineCode.h"
#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/TextWriter.h"
#include "Backend/Encoding/Validator/InstructionValidator.h"
#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/Description/ArithmeticRules.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"
#include "ShaderObject/ObjectFormat.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace zgpu;

namespace {

/// File, number, reached through a0
using RegisterName = std::tuple<ISARegisterFile, int32_t, bool>;
using RegisterNames = std::set<RegisterName>;

/// How the operands that aren't registers are filled. Which numbers make sense depends on the
/// instruction, so several are tried.
struct Filling {
  int64_t Immediate, Modifiers;
  bool HasTarget; ///< a block comes before the modifiers
};
constexpr Filling Fillings[] = {{1, 1, false},     {1, 15, false},    {0, 1, false},
                                {2, 1, false},     {8, 1, false},     {16, 1, false},
                                {0x202, 1, false}, {0x404, 1, false}, {0x104, 1, false},
                                {8, 1, true},      {1, 1, true}};

class Sample {
public:
  Sample(MachineCode &Code, unsigned Opcode, const Filling &F)
      : Desc(Code.TM->getInstrInfo()->get(Opcode)), TRI(*Code.TM->getRegisterInfo()) {
    MachineBasicBlock &MBB = Code.getBlock(0);
    MBB.clear();
    auto MIB = BuildMI(MBB, MBB.end(), DebugLoc(), Desc);
    const unsigned Last = Desc.getNumOperands() - 1;
    bool IsOffset = false; // behind a0
    for (unsigned I = 0; I <= Last; ++I) {
      const MCOperandInfo &Op = Desc.OpInfo[I];
      if (Op.RegClass >= 0)
        MIB.addReg(getRegister(*MIB, I),
                   getDefRegState(I < Desc.getNumDefs() || Op.isOptionalDef()));
      else if (F.HasTarget && I + 1 == Last)
        MIB.addMBB(&MBB);
      else
        MIB.addImm(IsOffset ? 0 : I == Last ? F.Modifiers : F.Immediate);
      IsOffset = Op.RegClass == int(ZGPU::HWRCRegClassID);
    }
    Words = encode(Code);
  }

  static std::vector<uint64_t> encode(MachineCode &Code) {
    ZGPUMachineEncoder Encoder(*Code.TM, {uint32_t(ObjectShaderType::Fragment), 0, false});
    Encoder.buildLabelMap(*Code.MF);
    Encoder.encodeFunction(*Code.MF);
    return Encoder.Words;
  }

  std::vector<uint64_t> Words;
  RegisterNames Named;

private:
  Register getRegister(const MachineInstr &MI, unsigned OpNum) {
    const unsigned Opcode = Desc.getOpcode();
    const TargetRegisterClass *RC = TRI.getRegClass(Desc.OpInfo[OpNum].RegClass);
    if (RC == &ZGPU::HWRCRegClass)
      return ZGPU::HW_A0;
    if (RC == &ZGPU::PredRCRegClass)
      return ZGPU::P0_a;
    bool IsFirst;
    const unsigned Group = ZGPUInstrInfo::getTDOprndIndexOfOperand(Opcode, OpNum, &IsFirst);
    if (IsFirst)
      Start = OpNum;
    // Resources have no base register, and these samples no offset.
    if ((ZGPUInstrInfo::isBufferMemoryInstruction(MI) &&
         Desc.OpInfo[OpNum].OperandType == MCOI::OPERAND_MEMORY) ||
        (ZGPUInstrInfo::isTextureInstruction(MI) && Group >= 2))
      return ZGPU::HW_NULL0;

    const unsigned Number = 20 * Group + 5 + OpNum - Start;
    const bool IsThroughA0 = OpNum + 1 != Desc.getNumOperands() &&
                             ZGPUInstrInfo::getTDOprndIndexOfOperand(Opcode, OpNum + 1) == Group &&
                             Desc.OpInfo[OpNum + 1].RegClass == int(ZGPU::HWRCRegClassID);
    if (IsFirst)
      Named.insert({ISARegisterFile::Gpr, Number, IsThroughA0});
    return (ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC) ? ZGPU::HR0_a : ZGPU::R0_a) + Number;
  }

  const MCInstrDesc &Desc;
  const ZGPURegisterInfo &TRI;
  unsigned Start = 0;
};

RegisterNames getNamed(const ISAInstruction &I) {
  RegisterNames Names;
  auto Add = [&](const ISARegisterRef &Reg) { Names.insert({Reg.file, Reg.number, Reg.relative}); };
  auto AddAll = [&](const auto &Operands) {
    for (const auto &Operand : Operands) {
      Add(Operand.value.reg);
      Add(Operand.value.address.base);
      Add(Operand.value.address.index);
    }
  };
  AddAll(I.dsts);
  AddAll(I.srcs);
  return Names;
}

/// These name registers that their word doesn't have: others of a row, what stays as it is, or
/// constants that the registers of the sample aren't.
bool hasSilentRegisters(StringRef Name) {
  static constexpr const char *Prefixes[] = {"ADECBA", "AINCBA", "BRAC",      "FCHKPT", "ICHKPT",
                                             "IMGmm",  "LDCK",   "MULTICOPY", "STGB",   "USHFL"};
  return any_of(Prefixes, [&](const char *Prefix) { return Name.startswith(Prefix); }) ||
         Name.endswith("WMMaccu") ||
         (Name.contains("STORE") && (Name.contains('X') || Name.endswith("c")));
}

/// These have no word: other passes replace them, or no chip can do it.
bool isReplaced(StringRef Name) {
  static constexpr const char *Prefixes[] = {"IMOVA1",  "IMOVpc",   "LDGK",       "PRED",
                                             "PSEUDO_", "SPILLBUF", "STACKADJUST"};
  return any_of(Prefixes, [&](const char *Prefix) { return Name.startswith(Prefix); }) ||
         Name.contains("STI16") || Name.contains("STI32");
}

/// The instruction gets all modifiers that it may have, and the word must have them too.
void checkModifiers(MachineCode &Code, uint32_t Arch) {
  MachineInstr &MI = Code.getBlock(0).front();
  const auto Class = ZGPUInstrInfo::getInstrClass(MI);
  if (!MI.getOperand(MI.getNumExplicitOperands() - 1).isImm())
    return;
  const bool IsArithmetic = Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3;
  unsigned Allowed[3] = {};
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI) | Mod::LongSync | Mod::ShortSync | Mod::Jump;
  const unsigned NumSources = std::min(3u, ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()));
  for (unsigned I = 0; IsArithmetic && I != NumSources; ++I) {
    Allowed[I] = getAllowedMods(MI, I);
    Mods |= Mod::source(I).put(Allowed[I]);
  }
  ZGPUInstrInfo::setInstrModifiers(MI, Mods);

  const ISAInstruction Read = decodeISAWord(Arch, Sample::encode(Code)[0]);
  const std::string Text = formatISAInstruction({}, Read);
  EXPECT_TRUE(Read.flags.sy && Read.flags.jp) << Text;
  EXPECT_EQ(Read.flags.ss, Class != ZGPU::ZIC_TEX && Class != ZGPU::ZIC_LDST) << Text;
  if (isFamily(MI, ZGPU::Family::UCAT16, ZGPU::Family::UCAT32))
    return; // whose text doesn't show them
  for (unsigned I = 0; I != std::min<size_t>(3, Read.srcs.size()); ++I) {
    const ISASrcOperand &Src = Read.srcs[I];
    // The same bit negates, or chooses an integer's sign or half.
    const bool IsModified = Src.neg || Src.not_ || Src.abs || Src.high || Src.signed_;
    EXPECT_EQ(IsModified, bool(Allowed[I])) << "source " << I << ": " << Text;
    EXPECT_GE(Src.abs, bool(Allowed[I] & MayTakeAbsolute)) << "source " << I << ": " << Text;
  }
}

/// A chip of each generation: Kite, Loon, Oriole, Oriole1, Quail.
constexpr uint32_t Chips[] = {0x01290000, 0x020C0000, 0x4F030000, 0x4F170000, 0x51010000};

} // namespace

TEST(Encoder, EveryInstructionNamesItsOperands) {
  MachineCode Code("END 0");
  std::map<unsigned, const Filling *> Suits; // by opcode, from the chip before
  for (uint32_t Chip : Chips) {
    ASSERT_TRUE(selectChip(Chip));
    const uint32_t Arch = getArchitecture(getTargetFeatures());
    unsigned NumMissing = 0;
    for (unsigned Opcode = 0; Opcode != ZGPU::INSTRUCTION_LIST_END; ++Opcode) {
      if (ZGPU::isGenericOpcode(Opcode) || ZGPUInstrInfo::getInstrClass(Opcode) > ZGPU::ZIC_SYNC)
        continue;
      const StringRef Name = Code.TM->getInstrInfo()->getName(Opcode);
      SCOPED_TRACE((Name + " for " + getArchitectureName(Arch)).str());
      std::optional<Sample> Written;
      std::string Error;
      auto Try = [&](const Filling &F) {
        Written.reset();
        const auto Failed = runProtected([&] { Written.emplace(Code, Opcode, F); });
        Error += Failed.value_or("");
        return Written && Written->Words.size() == 1;
      };
      testing::internal::CaptureStderr(); // of the fillings that don't fit
      const Filling *&Best = Suits[Opcode];
      if (!Best || !Try(*Best)) {
        const auto *Found = find_if(Fillings, Try);
        if (Found != std::end(Fillings))
          Best = Found;
      }
      testing::internal::GetCapturedStderr();
      if (Arch != Quail &&
          (!Written || Written->Words.size() != 1 ||
           decodeISAWord(Arch, Written->Words[0]).opcode == assembly::Opcode::UNKNOWN)) {
        ++NumMissing; // a newer one
        continue;
      }
      if (!Written || Written->Words.size() != 1) {
        // Buffer atomics want their data right behind their result.
        EXPECT_TRUE(isReplaced(Name) || StringRef(Error).contains("registers behind its result"))
            << Error;
        continue;
      }
      const ISAInstruction Read = decodeISAWord(Arch, Written->Words[0]);
      EXPECT_NE(Read.opcode, assembly::Opcode::UNKNOWN);
      const RegisterNames Found = getNamed(Read);
      for (const RegisterName &Reg : Written->Named)
        EXPECT_TRUE(hasSilentRegisters(Name) || Found.count(Reg))
            << "register " << std::get<1>(Reg) / 4 << '.' << "xyzw"[std::get<1>(Reg) % 4];
      checkModifiers(Code, Arch);
    }
    EXPECT_LT(NumMissing, 1200u) << getArchitectureName(Arch);
  }
}
