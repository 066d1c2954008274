//===- TextureOperands.cpp - What texture instructions have in common -----===//

#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

// Turns the texture and sampler operands of a call into the operand group that texture
// instructions share. getTexSrc2Info leads: it reads the bases, lets getTexSamIDs find the numbers
// as immediates or registers, moves immediates that do not fit into a register pair, picks the
// mode from the outcome and fills a1 if the bases are not shared. A caller then builds its
// instruction with addIDs, later addBasesAndMode, and calls keepA1Alive behind it. The other
// functions place results, pack attributes and fold constant parts of a coordinate into opcodes
// that take an offset.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

//===----------------------------------------------------------------------===//
// Vectors and pairs
//===----------------------------------------------------------------------===//

const Value *findVectorElement(const Value *Vector, unsigned Index) {
  auto *Map = dyn_cast<CallInst>(Vector);
  // Such a call holds the elements as its arguments. An index past them gives null, as does a
  // value that is no vector, so callers must check.
  if (Map && isCreateMapCall(Map))
    return Index < Map->arg_size() ? Map->getArgOperand(Index) : nullptr;
  return Vector->getType()->isVectorTy() ? findScalarElement(const_cast<Value *>(Vector), Index)
                                         : nullptr;
}

Register copyToRegPair(ZGPUFastISel &S, Register First, Register Second) {
  Register Pair = S.createResultRegs(Full, 2, ZGPURI::RegMustVec);
  S.emit(TargetOpcode::COPY, Pair).addReg(First);
  S.emit(TargetOpcode::COPY, Pair + 1).addReg(Second);
  return Pair;
}

Register findFullConstRegSource(ZGPUFastISel &S, Register Reg) {
  while (const MachineInstr *Def = S.MRI.getVRegDef(Reg)) {
    if (!Def->isCopy())
      break;
    Register From = Def->getOperand(1).getReg();
    // A physical register ends the walk. If b copies a and a copies a constant register, the
    // constant register comes back; if a copies another physical register, a does.
    if (!From.isVirtual())
      return ZGPU::isConstFull(From) ? From : Reg;
    Reg = From;
  }
  return Reg;
}

// Consecutive numbers alone do not make neighbours, since virtual registers can be allocated far
// apart. The hint must describe a vector of exactly two with A at its head; a register in the
// middle of a vector of four is refused.
static bool isPair(ZGPUFastISel &S, Register A, Register B) {
  if (!A.isVirtual() || B != A + 1 || !ZGPURI::isMustVecHint(S.getHintType(A)))
    return false;
  const ZGPURI::VecRegHint Hint{S.getHintWord(A)};
  return Hint.getNumRegs() == 2 && Hint.VecHeadDistance() == 0;
}

/// The numbers travel in neighbouring registers: full ones for descriptor heaps, else half ones.
/// They may come from constant registers.
static Register makeTexSamIDPair(ZGPUFastISel &S, bool WantFull, Register A, Register B) {
  // A register has the wrong width when isHalfPrecisionReg equals WantFull; it is then converted
  // below, else moved. A pair that fits is reused. If the same register comes in twice, as for
  // textures without a sampler, B is not A + 1 and a new pair is built.
  if (isPair(S, A, B) && isHalfPrecisionReg(S, A) != WantFull)
    return A;

  const TargetRegisterClass *RC = WantFull ? Full : &ZGPU::HalfRCRegClass;
  Register Pair = S.createResultRegs(RC, 2, ZGPURI::RegMustVec);
  for (auto [Dst, Src] : {std::pair<Register, Register>(Pair, A), {Pair + 1, B}})
    if (isHalfPrecisionReg(S, Src) == WantFull)
      S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(WantFull ? SignExtendShort : IntToShort), 0);
    else
      S.buildInstr_r(S.TII.getMoveOpcodeForRegClass(RC), Dst, Src, 0);
  return Pair;
}

//===----------------------------------------------------------------------===//
// Numbers of textures and samplers
//===----------------------------------------------------------------------===//

/// Queries that have no sampler.
static bool isTextureOnly(unsigned ID) {
  return ID == Intrinsic::zgpu_texture_getbuf || ID == Intrinsic::zgpu_texture_getinfo ||
         ID == Intrinsic::zgpu_texture_getpos || ID == Intrinsic::zgpu_texture_getsize;
}

static unsigned getNumber(const Value *V) {
  auto *Int = dyn_cast_or_null<ConstantInt>(V);
  assert(Int && "Image offset was of invalid type.");
  return Int->getSExtValue();
}

// TexID holds a number or a register, and only the return value tells which. For queries that read
// operand 2, SamID is not written and keeps the caller's value.
bool getTexSamIDs(ZGPUFastISel &S, const CallInst &Call, unsigned ID, unsigned &TexID,
                  unsigned &SamID) {
  const bool IsBindless = getIntrinsicDescriptorWord(Call) & DescriptorBits::Bindless;
  const bool IsBufferQuery = ID == Intrinsic::zgpu_uav_resfmt || ID == Intrinsic::zgpu_uav_resinfo;
  if (IsBufferQuery || isTextureOnly(ID)) {
    const Value *Index = Call.getArgOperand(2);
    if (auto *Number = dyn_cast<ConstantInt>(Index)) {
      TexID = Number->getZExtValue();
      Register Reg;
      // Even a constant index of a buffer query can end up in a register here, and the answer is
      // then false. Texture queries keep the immediate.
      if (!IsBufferQuery || !materializeResourceIndex(S, TexID, Reg))
        return true;
      TexID = Reg;
      return false;
    }
    Register Reg = S.getRegForValue(Index);
    if (IsBufferQuery)
      S.moveToGPR(Reg, S.getLegalVT(Index->getType()));
    else
      Reg = makeTexSamIDPair(S, IsBindless, Reg, Reg);
    TexID = Reg;
    return false;
  }

  const Value *IDs = Call.getArgOperand(3);
  auto *Numbers = dyn_cast<Constant>(IDs);
  if (!Numbers) {
    Register Reg = S.getRegForValue(IDs);
    // A scalar names no sampler. Its register then fills both places, so that the pair is complete
    // for addIDs.
    const bool HasSampler = IDs->getType()->isVectorTy();
    TexID = makeTexSamIDPair(S, IsBindless, Reg, HasSampler ? Register(Reg + 1) : Reg);
    SamID = TexID + 1;
    return false;
  }
  if (Numbers->getType()->isVectorTy()) {
    TexID = getNumber(Numbers->getAggregateElement(0u));
    SamID = getNumber(Numbers->getAggregateElement(1u));
  } else {
    // A null that is no integer, such as a null pointer, counts as 0 here; getNumber would assert
    // on it.
    TexID = Numbers->isNullValue() ? 0 : getNumber(Numbers);
    SamID = 0;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The whole group
//===----------------------------------------------------------------------===//

/// Do all fibers of a wave access the same texture?
static bool isUniformAccess(ZGPUFastISel &S, const CallInst &Call) {
  if (Call.getMetadata(ModuleName::UniformResourceAccess))
    return true;
  // A function argument is neither a constant nor an instruction, so without the metadata it
  // counts as not uniform.
  const Value *IDs = Call.getArgOperand(isTextureOnly(getIntrinsicID(&Call)) ? 2 : 3);
  return isa<Constant>(IDs) || (isa<Instruction>(IDs) && S.askUniformity(*IDs) != Varying);
}

// SharedBase and IDsInRegs must be final before this is asked. Immediates are the same for the
// whole wave, so modes 6 and 7 ignore uniformity. Varying numbers in registers give mode 3 with
// bases 2 and 5, but mode 2 with bases 2 and 2.
static unsigned getTexSrc2Mode(bool IsUniform, bool IsBindless, const TexSrc2Info &Info) {
  if (!IsBindless)
    return IsUniform ? 0 : 4;
  if (!Info.IDsInRegs)
    return Info.SharedBase ? 6 : 7;
  if (Info.SharedBase)
    return IsUniform ? 5 : 2;
  return IsUniform ? 1 : 3;
}

/// What the instruction has no room for.
static MachineInstr *emitTexA1Move(ZGPUFastISel &S, const TexSrc2Info &Info) {
  constexpr unsigned SamplerID = 1 << 12;
  // The low three bits of the sampler base come first. An immediate number follows from bit 3 on:
  // the sampler's, marked by bit 12, or the texture's, depending on the chip. Numbers in registers
  // add nothing here.
  uint32_t Word = Info.SamBaseID & 7;
  if (!Info.IDsInRegs)
    Word |= getTargetFeatureFlag(ChipFlag::ZF_A1_CARRIES_SAMPLER_ID) ? Info.SamID << 3 | SamplerID
                                                                     : Info.TexID << 3;
  // The upper bits of the bases go to bits 13 to 15. With numbers in registers, texture base 17
  // and sampler base 10 give 2 + (1 << 13) + (1 << 14) = 24578.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_32_BINDLESS_BASES))
    Word |= (Info.TexBaseID >> 4 & 1) << 13 | (Info.SamBaseID >> 3 & 3) << 14;
  return S.emit(ZGPU::IMOVA1i, ZGPU::HW_A1).addImm(Word).addImm(0);
}

static void setBases(const CallInst &Call, bool IsBindless, bool IsQuery, TexSrc2Info &Info) {
  auto GetBase = [&](unsigned Operand) {
    // Without heaps -1 stays as it is, so two of them still compare as shared; addBasesAndMode
    // writes them as 0.
    int64_t Base = cast<ConstantInt>(Call.getArgOperand(Operand))->getSExtValue();
    return IsBindless && Base == -1 ? 0 : Base;
  };
  constexpr int64_t RoomForBase = 8;
  Info.TexBaseID = GetBase(1);
  Info.SamBaseID = IsQuery ? 0 : GetBase(2);
  // A query has no sampler base, so a large texture base takes that place and reaches a1 through
  // it. Base 3 stays shared, while base 9 makes SharedBase false.
  if (IsQuery && Info.TexBaseID >= RoomForBase)
    Info.SamBaseID = Info.TexBaseID;
  Info.SharedBase = Info.SamBaseID < RoomForBase && (IsQuery || Info.TexBaseID == Info.SamBaseID);
}

/// Instructions have fewer bits for the numbers than there are descriptors in a heap.
static void moveLargeIDsToRegs(ZGPUFastISel &S, TexSrc2Info &Info) {
  const GpuCapabilities &Chip = getTargetFeatures();
  unsigned MaxTexID =
      Chip.getUnsignedValue(Info.SharedBase ? ChipValue::ZV_MAX_SHARED_BASE_TEXTURE_ID
                                            : ChipValue::ZV_MAX_IMMEDIATE_TEXTURE_ID);
  unsigned MaxSamID =
      Chip.getUnsignedValue(Info.SharedBase ? ChipValue::ZV_MAX_SHARED_BASE_SAMPLER_ID
                                            : ChipValue::ZV_MAX_IMMEDIATE_SAMPLER_ID);
  // The limits are exclusive. One number that is too large moves both, because IDsInRegs speaks
  // for the whole pair.
  if (Info.TexID < MaxTexID && Info.SamID < MaxSamID)
    return;
  Register Pair = S.createResultRegs(Full, 2, ZGPURI::RegMustVec);
  S.buildInstr_r(ZGPU::IMOVri, Pair, Source::imm(Info.TexID), 0);
  S.buildInstr_r(ZGPU::IMOVri, Pair + 1, Source::imm(Info.SamID), 0);
  Info.TexID = Pair;
  Info.SamID = Pair + 1;
  Info.IDsInRegs = true;
}

TexSrc2Info getTexSrc2Info(ZGPUFastISel &S, const CallInst &Call, bool IsBindless) {
  const unsigned ID = getIntrinsicID(&Call);
  const bool IsQuery = isTextureOnly(ID);
  assert((IsQuery || Call.arg_size() > 3) &&
         "Instruction for TexSrc2 does not have TexSamIDVecIdx operand");
  TexSrc2Info Info;
  // The steps build on each other: setBases finds SharedBase, which selects the limits in
  // moveLargeIDsToRegs. That can change IDsInRegs, on which the mode and the content of a1 depend.
  setBases(Call, IsBindless, IsQuery, Info);
  Info.IDsInRegs = !getTexSamIDs(S, Call, ID, Info.TexID, Info.SamID);
  if (IsBindless && !Info.IDsInRegs)
    moveLargeIDsToRegs(S, Info);
  Info.Src2Mode = getTexSrc2Mode(isUniformAccess(S, Call), IsBindless, Info);

  const int64_t Bases = std::max(Info.TexBaseID, Info.SamBaseID);
  // Bases from 8 to 31 are possible only in the modes for heaps whose bases are not shared, where
  // a1 carries the upper bits.
  const bool HasWideBases = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_32_BINDLESS_BASES) &&
                            (Info.Src2Mode == 1 || Info.Src2Mode == 3 || Info.Src2Mode == 7);
  assert(Bases < (HasWideBases ? 32 : 8) && "Invalid BaseIDs based on src2mode");
  if (!Info.SharedBase)
    Info.A1Move = emitTexA1Move(S, Info);
  // The pair moves as one value of two elements so that it stays together, and both numbers are
  // taken from Pair afterwards. For a query this is where SamID gets its register.
  if (Info.IDsInRegs) {
    Register Pair = Info.TexID;
    S.moveToGPR(Pair, isHalfPrecisionReg(S, Pair) ? MVT::v2i16 : MVT::v2i32);
    Info.TexID = Pair;
    Info.SamID = Pair + 1;
  }
  return Info;
}

void TexSrc2Info::addIDs(InstrBuilder &MIB, bool TextureOnly) const {
  if (IDsInRegs)
    MIB.addReg(TexID).addReg(TexID + 1);
  else if (TextureOnly)
    MIB.addImm(TexID);
  else
    MIB.addImm(TexID).addImm(SamID);
}

void TexSrc2Info::addBasesAndMode(InstrBuilder &MIB) const {
  MIB.addImm(TexBaseID == -1 ? 0 : TexBaseID)
      .addImm(SamBaseID == -1 ? 0 : SamBaseID)
      .addImm(Src2Mode);
}

// Call this after the texture instruction has been emitted: the use behind it keeps a1 occupied
// across the instruction. With shared bases there was no move, and nothing is emitted.
void TexSrc2Info::keepA1Alive(ZGPUFastISel &S) const {
  if (A1Move)
    S.emit(ZGPU::EXTENDREGUSE).addReg(ZGPU::HW_A1).addImm(0);
}

// Moves the fields of D to the places the instruction wants. For D = 0x224 the two dimensions give
// 0x80, bit 9 moves to bit 2 and bit 2 to bit 19, which makes 0x80084. Bits 25 to 27 count only if
// bit 24 is set.
uint64_t getSampleAttributes(uint32_t D) {
  auto Move = [&](unsigned From, unsigned Count, unsigned To) {
    return uint64_t(D >> From & ((1u << Count) - 1)) << To;
  };
  const unsigned Dimensions = D >> DescriptorBits::DimensionsShift & 7;
  // Dimensions 1 to 4 set a single bit, from bit 8 down to bit 5; other values set none.
  const uint64_t Shape = Dimensions >= 1 && Dimensions <= 4 ? 1u << (9 - Dimensions) : 0;
  return Shape | Move(8, 3, 1) | Move(7, 1, 10) | Move(11, 3, 11) | Move(14, 1, 16) |
         Move(15, 2, 17) | Move(2, 2, 19) | Move(19, 3, 23) |
         (D >> 24 & 1 ? Move(24, 4, 28) : 0); // notes on texels, and which part of them
}

// Mask must not be zero, since its lowest and highest bits bound the results. Mask 0b0110 gives a
// null register, First + 1, First + 2 and the next null register. A hole inside, as in 0b1001,
// still gets real registers.
unsigned addSampleResults(ZGPUFastISel &S, InstrBuilder &MIB, const CallInst &Call, unsigned Mask) {
  constexpr unsigned NumResults = 4;
  Register First = S.getRegForValue(&Call);
  const unsigned Count = S.getNumRegsForValue(&Call);
  const unsigned Begin = countTrailingZeros(Mask), End = Log2_32(Mask) + 1;
  // The components keep their places in a vector of four, also where its ends are missing.
  S.clearRegAllocationHintRange(First, Count);
  if (Count > 1)
    S.setVectorRegHints(First + Begin, ZGPURI::RegMustVec, End - Begin, Begin);
  unsigned Null = ZGPU::HW_NULL0;
  for (unsigned I = 0; I != NumResults; ++I)
    if (I >= Begin && I < End)
      MIB.addDef(First + I);
    else
      MIB.addDef(Null++, RegState::Dead);
  return Null;
}

//===----------------------------------------------------------------------===//
// Offsets of coordinates
//===----------------------------------------------------------------------===//

namespace {

struct OffsetForm {
  unsigned Opcode, WithOffset;
};

} // namespace

unsigned getTexOffsetOpcode(unsigned Opcode, bool &SevenBits) {
#define FETCH(Name)                                                                                \
  {ZGPU::Name##iA1, ZGPU::Name##Oi}, { ZGPU::Name##rA1, ZGPU::Name##Or }
#define ACCESS(Name)                                                                               \
  {ZGPU::Name##Ai, ZGPU::Name##Oi}, { ZGPU::Name##Ar, ZGPU::Name##Or }
#define STORE(Name)                                                                                \
  ACCESS(Name), {ZGPU::Name##APi, ZGPU::Name##OPi}, { ZGPU::Name##APr, ZGPU::Name##OPr }
  static constexpr OffsetForm Fetches[] = {FETCH(FISAM), FETCH(IISAM), FETCH(UISAM)};
  static constexpr OffsetForm Accesses[] = {
      ACCESS(FLDIB),  ACCESS(HFLDIB),   ACCESS(ILDIB),    ACCESS(HILDIB),   ACCESS(ULDIB),
      ACCESS(HULDIB), ACCESS(FLDIBRCK), ACCESS(ILDIBRCK), ACCESS(ULDIBRCK), STORE(FSTIB),
      STORE(HFSTIB),  STORE(ISTIB),     STORE(HISTIB),    STORE(USTIB),     STORE(HUSTIB)};
#undef FETCH
#undef ACCESS
#undef STORE
  auto Find = [&](ArrayRef<OffsetForm> Forms) {
    // 0 can stand for not found, because in LLVM it is the opcode of PHI.
    const OffsetForm *It = find_if(Forms, [&](const OffsetForm &F) { return F.Opcode == Opcode; });
    return It == Forms.end() ? 0 : It->WithOffset;
  };
  if (unsigned Access = Find(Accesses)) {
    SevenBits = true;
    return Access;
  }
  // An opcode in neither table comes back unchanged, which foldTexCoordOffset reads as having no
  // form with an offset.
  SevenBits = false;
  unsigned Fetch = Find(Fetches);
  return Fetch ? Fetch : Opcode;
}

/// Is V the next value of what a loop carries, and are we behind that loop? To keep the old value
/// for us would cost each round a move.
static bool isStepBeforeUs(const ZGPUFastISel &S, const Value *V, const Value *Old) {
  // With i1 = i + 1 in a loop, an access behind it that reads i1 would turn into i plus 1, and i
  // would have to outlive the step. The test only compares blocks, so an access in the block of
  // the step itself can still fold.
  auto *Phi = dyn_cast<PHINode>(Old);
  auto *Step = dyn_cast<Instruction>(V);
  return Phi && Step && Step->getParent() != S.FuncInfo.MBB->getBasicBlock() &&
         is_contained(Phi->incoming_values(), V);
}

/// Splits V into a value and a small constant that is added to it.
static bool splitOffset(const ZGPUFastISel &S, const Value *V, uint64_t Limit, const Value *&Rest,
                        unsigned &Offset) {
  // Rest and Offset are written on success only. The caller relies on this, as it passes its
  // coordinate both as V and as Rest.
  auto *Sum = dyn_cast<Operator>(V);
  if (!Sum || (Sum->getOpcode() != Instruction::Add && Sum->getOpcode() != Instruction::Or))
    return false;
  const Value *Other = Sum->getOperand(0);
  auto *Number = dyn_cast<ConstantInt>(Sum->getOperand(1));
  if (!Number) {
    Number = dyn_cast<ConstantInt>(Sum->getOperand(0));
    Other = Sum->getOperand(1);
  }
  // The comparison is unsigned, so a negative number such as -1 counts as huge and stays in the
  // coordinate.
  if (!Number || Number->isZero() || Number->getValue().ugt(Limit) || isStepBeforeUs(S, V, Other))
    return false;
  // An or equals a sum only where no set bits meet: (x << 4) | 3 is (x << 4) + 3, but x | 3 is not
  // x + 3 for an unknown x.
  if (Sum->getOpcode() == Instruction::Or && !MaskedValueIsZero(Other, Number->getValue(), S.DL))
    return false;
  Rest = Other;
  Offset = Number->getZExtValue();
  return true;
}

// When this returns false, Opcode, Coordinate and Offset are unchanged, and the caller can go on
// with the plain form.
bool foldTexCoordOffset(ZGPUFastISel &S, unsigned OffsetMode, unsigned &Opcode,
                        const Value *&Coordinate, unsigned &Offset, bool Narrow) {
  constexpr unsigned IndexAndOffset = 2;
  if (!OffsetMode || !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_COORDINATE_OFFSET))
    return false;
  bool SevenBits;
  const unsigned WithOffset = getTexOffsetOpcode(Opcode, SevenBits);
  if (WithOffset == Opcode)
    return false; // this access has no room for an offset
  // The limits are also masks of low bits, which the split of a constant below needs. Narrow has
  // no effect on forms with 8 bits.
  const uint64_t Limit = !SevenBits ? 255 : Narrow ? 31 : 127;

  if (OffsetMode == IndexAndOffset) {
    const Value *Index = findVectorElement(Coordinate, 0);
    auto *Number = dyn_cast_or_null<ConstantInt>(findVectorElement(Coordinate, 1));
    if (!Index || !Number || Number->getValue().ugt(Limit))
      return false;
    Coordinate = Index;
    Offset = Number->getZExtValue();
  } else if (auto *Number = dyn_cast<ConstantInt>(Coordinate)) {
    if (Number->isZero())
      return false;
    // With limit 127, index 300 becomes offset 44 and coordinate 256. Index 310 leaves the same
    // 256, so both accesses can use one register for it.
    const uint64_t Index = Number->getZExtValue();
    Offset = Index & Limit;
    Coordinate = ConstantInt::get(Number->getType(), Index & ~Limit);
  } else if (!splitOffset(S, Coordinate, Limit, Coordinate, Offset)) {
    return false;
  }
  Opcode = WithOffset;
  return true;
}

} // namespace zgpu
