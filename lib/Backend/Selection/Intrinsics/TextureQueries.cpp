//===- TextureQueries.cpp - Questions about textures ----------------------===//
//
// Size, format, buffer address, positions of samples, level of detail. The first two
// come as halves, so integers of 32 bits are made from them.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

// Lowers calls that ask about a texture to single query instructions. Most handlers get the
// texture's operand group from getTexSrc2Info, then let a Query open the instruction with its
// results, add the inputs in between and close it with bases, mode and write mask. Query also
// drops unread results at the end and widens halves when the call wants full registers. Level of
// detail goes its own way in emitGetLod, because it takes a sampler and coordinates and its
// fixed-point answer must be scaled. What feeds an instruction is emitted before begin(), what
// depends on it after.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

//===----------------------------------------------------------------------===//
// Queries that give whole vectors
//===----------------------------------------------------------------------===//

namespace {

/// A query under construction. The results of the instruction can be halves of the call's.
class Query {
public:
  Query(ZGPUFastISel &S, const CallInst &Call, bool GivesShorts)
      : S(S), Dst(S.getRegForValue(&Call)), Count(S.getNumRegsForValue(&Call)),
        Mask(S.getWriteMaskForVT(S.getLegalVT(Call.getType()))) {
    Result = Dst;
    // This comes before the half registers are created, so that only as many are made as are still
    // read.
    leaveOutUnread(Call);
    if (GivesShorts && !isHalfPrecisionReg(S, Dst))
      Result = S.createResultRegs(&ZGPU::HalfRCRegClass, Count, ZGPURI::RegMustVec);
  }

  /// The instruction with its NumDefs results.
  InstrBuilder begin(unsigned Opcode, unsigned NumDefs) {
    InstrBuilder MIB = S.emit(Opcode);
    // Results past Count go to null registers, a different one each, and are marked dead, so the
    // instruction has its full number of definitions.
    for (unsigned I = 0, Null = ZGPU::HW_NULL0; I != NumDefs; ++I)
      if (I < Count)
        MIB.addDef(Result + I);
      else
        MIB.addDef(Null++, RegState::Dead);
    return MIB;
  }

  /// What follows the numbers of the texture, and what follows the instruction.
  void end(InstrBuilder &MIB, const TexSrc2Info *Info) {
    // The order is fixed: bases and mode, then the mask as the last operand. Only then may the use
    // of a1 and the conversions follow, as they belong behind the instruction. Info is null for
    // queries that name no texture.
    if (Info)
      Info->addBasesAndMode(MIB);
    MIB.addImm(Mask);
    if (Info)
      Info->keepA1Alive(S);
    for (unsigned I = 0; I != Count && Result != Dst; ++I)
      S.buildInstr(ZGPU::CVTr, Dst + I, Register(Result + I), Source::imm(ZeroExtendShort));
  }

private:
  /// Whoever wrote their registers next would wait for the texture.
  void leaveOutUnread(const CallInst &Call) {
    // Only components at the end can go, as the others keep their places. If just the second of
    // four is read, Count becomes 2 and Mask 0b0011. If no use is known, everything stays.
    const unsigned Used = getUsedComponentMask(&Call);
    const unsigned End = Used ? Log2_32(Used) + 1 : Count;
    if (End >= Count)
      return;
    // The hints are cleared for the old Count, before it shrinks; otherwise the dropped registers
    // would stay tied to the vector.
    S.clearRegAllocationHintRange(Dst, Count);
    Count = End;
    Mask &= maskTrailingOnes<unsigned>(End);
    if (Count > 1)
      S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  }

  ZGPUFastISel &S;
  // Dst is where the call's value is expected and Result is what the instruction writes. They
  // differ only when halves must be widened in end().
  Register Dst, Result;
  unsigned Count, Mask;
};

} // namespace

/// A level of detail or the number of a sample, in a pair of which the second place is free.
static Register getSelector(ZGPUFastISel &S, const Value *V) {
  Register Reg = S.getRegForValue(V);
  S.moveToGPR(Reg, S.getLegalVT(V->getType()));
  return Reg;
}

bool ZGPUHandleRGetPos(ZGPUFastISel &S, const CallInst &Call) {
  Register Sample = getSelector(S, Call.getArgOperand(0));
  Query Q(S, Call, /*GivesShorts=*/false);
  // With the sample as its only argument the call names no texture, so there are no numbers, no
  // bases and no a1.
  if (Call.arg_size() == 1) {
    InstrBuilder MIB = Q.begin(ZGPU::RGETPOS, 4).addReg(Sample);
    Q.end(MIB, nullptr);
    return true;
  }
  TexSrc2Info Info = getTexSrc2Info(S, Call, /*IsBindless=*/false);
  InstrBuilder MIB = Q.begin(Info.IDsInRegs ? ZGPU::GETPOSr : ZGPU::GETPOSi, 4);
  MIB.addReg(Sample).addReg(ZGPU::HW_NULL0);
  Info.addIDs(MIB, /*TextureOnly=*/true);
  Q.end(MIB, &Info);
  return true;
}

bool SelectGetInfo(ZGPUFastISel &S, const CallInst &Call) {
  Query Q(S, Call, /*GivesShorts=*/true);
  if (Call.arg_empty()) {
    InstrBuilder MIB = Q.begin(ZGPU::RGETINFO, 4);
    Q.end(MIB, nullptr);
    return true;
  }
  // This can emit moves into registers and a1, so it must run before begin() emits the instruction
  // that reads them.
  TexSrc2Info Info = getTexSrc2Info(S, Call, /*IsBindless=*/false);
  InstrBuilder MIB = Q.begin(Info.IDsInRegs ? ZGPU::GETINFOr : ZGPU::GETINFOi, 4);
  Info.addIDs(MIB, /*TextureOnly=*/true);
  Q.end(MIB, &Info);
  return true;
}

//===----------------------------------------------------------------------===//
// Level of detail
//===----------------------------------------------------------------------===//

/// The hardware answers with fixed-point numbers of 8 fractional bits.
static void emitGetLod(ZGPUFastISel &S, const CallInst &Call, uint32_t Descriptor,
                       const TexSrc2Info &Info) {
  // Without a used component no instruction is emitted, and the bit scans below never see a zero
  // mask.
  const unsigned Mask = getUsedComponentMask(&Call);
  if (!Mask)
    return;
  const unsigned Begin = countTrailingZeros(Mask), End = Log2_32(Mask) + 1;
  constexpr unsigned NumResults = 4, CoordinatePlaces = 4, FreePlaces = 5;
  const Value *Coordinate = Call.getArgOperand(4);
  EVT VT = S.getLegalVT(Coordinate->getType());
  const unsigned NumCoordinates = std::min(getNumRegComponents(VT), CoordinatePlaces);
  Register First = S.getRegForValue(Coordinate), Dst = S.getRegForValue(&Call);
  S.moveToGPR(First, VT);
  if (NumCoordinates > 1)
    S.setVectorRegHints(First, ZGPURI::RegMustVec, NumCoordinates, 0);

  const bool IsHalf = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_HALF_LOD_RESULT);
  Register Fixed =
      S.createResultRegs(IsHalf ? &ZGPU::HalfRCRegClass : Full, End, ZGPURI::RegMustVec);
  InstrBuilder MIB = S.emit(Info.IDsInRegs ? ZGPU::GETLODr : ZGPU::GETLODi);
  for (unsigned I = 0, Null = ZGPU::HW_NULL0; I != NumResults; ++I)
    if (I < End)
      MIB.addDef(Fixed + I, I < Begin ? RegState::Dead : 0);
    else
      MIB.addDef(Null++, RegState::Dead);
  // The instruction has a fixed number of places: missing coordinates and the free places after
  // them are filled with the null register, so that the numbers of texture and sampler land where
  // they belong.
  for (unsigned I = 0; I != CoordinatePlaces; ++I)
    MIB.addReg(I < NumCoordinates ? unsigned(First + I) : unsigned(ZGPU::HW_NULL0));
  for (unsigned I = 0; I != FreePlaces; ++I)
    MIB.addReg(ZGPU::HW_NULL0);
  Info.addIDs(MIB);
  MIB.addImm(getSampleAttributes(Descriptor));
  Info.addBasesAndMode(MIB);
  MIB.addImm(Mask);
  Info.keepA1Alive(S);

  // The source type must match the class chosen for Fixed. It is signed, so levels below zero
  // survive.
  const unsigned FixedToFloat = conversion(IsHalf ? ZGPU::S16 : ZGPU::S32, ZGPU::F32);
  Register Unit = S.MRI.createVirtualRegister(Full);
  S.emit(ZGPU::FMOVri, Unit)
      .addFPImm(cast<ConstantFP>(ConstantFP::get(Type::getFloatTy(S.Context), 1.0 / 256)))
      .addImm(Mod::ComponentX);
  // Each answer becomes a float and is multiplied by 1/256, a power of two: 640 gives 2.5 and -128
  // gives -0.5.
  for (unsigned I = Begin; I != End; ++I) {
    Register Float = S.emitInst_rr(ZGPU::CVTr, Full, Register(Fixed + I), Source::imm(FixedToFloat),
                                   Mod::Output.with(Mod::ComponentX, OutputEven));
    S.buildInstr(ZGPU::FMULrr, Dst + I, Float, Unit);
  }
}

//===----------------------------------------------------------------------===//
// All queries of textures
//===----------------------------------------------------------------------===//

bool ZGPUHandleTextureQuery(ZGPUFastISel &S, const CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  const uint32_t Descriptor = getIntrinsicDescriptorWord(Call);
  TexSrc2Info Info = getTexSrc2Info(S, Call, Descriptor & DescriptorBits::Bindless);
  const bool InRegs = Info.IDsInRegs;
  // This query reads texture and sampler from operand 3 and returns floats, so it does not go
  // through Query.
  if (ID == Intrinsic::zgpu_texture_getlod) {
    emitGetLod(S, Call, Descriptor, Info);
    return true;
  }

  const bool GivesShorts =
      ID == Intrinsic::zgpu_texture_getsize || ID == Intrinsic::zgpu_texture_getinfo;
  // Stays invalid for queries that take neither a level nor a sample, and is then left out of the
  // operands below.
  Register Selector;
  if (ID == Intrinsic::zgpu_texture_getsize || ID == Intrinsic::zgpu_texture_getpos)
    Selector = getSelector(S, Call.getArgOperand(3));
  Query Q(S, Call, GivesShorts);
  InstrBuilder MIB;
  switch (ID) {
  case Intrinsic::zgpu_texture_getbuf:
    MIB = Q.begin(InRegs ? ZGPU::GETBUFr : ZGPU::GETBUFi, 1);
    break;
  case Intrinsic::zgpu_texture_getinfo:
    MIB = Q.begin(InRegs ? ZGPU::GETINFOr : ZGPU::GETINFOi, 4);
    break;
  case Intrinsic::zgpu_texture_getpos:
    MIB = Q.begin(InRegs ? ZGPU::GETPOSr : ZGPU::GETPOSi, 4);
    break;
  case Intrinsic::zgpu_texture_getsize:
    MIB = Q.begin(InRegs ? ZGPU::GETSIZEr : ZGPU::GETSIZEi, 4);
    break;
  default:
    assert(false && "isTextureQuery(IID)");
  }
  // The selector comes before the numbers of the texture, with the null register in its free
  // second place. Size queries alone have attributes after the numbers.
  if (Selector)
    MIB.addReg(Selector).addReg(ZGPU::HW_NULL0);
  Info.addIDs(MIB, /*TextureOnly=*/true);
  if (ID == Intrinsic::zgpu_texture_getsize)
    MIB.addImm(getSampleAttributes(Descriptor));
  Q.end(MIB, &Info);
  return true;
}

} // namespace zgpu
